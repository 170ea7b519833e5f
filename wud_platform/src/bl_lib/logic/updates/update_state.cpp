/*
 * Records how runs of the updater end and starts a new one when enabled profiles need components
 * that are not known to be up to date. Task states lead to the start and finish handlers, which
 * share the running flag and the component list with others through the product sync data. The
 * check runs after a migration or shortly after a profile is enabled. It either schedules an
 * update, relies on the one that is running, or leaves a mark in the product states, which the
 * finish handler looks at.
 */
#include "update_state.h"

#include <algorithm>

#include "common/split_list.h"
#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "update_task.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using Ids = std::vector<std::u16string>;

constexpr char kSection[] = "UpdateState";
constexpr std::uint32_t kRunUpdateDelay = 20'000;  // milliseconds
constexpr std::uint32_t kCheckDelay = 5'000;
constexpr std::uint32_t kMigrationRuns = 3, kMigrationIsOver = 0;

// Duplicates must go as well, because std::includes counts them: {a, a} would not be covered by
// {a}.
Ids Sorted(Ids ids) {
  std::sort(ids.begin(), ids.end());
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
  return ids;
}

// Both are sorted.
bool IsCovered(const Ids& needed, const Ids& present) {
  // {a, c} is covered by {a, b, c} but not by {a, b}. An empty list of needs is always covered.
  return std::includes(present.begin(), present.end(), needed.begin(), needed.end());
}

// A record of another type counts as not enabled.
bool IsEnabled(qon::RecordRef settings) {
  const auto* task = settings.As<tessel::cCfg>();
  return task && task->enabled;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<UpdateState, IPersistentStorage, IComponentIdList, IProductStates, IUpdaterControl>(
        0x5E7B58BD, Inside<IUpdateState>());

UpdateState::UpdateState(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage,
                         qon::objptr_t<IComponentIdList> componentsUpdater,
                         qon::objptr_t<IProductStates> productStates,
                         qon::objptr_t<IUpdaterControl> updaterControl)
    : Logic(environment, "UpdateState"),
      m_lastUpdateFailed(storage, kSection, "LastUpdateFailed"),
      m_lastUpdate(storage, kSection, "LastUpdate", kNever),
      m_upToDateIds(storage, kSection, "UpToDateCategories"),
      m_componentsUpdater(std::move(componentsUpdater)),
      m_productStates(std::move(productStates)),
      m_updaterControl(std::move(updaterControl)),
      m_runUpdate(GetServiceLocator(), MakeTrackedHandler(&UpdateState::RunUpdate)),
      m_checkComponents(GetServiceLocator(),
                        MakeTrackedHandler(&UpdateState::CheckComponentsUpToDate)) {
  Connect(Signals().OnObjectInitDone, &UpdateState::OnObjectInitDone);
  Connect(Signals().OnTaskStateChanged, &UpdateState::OnTaskStateChanged);
  Connect(Signals().OnMigrationStateChanged, &UpdateState::OnMigrationStateChanged);
  Connect(Signals().OnStop, &UpdateState::OnStop);
  Connect(Signals().OnProfileSettingsChanging, &UpdateState::OnProfileSettingsChanging);
}

bool UpdateState::IsLastUpdateFailed() { return m_lastUpdateFailed.Get(); }

std::uint64_t UpdateState::GetLastUpdateTime() { return m_lastUpdate.Get(); }

// A missing timer service is only traced; the initialisation is reported as successful all the
// same.
result_t UpdateState::OnObjectInitDone() {
  qon::objptr_t<qon::ITimer> timer;
  const result_t result = GetServiceLocator()->GetService(qon::ITimer::iid, 0, timer.RefVoid());
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "cannot get qon::ITimer, rc = " << qon::ResultText{result};
  }
  return qon::sOk;
}

// Without this a pending timer could still start an update or a check while the product stops.
void UpdateState::OnStop() {
  m_runUpdate.Stop();
  m_checkComponents.Stop();
}

void UpdateState::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (IsStopping() || !IsOrdinaryProfile(task)) return;
  // A rollback passes this test too, so its start and end are recorded in the same way as those of
  // an update.
  if (GetUpdateTaskType(task.type) == UpdateTaskType::kNone) return;
  if (task.state == tessel::kTaskStarting) OnUpdaterTaskStarted();
  if (IsTaskOver(task.state)) OnUpdaterTaskFinished(task.state);
}

void UpdateState::OnUpdaterTaskStarted() {
  ProductSyncDataAccessor data(Environment().Core(), true);
  data.GetData().isUpdaterRunning = true;
  // A mark from before this run is dropped. One that is found at the end was therefore set while
  // the run was going on.
  ProductStateWriterGuard(m_productStates.Get())->RemoveItem(state_item::kSomeBasesNeedUpdate);
}

void UpdateState::OnUpdaterTaskFinished(std::uint32_t state) {
  QON_TRACE(Tracer(), 600) << "Updater task finished";
  const qon::FileTime now = qon::GetCurrentUtcTime();
  // A stopped run changes neither the failure flag nor the list of what is up to date; only the
  // time below is saved for every end.
  if (state == tessel::kTaskFailed) {
    m_lastUpdateFailed.Set(true);
  } else if (state == tessel::kTaskCompleted) {
    m_lastUpdateFailed.Set(false);
    // Has to be copied before the shared list is cleared further down. An empty list doesn't
    // replace the stored one, so what was known to be up to date stays known.
    const Ids ids =
        ProductSyncDataAccessor(Environment().Core(), false).GetData().updateComponentIds;
    if (!ids.empty()) m_upToDateIds.Set(JoinList(ids, u";"));
  }
  m_lastUpdate.Set(now);
  {
    // Only now, so that nobody sees the end of the update without its result.
    ProductSyncDataAccessor data(Environment().Core(), true);
    QON_TRACE(Tracer(), 600) << "Product lock has been acquired";
    data.GetData().updateComponentIds.clear();
    data.GetData().isUpdaterRunning = false;  // those who hear of the end look at it
  }
  // Raised after the block above has released the shared data, so handlers can read it and find
  // the flag already cleared.
  Signals().OnUpdaterTaskFinished();
  QON_TRACE(Tracer(), 600) << "Last update time has been saved " << qon::FormatFileTimeUtc(now);

  bool needsUpdate = false;
  m_productStates->IsItemPresent(state_item::kSomeBasesNeedUpdate, needsUpdate);
  // The mark was set by a check during this run, which did not bring all that was needed. If the
  // schedule can't be read, no new run is planned.
  if (needsUpdate && IsUpdateAutomatic().value_or(false)) {
    QON_TRACE(Tracer(), 700) << "Trying to schedule updater for eSomeBasesNeedUpdate";
    m_runUpdate.Start(kRunUpdateDelay);
  }
}

void UpdateState::CheckComponentsUpToDate() {
  Ids needed;
  m_componentsUpdater->GetComponentIds(kEnabledProfiles, needed);
  needed = Sorted(std::move(needed));
  const auto upToDate = m_upToDateIds.Get();
  // Both sides must be sorted for the comparison. The stored list is split at the same separator
  // that joined it when the update completed.
  if (IsCovered(needed, Sorted(SplitList(upToDate, u';')))) {
    QON_TRACE(Tracer(), 700)
        << "All categories for enabled profiles are up-to-date - no update needed";
    return;
  }
  const std::optional<bool> isAutomatic = IsUpdateAutomatic();
  // With an unknown schedule nothing is decided: no update is planned and no mark is left.
  if (!isAutomatic) return;

  const auto [isRunning, updating] = GetRunningUpdate();
  // Suppose a and b are needed. If nothing runs and updates are automatic, one is scheduled. If a
  // run is bringing a, b and c, nothing has to be done. If it brings only a, or if nothing runs
  // and updates are not automatic, the mark is set.
  if (!isRunning && *isAutomatic) {
    QON_TRACE(Tracer(), 700) << "Some components for enabled profiles not up-to-date, run update";
    m_runUpdate.Start(kRunUpdateDelay);
  } else if (isRunning && IsCovered(needed, updating)) {
    QON_TRACE(Tracer(), 700) << "Some components for enabled profiles not up-to-date, but updating "
                                "now - no update needed";
  } else {
    // An automatic updater that is busy sees it when it has finished, and runs again.
    ProductStateWriterGuard(m_productStates.Get())
        ->AddItem(state_item::kSomeBasesNeedUpdate, *isAutomatic ? NotifyNone : NotifyIfNew);
  }
}

std::pair<bool, Ids> UpdateState::GetRunningUpdate() const {
  // One accessor serves both reads, so the flag and the list belong to the same moment.
  ProductSyncDataAccessor data(Environment().Core(), false);
  return {data.GetData().isUpdaterRunning, Sorted(data.GetData().updateComponentIds)};
}

// An empty result means that the schedule could not be read, which callers must tell apart from a
// schedule that is not automatic.
std::optional<bool> UpdateState::IsUpdateAutomatic() const {
  tessel::cTaskSchedule schedule;
  const result_t result = Environment().GetTM().GetProfileInfo(tessel::profile::kUpdater, schedule);
  if (qon::QON_SUCCEEDED(result)) return schedule.mode == tessel::ScheduleMode::kAutomatic;
  QON_TRACE(Tracer(), 300) << "Get updater schedule failed err: " << result;
  return std::nullopt;
}

void UpdateState::RunUpdate() {
  // The user level keeps the controller from choosing low IO mode by itself, as it would for a
  // scheduled run. A failed start is traced and not repeated here.
  const result_t result = m_updaterControl->StartUpdater(UpdateStartLevel::kUser);
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Updater successfully started.";
  } else {
    QON_TRACE(Tracer(), 300) << "Failed to run update. Error " << qon::ResultText{result};
  }
}

void UpdateState::OnMigrationStateChanged(std::uint32_t old, std::uint32_t now) {
  // Only the change from running to over leads to a check; other changes of the state are ignored.
  if (old == kMigrationRuns && now == kMigrationIsOver) CheckComponentsUpToDate();
}

void UpdateState::OnProfileSettingsChanging(const std::string& profile, qon::RecordRef current,
                                            qon::RecordRef settings) {
  // Only a profile that goes from disabled to enabled can bring new needs. Saving other settings
  // of an enabled profile, or disabling it, leads to no check, and neither do the product and
  // protection profiles.
  if (!IsEnabled(settings) || IsEnabled(current) || profile == tessel::profile::kProduct ||
      profile == tessel::profile::kProtection) {
    return;
  }
  QON_TRACE(Tracer(), 700) << "Trying to schedule categories checker, after enabling profile = "
                           << profile;
  // The check is put off by five seconds and not made within this handler, which is called while
  // the settings are still changing.
  m_checkComponents.Start(kCheckDelay);
}

}  // namespace bl
