// Answers requests for the product's settings, which count as statistics.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class BlStatisticsProvider final : public Logic<> {
 public:
  explicit BlStatisticsProvider(LogicEnvironment& environment);

 private:
  result_t OnGetStatistics(qon::RecordRef request);
};

}  // namespace bl
