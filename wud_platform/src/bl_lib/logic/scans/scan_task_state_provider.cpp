/*
 * Keeps one record for each task id, and answers, tells and shows balloons from it. A task signal
 * changes the record, then a copy goes to the listeners; the completion of a followed scan posts a
 * balloon as well. A question about an unknown id makes the record from what the task manager, the
 * reports and the threats component say. Signals, questions and threat changes meet in m_states
 * under m_dataLock, which is not recursive: methods that take it must be called without it. A
 * failed task query throws, and Guard at the entry points turns that into a result.
 */
#include "scan_task_state_provider.h"

#include <algorithm>

#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "scan_finished_balloon.h"
#include "scan_task_types.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\scan_task_state_provider";

// The state is tested against a mask, not compared, so more than one state can count as alive.
bool IsAlive(std::uint32_t state) { return state & tessel::kTaskStateAlive; }

// Decides whether a balloon is due. A disabled task counts like a completed one; a stopped or
// failed one does not.
bool IsCompleted(std::uint32_t state) {
  return state == tessel::kTaskCompleted || state == tessel::kTaskDisabled;
}

// Wider than IsCompleted: a failed scan has ended too and has a stop reason, though it gets no
// balloon.
bool HasEnded(std::uint32_t state) { return IsTaskOver(state) || state == tessel::kTaskDisabled; }

// The reference points into info and must not outlive it. A record of another type gives null, so
// the check has to come before the dereference.
const tessel::cODSStatistics& GetStatistics(const tessel::cProfileBase& info) {
  const auto* statistics = info.m_statistics.As<tessel::cODSStatistics>();
  qon::Check(statistics != nullptr, kSource, 172);
  return *statistics;
}

// Uses nothing but the profile it is given, so a record can be made even when the task manager
// can't be asked for more. Times, counters and objects keep their defaults.
ScanTaskState Describe(const tessel::cProfileBase& task) {
  ScanTaskState scan;
  scan.taskId = task.m_nRuntimeId;
  scan.type = ConvertTaskName(task.name);
  scan.state = ConvertTaskState(task.state);
  scan.profileName = qon::ToUtf8(task.name);
  return scan;
}

void SetCurrentObject(const tessel::cODSStatistics& statistics, ScanTaskState& scan) {
  // 0xFFFFFFFF leaves the number empty, while 7 is stored as 7. Without the reset the number of an
  // earlier object would stay beside the new name.
  scan.currentObjectNumber.reset();
  if (statistics.currentObject != 0xFFFFFFFF) scan.currentObjectNumber = statistics.currentObject;
  scan.currentObjectName = statistics.objectName;
}

}  // namespace

// The interfaces stand in the order in which the constructor takes them after the environment.
const LogicConstructor kConstructor =
    Constructs<ScanTaskStateProvider, reporting::IReportsWriter, IBalloonQueue>(
        0x7F4BFF0D, Inside<IScanTaskStateProviderSetup>());

ScanTaskStateProvider::ScanTaskStateProvider(
    LogicEnvironment& environment, const qon::objptr_t<reporting::IReportsWriter>& reports,
    qon::objptr_t<IBalloonQueue> balloons)
    : PipelinedLogic(environment, "ScanTaskStateProvider"),
      m_balloons(std::move(balloons)),
      m_counters(GetServiceLocator(), Tracer(), reports),
      m_customObjects(GetServiceLocator(), Tracer(), reports) {
  // Connected in the body, when the lock, the maps and both helpers are built, because the
  // handlers use them.
  Connect(Signals().OnTaskStateChanged, &ScanTaskStateProvider::OnTaskStateChanged);
  Connect(Signals().OnTaskPreprocessed, &ScanTaskStateProvider::OnPrepareTask);
}

// OnThreatsChanged, which raises the highest threat level of a scan, depends on this subscription.
// Its result is not looked at, so construction goes on either way.
result_t ScanTaskStateProvider::FinalConstruct() {
  // Without the threats component the states are still told.
  SubscribeEvents<product::IThreatsEventsSource>(this);
  return qon::sOk;
}

// Takes effect with the next signal, as each one is matched anew. A name given twice does no harm,
// but an empty one would be found in every task name and so make all tasks followed.
result_t ScanTaskStateProvider::AddScanTaskProfileName(const std::string& name) {
  std::scoped_lock lock(m_dataLock);
  m_followedNames.push_back(qon::FromUtf8(name));
  return qon::sOk;
}

// The class is looked up just before a balloon is shown, so this also stops one that is posted but
// not yet checked.
result_t ScanTaskStateProvider::SuppressBalloonClass(std::uint32_t balloonClass) {
  std::scoped_lock lock(m_dataLock);
  m_suppressedBalloons.insert(balloonClass);
  return qon::sOk;
}

// A followed name may stand anywhere in the task name: "Scan_Qscan" follows each task whose name
// contains it, and not "Scan_My_Computer".
bool ScanTaskStateProvider::IsScanTask(const std::u16string& name) const {
  std::scoped_lock lock(m_dataLock);
  return std::ranges::any_of(m_followedNames, [&](const std::u16string& followed) {
    return name.find(followed) != name.npos;
  });
}

// Records are replaced but not removed, so a true answer stays true after the lock is released,
// and a later at() finds the record. A false one may be out of date at once.
bool ScanTaskStateProvider::IsKnown(std::uint32_t taskId) const {
  std::scoped_lock lock(m_dataLock);
  return m_states.contains(taskId);
}

// Throws the converted result on failure, so it has to be called inside a Guard. That is how an
// unknown id comes back to the caller as an error code.
tessel::cProfileBase ScanTaskStateProvider::GetTaskInfo(std::uint32_t taskId) const {
  tessel::cProfileBase info;
  const result_t result =
      ts_qon::TesselErrorToQonResult(Environment().GetTM().GetTaskInfo(taskId, info));
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can't obtain info for " << taskId << " task";
    throw qon::ResultCodeException(kSource, 132, result);
  }
  return info;
}

void ScanTaskStateProvider::OnPrepareTask(Profile task, qon::RecordRef parameters,
                                          result_t result) {
  const auto* start = parameters.As<tessel::cPreprocessStartTaskParams>();
  // A start that was refused must not change the mark, or the next balloon would be shown as if
  // that start had taken place.
  if (result != qon::sOk || !start || !IsScanTask(task.name)) return;
  const bool isScheduled = start->isScheduled != 0;
  QON_TRACE(Tracer(), 700) << "PrepareTask " << task.name << "[" << task.m_nRuntimeId << "], "
                           << "started " << (isScheduled ? "by schedule" : "manually");
  const ScanTaskType type = ConvertTaskName(task.name);
  std::scoped_lock lock(m_dataLock);
  // Kept by type and not by task id: the last admitted start of a type decides for its next
  // balloon.
  m_isScheduled[type] = isScheduled;
}

// Whoever was told the state of another scan may ask again: its record is kept up to date, too.
void ScanTaskStateProvider::OnTaskStateChanged(Profile task) {
  const bool isFollowed = IsScanTask(task.name);
  // Signals of tasks that are neither followed nor on record are dropped here, which is why
  // CatchUp has to look again after a record is stored.
  if (!isFollowed && !IsKnown(task.m_nRuntimeId)) return;
  // Its state is known, and told, whatever else of it can't be had.
  Guard([&] {
    // A start replaces the whole record, any other state changes the one there is.
    task.state == tessel::kTaskStarting ? StartTask(task) : UpdateTask(task, isFollowed);
  });
  // Asked again because StartTask may have failed before it stored anything, and
  // NotifyStateChanged needs a record. UpdateTask stores the state before its first query, so a
  // failure after that is still told.
  if (isFollowed && IsKnown(task.m_nRuntimeId)) NotifyStateChanged(task.m_nRuntimeId);
}

// All is gathered before the lock is taken. Assigning a new record drops counters, pause time and
// objects that an earlier scan with the same id has left.
void ScanTaskStateProvider::StartTask(Profile task) {
  const tessel::cProfileBase info = GetTaskInfo(task.m_nRuntimeId);
  ScanTaskState scan = BuildScanTaskState(task, info);
  if (scan.type == ScanTaskType::kObjects) {
    scan.customScanObjects = m_customObjects.GetCustomScanObjectsFromProfile(info);
  }
  std::scoped_lock lock(m_dataLock);
  m_states[task.m_nRuntimeId] = std::move(scan);
}

// The state and the last error come from task, the statistics from info. After a signal, info is
// queried later and may be ahead of the state that is being told.
ScanTaskState ScanTaskStateProvider::BuildScanTaskState(Profile task, Profile info) const {
  ScanTaskState scan = Describe(task);
  // Without a runtime id there are no statistics to read, so only what Describe found is returned.
  if (task.m_nRuntimeId == tessel::kNoTask) {
    for (const char* missing : {"Can't get task start time, invalid runtime id",
                                "Can't get task finish time, invalid runtime id",
                                "Can't get current object, invalid runtime id",
                                "Can't get last stop reason, invalid runtime id"}) {
      QON_TRACE(Tracer(), 300) << missing;
    }
    return scan;
  }
  const tessel::cODSStatistics& statistics = GetStatistics(info);
  scan.startTime = ConvertTaskTime(statistics.startTime);
  scan.finishTime = ConvertTaskTime(statistics.finishTime);
  if (IsAlive(task.state)) SetCurrentObject(statistics, scan);
  scan.lastStopReason = ts_qon::TesselErrorToQonResult(task.lastError);
  return scan;
}

// The order matters: the new state is stored first, as the query after it may throw, and the
// threats are filled in before the lock is taken, as that method locks too.
void ScanTaskStateProvider::UpdateTask(Profile task, bool isFollowed) {
  const ScanTaskStateValue before = ChangeState(task);
  // Only the step from starting to running takes away the balloon of the previous scan. A resumed
  // scan does not come from starting and leaves it alone.
  if (isFollowed && task.state == tessel::kTaskRunning && before == ScanTaskStateValue::kStarting) {
    PostTask([this] { m_balloons->RemoveBalloonsByToastTag(ScanFinishedBalloon::kToastTag); });
  }
  const tessel::cProfileBase info = GetTaskInfo(task.m_nRuntimeId);
  // The end must be counted too. ChangeState has already stored the ended state, so kWhileActive
  // would throw away the last numbers.
  FillStatisticsFromThreatsInfoProvider(info, kAlways);
  const tessel::cODSStatistics& statistics = GetStatistics(info);

  std::unique_lock lock(m_dataLock);
  // ChangeState has made sure of this record.
  ScanTaskState& scan = m_states.at(task.m_nRuntimeId);
  scan.finishTime = ConvertTaskTime(statistics.finishTime);
  // The time is set at pausing and so still stands when the scan is paused; resuming empties it.
  if (task.state == tessel::kTaskPausing) scan.stateTwoSince = qon::GetCurrentUtcTime();
  if (task.state == tessel::kTaskResuming) scan.stateTwoSince.reset();
  // After the end the object that was looked at last stays in the record.
  if (IsAlive(task.state)) SetCurrentObject(statistics, scan);
  if (HasEnded(task.state)) scan.lastStopReason = ts_qon::TesselErrorToQonResult(task.lastError);
  if (!isFollowed || !IsCompleted(task.state)) return;

  // Runs later, when info and the lock are gone, so statistics, record and mark are copied now. A
  // type without an admitted start gets false from the map, which means a manual one.
  const auto show = [this, statistics, ended = scan, isScheduled = m_isScheduled[scan.type]] {
    ShowScanFinishedBalloon(statistics, ended, isScheduled);
  };
  // PostTask is called without the lock, which ShowScanFinishedBalloon takes itself.
  lock.unlock();
  PostTask(show);
}

// A task of which nothing was heard before gets its record here.
ScanTaskStateValue ScanTaskStateProvider::ChangeState(Profile task) {
  const ScanTaskState changed = Describe(task);
  std::scoped_lock lock(m_dataLock);
  // An existing record is kept as it is. A new one already holds the new state, so a task first
  // heard of as running answers running, not starting, and no balloon is removed for it.
  ScanTaskState& scan = m_states.try_emplace(task.m_nRuntimeId, changed).first->second;
  return std::exchange(scan.state, changed.state);
}

// Needs a stored record. When the threats can't be read three times over, the counters stay as
// they were and the caller goes on.
void ScanTaskStateProvider::FillStatisticsFromThreatsInfoProvider(Profile info, Refresh refresh) {
  ScanTaskCounters::ThreatStatistics threats;
  const result_t read =
      TryThreeTimes([&] { return m_counters.ReadThreats(info.m_nRuntimeId, threats); });
  if (!qon::QON_SUCCEEDED(read)) {
    QON_TRACE(Tracer(), 300) << "Getting statistics from threats info provider failed";
    return;
  }
  QON_TRACE(Tracer(), 700) << "Fill statistics from threats info provider";
  const auto* statistics = info.m_statistics.As<tessel::cODSStatistics>();
  std::scoped_lock lock(m_dataLock);
  ScanTaskState& scan = m_states.at(info.m_nRuntimeId);
  // The threats were read without the lock, and the scan may have ended since. If a reader got 3,
  // and the end then stored 5, the reader stops here and 5 stays. The check and the writing need
  // the same lock. It also relies on kFinished coming after the active states in the enumeration.
  if (refresh == kWhileActive && scan.state >= ScanTaskStateValue::kFinished) return;
  ScanTaskCounters::SetThreats(threats, scan.counters);
  // SetThreats leaves this number alone, so it is taken from the statistics, if there are any.
  if (statistics) scan.counters.scanned = statistics->counters[0];
}

void ScanTaskStateProvider::NotifyStateChanged(std::uint32_t taskId) {
  ScanTaskState scan;
  {
    // Copied under the lock and sent without it, so that a listener may ask the provider again.
    // The copy can be newer than the signal that led here.
    std::scoped_lock lock(m_dataLock);
    scan = m_states.at(taskId);
  }
  QON_TRACE(Tracer(), 700) << "Scan task state changed, taskId " << taskId << ", name - "
                           << scan.profileName << ", type - " << scan.type << ", state - "
                           << scan.state << ", scanned - " << scan.counters.scanned;
  TellAsync(GetListeners(), &IScanTaskStateEvents::OnScanTaskStateChanged, scan.type, scan);
}

void ScanTaskStateProvider::ShowScanFinishedBalloon(const tessel::cODSStatistics& statistics,
                                                    const ScanTaskState& scan, bool isScheduled) {
  const ScanFinishedBalloon balloon = MakeScanFinishedBalloon(statistics, scan, isScheduled);
  const ScanTaskThreatCounters& counters = scan.counters;
  QON_TRACE(Tracer(), 700) << "Sending balloon: scanned - " << counters.scanned << ", objects - "
                           << statistics.objects.size() << ", object name - "
                           << balloon.data.objectName.value_or(u"<empty>") << ", threatsDetected - "
                           << counters.threatsDetected << ", threatsDeleted - "
                           << counters.threatsDeleted << ", threatsDisinfected - "
                           << counters.threatsDisinfected << ", threatsNotDisinfected - "
                           << counters.threatsNotDisinfected << ", scan start mode - "
                           << (isScheduled ? "by schedule" : "manual");
  {
    // The class is known only once the balloon is made, so the check comes this late. The lock
    // ends with the block, before the queue is called.
    std::scoped_lock lock(m_dataLock);
    if (m_suppressedBalloons.contains(balloon.Class())) return;
  }
  m_balloons->ShowBalloon(balloon.id, qon::anyptr_t(balloon.data), balloon.options);
}

// The task manager is asked first, so an id that it does not know fails even if there is a record.
// The state is assigned last and stays untouched on failure.
result_t ScanTaskStateProvider::GetScanTaskStateById(std::uint32_t taskId, ScanTaskState& state) {
  return Guard([&] {
    const tessel::cProfileBase info = GetTaskInfo(taskId);
    // An unknown scan is recalled and a running one gets fresh counters. One that has ended is
    // answered from its record as it is.
    if (!IsKnown(taskId)) {
      RecallTask(info);
    } else if (IsAlive(info.state)) {
      FillStatisticsFromThreatsInfoProvider(info, kWhileActive);
    }
    std::scoped_lock lock(m_dataLock);
    state = m_states.at(taskId);
  });
}

// Of a task that was not followed.
void ScanTaskStateProvider::RecallTask(Profile info) {
  // There is no signal here, so info serves as both the task and its statistics.
  ScanTaskState scan = BuildScanTaskState(info, info);
  const result_t read = m_counters.GetStatisticsFromReports(info.m_nRuntimeId, scan.counters);
  if (!qon::QON_SUCCEEDED(read)) {
    QON_TRACE(Tracer(), 300) << "Can't get statistics from reports";
  }
  // Reports are written a moment later: those of a scan that has just ended are not whole.
  const bool isJustOver = read != qon::sOk && HasEnded(info.state);
  // sFalse is a success but not sOk, so a scan whose end is missing in the reports is just over as
  // well. Its objects then come from the profile, as the reports may not have them.
  if (scan.type == ScanTaskType::kObjects) {
    scan.customScanObjects = isJustOver ? m_customObjects.GetCustomScanObjectsFromProfile(info)
                                        : FindCustomObjects(info);
  }
  {
    std::scoped_lock lock(m_dataLock);
    // If a signal or another question has stored a record meanwhile, that one is kept.
    m_states.try_emplace(info.m_nRuntimeId, scan);
  }
  // Before the row of a scan that runs is written, an older one may have its number.
  if (isJustOver || IsAlive(info.state)) FillStatisticsFromThreatsInfoProvider(info, kAlways);
  // Comes last, since signals of this task are let through only once its record is stored.
  CatchUp(info.m_nRuntimeId);
}

// What became of a task before its record was stored has passed unheard.
void ScanTaskStateProvider::CatchUp(std::uint32_t taskId) {
  const auto stored = [&] {
    std::scoped_lock lock(m_dataLock);
    return m_states.at(taskId).state;
  };
  // If a scan was recalled as running and completed while the reports were read, the query differs
  // from the record, UpdateTask stores the end and the loop stops. It also stops when both agree.
  // Nothing is told and no balloon shown, as the task is passed as not followed.
  while (stored() < ScanTaskStateValue::kFinished) {
    const tessel::cProfileBase info = GetTaskInfo(taskId);
    if (ConvertTaskState(info.state) == stored()) return;
    UpdateTask(info, /*isFollowed=*/false);
  }
}

// Goes from the type to the profile name, from there to the runtime id of its task, and then asks
// by id.
result_t ScanTaskStateProvider::GetScanTaskStateByType(ScanTaskType type, ScanTaskState& state) {
  return Guard([&] {
    const std::string name = ConvertTaskType(type);
    tessel::cProfileBase profile;
    const result_t result = ts_qon::TesselErrorToQonResult(Environment().GetTM().GetProfileInfo(
        name, profile, tessel::ITaskManager::kWithoutSettings));
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "Can't obtain " << name << " profile";
      return qon::TraceFailedResult(
          Tracer(), kSource, 402,
          "GetProfileInfo<cProfileBase>(ConvertTaskType(taskType), profileBase)", result);
    }
    // A profile without a task is no error: the answer is an empty state that carries just the
    // type.
    if (profile.m_nRuntimeId != tessel::kNoTask) {
      return GetScanTaskStateById(profile.m_nRuntimeId, state);
    }
    QON_TRACE(Tracer(), 300) << "Can't get scan task state, invalid runtime id";
    state = {};
    state.type = type;
    return qon::sOk;
  });
}

result_t ScanTaskStateProvider::GetScanTaskThreatCountersById(std::uint32_t taskId,
                                                              ScanTaskThreatCounters& counters) {
  ScanTaskState scan;
  const result_t result =
      qon::TraceFailedResult(Tracer(), kSource, 341, "GetScanTaskStateById(taskId, scanTaskState)",
                             GetScanTaskStateById(taskId, scan), "Can't get scan task state");
  // On failure the caller's counters stay as they were.
  if (qon::QON_SUCCEEDED(result)) counters = scan.counters;
  return result;
}

result_t ScanTaskStateProvider::GetScanTaskThreatCountersByType(ScanTaskType type,
                                                                ScanTaskThreatCounters& counters) {
  ScanTaskState scan;
  const result_t result = qon::TraceFailedResult(
      Tracer(), kSource, 350, "GetScanTaskStateByType(taskType, scanTaskState)",
      GetScanTaskStateByType(type, scan), "Can't get scan task state");
  if (qon::QON_SUCCEEDED(result)) counters = scan.counters;
  return result;
}

// Appends to the list and does not clear it. The counters are those last stored; nothing is asked
// anew here.
result_t ScanTaskStateProvider::GetActiveScanTaskStates(std::vector<ScanTaskState>& states) {
  std::scoped_lock lock(m_dataLock);
  for (const auto& [taskId, scan] : m_states) {
    if (scan.state < ScanTaskStateValue::kFinished) states.push_back(scan);
  }
  return qon::sOk;
}

result_t ScanTaskStateProvider::GetCustomScanObjects(std::uint32_t taskId,
                                                     std::vector<CustomScanObject>& objects) {
  return Guard([&] {
    const tessel::cProfileBase info = GetTaskInfo(taskId);
    // Other scans have no such objects: the call succeeds and leaves the list alone.
    if (ConvertTaskName(info.name) != ScanTaskType::kObjects) return;
    QON_TRACE(Tracer(), 700) << "Get custom scan objects for task id: " << taskId
                             << " and name: " << info.name;
    objects = FindCustomObjects(info);
  });
}

// While the scan is alive the settings it runs with count, afterwards what the reports have stored
// for it.
std::vector<CustomScanObject> ScanTaskStateProvider::FindCustomObjects(Profile info) {
  return IsAlive(info.state) ? m_customObjects.GetCustomScanObjectsFromProfile(info)
                             : m_customObjects.GetCustomScanObjectsFromReports(info);
}

result_t ScanTaskStateProvider::OnThreatsChanged(
    const std::vector<product::ThreatChange>& changes) {
  return Guard([&]() -> result_t {
    {
      std::scoped_lock lock(m_dataLock);
      // Without records there is no scan whose level could rise, so the threats need not be looked
      // up.
      if (m_states.empty()) return qon::sOk;
    }
    qon::objptr_t<product::IThreatsManager> threats;
    const result_t found = qon::TraceFailedResult(
        Tracer(), kSource, 866, "qon::GetInterface(GetServiceLocator(), m_threatsManager.Ref())",
        qon::GetInterface(GetServiceLocator(), threats));
    if (!qon::QON_SUCCEEDED(found)) return found;
    for (const product::ThreatChange& change : changes) {
      if (change.status != 0) continue;
      product::ThreatDescription threat;
      const result_t known =
          TryThreeTimes([&] { return threats->GetThreatDescription(change.threatId, threat); });
      // A threat that can't be described is passed over, and the rest are still handled.
      if (qon::QON_SUCCEEDED(known)) RaiseThreatLevel(threat.taskId, threat.dangerLevel);
    }
    return qon::sOk;
  });
}

// The level can only rise: with 2 stored, a 1 changes nothing and a 3 makes it 3. Threats of tasks
// without a record are ignored.
void ScanTaskStateProvider::RaiseThreatLevel(std::uint32_t taskId, std::uint32_t level) {
  std::scoped_lock lock(m_dataLock);
  const auto scan = m_states.find(taskId);
  if (scan == m_states.end()) return;
  std::uint32_t& highest = scan->second.counters.maxThreatLevel;
  highest = std::max(highest, level);
}

}  // namespace bl
