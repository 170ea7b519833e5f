#include "wud_platform/bl/logic_environment.h"

#include <chrono>
#include <thread>

#include "platform/tessel/root.h"
#include "qon/exception.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/host.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/message_dispatcher.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

LogicEnvironment::LogicEnvironment(qon::IServiceLocator* locator,
                                   std::shared_ptr<SignalHub> signals, BlCore* core,
                                   std::shared_ptr<IMessageDispatcher> dispatcher)
    : m_locator(MakePatientLocator(locator)),
      m_tasks(MakePatientTaskManager(*this)),
      m_signals(std::move(signals)),
      m_dispatcher(std::move(dispatcher)),
      m_core(core, [isUsed = m_isCoreUsed](BlCore*) { *isUsed = false; }) {}

LogicEnvironment::~LogicEnvironment() = default;

std::shared_ptr<BlCore> LogicEnvironment::Core() const {
  std::shared_lock lock(m_lock);
  return m_core;
}

void LogicEnvironment::ForgetCore() {
  m_hasCoreEnded = true;
  std::scoped_lock lock(m_lock);
  m_core = nullptr;
}

void LogicEnvironment::WaitForUsersOfCore() const {
  // A caller who never comes back must not keep the product from ending.
  constexpr int kLongestWait = 5'000;
  for (int waited = 0; *m_isCoreUsed && waited < kLongestWait; ++waited) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

qon::objptr_t<qon::IEnvironment> LogicEnvironment::GetEnvironment() const {
  return qon::GetInterface<qon::IEnvironment>(m_locator.Get());
}

qon::objptr_t<IScheduler> LogicEnvironment::GetScheduler() const {
  const auto core = Core();
  auto scheduler = core ? core->QueryService<IScheduler>() : nullptr;
  qon::Check(bool(scheduler), "logic_environment", 56);
  return scheduler;
}

qon::result_t LogicEnvironment::SendMessage(std::uint32_t messageClass, std::uint32_t messageId,
                                            tessel::MessageBuffer buffer) const {
  tessel::IRoot* root = g_root;
  // Only names the sender. Not held: the message may be what ends the core.
  BlCore* sender = Core().get();
  return root ? root->SendMessage({messageClass, messageId, buffer, sender}) : qon::eUnexpected;
}

}  // namespace bl
