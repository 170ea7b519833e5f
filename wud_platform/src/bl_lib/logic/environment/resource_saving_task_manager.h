// Decides whether a task may run now. Whoever watches the machine (its battery, its user, its
// network) enables a mode of his own here; a start that an enabled mode objects to is refused, a
// task that runs is stopped, and both are made up for once nobody objects any more, scheduled runs
// also after a restart of the product.
#pragma once

#include <compare>
#include <map>
#include <optional>

#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::resource_saving_modes {

class ResourceSavingTaskManager final : public Logic<IResourceSavingTaskManager> {
 public:
  ResourceSavingTaskManager(LogicEnvironment& environment,
                            const qon::objptr_t<IPersistentStorage>& storage);

  result_t SetSuppressState(const std::string& taskType, std::uint32_t state) override;
  Connection SubscribeForceRun(ForceRun decider) override;
  Connection SubscribeTaskSuppressed(Suppressed handler) override;

  result_t EnableMode(const std::string& mode) override;
  result_t DisableMode(const std::string& mode) override;

  result_t Suppress(const std::string& mode, const std::string& taskName,
                    result_t cancelReason) override;
  result_t Unsuppress(const std::string& mode, const std::string& taskName) override;
  result_t SetModeTaskTypes(const std::string& mode, const std::vector<SuppressedTaskType>& types,
                            result_t cancelReason) override;
  result_t SetScheduledTaskTypes(const std::string& mode, const std::vector<std::string>& types,
                                 result_t cancelReason) override;
  result_t GetScheduledTaskTypes(const std::string& mode, std::vector<std::string>& types) override;
  result_t SetManualTaskTypes(const std::string& mode, const std::vector<std::string>& types,
                              result_t cancelReason) override;
  result_t GetManualTaskTypes(const std::string& mode, std::vector<std::string>& types) override;
  result_t GetSuppressingModes(const std::string& taskType, const std::string& taskName,
                               bool isManual, std::set<std::string>& modes) override;
  result_t KeepEarlyRun(const tessel::cProfileBase& task, qon::RecordRef schedule) override;
  result_t StartScheduled(const std::string& taskName) override;

 private:
  using Names = std::set<std::string>;
  struct Mode {
    bool isEnabled = false;
    Names taskNames;  // of scheduled starts
    Names manualTypes;
    Names scheduledTypes;
    result_t cancelReason = qon::sOk;
  };
  struct Task {
    std::string type;
    std::string name;
    friend auto operator<=>(const Task&, const Task&) = default;
  };
  struct Run {
    bool isScheduled = false;
    bool isStoppedHere = false;
  };
  using Schedule = std::optional<tessel::cTaskSchedule>;  // none for a manual start

  result_t OnTaskStart(const tessel::cProfileBase& profile, qon::RecordRef parameters);
  void OnTaskPreprocessed(const tessel::cProfileBase& profile, qon::RecordRef, result_t);
  bool OnScheduledTaskStart(const tessel::cProfileBase& profile, qon::RecordRef schedule);
  void OnScheduledTaskStartDone(const tessel::cProfileBase& profile, qon::RecordRef schedule,
                                bool isAllowed);
  void OnProfileModified(const tessel::cProfileBase& profile);
  void OnTaskStateChanged(const tessel::cProfileBase& profile);
  void OnStartupDelayed();
  void RecallPutOffRuns();
  void KeepPutOffRuns();

  static Task TaskOf(const tessel::cProfileBase& profile);
  result_t CheckStart(const Task& task, bool isManual);
  result_t CheckType(const std::string& type, bool isManual) const;
  result_t CheckName(const std::string& name) const;

  result_t SwitchMode(const std::string& name, bool on);
  result_t SetTypes(const std::string& mode, Names Mode::*kind,
                    const std::vector<std::string>& types, result_t cancelReason);
  result_t GetTypes(const std::string& mode, Names Mode::*kind,
                    std::vector<std::string>& types) const;

  std::vector<Task> RunsToJudge() const;
  void ApplyModes(TaskLaunch launch);
  // These are false when the task manager has refused what a task has to do.
  bool JudgeRuns(TaskLaunch launch);
  bool ApplyModesTo(const Task& task, TaskLaunch launch);
  bool Stop(const Task& task);
  bool StartAgain(const Task& task);
  void TryPendingStart(const Task& task);
  bool MayRunBySchedule(const std::string& name, tessel::cTaskSchedule schedule);
  result_t RunPendingStart(const Task& task);
  result_t RequestStart(const std::string& name, bool isScheduled, std::uint32_t timeout = 0);
  result_t RequestState(const std::string& name, tessel::TaskRequest request,
                        std::uint32_t timeout = 0);

  const StoredValue<std::u16string> m_putOffRuns;  // scheduled ones: a name on each line

  // Guards the following. It is held while tasks are started and stopped, too: else two decisions
  // about a task could reach it in the wrong order, and it would stay stopped.
  mutable std::recursive_mutex m_decisions;
  std::map<std::string, Mode> m_modes;
  std::map<std::string, std::uint32_t> m_suppressStates;  // by task type
  std::map<Task, Run> m_runs;
  std::map<Task, Schedule> m_pendingStarts;
  std::set<Task> m_startsUnderWay;       // of pending ones, until they succeed
  std::map<Task, Schedule> m_earlyRuns;  // they become pending with the delayed start
  Names m_scheduledRuns;
  Names m_scheduledRestarts;  // requested here, until the host asks about them or they run
  bool m_isStarted = false;   // until then the runs that were put off before are still kept

  Signal<bool(const std::string&, const std::string&), AnyTrue> m_forceRun;
  Signal<void(const std::string&, const std::string&)> m_onSuppressed;

  RetriedStep m_judgeAgain;  // ends first
};

}  // namespace bl::resource_saving_modes
