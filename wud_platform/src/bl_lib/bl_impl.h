// The life cycle of the product. The host's messages start it up and prepare it to stop; in between
// it turns what the older framework tells and asks into signals, to which the components listen.
//
//   ObjectInitDone   at the end of the core's initialisation: creates all components
//   Startup          settings, first steps after an installation or upgrade, then OnStartup
//   PrepareToStop    announces the stop, lets go of all components, stops the thread pool
//
// The start-up lock keeps start and stop apart. The stop waits for the thread pool while it holds
// it, so nothing that components may call takes it.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "platform/product/process_monitor.h"
#include "platform/qon/service_hooks.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/requests.h"
#include "settings_takeover.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class ProductStateData;

class BlImpl final : public Logic<IBlImpl, qon::IServiceSettingsSink, qon::ISettingsEventsSink>,
                     public tessel::ILegacyBlService {
 public:
  explicit BlImpl(LogicEnvironment& environment);

  // IBlImpl: from the core.
  result_t ObjectInitDone() override;
  result_t MsgReceive(const tessel::Message& message) override;
  result_t Deinit() override;
  tessel::ILegacyBlService& LegacyService() override { return *this; }

  // IBlService: from components.
  bool IsSelfDefenceAvailable() override { return m_selfDefenceAvailable; }
  bool IsStopping() override { return m_stopping; }
  result_t OnTaskStart(Profile profile, qon::RecordRef parameters) override;
  bool IsInstallMode() override;
  result_t CancelTasksStartedBeforeStartup(Profile profile, qon::RecordRef schedule) override;
  result_t ExpandParameters(std::u16string& text) override;
  result_t OnStartupDelayedEvent() override;
  bool IsRestoredAfterRefresh() override { return m_restoredAfterRefresh; }
  bool IsStartAfterReboot() override { return m_startAfterReboot; }
  StartKind GetStartKind() override { return m_startKind; }

  // Settings of the host's services, passed on to the components.
  result_t OnServiceHook4(const std::string& service, const qon::anyptr_t& settings) override;
  result_t OnConfigureService(const std::string& service, qon::anyptr_t& settings) override;
  result_t OnServiceHook5(const std::string& service, const qon::anyptr_t& settings) override;
  result_t OnSettingsChanged(const std::string& service, const qon::anyptr_t& settings) override;
  result_t OnServiceRemoved(const std::string&) override { return qon::sOk; }
  result_t OnSettingsRemoved(const std::string&) override { return qon::sOk; }

  // ILegacyBlService: from the task manager and other plug-ins of the older framework.
  result_t SetSettings(qon::RecordRef settings) override;
  result_t CustomizeSettings(const std::string& profile, qon::RecordRef settings,
                             std::uint32_t value, tessel::enCustomizeSettingsDirection direction,
                             std::uint32_t* extra) override;
  result_t GetStatistics(qon::RecordRef statistics) override;
  result_t GetProductService(std::string_view name, tessel::Object** out) override;
  result_t AskAction(const tessel::cProfileBase* profile, std::uint32_t action, qon::RecordRef info,
                     std::uint64_t* userInterface, std::uint32_t* waitForUserInterface) override;
  result_t FilterTaskMessage(std::uint32_t taskId, std::uint32_t session,
                             std::uint32_t messageClass, std::uint32_t messageId,
                             qon::RecordRef data) override;
  result_t GetSettings(qon::RecordRef settings) override;

 private:
  // The first settings are applied by the start-up itself; components hear of them in another way.
  struct SettingsChange {
    bool isFirst;
    qon::anyptr_t old, now;
  };

  // Start.
  bool UpdateLastStartTime();
  void OnSystemTimeChanged();
  result_t InitProductLogic();
  result_t CreateHostObjects();
  void ConnectHostServices();
  void CheckRestoreAfterRefresh();
  void SetHostProcessName();
  result_t Startup();
  void AcquireApplicationControl();
  void RunFirstSteps(std::uint32_t mode, qon::IMigrationService* migration);
  result_t RegisterCatalogFiles();
  std::uint32_t GetInitMode();
  std::uint32_t TakeDueInitMode();
  bool ArriveForDelayedStart(bool& thisSide, const bool& otherSide);
  void FireOnStartupDelayed();
  result_t OnStartupFinished();

  // Stop.
  result_t PrepareToStop();
  void StopProduct();
  void ReleaseComponents();
  void ReleaseProcessMonitor();
  void ReleaseServiceInterfaces();
  result_t RegisterMessageReceivers();
  void UnregisterMessageReceivers();

  // Messages.
  result_t OnLifeCycleMessage(std::uint32_t messageId);
  void OnTaskMessage(std::uint32_t messageId, qon::RecordRef task);
  void OnTaskState(qon::RecordRef task);
  result_t AnswerNameRequest(tessel::cNameRequest& request);
  void ApplyFirstSettings();
  result_t StoreSettings(ProductStateData& data, qon::RecordRef settings, bool areFirst);
  void TellSettingsChanges();
  void TellSettingsChange(const SettingsChange& change);
  result_t TellWhetherStopIsAllowed();
  void CustomizeTaskSettings(const std::string& profile, qon::RecordRef settings);

  // Questions.
  result_t AskUser(std::uint32_t action, qon::RecordRef info, std::uint64_t* userInterface,
                   std::uint32_t* waitForUserInterface);
  bool ShouldBeShown(std::uint32_t action, qon::RecordRef info);
  result_t PreprocessTask(Profile profile, std::uint32_t reason, qon::RecordRef argument);
  result_t CheckSleepingMode(qon::RecordRef request);

  // Held for the length of a call, for the core may end meanwhile. Throws once it has.
  std::shared_ptr<BlCore> Core() const;

  const qon::objptr_t<IPersistentValue> m_lastStart;
  // The machine was restarted, or the product installed, and no start has been complete since.
  const qon::objptr_t<IPersistentValue> m_isFirstStartDue;
  SettingsTakeover m_settingsTakeover;
  const bool m_selfDefenceAvailable;
  const bool m_managedSystem;

  std::atomic<bool> m_stopping{false};
  std::recursive_mutex m_startupLock;
  // Held while the delayed work starts; never with the other.
  std::recursive_mutex m_notificationLock;
  std::atomic<bool> m_startedUp{false};
  // The delayed work starts when both have come, whichever is the last.
  std::mutex m_delayedStartLock;
  bool m_isStartupDone = false;
  bool m_delayedEventReceived = false;
  StartKind m_startKind = StartKind::kOrdinary;
  std::atomic<std::uint64_t> m_startTick{0};  // 0 until the last start is known
  bool m_startAfterReboot = false;
  bool m_restoredAfterRefresh = false;

  // Guarded by the lock of the product's shared data.
  std::map<std::u16string, std::uint32_t> m_taskStates;  // by profile
  bool m_areSettingsApplied = false;
  std::uint32_t m_dueInitMode = 0;  // that the product was loaded with, until it starts

  // Filled under the same lock, so that everybody hears of the changes in the order in which they
  // were made.
  DeliveryQueue<SettingsChange> m_settingsChanges;
  std::atomic<bool> m_areFirstSettingsTold{false};
  // Held while the host is told whether the service may be stopped, so that the last word stands.
  std::recursive_mutex m_stopPermissionLock;

  std::mutex m_processMonitorLock;
  qon::objptr_t<product::IApplicationControlAssembler> m_assembler;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;

  qon::objptr_t<IRebootCounters> m_rebootCounters;
  qon::objptr_t<IResourceSavingTaskManager> m_resourceSaving;
  qon::objptr_t<ILegacyEventSink> m_eventSink;
  qon::objptr_t<IEula> m_eula;
  qon::objptr_t<IThreadPool> m_threadPool;  // a core that ends finds no component any more
  qon::objptr_t<IReportDb> m_reportDb;
  int m_settingsHook = -1;  // the subscription
  qon::objptr_t<qon::ISecureStorage> m_secureStorage;
  std::unique_ptr<tessel::Object> m_productServices;
  std::unique_ptr<tessel::Object> m_cryptoHelper;
};

}  // namespace bl
