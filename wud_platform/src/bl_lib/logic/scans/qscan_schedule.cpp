#include "qscan_schedule.h"

#include "common/threat_info.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/product_settings.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using namespace tessel;

bool IsConcurrent(const cProfileBase& task) {
  return task.type == task_type::kOds || task.type == task_type::kUpdater ||
         task.type == task_type::kRollbackUpdate;
}

bool IsQscanEnabled(qon::RecordRef settings) {
  const auto* product = settings.As<cBLBaseSettings>();
  return !product || product->EnableQscan;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<QscanSchedule, IPersistentStorage>(0x7178F69B);

QscanSchedule::QscanSchedule(LogicEnvironment& environment,
                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "QscanSchedule"), m_isPostponed(storage, "QscanSchedule", "IsPostponed") {
  Connect(Signals().OnStartupDelayed, &QscanSchedule::OnStartupDelayed);
  Connect(Signals().OnSettingsApplied, &QscanSchedule::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &QscanSchedule::OnSettingsChanged);
  Connect(Signals().OnTaskStart, &QscanSchedule::OnPreprocessStartTask);
  Connect(Signals().OnScheduledTaskStart, &QscanSchedule::OnCheckSchedule);
  Connect(Signals().OnProfileModified, &QscanSchedule::OnProfileModified);
  Connect(Signals().OnTaskStateChanged, &QscanSchedule::OnTaskStateChanged);
  Connect(Signals().OnCustomizeSettings, &QscanSchedule::OnCustomizeSettings);
}

// The last run of the product may have ended before the tasks that the scan was waiting for.
void QscanSchedule::OnStartupDelayed() {
  if (!m_isPostponed.Get()) return;
  {
    std::scoped_lock lock(Lock());
    if (m_state != QscanState::kIdle) return;
    m_state = QscanState::kPostponed;
  }
  m_start.Take();
}

void QscanSchedule::OnSettingsApplied(qon::RecordRef settings) {
  m_isEnabledBySettings = IsQscanEnabled(settings);
}

void QscanSchedule::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const bool isEnabled = IsQscanEnabled(now);
  if (IsQscanEnabled(old) == isEnabled) return;
  m_isEnabledBySettings = isEnabled;
  if (GetState() != QscanState::kIdle && ShouldNotStart()) StopQscan();
}

result_t QscanSchedule::OnPreprocessStartTask(Profile task, qon::RecordRef parameters) {
  const auto* start = parameters.As<cPreprocessStartTaskParams>();
  if (start && task.name == profile::kQuickScan && IsCommandLineStart(*start)) {
    QON_TRACE(Tracer(), 700) << "Qscan started from command line";
    m_isStartedFromCommandLine = true;
  }
  return qon::sOk;
}

bool QscanSchedule::OnCheckSchedule(Profile task, qon::RecordRef) {
  if (task.name != profile::kQuickScan) return true;
  if (GetState() == QscanState::kStarted) return true;
  if (ShouldNotStart()) return false;
  {
    std::scoped_lock lock(Lock());
    if (m_runningTasks.empty()) return true;
    m_state = QscanState::kPostponed;
  }
  QON_TRACE(Tracer(), 700) << "Postponing scheduled qscan start: concurrent task is running.";
  KeepPostponement();
  return false;
}

bool QscanSchedule::ShouldNotStart() const {
  if (!m_isEnabledBySettings) {
    QON_TRACE(Tracer(), 700) << "Not starting qscan: disabled from settings";
    return true;
  }
  std::uint32_t isProtectionEnabled = 1;
  const result_t result =
      Environment().GetTM().IsProfileEnabled(profile::kProtection, isProtectionEnabled);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Not starting qscan: failed to query protection state: "
                             << qon::ResultText{result};
    return true;
  }
  if (isProtectionEnabled) return false;
  QON_TRACE(Tracer(), 700) << "Not starting qscan: protection is disabled";
  return true;
}

// Who ends the schedule does not want the run any more that it has put off.
void QscanSchedule::OnProfileModified(Profile task) {
  const bool isEnded =
      task.name == profile::kQuickScan && task.m_cfg.schedule.mode == ScheduleMode::kManual;
  if (isEnded && GetState() == QscanState::kPostponed) SetState(QscanState::kIdle);
}

// Tasks that end with the product leave no room for others.
void QscanSchedule::OnTaskStateChanged(Profile task) {
  if (!IsConcurrent(task) || IsStopping()) return;
  if (task.name == profile::kQuickScan) {
    OnQscanStateChanged(task.state);
  } else if (CountConcurrentTask(task)) {
    m_start.Take();
  }
}

void QscanSchedule::OnQscanStateChanged(std::uint32_t state) {
  if (state == kTaskPausing || state == kTaskPaused) {
    OnQscanPaused();
  } else if (state == kTaskStarting || state == kTaskRunning || state == kTaskResuming) {
    SetState(QscanState::kStarted);
  } else if (IsTaskOver(state)) {
    SetState(QscanState::kIdle);
    m_isStartedFromCommandLine = false;
  }
}

// Who pauses a scan that runs alone will go on with it himself.
void QscanSchedule::OnQscanPaused() {
  std::scoped_lock lock(Lock());
  if (m_state == QscanState::kPaused || IsWaiting(m_state)) return;
  m_state = m_runningTasks.empty() ? QscanState::kPaused : QscanState::kHeld;
}

bool QscanSchedule::CountConcurrentTask(Profile task) {
  std::scoped_lock lock(Lock());
  if (task.state == kTaskStarting) m_runningTasks.insert(task.name);
  if (!IsTaskOver(task.state)) return false;
  m_runningTasks.erase(task.name);
  return m_runningTasks.empty() && IsWaiting(m_state);
}

// What is refused goes on waiting, over a restart, too.
result_t QscanSchedule::StartWaitingQscan() {
  QscanState waiting;
  {
    std::scoped_lock lock(Lock());
    if (!m_runningTasks.empty() || !IsWaiting(m_state)) return qon::sFalse;
    waiting = std::exchange(m_state, QscanState::kIdle);
  }
  const result_t result = Guard([this] { return TryStartScheduledQscan(); });
  if (!qon::QON_SUCCEEDED(result)) SetState(waiting);
  return result;
}

result_t QscanSchedule::TryStartScheduledQscan() {
  QON_TRACE(Tracer(), 700) << "Try start scheduled Scan_Qscan...";
  cProfileBase qscan;
  Environment().GetTM().GetProfileInfo(profile::kQuickScan, qscan, ITaskManager::kWithoutSettings);
  const auto product = GetStateProvider();
  if (!product ||
      !qon::QON_SUCCEEDED(product->CancelTasksStartedBeforeStartup(qscan, qscan.m_cfg.schedule))) {
    // Another task may have begun, and postponed it again.
    if (!IsWaiting(GetState())) StopQscan();
    return qon::sFalse;
  }
  SetState(QscanState::kStarted);
  const auto tasks = qon::TryGetInterface<IResourceSavingTaskManager>(GetServiceLocator());
  const result_t result =
      tasks ? tasks->StartScheduled(profile::kQuickScan) : RequestQscan(TaskRequest::kStart);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Scan_Qscan was not started: " << qon::ResultText{result};
  }
  if (m_isEnabledBySettings) return result;
  StopQscan();  // switched off meanwhile
  return qon::sFalse;
}

void QscanSchedule::StopQscan() {
  QON_TRACE(Tracer(), 700) << "Stop Scan_Qscan...";
  SetState(QscanState::kIdle);
  const result_t result = RequestQscan(TaskRequest::kStop);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to stop Scan_Qscan: " << qon::ResultText{result};
  }
}

bool QscanSchedule::IsWaiting(QscanState state) {
  return state == QscanState::kHeld || state == QscanState::kPostponed;
}

void QscanSchedule::SetState(QscanState state) {
  {
    std::scoped_lock lock(Lock());
    m_state = state;
  }
  KeepPostponement();
}

// The state of this moment: whoever comes last to the storage must not bring an older one.
void QscanSchedule::KeepPostponement() {
  const PersistentLockGuard lock(m_isPostponed);
  m_isPostponed.Set(GetState() == QscanState::kPostponed);
}

result_t QscanSchedule::RequestQscan(TaskRequest request) const {
  return ts_qon::TesselErrorToQonResult(
      Environment().GetTM().SetProfileState(profile::kQuickScan, request));
}

// Whoever starts the scan from the command line may want it fast.
void QscanSchedule::OnCustomizeSettings(const std::string& name, qon::RecordRef settings,
                                        std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  if (direction != kSettingsToTask || name != profile::kQuickScan) return;
  auto* scan = settings.As<cODSSettings>();
  if (!qon::TraceFailedCheck(Tracer(), "logic\\qscan_schedule", 208,
                             "settings && settings->isBasedOn(cODSSettings::eIID)",
                             scan != nullptr)) {
    return;
  }
  if (!m_isStartedFromCommandLine || GetEnvironmentNumber(u"EnableFastQscan", 0) == 0) return;
  scan->AllowAbs = 0;
  QON_TRACE(Tracer(), 700) << "AllowAbs disabled";
}

}  // namespace bl
