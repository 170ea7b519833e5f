// The start of the product.
#include "bl_impl.h"
#include "own_folders.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/structure.h"
#include "platform/windows/library.h"
#include "qon/tessel_result.h"
#include "startup_helpers.h"
#include "startup_snapshot.h"
#include "startup_task_data.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/os_upgrade.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/interfaces/restore_after_windows_refresh.h"
#include "wud_platform/bl/interfaces/updater_filters.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

qon::objptr_t<IPersistentStorage> StorageOf(LogicEnvironment& environment) {
  return environment.Core()->GetService<IPersistentStorage>();
}

}  // namespace

BlImpl::BlImpl(LogicEnvironment& environment)
    : Logic(environment, "BlImpl"),
      m_start(environment, StorageOf(environment)),
      m_hostSignals(MakeLogic<HostSignals>(environment)),
      m_settingsTakeover(environment, StorageOf(environment)),
      m_selfDefenceAvailable(bl::IsSelfDefenceAvailable()) {}

std::shared_ptr<BlCore> BlImpl::Core() const {
  auto core = Environment().Core();
  qon::Check(bool(core), "bl", 1);
  return core;
}

result_t BlImpl::ObjectInitDone() {
  SecureOwnFolders(GetServiceLocator(), Tracer());
  const auto rebootCounters = Core()->GetService<IRebootCounters>();
  if (!rebootCounters) return qon::eUnexpected;
  m_start.Begin(*rebootCounters, Tracer());
  SubscribeMessage(tessel::kSystemTimeClass, tessel::kSystemTimeChanged,
                   &BlImpl::OnSystemTimeChanged);
  result_t result = InitProductLogic();
  if (!qon::QON_SUCCEEDED(result)) return result;
  result = m_hostSignals->Begin();
  if (!qon::QON_SUCCEEDED(result)) return result;
  result = Signals().OnObjectInitDone();
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "ObjectInitDone signal failed, err = " << qon::Hex(result);
    return result;
  }
  SetHostProcessName();
  Connect(Signals().OnSettingsChanged, &BlImpl::OnProductSettingsChanged);
  m_secureStorage = qon::TryGetInterface<qon::ISecureStorage>(GetServiceLocator());
  if (!m_secureStorage) QON_TRACE(Tracer(), 300) << "Secure storage is not available";
  CheckRestoreAfterRefresh();
  return RegisterMessageReceivers();
}

// The components that the life cycle itself calls come first; the others follow by their class ids.
result_t BlImpl::InitProductLogic() {
  try {
    Core()->GetService<IOsUpgrade>();
    m_reportDb = Core()->GetService<IReportDb>();
    Core()->GetService<IResourceSavingTaskManager>();
    Core()->GetService<ILegacyEventSink>();
    Core()->GetService<IEula>();
    m_threadPool = Core()->QueryService<IThreadPool>();
    if (const auto factory = Core()->GetLogicFactory()) factory->CreateStartupLogics();
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), "Can't init product logic: ");
  }
}

void BlImpl::CheckRestoreAfterRefresh() {
  if (!m_secureStorage || m_start.GetKind() == StartKind::kOrdinary) return;
  if (const auto restore = Core()->GetService<IRestoreAfterWindowsRefresh>()) {
    m_restoredAfterRefresh = Guard([&] { return restore->Restore(); }) == qon::sOk;
  }
}

void BlImpl::SetHostProcessName() {
  const tessel::RemoteApi* api = g_root.load()->GetRemoteApi();
  if (!api || !api->SetName) return;
  const std::string path = qon::ToUtf8(windows::GetModuleFileName(windows::GetModuleHandle(u"")));
  const auto separator = path.rfind('\\');
  api->SetName(49000, 3, -1, separator == path.npos ? nullptr : path.c_str() + separator + 1);
  api->SetName(49001, 1, -1, nullptr);
}

// Components may still ask while the core ends.
std::uint32_t BlImpl::GetInitMode() {
  const auto core = Environment().Core();
  return core ? ReadProductSetting(core, &tessel::cProductSettings::InitMode) : 0;
}

bool BlImpl::IsInstallMode() { return GetInitMode() & tessel::BL_INITMODE_INIT; }

result_t BlImpl::MsgReceive(const tessel::Message& message) {
  if (message.messageClass != tessel::kLifeCycleClass) return m_hostSignals->OnMessage(message);
  switch (message.messageId) {
    case tessel::kStartUp: {
      const result_t result = Startup();
      if (!qon::QON_SUCCEEDED(result)) {
        QON_TRACE(Tracer(), 300) << "startup returned error, err = " << qon::Hex(result);
      }
      return result;
    }
    case tessel::kStartUpFinished:
      QON_TRACE(Tracer(), 700) << "startup finished event";
      Signals().OnStartupFinished();
      return 0;
    case tessel::kPrepareToStop:
      PrepareToStop();
      return 0;
    default:
      return 0;
  }
}

result_t BlImpl::Startup() {
  QON_TRACE(Tracer(), 700) << "startup: entered";
  std::scoped_lock lock(m_startupLock);
  if (m_stopping) return 3;
  std::uint32_t mode = 0;
  TryThreeTimes([&] { return mode = m_hostSignals->ProductSettings().Begin(), qon::sOk; });
  if (m_selfDefenceAvailable) AcquireApplicationControl();

  const auto migration = qon::TryGetInterface<qon::IMigrationService>(GetServiceLocator());
  const bool isMigrated =
      migration && TryThreeTimes([&] { return migration->IsMigrated(); }) == qon::sOk;
  if (mode & tessel::BL_INITMODE_INIT || isMigrated) {
    RunFirstSteps(mode, isMigrated ? migration.Get() : nullptr);
  }

  if (IsInstallMode()) {
    QON_TRACE(Tracer(), 700) << "startup interrupted (install mode " << qon::Hex(GetInitMode())
                             << ")";
    return qon::eUnspecified;
  }
  if (IsOsVersionChanged()) {
    QON_TRACE(Tracer(), 700) << "startup interrupted (OS changed)";
    return qon::eUnspecified;
  }
  if (m_hasStarted) {
    QON_TRACE(Tracer(), 700) << "startup already completed";
    return qon::eAlreadyDone;
  }
  Guard([this] { m_settingsTakeover.TryAgain(); });
  SaveStartupSnapshot();
  QON_TRACE(Tracer(), 700) << "startup (default mode)";
  m_hostSignals->AllowScheduledTasks();
  Signals().OnStartup(m_start.IsFirst());
  m_start.SetComplete();
  QON_TRACE(Tracer(), 700) << "startup: done";
  m_hasStarted = true;
  BeginDelayedWork();
  return qon::sOk;
}

void BlImpl::AcquireApplicationControl() {
  const auto acquire = [this]<class I>(qon::objptr_t<I>& held, const char* name,
                                       const char* description) {
    if (held) return;
    QON_TRACE(Tracer(), 700) << "Acquiring " << name << "...";
    const result_t result = qon::GetInterface(GetServiceLocator(), held);
    if (qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 700) << name << " acquired";
    } else {
      QON_TRACE(Tracer(), 500) << "Failed to get " << description << " interface with result "
                               << qon::ResultText{result};
    }
  };
  acquire(m_assembler, "IApplicationControlAssembler", "application control assembler");
  acquire(m_processMonitor, "IProcessMonitor", "process monitor");
}

// What is due once after an installation, an upgrade of the product or of the operating system, or
// a migration from an older product.
void BlImpl::RunFirstSteps(std::uint32_t mode, qon::IMigrationService* migration) {
  const auto bit = [mode](std::uint32_t flag) { return mode & flag ? 1 : 0; };
  QON_TRACE(Tracer(), 700) << "Init mode values:"
                           << "\n\tBL_INITMODE_INIT: " << bit(tessel::BL_INITMODE_INIT)
                           << "\n\tBL_INITMODE_UPGRADE: " << bit(tessel::BL_INITMODE_UPGRADE)
                           << "\n\tBL_INITMODE_REBOOTONLY: " << bit(tessel::BL_INITMODE_REBOOTONLY)
                           << "\n\tBL_INITMODE_OSUPGRADE: " << bit(tessel::BL_INITMODE_OSUPGRADE);
  const bool isOsUpgrade = mode & tessel::BL_INITMODE_OSUPGRADE;
  const bool isInstallation = !isOsUpgrade && !migration;

  TryThreeTimes([this] {
    for (const auto& [task, step] : PrepareStartupTaskData(Environment())) {
      RetryUntilDone(task, step);
    }
    return qon::sOk;
  });
  Signals().OnStartupTaskData();
  if (isInstallation) Guard([this] { m_settingsTakeover.Begin(); });
  FireAsync([this] { RetryUntilDone(&BlImpl::RegisterCatalogFiles); });

  if (isInstallation) {
    const bool isUpgrade = mode & (tessel::BL_INITMODE_UPGRADE | tessel::BL_INITMODE_REBOOTONLY);
    std::uint32_t isSilent = 0;
    TryThreeTimes(
        [&] { return isSilent = GetEnvironmentNumber(u"IsInstalledBySilentUpdate", 0), qon::sOk; });
    const auto reason = isSilent == 1 ? PostInstallReason::kSilentUpdate
                        : isUpgrade   ? PostInstallReason::kUpgrade
                                      : PostInstallReason::kInstall;
    QON_TRACE(Tracer(), 700) << "Notifying OnPostInstall, reason is " << reason;
    Signals().OnPostInstall(reason);
  }
  if (isOsUpgrade) {
    QON_TRACE(Tracer(), 700) << "Notifying OnPostOsUpgrade";
    Signals().OnPostOsUpgrade();
  }
  if (migration) {
    QON_TRACE(Tracer(), 700) << "Notifying OnPostMigrate";
    Signals().OnPostMigrate();
    Guard([&] { return migration->OnMigrated(); });
    Guard([&] { return migration->Complete(); });
  }
}

result_t BlImpl::RegisterCatalogFiles() {
  try {
    std::u16string location;
    const auto updater = Core()->GetService<IUpdaterFilters>();
    if (!updater) return qon::sFalse;  // the product stops
    qon::CheckResult(updater->GetTaskFilters(0, location), "bl", 407);
    const auto registrar = qon::GetInterface<qon::ICatalogRegistrar>(GetServiceLocator());
    qon::CheckResult(registrar->RegisterCatalogs(location), "bl", 410);
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(Tracer(), "BlImpl::RegisterCatalogFiles failed: ");
  }
}

result_t BlImpl::OnStartupDelayedEvent() {
  m_isDelayedWorkDue = true;
  BeginDelayedWork();
  return qon::sOk;
}

// Whoever comes last begins it: the event or the end of the start-up.
void BlImpl::BeginDelayedWork() {
  if (!m_hasStarted || !m_isDelayedWorkDue.exchange(false) || m_stopping) return;
  QON_TRACE(Tracer(), 700) << "FireOnStartupDelayedEvent: on delayed event";
  FireAsync([this] {
    std::scoped_lock lock(m_notificationLock);
    if (!m_stopping) Signals().OnStartupDelayed();
  });
}

}  // namespace bl
