#include "wud_platform/bl/logic_environment.h"

#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

LogicEnvironment::LogicEnvironment(qon::IServiceLocator* locator,
                                   std::shared_ptr<SignalHub> signals, BlCore* core,
                                   std::shared_ptr<IMessageDispatcher> dispatcher)
    : m_locator(locator),
      m_signals(std::move(signals)),
      m_dispatcher(std::move(dispatcher)),
      m_core(core) {}

LogicEnvironment::~LogicEnvironment() = default;

qon::objptr_t<qon::IEnvironment> LogicEnvironment::GetEnvironment() const {
  return qon::GetInterface<qon::IEnvironment>(m_locator);
}

tessel::ITaskManager* LogicEnvironment::GetTM() const {
  BlCore* core = m_core;
  return core ? core->TaskManager() : nullptr;
}

qon::objptr_t<IScheduler> LogicEnvironment::GetScheduler() const {
  BlCore* core = m_core;
  auto scheduler = core ? core->QueryService<IScheduler>() : nullptr;
  qon::Check(bool(scheduler), "logic_environment", 56);
  return scheduler;
}

qon::result_t LogicEnvironment::SendMessage(std::uint32_t messageClass, std::uint32_t messageId,
                                            tessel::MessageBuffer buffer) const {
  tessel::IRoot* root = g_root;
  return root ? root->SendMessage({messageClass, messageId, buffer, m_core}) : qon::eUnexpected;
}

}  // namespace bl
