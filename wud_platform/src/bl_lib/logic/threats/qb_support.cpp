/*
 * Passes the user's storage periods to the threats component, has it delete old quarantined
 * objects and, after an installation, has it match its list of threats with the store. Signals do
 * no work themselves but take one of three retried steps, whose result code decides whether the
 * step has to come again. Cleaning starts by writing the periods, so nothing is deleted by limits
 * the component held before. Two values in the persistent storage outlive a restart: whether the
 * synchronization is still due, and the time that the age clock has reached.
 */
#include "qb_support.h"

#include "platform/tessel/records/product_settings.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<QbSupport, IPersistentStorage>(0x91D4FCD0);

namespace {

constexpr std::uint32_t kCleanupSchedule = 0x78A9D0E7;
// In seconds, 21600 in all.
constexpr std::uint32_t kCleanupPeriod = 6 * 60 * 60;

// In days; 0 while there is no limit.
struct StoragePeriods {
  // A number of days counts only while its limit is switched on. With LimitQuarantineTime at 0,
  // QuarantineDays of 30 and of 60 both give 0 and so compare as equal.
  explicit StoragePeriods(const tessel::cBLBaseSettings& settings)
      : quarantine(settings.LimitQuarantineTime ? settings.QuarantineDays : 0),
        backup(settings.LimitBackupTime ? settings.BackupDays : 0) {}
  friend bool operator==(const StoragePeriods&, const StoragePeriods&) = default;

  std::uint32_t quarantine;
  std::uint32_t backup;
};

}  // namespace

// m_ages starts from the stored m_time, so m_time has to stay declared before it in the class.
QbSupport::QbSupport(LogicEnvironment& environment,
                     const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "QbSupport"),
      m_storage(storage),
      m_isSynchronizationDue(storage, "", "IsSynchronizationWithQBDue"),
      m_time(storage, "", "QBTime"),
      m_ages(m_time.Get()) {
  Connect(Signals().OnStartup, &QbSupport::OnStartupDone);
  Connect(Signals().OnPostInstall, &QbSupport::OnPostInstall);
  Connect(Signals().OnStartupDelayed, &QbSupport::OnDelayedStartup);
  Connect(Signals().OnScheduledEvent, &QbSupport::OnScheduleFired);
  Connect(Signals().OnSettingsChanged, &QbSupport::OnSettingsChanged);
  Connect(Signals().OnStop, &QbSupport::OnStop);
}

void QbSupport::OnStartupDone(bool) {
  // The delay equals the period, so the first scheduled cleaning comes six hours after the start;
  // the one near the start is left to OnDelayedStartup.
  Environment().GetScheduler()->SetSimpleSchedule(
      kCleanupSchedule, {.period = kCleanupPeriod, .delay = kCleanupPeriod, .name = "Cleanup"});
  // Still set when no synchronization has succeeded since the last installation, perhaps several
  // starts ago.
  if (m_isSynchronizationDue.Get()) m_synchronize.Take();
}

void QbSupport::OnPostInstall(PostInstallReason) {
  // Stored before the attempt: if the process ends or the component refuses, the next start finds
  // the flag and tries again.
  m_isSynchronizationDue.Set(true);
  const result_t synchronized = m_synchronize.Take();
  if (!qon::QON_SUCCEEDED(synchronized)) {
    QON_TRACE(Tracer(), 700) << "Failed to sync threats with QB, res: " << qon::Hex(synchronized);
  }
}

void QbSupport::OnDelayedStartup() { m_cleanUp.Take(); }

void QbSupport::OnScheduleFired(std::uint32_t id) {
  if (id == kCleanupSchedule) m_cleanUp.Take();
}

// What is too old goes for good: by the limits that the user wants, and by the right time.
result_t QbSupport::CleanUp() {
  const result_t updated = UpdateStorageSettings();
  if (!qon::QON_SUCCEEDED(updated)) return updated;
  const bool isClockAhead = IsClockAhead();
  // eNotReady keeps the step alive, so the cleaning is tried again later instead of being dropped
  // until the next schedule.
  return isClockAhead || AreOldSettingsDue(m_storage) ? qon::eNotReady : CleanUpQuarantine();
}

bool QbSupport::IsClockAhead() {
  // Read before m_ages.Now(): in the other order, the time passing between the two reads could by
  // itself make the system clock look ahead.
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const bool isAhead = m_ages.Now() < now;
  KeepTime();
  return isAhead;
}

void QbSupport::KeepTime() { m_time.Set(m_ages.Reached()); }

void QbSupport::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<tessel::cBLBaseSettings>();
  const auto* after = now.As<tessel::cBLBaseSettings>();
  // Without both records there is nothing to compare, and the periods are written to be sure.
  if (before && after && StoragePeriods(*before) == StoragePeriods(*after)) return;
  m_updateSettings.Take();
}

result_t QbSupport::Checked(std::uint32_t line, const char* expression, result_t result) const {
  return qon::TraceFailedResult(Tracer(), "logic\\qb_support", line, expression, result);
}

// Looked up anew at each use, so an absent component is an ordinary failed result.
result_t QbSupport::GetThreatsOperations(std::uint32_t line,
                                         qon::objptr_t<product::IThreatsOperations>& operations) {
  return Checked(
      line, "qonResult = qon::GetInterface(GetServiceLocator(), threatsOperations.Ref())",
      GetServiceLocator()->GetService(product::IThreatsOperations::iid, 0, operations.RefVoid()));
}

result_t QbSupport::CleanUpQuarantine() {
  qon::objptr_t<product::IThreatsOperations> operations;
  const result_t found = GetThreatsOperations(92, operations);
  if (!qon::QON_SUCCEEDED(found)) return found;
  return Checked(93, "qonResult = threatsOperations->CleanUpQuarantine()",
                 operations->CleanUpQuarantine());
}

result_t QbSupport::SynchronizeThreatsWithQB() {
  qon::objptr_t<product::IThreatsOperations> operations;
  const result_t found = GetThreatsOperations(110, operations);
  if (!qon::QON_SUCCEEDED(found)) return found;
  const result_t synchronized =
      Checked(111, "qonResult = threatsOperations->SynchronizeThreatsWithQB()",
              operations->SynchronizeThreatsWithQB());
  if (qon::QON_SUCCEEDED(synchronized)) {
    QON_TRACE(Tracer(), 700) << "Threats are successfully synchronized with QB.";
    // Cleared on success alone; after a failure OnStartupDone still finds it set.
    m_isSynchronizationDue.Set(false);
  }
  return synchronized;
}

result_t QbSupport::UpdateStorageSettings() {
  qon::objptr_t<product::IThreatsOperations> operations;
  const result_t found = GetThreatsOperations(70, operations);
  if (!qon::QON_SUCCEEDED(found)) return found;

  using Management = product::IThreatsManagementSettings;
  qon::objptr_t<Management> management;
  const result_t answered = Checked(
      73,
      "threatsOperations->QueryInterface(((iid_t)antimalware::IThreatsManagementSettings::uuid), "
      "reinterpret_cast<ptr_t*>(amFacadeSettings.Ref()))",
      operations->QueryInterface(Management::iid, management.RefVoid()));
  if (!qon::QON_SUCCEEDED(answered)) return answered;

  // Read first and then changed, so that what is not set below goes back to the component as it
  // was.
  product::ThreatStorageSettings settings;
  const result_t got = Checked(76, "qonResult = amFacadeSettings->GetSettings(&qbSettings)",
                               management->GetSettings(settings));
  if (!qon::QON_SUCCEEDED(got)) return got;
  // The accessor lives only inside the lambda and is gone before the component is called with the
  // new settings.
  const StoragePeriods periods = [this] {
    ProductSyncDataAccessor data(Environment().Core(), false);
    return StoragePeriods(data.GetData().GetStateData().Settings());
  }();
  settings.quarantinePeriod = periods.quarantine;
  settings.value2 = 0;
  settings.backupPeriod = periods.backup;
  return Checked(84, "qonResult = amFacadeSettings->SetSettings(&qbSettings)",
                 management->SetSettings(settings));
}

}  // namespace bl
