/*
 * Stands between the module's components and the host, and repeats calls that the host refuses for
 * the moment. A component starts from the locator, which wraps the timer and the thread pool
 * factory as it finds them; the factory in turn wraps each pool it creates, so the retries reach
 * down to the single task. The task manager is a separate wrapper: it keeps no pointer to the
 * host's own one but looks it up through the core at each attempt. Calls that start a task, ask
 * for an action or a restart, or exit are passed on once, whatever the answer.
 */
#include "wud_platform/bl/host.h"

#include "platform/qon/thread_pool.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using qon::result_t;

// Passes the caller's task pointer on unchanged, so the host knows a task by the same address in
// RunOnce, Cancel and Stop. Cancel and Stop are repeated too: a refusal there would leave a task
// set that its owner believes gone.
class PatientTimer final : public qon::Object<qon::ITimer> {
 public:
  explicit PatientTimer(qon::objptr_t<qon::ITimer> timer) : m_timer(std::move(timer)) {}
  result_t RunOnce(qon::ITask* task, std::uint32_t milliseconds) override {
    return TryThreeTimes([&] { return m_timer->RunOnce(task, milliseconds); });
  }
  result_t RunPeriodic(qon::ITask* task, std::uint32_t milliseconds) override {
    return TryThreeTimes([&] { return m_timer->RunPeriodic(task, milliseconds); });
  }
  // Passed on once, like GetPending of the pool: the host's first answer is the result.
  result_t Unused() override { return m_timer->Unused(); }
  result_t Cancel(qon::ITask* task) override {
    return TryThreeTimes([&] { return m_timer->Cancel(task); });
  }
  result_t Stop(qon::ITask* task) override {
    return TryThreeTimes([&] { return m_timer->Stop(task); });
  }

 private:
  const qon::objptr_t<qon::ITimer> m_timer;
};

class PatientPool final : public qon::Object<qon::IFrameworkThreadPool> {
 public:
  explicit PatientPool(qon::objptr_t<qon::IFrameworkThreadPool> pool) : m_pool(std::move(pool)) {}
  result_t Submit(qon::ITask* task, std::uint32_t argument) override {
    return TryThreeTimes([&] { return m_pool->Submit(task, argument); });
  }
  result_t Stop() override {
    return TryThreeTimes([&] { return m_pool->Stop(); });
  }
  result_t GetPending() override { return m_pool->GetPending(); }

 private:
  const qon::objptr_t<qon::IFrameworkThreadPool> m_pool;
};

class PatientPoolFactory final : public qon::Object<qon::IThreadPoolFactory> {
 public:
  explicit PatientPoolFactory(qon::objptr_t<qon::IThreadPoolFactory> factory)
      : m_factory(std::move(factory)) {}
  result_t Create(const qon::ThreadPoolOptions& options, const char* name,
                  qon::IFrameworkThreadPool** out) override {
    // Kept apart from `out`, so that the caller gets the wrapper and not the host's bare pool,
    // whose calls nobody would repeat.
    qon::objptr_t<qon::IFrameworkThreadPool> pool;
    const result_t result =
        TryThreeTimes([&] { return m_factory->Create(options, name, pool.Ref()); });
    // After a failure `out` is left as it was. Detach hands the wrapper's one reference over to
    // the caller.
    if (qon::QON_SUCCEEDED(result)) *out = qon::MakeObject<PatientPool>(pool).Detach();
    return result;
  }

 private:
  const qon::objptr_t<qon::IThreadPoolFactory> m_factory;
};

class PatientLocator final : public qon::Object<qon::IServiceLocator> {
 public:
  explicit PatientLocator(qon::IServiceLocator* host) : m_host(host) {}

  // The host's locator has other faces.
  result_t QueryInterface(qon::InterfaceId id, void** out) override {
    // Its own interfaces come first, so that a query for the locator gives this wrapper and not
    // the host's. Whatever the host answers instead is handed out bare, and calls on it are not
    // repeated.
    const result_t result = Object::QueryInterface(id, out);
    return qon::QON_SUCCEEDED(result) ? result : m_host->QueryInterface(id, out);
  }
  result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override {
    // Only the interface decides about the wrapping; the class is passed on to the host as it is.
    // A further service that needs patience takes a wrapper class and a line here.
    if (id == qon::ITimer::iid) return Find<PatientTimer, qon::ITimer>(clsid, out);
    if (id == qon::IThreadPoolFactory::iid) {
      return Find<PatientPoolFactory, qon::IThreadPoolFactory>(clsid, out);
    }
    // Only the search is repeated here. The service itself comes unwrapped.
    return TryThreeTimes([&] { return m_host->GetService(id, clsid, out); });
  }

 private:
  // Makes a new wrapper at each search, so two searches for one service give different addresses,
  // and these can't tell whether it is the same service.
  template <class Patient, class Service>
  result_t Find(qon::ClassId clsid, void** out) {
    qon::objptr_t<Service> service;
    const result_t result =
        TryThreeTimes([&] { return m_host->GetService(Service::iid, clsid, service.RefVoid()); });
    // Goes by the pointer, not by the result, so no wrapper is ever made around null. The cast
    // matters because `out` is untyped: the caller reads the address as a Service, and it must be
    // that of this base and not of the whole object.
    if (service) *out = static_cast<Service*>(qon::MakeObject<Patient>(service).Detach());
    return result;
  }

  const qon::objptr_t<qon::IServiceLocator> m_host;
};

// Refuses everything once the core has ended.
class PatientTaskManager final : public tessel::ITaskManager {
 public:
  using Name = tessel::ProfileName;
  using Request = tessel::TaskRequest;

  explicit PatientTaskManager(const LogicEnvironment& environment) : m_environment(environment) {}

  // Made once: a start that is refused goes back to the caller, who decides about another.
  result_t Start(std::uint32_t mode) override { return Once(&ITaskManager::Start, mode); }
  result_t GetProfileInfo(const Name& name, qon::RecordRef record, Extent extent) override {
    return Ask(&ITaskManager::GetProfileInfo, name, record, extent);
  }
  result_t SetProfileInfo(const Name& name, qon::RecordRef record, Object* requester,
                          bool keepTask) override {
    return Ask(&ITaskManager::SetProfileInfo, name, record, requester, keepTask);
  }
  result_t GetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                              qon::RecordRef record) override {
    return Ask(&ITaskManager::GetSettingsByLevel, name, level, flag, record);
  }
  result_t SetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                              qon::RecordRef settings) override {
    return Ask(&ITaskManager::SetSettingsByLevel, name, level, flag, settings);
  }
  result_t EnableProfile(const Name& name, bool enable, bool store, Object* requester) override {
    return Ask(&ITaskManager::EnableProfile, name, enable, store, requester);
  }
  result_t IsProfileEnabled(const Name& name, std::uint32_t& enabled) override {
    return Ask(&ITaskManager::IsProfileEnabled, name, enabled);
  }
  result_t CloneProfile(const Name& source, qon::RecordRef profile, std::uint32_t flags,
                        Object* requester) override {
    return Ask(&ITaskManager::CloneProfile, source, profile, flags, requester);
  }
  result_t DeleteProfile(const Name& name, std::uint32_t flags) override {
    return Ask(&ITaskManager::DeleteProfile, name, flags);
  }
  result_t SetProfileState(const Name& name, Request request, Object* requester,
                           std::uint32_t timeout, std::uint32_t* taskId) override {
    // The request decides, not the method. If the host answers eLocked, a kStop reaches it three
    // times and a kStart once, and the caller gets eLocked in both cases. SetTaskState keeps the
    // same rule.
    return request == Request::kStart
               ? Once(&ITaskManager::SetProfileState, name, request, requester, timeout, taskId)
               : Ask(&ITaskManager::SetProfileState, name, request, requester, timeout, taskId);
  }
  result_t CreateTask(std::uint32_t& taskId, const Name& name, std::uint32_t flags,
                      Object* requester) override {
    return Ask(&ITaskManager::CreateTask, taskId, name, flags, requester);
  }
  result_t SetTaskState(std::uint32_t taskId, Request request, Object* requester,
                        std::uint32_t timeout) override {
    return request == Request::kStart
               ? Once(&ITaskManager::SetTaskState, taskId, request, requester, timeout)
               : Ask(&ITaskManager::SetTaskState, taskId, request, requester, timeout);
  }
  result_t GetTaskInfo(std::uint32_t taskId, qon::RecordRef record) override {
    return Ask(&ITaskManager::GetTaskInfo, taskId, record);
  }
  result_t SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) override {
    return Ask(&ITaskManager::SetTaskFlags, taskId, flags);
  }
  result_t AskAction(std::uint32_t taskId, std::uint32_t actionId,
                     qon::RecordRef request) override {
    // Not repeated, even when the host says it is busy; the same holds for AskOsRestart.
    return Once(&ITaskManager::AskAction, taskId, actionId, request);
  }
  result_t AskOsRestart(std::uint32_t taskId, std::uint32_t flags,
                        qon::RecordRef request) override {
    return Once(&ITaskManager::AskOsRestart, taskId, flags, request);
  }
  result_t GetService(Object* owner, std::string_view name, Object** service) override {
    return Ask(&ITaskManager::GetService, owner, name, service);
  }
  result_t ReleaseService(Object* service) override {
    return Ask(&ITaskManager::ReleaseService, service);
  }
  result_t Exit(std::uint32_t reason) override { return Once(&ITaskManager::Exit, reason); }

 private:
  // The core is not held: the call may be what ends it.
  ITaskManager* FindHost() const {
    // Null once the core has ended, which Once turns into eNotReady. Don't keep the result: it is
    // good for the one call at hand.
    const auto core = m_environment.Core();
    return core ? core->TaskManager() : nullptr;
  }
  // The parameters are deduced from the method and the arguments from the call, each on its own,
  // so the two need not match exactly. References such as `enabled` still reach the caller's
  // variable.
  template <class... Parameters, class... Arguments>
  result_t Once(result_t (ITaskManager::*call)(Parameters...), Arguments&&... arguments) const {
    ITaskManager* const host = FindHost();
    return host ? (host->*call)(arguments...) : qon::eNotReady;
  }
  template <class... Parameters, class... Arguments>
  result_t Ask(result_t (ITaskManager::*call)(Parameters...), Arguments&&... arguments) const {
    // Each attempt runs Once in full and so looks for the host again; a core that ends between two
    // attempts is noticed. The arguments are passed as lvalues and never moved from, since the
    // next attempt needs them whole.
    return TryThreeTimes([&] { return Once(call, arguments...); });
  }

  // Not owned: the environment must outlive this object.
  const LogicEnvironment& m_environment;
};

}  // namespace

qon::objptr_t<qon::IServiceLocator> MakePatientLocator(qon::IServiceLocator* host) {
  return qon::MakeObject<PatientLocator>(host);
}

std::unique_ptr<tessel::ITaskManager> MakePatientTaskManager(const LogicEnvironment& environment) {
  return std::make_unique<PatientTaskManager>(environment);
}

}  // namespace bl
