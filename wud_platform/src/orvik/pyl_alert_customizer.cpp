#include "wud_platform/src/orvik/pyl_alert_customizer.h"

#include "platform/tessel/records/alerts.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr std::uint32_t ACTION_ADD_EXCLUDE = 0x20000;
}  // namespace

const LogicConstructor kConstructor = Constructs<PylAlertCustomizerLogic>(0x4AD6C486);

PylAlertCustomizerLogic::PylAlertCustomizerLogic(LogicEnvironment& environment)
    : Logic(environment, "PylAlertCustomizerLogic") {
  Connect(Signals().AlertCustomization, &PylAlertCustomizerLogic::OnAlert);
}

void PylAlertCustomizerLogic::OnAlert(qon::RecordRef record, std::uint32_t, std::uint64_t*, bool*) {
  auto* alert = record.As<tessel::cAskObjectAction>();
  if (!alert || !(alert->m_nAvailableActions & ACTION_ADD_EXCLUDE)) return;
  if (!TraceFailedCheck(Tracer(), "logic\\pyl_alert_customizer", 0,
                        "alert->m_nActionsMask != ACTION_ADD_EXCLUDE",
                        alert->m_nAvailableActions != ACTION_ADD_EXCLUDE)) {
    return;
  }
  QON_TRACE(Tracer(), 700) << "Remove ACTION_ADD_EXCLUDE from alert actions mask";
  alert->m_nAvailableActions &= ~ACTION_ADD_EXCLUDE;
}

}  // namespace bl
