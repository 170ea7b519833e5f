#include "wud_platform/bl/host.h"

#include "platform/qon/thread_pool.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_environment.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using qon::result_t;

class PatientTimer final : public qon::Object<qon::ITimer> {
 public:
  explicit PatientTimer(qon::objptr_t<qon::ITimer> timer) : m_timer(std::move(timer)) {}
  result_t RunOnce(qon::ITask* task, std::uint32_t milliseconds) override {
    return TryThreeTimes([&] { return m_timer->RunOnce(task, milliseconds); });
  }
  result_t RunPeriodic(qon::ITask* task, std::uint32_t milliseconds) override {
    return TryThreeTimes([&] { return m_timer->RunPeriodic(task, milliseconds); });
  }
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
    qon::objptr_t<qon::IFrameworkThreadPool> pool;
    const result_t result =
        TryThreeTimes([&] { return m_factory->Create(options, name, pool.Ref()); });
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
    const result_t result = Object::QueryInterface(id, out);
    return qon::QON_SUCCEEDED(result) ? result : m_host->QueryInterface(id, out);
  }
  result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override {
    if (id == qon::ITimer::iid) return Find<PatientTimer, qon::ITimer>(clsid, out);
    if (id == qon::IThreadPoolFactory::iid) {
      return Find<PatientPoolFactory, qon::IThreadPoolFactory>(clsid, out);
    }
    return TryThreeTimes([&] { return m_host->GetService(id, clsid, out); });
  }

 private:
  template <class Patient, class Service>
  result_t Find(qon::ClassId clsid, void** out) {
    qon::objptr_t<Service> service;
    const result_t result =
        TryThreeTimes([&] { return m_host->GetService(Service::iid, clsid, service.RefVoid()); });
    if (service) *out = static_cast<Service*>(qon::MakeObject<Patient>(service).Detach());
    return result;
  }

  const qon::objptr_t<qon::IServiceLocator> m_host;
};

tessel::ITaskManager* FindTaskManager(const LogicEnvironment& environment) {
  const auto core = environment.Core();
  return core ? core->TaskManager() : nullptr;
}

}  // namespace

qon::objptr_t<qon::IServiceLocator> MakePatientLocator(qon::IServiceLocator* host) {
  return qon::MakeObject<PatientLocator>(host);
}

template <class Call>
result_t PatientTaskManager::AskOnce(const Call& call) const {
  // The core is not held: the call may be what ends it.
  tessel::ITaskManager* const host = FindTaskManager(m_environment);
  return host ? call(*host) : qon::eNotReady;
}

template <class Call>
result_t PatientTaskManager::Ask(const Call& call) const {
  return TryThreeTimes([&] { return AskOnce(call); });
}

result_t PatientTaskManager::Start(std::uint32_t mode) {
  return AskOnce([&](ITaskManager& host) { return host.Start(mode); });
}
result_t PatientTaskManager::GetProfileInfo(const Name& name, qon::RecordRef record,
                                            Extent extent) {
  return Ask([&](ITaskManager& host) { return host.GetProfileInfo(name, record, extent); });
}
result_t PatientTaskManager::SetProfileInfo(const Name& name, qon::RecordRef record,
                                            Object* requester, bool keepTask) {
  return Ask(
      [&](ITaskManager& host) { return host.SetProfileInfo(name, record, requester, keepTask); });
}
result_t PatientTaskManager::GetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                                                qon::RecordRef record) {
  return Ask(
      [&](ITaskManager& host) { return host.GetSettingsByLevel(name, level, flag, record); });
}
result_t PatientTaskManager::SetSettingsByLevel(const Name& name, std::int32_t level, bool flag,
                                                qon::RecordRef settings) {
  return Ask(
      [&](ITaskManager& host) { return host.SetSettingsByLevel(name, level, flag, settings); });
}
result_t PatientTaskManager::EnableProfile(const Name& name, bool enable, bool store,
                                           Object* requester) {
  return Ask(
      [&](ITaskManager& host) { return host.EnableProfile(name, enable, store, requester); });
}
result_t PatientTaskManager::IsProfileEnabled(const Name& name, std::uint32_t& enabled) {
  return Ask([&](ITaskManager& host) { return host.IsProfileEnabled(name, enabled); });
}
result_t PatientTaskManager::CloneProfile(const Name& source, qon::RecordRef profile,
                                          std::uint32_t flags, Object* requester) {
  return Ask(
      [&](ITaskManager& host) { return host.CloneProfile(source, profile, flags, requester); });
}
result_t PatientTaskManager::DeleteProfile(const Name& name, std::uint32_t flags) {
  return Ask([&](ITaskManager& host) { return host.DeleteProfile(name, flags); });
}
result_t PatientTaskManager::SetProfileState(const Name& name, Request request, Object* requester,
                                             std::uint32_t timeout, std::uint32_t* taskId) {
  const auto set = [&](ITaskManager& host) {
    return host.SetProfileState(name, request, requester, timeout, taskId);
  };
  return request == Request::kStart ? AskOnce(set) : Ask(set);
}
result_t PatientTaskManager::CreateTask(std::uint32_t& taskId, const Name& name,
                                        std::uint32_t flags, Object* requester) {
  return Ask([&](ITaskManager& host) { return host.CreateTask(taskId, name, flags, requester); });
}
result_t PatientTaskManager::SetTaskState(std::uint32_t taskId, Request request, Object* requester,
                                          std::uint32_t timeout) {
  const auto set = [&](ITaskManager& host) {
    return host.SetTaskState(taskId, request, requester, timeout);
  };
  return request == Request::kStart ? AskOnce(set) : Ask(set);
}
result_t PatientTaskManager::GetTaskInfo(std::uint32_t taskId, qon::RecordRef record) {
  return Ask([&](ITaskManager& host) { return host.GetTaskInfo(taskId, record); });
}
result_t PatientTaskManager::SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) {
  return Ask([&](ITaskManager& host) { return host.SetTaskFlags(taskId, flags); });
}
result_t PatientTaskManager::AskAction(std::uint32_t taskId, std::uint32_t actionId,
                                       qon::RecordRef request) {
  return AskOnce([&](ITaskManager& host) { return host.AskAction(taskId, actionId, request); });
}
result_t PatientTaskManager::AskOsRestart(std::uint32_t taskId, std::uint32_t flags,
                                          qon::RecordRef request) {
  return AskOnce([&](ITaskManager& host) { return host.AskOsRestart(taskId, flags, request); });
}
result_t PatientTaskManager::GetService(Object* owner, std::string_view name, Object** service) {
  return Ask([&](ITaskManager& host) { return host.GetService(owner, name, service); });
}
result_t PatientTaskManager::ReleaseService(Object* service) {
  return Ask([&](ITaskManager& host) { return host.ReleaseService(service); });
}
result_t PatientTaskManager::Exit(std::uint32_t reason) {
  return AskOnce([&](ITaskManager& host) { return host.Exit(reason); });
}

}  // namespace bl
