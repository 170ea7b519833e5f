// Decides when the product starts and when it stops, as the host's messages ask for it. In between
// it turns what the older framework tells and asks into signals, to which the components listen.
//
//   ObjectInitDone   at the end of the core's initialisation: creates all components
//   Startup          settings, first steps after an installation or upgrade, then OnStartup
//   PrepareToStop    announces the stop, lets go of all components, stops the thread pool
//
// The start-up lock keeps start and stop apart. The stop waits for the thread pool while it holds
// it, so nothing that runs on the pool takes it.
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
#include "settings_delivery.h"
#include "settings_takeover.h"
#include "start_record.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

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
  bool IsStartAfterReboot() override { return m_start.IsAfterReboot(); }
  StartKind GetStartKind() override { return m_start.GetKind(); }

  // Settings of the host's services, passed on to the components.
  result_t OnServiceHook4(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceHook4(service, settings), qon::sOk;
  }
  result_t OnConfigureService(const std::string& service, qon::anyptr_t& settings) override {
    return Signals().OnConfigureService(service, settings), qon::sOk;
  }
  result_t OnServiceHook5(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceHook5(service, settings), qon::sOk;
  }
  result_t OnSettingsChanged(const std::string& service, const qon::anyptr_t& settings) override {
    return Signals().OnServiceSettingsChanged(service, settings), qon::sOk;
  }
  result_t OnServiceRemoved(const std::string&) override { return qon::sOk; }
  result_t OnSettingsRemoved(const std::string&) override { return qon::sOk; }

  // ILegacyBlService: from the task manager and other plug-ins of the older framework.
  result_t SetSettings(qon::RecordRef settings) override { return m_settings.Set(settings); }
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
  enum class Phase { kLoaded, kStarting, kStarted };  // "starting" while the components hear of it

  // Start.
  void OnSystemTimeChanged() { m_start.OnClockSet(); }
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
  void BeginDelayedWork();

  // Stop.
  void PrepareToStop();
  void StopProduct();
  void ReleaseComponents();
  result_t RegisterMessageReceivers();
  void UnregisterMessageReceivers();

  // Messages.
  result_t OnLifeCycleMessage(std::uint32_t messageId);
  void OnTaskMessage(std::uint32_t messageId, qon::RecordRef task);
  void OnTaskState(qon::RecordRef task);
  result_t AnswerNameRequest(tessel::cNameRequest& request);
  void OnProductSettingsChanged(qon::RecordRef old, qon::RecordRef now);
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

  StartRecord m_start;
  SettingsDelivery m_settings;
  SettingsTakeover m_settingsTakeover;
  const bool m_selfDefenceAvailable;
  const bool m_managedSystem;

  std::atomic<bool> m_stopping{false};
  std::recursive_mutex m_startupLock;
  // Held while the delayed work starts; never with the other.
  std::recursive_mutex m_notificationLock;
  std::atomic<Phase> m_phase{Phase::kLoaded};
  std::atomic<bool> m_isDelayedWorkDue{false};
  bool m_restoredAfterRefresh = false;

  // By profile; guarded by the lock of the product's shared data.
  std::map<std::u16string, std::uint32_t> m_taskStates;
  // Held while the host is told whether the service may be stopped, so that the last word stands.
  std::recursive_mutex m_stopPermissionLock;

  qon::objptr_t<product::IApplicationControlAssembler> m_assembler;
  std::mutex m_processMonitorLock;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;

  qon::objptr_t<IResourceSavingTaskManager> m_resourceSaving;
  qon::objptr_t<ILegacyEventSink> m_eventSink;
  qon::objptr_t<IThreadPool> m_threadPool;  // a core that ends finds no component any more
  qon::objptr_t<IReportDb> m_reportDb;      // for the host, which holds none of its objects
  int m_settingsHook = -1;                  // the subscription
  qon::objptr_t<qon::ISecureStorage> m_secureStorage;
  std::unique_ptr<tessel::Object> m_productServices;
  std::unique_ptr<tessel::Object> m_cryptoHelper;
};

}  // namespace bl
