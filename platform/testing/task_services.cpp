/*
 * Lets code written against the newer task interfaces work on an ITaskManager. TaskServices looks
 * tasks up by name and hands out small objects that keep the name and a reference to the task
 * manager. Calls on those objects become profile calls, and their results go back to the caller.
 * No task state is cached here, so what is read is what the task manager holds at that moment.
 */
#include "platform/testing/task_services.h"

#include "platform/product/tasks.h"
#include "platform/tessel/structure.h"
#include "platform/windows/clock.h"

namespace fake {
namespace {

using product::OnDemandTaskConfig;
using qon::result_t;
using tessel::ITaskManager;
using tessel::TaskRequest;

class MonitoringTask final : public qon::Object<product::IMonitoringTask> {
 public:
  MonitoringTask(ITaskManager& tasks, std::u16string name)
      : m_tasks(tasks), m_name(std::move(name)) {}

  result_t AllowStart() override { return m_tasks.EnableProfile(m_name, true, true); }
  result_t DenyStart() override { return m_tasks.EnableProfile(m_name, false, true); }
  // The flag starts at zero, so a failed query that leaves it alone reports the start as not
  // allowed; callers must look at the result to tell the two apart.
  result_t IsStartAllowed(bool& allowed) override {
    std::uint32_t enabled = 0;
    const result_t result = m_tasks.IsProfileEnabled(m_name, enabled);
    allowed = enabled != 0;
    return result;
  }
  result_t Start(std::uint32_t) override {
    return m_tasks.SetProfileState(m_name, TaskRequest::kStart);
  }
  result_t Stop(std::uint32_t) override {
    return m_tasks.SetProfileState(m_name, TaskRequest::kStop);
  }

  result_t GetSettings(qon::anyptr_t& settings) override {
    tessel::cProfileBase profile;
    // The settings are handed over even when the read fails; they are then whatever the fresh
    // local profile holds.
    const result_t result = m_tasks.GetProfileInfo(m_name, profile);
    settings = profile.m_cfg.m_settings;
    return result;
  }
  result_t SetSettings(const qon::anyptr_t& settings, std::int32_t) override {
    return m_tasks.SetProfileInfo(m_name, settings);
  }
  result_t GetDefaultSettings(qon::anyptr_t& settings) override {
    tessel::cCfg configuration;
    const result_t result =
        m_tasks.GetSettingsByLevel(m_name, tessel::kSettingsRecommended, false, configuration);
    settings = configuration.m_settings;
    return result;
  }

 private:
  ITaskManager& m_tasks;
  const std::u16string m_name;
};

class OnDemandTask final : public qon::Object<product::IOnDemandTask> {
 public:
  OnDemandTask(ITaskManager& tasks, std::u16string name)
      : m_tasks(tasks), m_name(std::move(name)) {}

  result_t GetStatistics(qon::RecordRef statistics) override {
    tessel::cProfileBase profile;
    const result_t result = m_tasks.GetProfileInfo(m_name, profile, ITaskManager::kWithoutSettings);
    return result < 0 ? result : tessel::Assign(statistics, profile.m_statistics);
  }
  result_t GetRunStatistics(product::RunStatistics& statistics) override {
    tessel::cProfileTree profile;
    const result_t result = m_tasks.GetProfileInfo(m_name, profile, ITaskManager::kWithoutSettings);
    if (result < 0) return result;
    // Windows file times count 100-nanosecond ticks from 1601, and this is 1970 in them. The state
    // time is in seconds and is widened to 64 bits before the multiplication, so that the product
    // fits. A state entered 5 seconds ago gives a duration of 50'000'000.
    constexpr std::uint64_t kUnixEpoch = 116444736000000000;
    const std::uint64_t began = kUnixEpoch + std::uint64_t{profile.stateTime} * 10'000'000;
    statistics = {};
    statistics.duration = windows::GetSystemTimeAsFileTime() - began;
    return result;
  }

 private:
  ITaskManager& m_tasks;
  const std::u16string m_name;
};

class TaskServices final
    : public qon::Object<product::IMonitoringTaskManager, product::IOnDemandTaskManager> {
 public:
  explicit TaskServices(ITaskManager& tasks) : m_tasks(tasks) {}

  // The query only proves that the profile exists: a disabled task gets its object too. Detach
  // passes the reference on to the caller, who must release it. On failure the caller's pointer is
  // left as it was.
  result_t GetTask(const std::u16string& name, product::IMonitoringTask** task) override {
    std::uint32_t enabled = 0;
    const result_t result = m_tasks.IsProfileEnabled(name, enabled);
    if (result >= 0) *task = qon::MakeObject<MonitoringTask>(m_tasks, name).Detach();
    return result;
  }
  result_t GetTaskNames(std::vector<std::u16string>& names) override {
    tessel::cProfileTree protection;
    const result_t result = m_tasks.GetProfileInfo(tessel::profile::kProtection, protection,
                                                   ITaskManager::kWithoutSettings);
    // Cleared on failure too, so no old names remain. Only direct children of the profile are
    // listed, not those deeper in the tree.
    names.clear();
    for (const auto& task : protection.children) names.push_back(task.name);
    return result;
  }
  result_t GetTask(const std::u16string& name, product::IOnDemandTask** task) override {
    std::uint32_t enabled = 0;
    const result_t result = m_tasks.IsProfileEnabled(name, enabled);
    if (result >= 0) *task = qon::MakeObject<OnDemandTask>(m_tasks, name).Detach();
    return result;
  }
  result_t GetTaskConfig(const std::u16string& name, OnDemandTaskConfig& config) override {
    tessel::cProfileBase profile;
    const result_t result = m_tasks.GetProfileInfo(name, profile);
    if (result < 0) return result;
    // The second part of the account comes back empty. Members not named here return to their
    // defaults, and a failed read leaves the caller's configuration alone.
    config = {.schedule = qon::anyptr_t(profile.m_cfg.schedule),
              .account = {profile.m_cfg.runAs, {}},
              .settings = profile.m_cfg.m_settings};
    return qon::sOk;
  }
  result_t SetTaskConfig(const std::u16string& name, const OnDemandTaskConfig& config) override {
    result_t result = qon::sOk;
    // The account is one field of the stored configuration, so the rest is read first and written
    // back with it. The steps stop at the first failure, and parts already written stay. With no
    // option set nothing is called and the result is success.
    if (config.options & config.kAccount) {
      tessel::cCfg stored;
      result = m_tasks.GetProfileInfo(name, stored);
      stored.runAs = config.account.first;
      if (result >= 0) result = m_tasks.SetProfileInfo(name, stored);
    }
    if (result >= 0 && (config.options & config.kSchedule)) {
      result = m_tasks.SetProfileInfo(name, config.schedule);
    }
    if (result >= 0 && (config.options & config.kSettings)) {
      result = m_tasks.SetProfileInfo(name, config.settings);
    }
    return result;
  }

 private:
  ITaskManager& m_tasks;
};

}  // namespace

void ServeTasks(Host& host, tessel::ITaskManager& tasks) {
  // One object serves both interfaces; its GetTask overloads differ in the type of the pointer
  // they fill.
  const auto services = qon::MakeObject<TaskServices>(tasks);
  host.Register<product::IMonitoringTaskManager>(services);
  host.Register<product::IOnDemandTaskManager>(services);
}

}  // namespace fake
