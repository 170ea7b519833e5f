// What every component receives when it is made: the way to the events, the messages, the host and
// the core.
#pragma once

#include <atomic>
#include <memory>
#include <shared_mutex>

#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"
#include "platform/tessel/message.h"
#include "qon/object.h"

namespace tessel {
struct ITaskManager;
}

namespace bl {

class BlCore;
struct IMessageDispatcher;
struct IScheduler;
struct SignalHub;

struct ILogicEnvironment : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x12ACD425;
};

class LogicEnvironment final : public qon::Object<ILogicEnvironment> {
 public:
  static constexpr qon::ClassId clsid = 0x5AE82666;

  LogicEnvironment(qon::IServiceLocator* locator, std::shared_ptr<SignalHub> signals, BlCore* core,
                   std::shared_ptr<IMessageDispatcher> dispatcher);
  ~LogicEnvironment() override;

  SignalHub& Signals() const { return *m_signals; }
  IMessageDispatcher& Dispatcher() const { return *m_dispatcher; }
  // The host's root locator. It finds the module's published components as well.
  qon::IServiceLocator* GetServiceLocator() const { return m_locator.Get(); }
  // Null once the core has ended: a host that kept a factory can outlive it. The core's destruction
  // waits for whoever holds what this answers, so hold it for the length of a call.
  std::shared_ptr<BlCore> Core() const;
  void ForgetCore();
  bool HasCoreEnded() const { return m_hasCoreEnded; }
  void WaitForUsersOfCore() const;

  // Expands "%ProductRoot%" and its like; throws when the host has no such service.
  qon::objptr_t<qon::IEnvironment> GetEnvironment() const;
  // Refuses everything once the core has ended.
  tessel::ITaskManager& GetTM() const { return *m_tasks; }
  // Throws when there is none.
  qon::objptr_t<IScheduler> GetScheduler() const;

  // To everybody who listens, in this thread. Answers a code of the older framework.
  qon::result_t SendMessage(std::uint32_t messageClass, std::uint32_t messageId,
                            tessel::MessageBuffer buffer = {}) const;

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const std::unique_ptr<tessel::ITaskManager> m_tasks;
  const std::shared_ptr<SignalHub> m_signals;
  const std::shared_ptr<IMessageDispatcher> m_dispatcher;
  // Shared with those who hold the core, who may outlive this.
  const std::shared_ptr<std::atomic<bool>> m_isCoreUsed = std::make_shared<std::atomic<bool>>(true);
  std::atomic<bool> m_hasCoreEnded{false};
  mutable std::shared_mutex m_lock;  // guards the next, which everybody reads
  std::shared_ptr<BlCore> m_core;
};

}  // namespace bl
