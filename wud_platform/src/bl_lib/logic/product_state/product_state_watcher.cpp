#include "product_state_watcher.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/task_names.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<ProductStateWatcher>(0x08641892);

ProductStateWatcher::ProductStateWatcher(LogicEnvironment& environment)
    : Logic(environment, "ProductStateWatcher") {
  SubscribeMessage(tessel::kTaskMessageClass, tessel::kTaskStateChanged,
                   &ProductStateWatcher::OnTaskStateMessage, MessageTarget::kMessageSource);
}

result_t ProductStateWatcher::GetState(ProtectionStartupState& state) {
  state = m_state;
  QON_TRACE(Tracer(), 700) << "Responded to state request: " << state;
  return qon::sOk;
}

void ProductStateWatcher::OnTaskStateMessage(const tessel::cProfileBase& task) {
  if (m_state != ProtectionStartupState::kUnknown || task.name != tessel::profile::kProtection) {
    return;
  }
  if (task.state == tessel::kTaskRunning) SetState(ProtectionStartupState::kRunning);
  if (task.state == tessel::kTaskRunningFaulty) SetState(ProtectionStartupState::kRunningFaulty);
}

void ProductStateWatcher::SetState(ProtectionStartupState state) {
  // Of two first reports at once, one tells and the other counts.
  if (m_state.exchange(state) != ProtectionStartupState::kUnknown) return;
  FireAsync([this, state] {
    QON_TRACE(Tracer(), 700) << "Notified state change: " << state;
    NotifySinks(&IProtectionStartupEvents::OnProtectionStarted, state);
  });
}

}  // namespace bl
