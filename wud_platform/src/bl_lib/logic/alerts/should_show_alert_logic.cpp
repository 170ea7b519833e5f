#include "should_show_alert_logic.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<ShouldShowAlertLogic>(0x5D673CCD, Inside<IShouldShowAlert>());

ShouldShowAlertLogic::ShouldShowAlertLogic(LogicEnvironment& environment)
    : Logic(environment, "ShouldShowAlertLogic") {
  Connect(Signals().ShouldShowAlert, &ShouldShowAlertLogic::ShouldShowAlert);
  Connect(Signals().ShouldShowTaskAlert, &ShouldShowAlertLogic::ShouldShowTaskAlert);
}

result_t ShouldShowAlertLogic::RegisterDecider(qon::objptr_t<IAlertDecider> decider) {
  if (!decider) return qon::eInvalidArgument;
  return Guard([&] { m_deciders.push_back(std::move(decider)); });
}

template <class Ask>
bool ShouldShowAlertLogic::FirstDecision(Ask ask) const {
  for (const auto& decider : m_deciders) {
    AlertDecision decision = AlertDecision::kUndecided;
    ask(*decider, decision);
    if (decision != AlertDecision::kUndecided) return decision == AlertDecision::kShow;
  }
  QON_TRACE(Tracer(), 600) << "Alert will be shown by default (no any forced decisions)";
  return true;
}

bool ShouldShowAlertLogic::ShouldShowAlert(std::uint32_t actionId, qon::RecordRef alert) {
  return FirstDecision([&](IAlertDecider& decider, AlertDecision& decision) {
    decider.DecideAlert(decision, actionId, alert);
  });
}

bool ShouldShowAlertLogic::ShouldShowTaskAlert(const tessel::cProfileBase& task,
                                               const qon::anyptr_t& alert) {
  return FirstDecision([&](IAlertDecider& decider, AlertDecision& decision) {
    decider.DecideTaskAlert(decision, task, alert);
  });
}

}  // namespace bl
