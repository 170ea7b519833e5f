// What the updater is told before each run.
#include <algorithm>

#include "platform/product/updater_facade.h"
#include "platform/tessel/legacy_bl_service.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "update_controller.h"

namespace bl {
namespace {

using tessel::cProfileTree;

// All bits set stands for a time that was never recorded. It is also the greatest value, so a
// plain comparison would take it for the latest time of all, and the code below tests for it
// first.
constexpr std::uint64_t kNever = ~std::uint64_t{0};

// Walks the task tree depth first and stops at the first failure that counts. For a monitoring
// task the time doesn't matter, only whether it is enabled. Any other failure counts if no
// successful update is known or if it came no earlier than that update. Task times are Unix
// seconds and the update is a file time, hence the conversion; a failure in the same second still
// counts.
bool HasFailedTaskSince(const cProfileTree& task, std::uint64_t lastSuccess) {
  if (task.state == tessel::kTaskFailed) {
    const bool counts =
        task.isMonitoring
            ? task.m_cfg.enabled != 0
            : lastSuccess == kNever || task.stateTime >= qon::FileTimeToUnixSeconds(lastSuccess);
    if (counts) return true;
  }
  // A task that has not failed, or whose failure is too old, may still have a child whose failure
  // counts.
  return std::any_of(
      task.children.begin(), task.children.end(),
      [lastSuccess](const cProfileTree& child) { return HasFailedTaskSince(child, lastSuccess); });
}

// Holds only a reference, so it should be used within the trace statement that creates it.
struct Described {
  const tessel::cUpdaterSettings& settings;

  friend qon::TraceStream& operator<<(qon::TraceStream& stream, const Described& described) {
    const tessel::cUpdaterSettings& settings = described.settings;
    stream << "Updater settings: \n\tFilters: " << settings.filters
           << "\n\tUse low IO mode: " << settings.useLowIoMode
           << "\n\tUse lite consistency check: " << settings.useLiteConsistencyCheck
           << "\n\tUpdate bases: " << settings.updateBases
           << "\n\tUpdate patches: " << settings.updatePatches
           << "\n\tVerify local files: " << settings.verifyLocalFiles
           << "\n\tUse hard links: " << settings.useHardLinks << "\n\tMandatory categories: ";
    if (settings.mandatoryCategories.empty()) return stream << "<None>\n";
    for (const std::u16string& category : settings.mandatoryCategories) stream << category << ", ";
    return stream << "\n";
  }
};

}  // namespace

void UpdateController::OnCustomizeSettings(const std::string& task, qon::RecordRef settings,
                                           std::uint32_t, std::uint32_t direction, std::uint32_t*) {
  // Settings that travel in another direction, and those of tasks that are neither update nor
  // rollback, stay as they are.
  if (direction != tessel::kSettingsToTask || GetUpdateTaskType(task) == UpdateTaskType::kNone) {
    return;
  }
  QON_TRACE(Tracer(), 700) << "CustomizeSettings: " << task;
  // The updater's part comes either inside the settings of the whole task or alone. A record of
  // another type is left untouched.
  if (auto* whole = settings.As<tessel::cUpdaterTaskSettings>()) {
    FillSettings(task, whole->updater);
  } else if (auto* updater = settings.As<tessel::cUpdaterSettings>()) {
    FillSettings(task, *updater);
  }
}

void UpdateController::FillSettings(const std::string& task, tessel::cUpdaterSettings& settings) {
  settings.verifyLocalFiles = IsVerifyLocalFilesNeeded();
  settings.updatePatches = m_arePatchesEnabled;
  // The signal is asked only while patches are enabled. With patches off the bases are always
  // updated, so a run is never told to bring neither.
  const bool isOnlyPatches = settings.updatePatches && Signals().UpdateOnlyPatches();
  if (isOnlyPatches) QON_TRACE(Tracer(), 700) << "update only patches";
  settings.updateBases = !isOnlyPatches;
  // Corrupted bases are fetched for all profiles, not just for the enabled ones.
  m_componentsUpdater->GetTaskFilters(IsBasesCorrupted() ? kAllProfiles : kEnabledProfiles,
                                      settings.filters);
  settings.mandatoryCategories.clear();
  settings.useLowIoMode = IsLowIoModeNeeded();
  // Only the updater itself can be told to check thoroughly; for a rollback the first half is true
  // and the stored value is not read.
  settings.useLiteConsistencyCheck =
      task != tessel::profile::kUpdater || m_liteConsistencyCheck.Get();
  settings.useHardLinks = false;
  QON_TRACE(Tracer(), 700) << Described{settings};
}

bool UpdateController::IsVerifyLocalFilesNeeded() {
  cProfileTree product;
  // If the task tree can't be read the answer is no, even with self-protection off.
  if (!qon::QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(
          tessel::profile::kProduct, product, tessel::ITaskManager::kWithoutSettings))) {
    return false;
  }
  const bool isNeeded = !m_isSelfProtectionEnabled ||
                        HasFailedTaskSince(product, m_lastSuccessfulUpdate.Get()) ||
                        IsCrashAfterLastSuccessfulUpdate();
  QON_TRACE(Tracer(), 700) << "Verify local files - " << isNeeded;
  return isNeeded;
}

bool UpdateController::IsCrashAfterLastSuccessfulUpdate() const {
  // Without a recorded crash the answer is no. With one, it is yes if no update has succeeded yet
  // or if the crash came at the time of the last one or later.
  const auto crash = m_lastCrash.Get();
  const auto update = m_lastSuccessfulUpdate.Get();
  return crash != kNever && (update == kNever || crash >= update);
}

bool UpdateController::IsLowIoModeNeeded() {
  // A variable that is set overrides the start level: "0" spares the disk, any other text does
  // not. Without it, a run whose level is unknown is treated as scheduled.
  const std::u16string fastUpdate = GetEnvironmentString(u"FastUpdate");
  if (!fastUpdate.empty()) return fastUpdate == u"0";
  std::scoped_lock lock(Lock());
  return m_startLevel.value_or(UpdateStartLevel::kScheduled) == UpdateStartLevel::kScheduled;
}

void UpdateController::OnConfigureService(const std::string& service, qon::anyptr_t& settings) {
  if (service != "UpdaterFacadeProxyFactory") return;
  auto* facade = settings.As<product::UpdaterFacadeSettings>();
  if (!facade) return;
  facade->value16 = 7;
  facade->baseFolder = ExpandEnvironmentString(u"%BaseFolder%");
  facade->dataFolder = ExpandEnvironmentString(u"%DataFolder%");
  facade->temporaryFolder = ExpandEnvironmentString(u"%Temp%");
  facade->updateRoot = ExpandEnvironmentString(u"%UpdateRoot%");
  facade->updateConfiguration = ExpandEnvironmentString(u"%UpdateConfig%");
  // Built from the data folder, which must therefore be filled in before: C:\Data gives
  // C:\Data\Updater\Temporary Files\temporaryFolder.
  facade->updaterTemporaryFolder =
      qon::filesystem::Join(facade->dataFolder, u"Updater\\Temporary Files\\temporaryFolder");
}

}  // namespace bl
