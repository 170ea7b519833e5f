#include "resource_saving_task_manager.h"

#include <algorithm>
#include <sstream>

#include "qon/tessel_result.h"
#include "qon/utf.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl::resource_saving_modes {
namespace {

constexpr std::uint32_t kPauseInsteadOfStop = 1;

// By a mode.
bool IsHeldBack(result_t answer) { return !qon::QON_SUCCEEDED(answer); }

bool IsRunning(std::uint32_t state) {
  return state == tessel::kTaskStarting || state == tessel::kTaskRunning ||
         state == tessel::kTaskResuming || state == tessel::kTaskRunningFaulty;
}

bool HasEnded(std::uint32_t state) {
  return IsTaskOver(state) || state == tessel::kTaskPaused || state == tessel::kTaskPausing ||
         state == tessel::kTaskStopping;
}

// What is done for one task may change the map.
template <class Task, class Value>
std::vector<Task> TasksOf(const std::map<Task, Value>& map) {
  std::vector<Task> tasks;
  for (const auto& [task, value] : map) tasks.push_back(task);
  return tasks;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ResourceSavingTaskManager, IPersistentStorage>(0x6E2315E1);

ResourceSavingTaskManager::ResourceSavingTaskManager(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "RSTM"),
      m_putOffRuns(storage, "RSTM", "PutOffRuns"),
      m_judgeAgain(MakeRetriedStep([this] {
        std::scoped_lock lock(m_decisions);
        return JudgeRuns(TaskLaunch::kBoth) ? qon::sOk : qon::eNotReady;
      })) {
  Connect(Signals().OnTaskStart, &ResourceSavingTaskManager::OnTaskStart);
  Connect(Signals().OnTaskPreprocessed, &ResourceSavingTaskManager::OnTaskPreprocessed);
  Connect(Signals().OnScheduledTaskStart, &ResourceSavingTaskManager::OnScheduledTaskStart);
  Connect(Signals().OnScheduledTaskStartDone, &ResourceSavingTaskManager::OnScheduledTaskStartDone);
  Connect(Signals().OnTaskStateChanged, &ResourceSavingTaskManager::OnTaskStateChanged);
  Connect(Signals().OnProfileModified, &ResourceSavingTaskManager::OnProfileModified);
  Connect(Signals().OnStartupDelayed, &ResourceSavingTaskManager::OnStartupDelayed);
}

result_t ResourceSavingTaskManager::SetSuppressState(const std::string& taskType,
                                                     std::uint32_t state) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Set suppress state for " << taskType << " (" << state << ")";
    std::scoped_lock lock(m_decisions);
    m_suppressStates[taskType] = state;
  });
}

Connection ResourceSavingTaskManager::SubscribeForceRun(ForceRun decider) {
  return m_forceRun.Connect(std::move(decider));
}

Connection ResourceSavingTaskManager::SubscribeTaskSuppressed(Suppressed handler) {
  return m_onSuppressed.Connect(std::move(handler));
}

result_t ResourceSavingTaskManager::EnableMode(const std::string& mode) {
  return SwitchMode(mode, true);
}

result_t ResourceSavingTaskManager::DisableMode(const std::string& mode) {
  return SwitchMode(mode, false);
}

result_t ResourceSavingTaskManager::SwitchMode(const std::string& name, bool on) {
  return Guard([&] {
    std::scoped_lock lock(m_decisions);
    Mode& mode = m_modes[name];
    if (mode.isEnabled == on) return;
    mode.isEnabled = on;
    QON_TRACE(Tracer(), 700) << "Mode " << name << " has been " << (on ? "enabled" : "disabled");
    ApplyModes(TaskLaunch::kBoth);
  });
}

result_t ResourceSavingTaskManager::Suppress(const std::string& mode, const std::string& taskName,
                                             result_t cancelReason) {
  return Guard([&] {
    std::scoped_lock lock(m_decisions);
    QON_TRACE(Tracer(), 700) << "Suppress " << taskName << " in mode " << mode;
    Mode& changed = m_modes[mode];
    changed.cancelReason = cancelReason;
    const bool isNew = changed.taskNames.insert(taskName).second;
    if (isNew && changed.isEnabled) ApplyModes(TaskLaunch::kScheduled);
  });
}

result_t ResourceSavingTaskManager::Unsuppress(const std::string& mode,
                                               const std::string& taskName) {
  return Guard([&] {
    std::scoped_lock lock(m_decisions);
    Mode& changed = m_modes[mode];
    if (!changed.taskNames.erase(taskName)) return;
    QON_TRACE(Tracer(), 700) << "Unsuppress " << taskName << " in mode " << mode;
    if (changed.isEnabled) ApplyModes(TaskLaunch::kScheduled);
  });
}

result_t ResourceSavingTaskManager::SetModeTaskTypes(const std::string& mode,
                                                     const std::vector<SuppressedTaskType>& types,
                                                     result_t cancelReason) {
  const auto typesOf = [&](TaskLaunch launch) {
    std::vector<std::string> chosen;
    for (const SuppressedTaskType& type : types) {
      if (type.launch == launch || type.launch == TaskLaunch::kBoth) {
        chosen.push_back(type.taskType);
      }
    }
    return chosen;
  };
  return Guard([&] {
    std::scoped_lock lock(m_decisions);
    SetScheduledTaskTypes(mode, typesOf(TaskLaunch::kScheduled), cancelReason);
    SetManualTaskTypes(mode, typesOf(TaskLaunch::kManual), cancelReason);
  });
}

result_t ResourceSavingTaskManager::SetScheduledTaskTypes(const std::string& mode,
                                                          const std::vector<std::string>& types,
                                                          result_t cancelReason) {
  return SetTypes(mode, &Mode::scheduledTypes, types, cancelReason);
}

result_t ResourceSavingTaskManager::GetScheduledTaskTypes(const std::string& mode,
                                                          std::vector<std::string>& types) {
  return GetTypes(mode, &Mode::scheduledTypes, types);
}

result_t ResourceSavingTaskManager::SetManualTaskTypes(const std::string& mode,
                                                       const std::vector<std::string>& types,
                                                       result_t cancelReason) {
  return SetTypes(mode, &Mode::manualTypes, types, cancelReason);
}

result_t ResourceSavingTaskManager::GetManualTaskTypes(const std::string& mode,
                                                       std::vector<std::string>& types) {
  return GetTypes(mode, &Mode::manualTypes, types);
}

result_t ResourceSavingTaskManager::SetTypes(const std::string& mode, Names Mode::*kind,
                                             const std::vector<std::string>& types,
                                             result_t cancelReason) {
  return Guard([&] {
    const bool isManual = kind == &Mode::manualTypes;
    std::scoped_lock lock(m_decisions);
    QON_TRACE(Tracer(), 700) << "Suppress " << (isManual ? "manual" : "scheduled")
                             << " task types in mode " << mode << " (" << types.size() << " types)"
                             << " and cancelReason: " << qon::Hex(cancelReason);
    Mode& changed = m_modes[mode];
    changed.cancelReason = cancelReason;
    changed.*kind = Names(types.begin(), types.end());
    if (changed.isEnabled) ApplyModes(isManual ? TaskLaunch::kManual : TaskLaunch::kScheduled);
  });
}

result_t ResourceSavingTaskManager::GetTypes(const std::string& mode, Names Mode::*kind,
                                             std::vector<std::string>& types) const {
  return Guard([&] {
    types.clear();
    std::scoped_lock lock(m_decisions);
    const auto found = m_modes.find(mode);
    if (found == m_modes.end()) return;
    const Names& names = found->second.*kind;
    types.assign(names.begin(), names.end());
  });
}

result_t ResourceSavingTaskManager::GetSuppressingModes(const std::string& taskType,
                                                        const std::string& taskName, bool isManual,
                                                        std::set<std::string>& modes) {
  return Guard([&] {
    modes.clear();
    std::scoped_lock lock(m_decisions);
    for (const auto& [name, mode] : m_modes) {
      const bool suppresses =
          isManual ? mode.manualTypes.contains(taskType)
                   : mode.scheduledTypes.contains(taskType) || mode.taskNames.contains(taskName);
      if (mode.isEnabled && suppresses) modes.insert(name);
    }
  });
}

// The automatic updater finds its next time itself.
result_t ResourceSavingTaskManager::KeepEarlyRun(const tessel::cProfileBase& task,
                                                 qon::RecordRef schedule) {
  return Guard([&] {
    const auto* missed = schedule.As<tessel::cTaskSchedule>();
    if (!missed || !missed->runMissed || missed->mode == tessel::ScheduleMode::kAutomatic) return;
    std::scoped_lock lock(m_decisions);
    m_earlyRuns[TaskOf(task)] = *missed;
  });
}

result_t ResourceSavingTaskManager::StartScheduled(const std::string& taskName) {
  return Guard([&] {
    std::scoped_lock lock(m_decisions);
    return ts_qon::TesselErrorToQonResult(RequestStart(taskName, /*isScheduled=*/true));
  });
}

// The host may ask about the start before it answers, or later.
result_t ResourceSavingTaskManager::RequestStart(const std::string& name, bool isScheduled,
                                                 std::uint32_t timeout) {
  if (!isScheduled) return RequestState(name, tessel::TaskRequest::kStart, timeout);
  {
    std::scoped_lock lock(m_decisions);
    m_scheduledRestarts.insert(name);
  }
  const result_t started = RequestState(name, tessel::TaskRequest::kStart, timeout);
  if (qon::QON_SUCCEEDED(started)) return started;
  std::scoped_lock lock(m_decisions);
  m_scheduledRestarts.erase(name);
  return started;
}

void ResourceSavingTaskManager::OnStartupDelayed() {
  std::scoped_lock lock(m_decisions);
  Guard([this] { RecallPutOffRuns(); });
  m_pendingStarts.merge(std::exchange(m_earlyRuns, {}));
  m_isStarted = true;
  KeepPutOffRuns();
  for (const Task& task : TasksOf(m_pendingStarts)) TryPendingStart(task);
}

void ResourceSavingTaskManager::RecallPutOffRuns() {
  std::istringstream names(qon::ToUtf8(m_putOffRuns.Get()));
  for (std::string name; std::getline(names, name);) {
    tessel::cProfileBase profile;
    const result_t found = Environment().GetTM().GetProfileInfo(name, profile);
    const tessel::cTaskSchedule& schedule = profile.m_cfg.schedule;
    const Task task = TaskOf(profile);
    if (!qon::QON_SUCCEEDED(found) || schedule.mode != tessel::ScheduleMode::kTimetable) continue;
    if (!m_runs.contains(task)) m_earlyRuns.try_emplace(task, schedule);
  }
}

void ResourceSavingTaskManager::KeepPutOffRuns() {
  if (!m_isStarted) return;
  std::string names;
  for (const auto& [task, schedule] : m_pendingStarts) {
    if (schedule) names += task.name + '\n';
  }
  for (const auto& [task, run] : m_runs) {
    if (run.isScheduled && run.isStoppedHere) names += task.name + '\n';
  }
  m_putOffRuns.Set(qon::FromUtf8(names));
}

ResourceSavingTaskManager::Task ResourceSavingTaskManager::TaskOf(
    const tessel::cProfileBase& profile) {
  return {qon::ToUtf8(profile.type), qon::ToUtf8(profile.name)};
}

// Whoever listens hears of a task that is held back each time it is judged: why he kept silent
// before may have changed.
result_t ResourceSavingTaskManager::CheckStart(const Task& task, bool isManual) {
  const result_t byType = CheckType(task.type, isManual);
  const result_t byName = isManual ? qon::sOk : CheckName(task.name);
  if (!IsHeldBack(byType) && !IsHeldBack(byName)) return byName;
  if (m_forceRun(task.type, task.name)) {
    QON_TRACE(Tracer(), 600) << "task '" << task.name << "' ('" << task.type
                             << "') is forced to run and is not suppressed";
    return qon::sOk;
  }
  m_onSuppressed(task.type, task.name);
  return IsHeldBack(byType) ? byType : byName;
}

// Of several modes that object, the first by name gives the reason.
result_t ResourceSavingTaskManager::CheckType(const std::string& type, bool isManual) const {
  const auto found = std::ranges::find_if(m_modes, [&](const auto& entry) {
    const Mode& mode = entry.second;
    return mode.isEnabled && (isManual ? mode.manualTypes : mode.scheduledTypes).contains(type);
  });
  if (found == m_modes.end()) return qon::sOk;
  QON_TRACE(Tracer(), 700) << (isManual ? "manual" : "scheduled")
                           << " task is about to be suppressed by type: " << type
                           << ", mode: " << found->first;
  return found->second.cancelReason;
}

result_t ResourceSavingTaskManager::CheckName(const std::string& name) const {
  const auto found = std::ranges::find_if(m_modes, [&](const auto& entry) {
    return entry.second.isEnabled && entry.second.taskNames.contains(name);
  });
  if (found == m_modes.end()) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Scheduled task is about to be suppressed by name: " << name
                           << ", mode: " << found->first;
  return found->second.cancelReason;
}

// A scheduled start was checked when its time came.
result_t ResourceSavingTaskManager::OnTaskStart(const tessel::cProfileBase& profile,
                                                qon::RecordRef parameters) {
  const Task task = TaskOf(profile);
  const auto* start = parameters.As<tessel::cPreprocessStartTaskParams>();
  std::scoped_lock lock(m_decisions);
  if ((start && start->isScheduled == 1) || m_scheduledRestarts.contains(task.name)) {
    m_scheduledRuns.insert(task.name);
    QON_TRACE(Tracer(), 700) << "Task is marked as scheduled: " << task.name;
    return qon::sOk;
  }
  m_scheduledRuns.erase(task.name);
  const result_t answer = CheckStart(task, true);
  if (IsHeldBack(answer)) {
    QON_TRACE(Tracer(), 700) << "Start of task with type: " << task.type
                             << " and name: " << task.name
                             << " was rejected with reason: " << qon::Hex(answer);
    m_pendingStarts[task] = std::nullopt;
  }
  return answer;
}

void ResourceSavingTaskManager::OnTaskPreprocessed(const tessel::cProfileBase& profile,
                                                   qon::RecordRef, result_t) {
  std::scoped_lock lock(m_decisions);
  m_scheduledRestarts.erase(qon::ToUtf8(profile.name));
}

bool ResourceSavingTaskManager::OnScheduledTaskStart(const tessel::cProfileBase& profile,
                                                     qon::RecordRef schedule) {
  const Task task = TaskOf(profile);
  std::scoped_lock lock(m_decisions);
  const result_t answer = CheckStart(task, false);
  if (!IsHeldBack(answer)) return true;
  QON_TRACE(Tracer(), 700) << "Start of scheduled task with type: " << task.type
                           << " and name: " << task.name
                           << " was rejected with reason: " << qon::Hex(answer);
  const auto* missed = schedule.As<tessel::cTaskSchedule>();
  if (missed && missed->runMissed) m_pendingStarts[task] = *missed;
  KeepPutOffRuns();
  return false;
}

// The same holds for a paused task whose time has come again.
void ResourceSavingTaskManager::OnScheduledTaskStartDone(const tessel::cProfileBase& profile,
                                                         qon::RecordRef, bool isAllowed) {
  if (!isAllowed || profile.state != tessel::kTaskPaused) return;
  std::scoped_lock lock(m_decisions);
  m_scheduledRuns.insert(qon::ToUtf8(profile.name));
}

// Who ends a schedule wants none of its runs any more, also none that was stopped or put off.
void ResourceSavingTaskManager::OnProfileModified(const tessel::cProfileBase& profile) {
  if (profile.m_cfg.schedule.mode != tessel::ScheduleMode::kManual) return;
  const Task task = TaskOf(profile);
  std::scoped_lock lock(m_decisions);
  m_earlyRuns.erase(task);
  const auto start = m_pendingStarts.find(task);
  if (start != m_pendingStarts.end() && start->second) m_pendingStarts.erase(start);
  const auto run = m_runs.find(task);
  if (run != m_runs.end() && run->second.isScheduled && run->second.isStoppedHere) {
    m_runs.erase(run);
  }
  KeepPutOffRuns();
}

void ResourceSavingTaskManager::OnTaskStateChanged(const tessel::cProfileBase& profile) {
  if (IsStopping()) return;
  const Task task = TaskOf(profile);
  std::scoped_lock lock(m_decisions);
  // Nobody asks about a task that goes on after a pause.
  if (IsRunning(profile.state) && m_scheduledRestarts.erase(task.name)) {
    m_scheduledRuns.insert(task.name);
  }
  const bool isScheduled = m_scheduledRuns.contains(task.name);
  if (isScheduled && IsTaskOver(profile.state)) {
    m_scheduledRuns.erase(task.name);
    QON_TRACE(Tracer(), 700) << "Scheduled task has finished: " << task.name;
  } else if (profile.state == tessel::kTaskPaused) {
    m_scheduledRuns.erase(task.name);  // who goes on with it by hand wants it now
  }
  if (IsRunning(profile.state)) {
    m_runs[task] = {.isScheduled = isScheduled};
    m_pendingStarts.erase(task);
    m_earlyRuns.erase(task);
    ApplyModes(TaskLaunch::kBoth);
  } else if (HasEnded(profile.state)) {
    const auto run = m_runs.find(task);
    if (run != m_runs.end() && !run->second.isStoppedHere) m_runs.erase(run);
  }
  KeepPutOffRuns();
}

// Runs that a mode may object to or has ended. All others stay as they are, and there are many:
// this happens at every change of a task's state.
std::vector<ResourceSavingTaskManager::Task> ResourceSavingTaskManager::RunsToJudge() const {
  std::set<std::string_view> types, names;
  for (const auto& [id, mode] : m_modes) {
    if (!mode.isEnabled) continue;
    types.insert(mode.manualTypes.begin(), mode.manualTypes.end());
    types.insert(mode.scheduledTypes.begin(), mode.scheduledTypes.end());
    names.insert(mode.taskNames.begin(), mode.taskNames.end());
  }
  std::vector<Task> tasks;
  for (const auto& [task, run] : m_runs) {
    if (run.isStoppedHere || types.contains(task.type) || names.contains(task.name)) {
      tasks.push_back(task);
    }
  }
  return tasks;
}

void ResourceSavingTaskManager::ApplyModes(TaskLaunch launch) {
  // No other task may change its state for hours. A try that is due keeps its time: what fails for
  // good must not be started every second.
  if (!JudgeRuns(launch) && !m_judgeAgain.IsAwaited()) m_judgeAgain.TakeLater();
  for (const Task& task : TasksOf(m_pendingStarts)) TryPendingStart(task);
}

bool ResourceSavingTaskManager::JudgeRuns(TaskLaunch launch) {
  bool isAllDone = true;
  for (const Task& task : RunsToJudge()) isAllDone &= ApplyModesTo(task, launch);
  return isAllDone;
}

bool ResourceSavingTaskManager::ApplyModesTo(const Task& task, TaskLaunch launch) {
  const auto run = m_runs.find(task);
  if (run == m_runs.end()) return true;
  const bool isManual = !run->second.isScheduled;
  if (launch != TaskLaunch::kBoth && isManual != (launch == TaskLaunch::kManual)) return true;
  return IsHeldBack(CheckStart(task, isManual)) ? Stop(task) : StartAgain(task);
}

// The end of the task may be told before the request returns, and must find it marked.
bool ResourceSavingTaskManager::Stop(const Task& task) {
  const auto run = m_runs.find(task);
  if (run == m_runs.end() || run->second.isStoppedHere) return true;
  run->second.isStoppedHere = true;
  QON_TRACE(Tracer(), 600) << "Stopping task '" << task.name << "'...";
  const auto state = m_suppressStates.find(task.type);
  const bool isPaused = state != m_suppressStates.end() && state->second == kPauseInsteadOfStop;
  const bool isStopped = !bl::IsRefused(
      RequestState(task.name, isPaused ? tessel::TaskRequest::kPause : tessel::TaskRequest::kStop));
  if (const auto left = m_runs.find(task); left != m_runs.end()) {
    left->second.isStoppedHere = isStopped;
  }
  return isStopped;
}

// The start serves whoever asked for the task meanwhile, too. The host takes it for done while the
// task is still ending.
bool ResourceSavingTaskManager::StartAgain(const Task& task) {
  const auto run = m_runs.find(task);
  if (run == m_runs.end() || !run->second.isStoppedHere) return true;
  tessel::cProfileBase profile;
  Environment().GetTM().GetProfileInfo(task.name, profile, tessel::ITaskManager::kWithoutSettings);
  if (profile.state & tessel::kTaskStateActive) return false;
  const bool isScheduled = run->second.isScheduled;
  run->second.isStoppedHere = false;
  QON_TRACE(Tracer(), 600) << "Starting task '" << task.name << "'...";
  const result_t started = RequestStart(task.name, isScheduled);
  if (bl::IsRefused(started)) {
    m_runs[task] = {.isScheduled = isScheduled, .isStoppedHere = true};
    return false;
  }
  m_pendingStarts.erase(task);
  if (!qon::QON_SUCCEEDED(started)) m_runs.erase(task);  // its user has deleted it
  return true;
}

void ResourceSavingTaskManager::TryPendingStart(const Task& task) {
  const auto start = m_pendingStarts.find(task);
  if (start == m_pendingStarts.end() || m_startsUnderWay.contains(task)) return;
  const Schedule schedule = start->second;
  if (IsHeldBack(CheckStart(task, !schedule))) return;
  if (schedule && !MayRunBySchedule(task.name, *schedule)) return;
  if (!m_startsUnderWay.insert(task).second) return;
  FireAsync([this, task] {
    RetryUntilDone(task.type + '\\' + task.name, [this, task] { return RunPendingStart(task); });
  });
}

// Asks all components, this one among them: it may store the schedule anew.
bool ResourceSavingTaskManager::MayRunBySchedule(const std::string& name,
                                                 tessel::cTaskSchedule schedule) {
  tessel::cProfileBase profile;
  return qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(name, profile)) &&
         Signals().OnScheduledTaskStart(profile, schedule);
}

// Since the last try somebody may have started the task, or ended its schedule; a mode that has
// begun holds the start back until it ends.
result_t ResourceSavingTaskManager::RunPendingStart(const Task& task) {
  constexpr std::uint32_t kNoTimeout = ~std::uint32_t{0};
  std::unique_lock lock(m_decisions);
  const auto run = m_runs.find(task);
  if (run != m_runs.end() && !run->second.isStoppedHere) m_pendingStarts.erase(task);
  const auto start = m_pendingStarts.find(task);
  if (start == m_pendingStarts.end() || IsHeldBack(CheckStart(task, !start->second))) {
    m_startsUnderWay.erase(task);
    return qon::sFalse;
  }
  const bool isScheduled = start->second.has_value();
  lock.unlock();
  QON_TRACE(Tracer(), 700) << "Restarting task " << task.name;
  const result_t started = RequestStart(task.name, isScheduled, kNoTimeout);
  if (bl::IsRefused(started)) return started;
  lock.lock();
  m_pendingStarts.erase(task);
  m_startsUnderWay.erase(task);
  return qon::sOk;
}

result_t ResourceSavingTaskManager::RequestState(const std::string& name,
                                                 tessel::TaskRequest request,
                                                 std::uint32_t timeout) {
  return Environment().GetTM().SetProfileState(name, request, nullptr, timeout);
}

}  // namespace bl::resource_saving_modes
