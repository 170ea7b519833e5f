// Answers requests for statistics as a test of the whole product wants it.
#pragma once

#include <map>

#include "qon/variant.h"
#include "wud_platform/bl/interfaces/test_statistics.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class TestStatisticsProvider final : public Logic<ITestStatisticsOverride> {
 public:
  explicit TestStatisticsProvider(LogicEnvironment& environment);

  result_t SetOverride(qon::RecordRef statistics) override;
  result_t ClearOverrides() override;

 private:
  result_t OnOverrideStatistics(qon::RecordRef request);
  void MarkChanged();

  std::atomic<bool> m_isActive{false};
  std::map<qon::SerialId, qon::anyptr_t> m_overrides;  // guarded by the product's shared data
};

}  // namespace bl
