// Asks the deciders, one after another, whether the user sees an alert. What nobody decides is
// shown.
#pragma once

#include <vector>

#include "wud_platform/bl/interfaces/alert_decider.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ShouldShowAlertLogic final : public Logic<IShouldShowAlert> {
 public:
  explicit ShouldShowAlertLogic(LogicEnvironment& environment);

  result_t RegisterDecider(qon::objptr_t<IAlertDecider> decider) override;

 private:
  bool ShouldShowAlert(std::uint32_t actionId, qon::RecordRef alert);
  bool ShouldShowTaskAlert(const tessel::cProfileBase& task, const qon::anyptr_t& alert);
  template <class Ask>
  bool FirstDecision(Ask ask) const;

  // Complete before the first alert comes.
  std::vector<qon::objptr_t<IAlertDecider>> m_deciders;
};

}  // namespace bl
