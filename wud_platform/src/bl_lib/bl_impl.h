// Decides when the product starts and when it stops, as the host's messages ask for it, and tells
// the components where it is in its life.
//
//   ObjectInitDone   at the end of the core's initialisation: creates all components
//   Startup          settings, first steps after an installation or upgrade, then OnStartup
//   PrepareToStop    announces the stop, lets go of all components, stops the thread pool
//
// The start-up lock keeps start and stop apart. The stop waits for the thread pool while it holds
// it, so nothing that runs on the pool takes it.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>

#include "host_signals.h"
#include "platform/product/process_monitor.h"
#include "platform/qon/service_hooks.h"
#include "settings_takeover.h"
#include "start_record.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class BlImpl final : public Logic<IBlImpl> {
 public:
  explicit BlImpl(LogicEnvironment& environment);

  // IBlImpl: from the core.
  result_t ObjectInitDone() override;
  result_t MsgReceive(const tessel::Message& message) override;
  result_t Deinit() override;
  tessel::ILegacyBlService& LegacyService() override { return *m_hostSignals; }

  // IBlService: from components.
  bool IsSelfDefenceAvailable() override { return m_selfDefenceAvailable; }
  bool IsStopping() override { return m_stopping; }
  result_t OnTaskStart(Profile profile, qon::RecordRef parameters) override {
    return m_hostSignals->OnTaskStart(profile, parameters);
  }
  bool IsInstallMode() override;
  result_t CancelTasksStartedBeforeStartup(Profile profile, qon::RecordRef schedule) override {
    return m_hostSignals->OnScheduledTaskStart(profile, schedule);
  }
  result_t ExpandParameters(std::u16string& text) override {
    return m_hostSignals->ExpandParameters(text);
  }
  result_t OnStartupDelayedEvent() override;
  bool IsRestoredAfterRefresh() override { return m_restoredAfterRefresh; }
  bool IsStartAfterReboot() override { return m_start.IsAfterReboot(); }
  StartKind GetStartKind() override { return m_start.GetKind(); }

 private:
  // Start.
  void OnSystemTimeChanged() { m_start.OnClockSet(); }
  result_t InitProductLogic();
  void CheckRestoreAfterRefresh();
  void SetHostProcessName();
  result_t Startup();
  void AcquireApplicationControl();
  void RunFirstSteps(std::uint32_t mode, qon::IMigrationService* migration);
  result_t RegisterCatalogFiles();
  std::uint32_t GetInitMode();
  void BeginDelayedWork();

  // Stop.
  void PrepareToStop();
  void StopProduct();
  void ReleaseComponents();
  result_t RegisterMessageReceivers();
  void UnregisterMessageReceivers();

  void OnProductSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  result_t TellWhetherStopIsAllowed();

  // Held for the length of a call, for the core may end meanwhile. Throws once it has.
  std::shared_ptr<BlCore> Core() const;

  StartRecord m_start;
  const qon::objptr_t<HostSignals> m_hostSignals;
  SettingsTakeover m_settingsTakeover;
  const bool m_selfDefenceAvailable;

  std::atomic<bool> m_stopping{false};
  std::atomic<bool> m_hasStarted{false};
  std::recursive_mutex m_startupLock;
  // Held while the delayed work starts; never with the other.
  std::recursive_mutex m_notificationLock;
  std::atomic<bool> m_isDelayedWorkDue{false};
  bool m_restoredAfterRefresh = false;

  // Held while the host is told whether the service may be stopped, so that the last word stands.
  std::recursive_mutex m_stopPermissionLock;

  // Held while the product runs.
  qon::objptr_t<product::IApplicationControlAssembler> m_assembler;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;
  qon::objptr_t<IThreadPool> m_threadPool;  // a core that ends finds no component any more
  qon::objptr_t<IReportDb> m_reportDb;      // for the host, which holds none of its objects
  qon::objptr_t<qon::ISecureStorage> m_secureStorage;
};

}  // namespace bl
