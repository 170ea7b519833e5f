/*
 * Carries advanced disinfection over a restart of the machine. While the task runs, a special mode
 * suppresses other tasks, and a stored mark says that a restart is awaited; the first startup
 * after it turns the mark into two stored needs, a full scan and a cleanup. Task signals move
 * these flags, while alert answers and statistics read them. The full scan borrows its profile:
 * recommended settings go in, the scan is started, and the user's settings are put back. Stored
 * copies of the settings allow a failed return to be finished later.
 */
#include "active_disinfection_manager.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/structure.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/active_disinfection_task.h"

namespace bl {
namespace {

using namespace tessel;

constexpr const char* kMode = "ModeId_ActiveDisinfectionMode";
constexpr result_t kSuppressed = qon::Code(0xA1910007);
constexpr std::uint32_t kSilentProcessing = 1;

// Looks at the task's name alone and ignores the first argument.
bool IsAdvancedDisinfectionTask(const std::string&, const std::string& taskName) {
  return profile::kActiveDisinfection == taskName;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ActiveDisinfectionManager, IFullScanEventSource, IResourceSavingTaskManager,
               IPersistentStorage>(0x5CBE0954, Inside<IActiveDisinfectionAlertDecider>());

// The strings are the names under which the values outlive a restart. Changing one would make a
// need or a copy of the user's settings written earlier impossible to find.
ActiveDisinfectionManager::ActiveDisinfectionManager(
    LogicEnvironment& environment, const qon::objptr_t<IFullScanEventSource>& fullScans,
    qon::objptr_t<IResourceSavingTaskManager> taskModes,
    const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ActiveDisinfectionManager"),
      m_taskModes(std::move(taskModes)),
      m_isRebootAwaited(storage, "", "NeedToDoADAfterRebootStuff"),
      m_isDone(storage, "", "IsADDone"),
      m_isFullScanNeeded(storage, "", "NeedAfterADFullScan"),
      m_isCleanupNeeded(storage, "", "NeedAfterADOHVCleanup"),
      m_userSettings(GetServiceLocator(), storage, "", "FullScanSettingsBeforeAD"),
      m_leftSettings(GetServiceLocator(), storage, "", "FullScanSettingsLeftByAD") {
  // Subscriptions are made in the body, when the stored values already exist, because the handlers
  // read and write them.
  Connect(Signals().OnTaskStateChanged, &ActiveDisinfectionManager::OnTaskStateChanged);
  AddConnection(fullScans->SubscribeFullScanEvents(
      MakeTrackedHandler(&ActiveDisinfectionManager::OnFullScanStateChanged)));
  Connect(Signals().OnStartup, &ActiveDisinfectionManager::OnStartup);
  Connect(Signals().DefaultActionChange, &ActiveDisinfectionManager::OnDefaultActionChange);
  Connect(Signals().AlertCustomization, &ActiveDisinfectionManager::OnAlertCustomization);
  Connect(Signals().CollectStatistics, &ActiveDisinfectionManager::OnStatisticsCollection);
  AddConnection(m_taskModes->SubscribeForceRun(&IsAdvancedDisinfectionTask));
}

result_t ActiveDisinfectionManager::CanStartAdvancedDisinfection() { return IsBegun() ? 0 : 1; }

result_t ActiveDisinfectionManager::ResetOhvCleanupNeed() {
  // The start of a full scan clears only the need for the scan; this one stays until it is reset
  // here.
  m_isCleanupNeeded.Set(false);
  return qon::sOk;
}

result_t ActiveDisinfectionManager::StartFullScanIfNeeded() {
  // The need is not cleared here but when a full scan reports that it is running, so a start that
  // fails leaves the scan due. The caller gets sOk either way.
  if (IsFullScanAfterADNeeded()) {
    BorrowFullScanSettings(&ActiveDisinfectionManager::StartFullScanAfterAD);
  }
  return qon::sOk;
}

bool ActiveDisinfectionManager::IsFullScanAfterADNeeded() { return m_isFullScanNeeded.Get(); }

void ActiveDisinfectionManager::OnTaskStateChanged(const cProfileBase& task) {
  // Stands before the filter by name, so the failure check sees the state changes of other tasks
  // too.
  if (HasDisinfectionFailed(task)) OnAdvancedDisinfectionFailed();
  if (task.name != profile::kActiveDisinfection) return;
  if (task.state == kTaskRunning) OnAdvancedDisinfectionStarted();
  if (task.state == kTaskCompleted) m_isDone.Set(true);
}

void ActiveDisinfectionManager::OnAdvancedDisinfectionStarted() {
  QON_TRACE(Tracer(), 600) << "Advanced disinfection (AD) has started";
  m_isRunning = true;
  FireAsync([this] { NotifySinks(&IActiveDisinfectionEvents::OnActiveDisinfectionStarted); });
  // Stored at the start and not on completion, so a restart in the middle of the disinfection
  // still leads to the full scan and the cleanup.
  m_isRebootAwaited.Set(true);
  m_taskModes->EnableMode(kMode);
  QON_TRACE(Tracer(), 700) << "Started suppressing tasks";
}

// What it has begun may still be finished by the restart: the full scan after that remains due.
void ActiveDisinfectionManager::OnAdvancedDisinfectionFailed() {
  // The exchange comes last, so that stopping or a finished disinfection leaves m_isRunning, and
  // the mode with it, as they are. Once reached, it lets only the first failure after a start
  // through to DisableMode.
  if (IsStopping() || IsDisinfectionDone() || !m_isRunning.exchange(false)) return;
  QON_TRACE(Tracer(), 600) << "Advanced disinfection (AD) has failed or was stopped";
  m_taskModes->DisableMode(kMode);
}

void ActiveDisinfectionManager::OnFullScanStateChanged(const cProfileBase& task) {
  // Whoever started the scan, it satisfies the need.
  if (task.state == kTaskRunning) m_isFullScanNeeded.Set(false);
}

// The machine may lose its power at any point: what is to be done is written down before the mark
// that it has to be written down goes.
void ActiveDisinfectionManager::OnStartup(bool isFirstSinceReboot) {
  // Comes before the reboot check, so it also happens when only the program was restarted.
  m_recoverSettings.Take();
  if (!isFirstSinceReboot) return;
  // Completion counts only until the machine restarts; after that a new disinfection may begin.
  m_isDone.Set(false);
  if (!m_isRebootAwaited.Get()) return;
  // If the power goes before the mark is cleared, the next startup after a reboot finds it still
  // set and writes both needs again, which does no harm. Clearing the mark first could lose them.
  m_isFullScanNeeded.Set(true);
  m_isCleanupNeeded.Set(true);
  m_isRebootAwaited.Set(false);
}

bool ActiveDisinfectionManager::OnDefaultActionChange(std::uint32_t actionId,
                                                      qon::RecordRef question) {
  auto* threat = question.As<cThreatDisinfectionAskAction>();
  // Questions of another type, those not processed silently and those that do not ask for
  // cancelling are left to others, with false as the answer.
  if (!threat || threat->m_nProcessingMode != kSilentProcessing ||
      !threat->m_bCancelActiveDisinfection) {
    return false;
  }
  QON_TRACE(Tracer(), 700)
      << "Automatic answer for threats, which were processed with silent mode option";
  // Only the question about advanced disinfection gets a new default; the other matching ones keep
  // theirs, though true is returned for them too.
  if (actionId == kAskAdvancedDisinfection) threat->m_nDefaultAction = ask_action::kCancel;
  return true;
}

void ActiveDisinfectionManager::OnAlertCustomization(qon::RecordRef, std::uint32_t actionId,
                                                     std::uint64_t*, bool* waitForUserInterface) {
  // The flag is only ever raised, never lowered, so a wait asked for elsewhere stands. The pointer
  // may be null.
  if (actionId == kAskAdvancedDisinfection && waitForUserInterface) *waitForUserInterface = true;
}

void ActiveDisinfectionManager::OnStatisticsCollection(qon::RecordRef statistics) {
  auto* product = statistics.As<cBLBaseStatistics>();
  // Statistics of another type are passed by untouched.
  if (!product) return;
  product->fullScanIsDue = IsFullScanAfterADNeeded();
  product->cleanupIsDue = m_isCleanupNeeded.Get();
}

result_t ActiveDisinfectionManager::DecideTaskAlert(AlertDecision& decision, const cProfileBase&,
                                                    const qon::anyptr_t&) {
  decision = AlertDecision::kUndecided;
  return qon::sOk;
}

result_t ActiveDisinfectionManager::DecideAlert(AlertDecision& decision, std::uint32_t actionId,
                                                qon::RecordRef) {
  return Guard([&] {
    // Set first, so that the early return below leaves a definite answer.
    decision = AlertDecision::kUndecided;
    if (actionId != kAskAdvancedDisinfection ||
        GetEnvironmentNumber(u"ShowNonInteractiveAlerts", 1) == 0) {
      return;
    }
    // Read once, so that the trace and the decision agree even if a disinfection begins in
    // between.
    const bool isBegun = IsBegun();
    QON_TRACE(Tracer(), 600) << (isBegun
                                     ? "Alert will NOT be shown for AD, since AD already running"
                                     : "Alert will be shown for AD");
    decision = isBegun ? AlertDecision::kHide : AlertDecision::kShow;
  });
}

void ActiveDisinfectionManager::SetSuppressedTaskTypes(
    const std::vector<SuppressedTaskType>& types) {
  m_taskModes->SetModeTaskTypes(kMode, types, kSuppressed);
  QON_TRACE(Tracer(), 700) << "Setting up suppressing of " << types.size()
                           << " task types in the \"" << kMode << "\" special mode";
}

// One at a time: whoever came second would take the borrowed settings for the user's.
result_t ActiveDisinfectionManager::BorrowFullScanSettings(
    result_t (ActiveDisinfectionManager::*action)()) {
  // A second caller does not wait but gets eLocked at once, and the flag stays with the first.
  if (m_areSettingsBorrowed.exchange(true)) return qon::eLocked;
  const result_t result = Guard([&] { return (this->*action)(); });
  // Reached after a failed action as well, so that one failure does not lock out later attempts.
  m_areSettingsBorrowed = false;
  return result;
}

// The scan runs with the recommended settings; its profile gets the user's back at once.
result_t ActiveDisinfectionManager::StartFullScanAfterAD() {
  ITaskManager& tasks = Environment().GetTM();
  // Settings left over from an earlier borrowing must go back before the profile is read as the
  // user's. If that fails again, the stored copy remains and is preferred below.
  RecoverFullScanSettings();
  cCfg users, recommended;
  if (const result_t result = tasks.GetProfileInfo(profile::kFullScan, users);
      !qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to get Full Scan settings, " << qon::ResultText{result};
    return result;
  }
  if (const result_t result =
          tasks.GetSettingsByLevel(profile::kFullScan, kSettingsRecommended, false, recommended);
      !qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to get recommended Full Scan settings, "
                             << qon::ResultText{result};
    return result;
  }
  auto* scan = recommended.m_settings.As<cODSSettings>();
  if (!scan) {
    QON_TRACE(Tracer(), 300) << "Failed to get recommended Full Scan settings";
    return qon::eUnexpected;
  }
  for (int option = 2; option <= 5; ++option) scan->options[option] = 0;
  // With options 2 to 5 cleared, the settings no longer match the recommended level, so they are
  // marked as custom.
  recommended.level = kSettingsCustom;

  // What still could not be brought back is the user's, not what the profile holds.
  if (const auto kept = m_userSettings.Find<cCfg>()) {
    users = *kept;
  } else {
    // Written before the profile changes: if the power fails from here on, the user's settings can
    // still be found in storage.
    m_userSettings.Write(users);
  }
  tasks.SetProfileInfo(profile::kFullScan, recommended);
  // Nothing else starts it: malware may be left.
  TryThreeTimes([&] { return tasks.SetProfileState(profile::kFullScan, TaskRequest::kStart); });
  const result_t restored = RestoreFullScanSettings(users);
  // The copy is still stored at this point, so recovery can be tried again later. The result
  // returned tells whether the settings came back, not whether the scan started.
  if (!qon::QON_SUCCEEDED(restored)) m_recoverSettings.TakeLater();
  return restored;
}

// The power may have failed while the full scan had other settings than the user's, or the task
// manager has refused these. The user may have chosen others meanwhile.
result_t ActiveDisinfectionManager::RecoverFullScanSettings() {
  const auto users = m_userSettings.Find<cCfg>();
  // No stored copy means that nothing is borrowed.
  if (!users) return qon::sOk;
  if (!HasUserChangedFullScan()) return RestoreFullScanSettings(*users);
  // The user's newer choice wins: the profile stays as it is, and both copies are dropped so that
  // they cannot overwrite it later.
  m_userSettings.Forget();
  m_leftSettings.Forget();
  return qon::sOk;
}

bool ActiveDisinfectionManager::HasUserChangedFullScan() const {
  const auto left = m_leftSettings.Find<cCfg>();
  cCfg present;
  // Without a record of what was left behind, or when the profile cannot be read, the answer is no
  // and the stored settings are restored. Only m_settings is compared, so a different level alone
  // does not count as a change.
  return left &&
         qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(profile::kFullScan, present)) &&
         !IsEqual(left->m_settings, present.m_settings);
}

result_t ActiveDisinfectionManager::RestoreFullScanSettings(const cCfg& users) {
  ITaskManager& tasks = Environment().GetTM();
  const result_t result = tasks.SetProfileInfo(profile::kFullScan, users, nullptr, true);
  if (qon::QON_SUCCEEDED(result)) {
    // The copies go only after the task manager has accepted the settings; until then they are
    // what a later attempt works from.
    m_userSettings.Forget();
    m_leftSettings.Forget();
    return result;
  }
  QON_TRACE(Tracer(), 300) << "Failed to restore Full Scan settings, " << qon::ResultText{result};
  cCfg left;
  // Notes what the profile holds after the refusal. A later recovery compares the profile with
  // this: if it is equal, the user has not touched it and the restoration is tried again; if it
  // differs, the user's new choice is kept.
  if (qon::QON_SUCCEEDED(tasks.GetProfileInfo(profile::kFullScan, left))) {
    m_leftSettings.Write(left);
  }
  return result;
}

}  // namespace bl
