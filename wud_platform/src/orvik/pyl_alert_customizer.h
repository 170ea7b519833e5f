// Keeps users from excluding an object from protection by a click in an alert, unless that is all
// that the alert offers.
#pragma once

#include "wud_platform/bl/logic_base.h"

namespace bl {

class PylAlertCustomizerLogic final : public Logic<> {
 public:
  explicit PylAlertCustomizerLogic(LogicEnvironment& environment);

 private:
  void OnAlert(qon::RecordRef alert, std::uint32_t, std::uint64_t*, bool*);
};

}  // namespace bl
