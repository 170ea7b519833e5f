// Offers a new version of the product to the user and installs it: silently where nothing speaks
// against it, with the user where he has to agree. What happens when stands in the tables of
// product_update_machines.cpp.
#pragma once

#include <any>
#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "common/state_machine.h"
#include "qon/enum_names.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/balloon_silent_mode.h"
#include "wud_platform/bl/interfaces/content_records.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/interfaces/cost_aware_networking.h"
#include "wud_platform/bl/interfaces/force_update_settings_exporter.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/patch_installer.h"
#include "wud_platform/bl/interfaces/postponed_configurations_import.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/interfaces/self_protected_processes.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/product_update/installation.h"
#include "wud_platform/src/product_update/new_agreements.h"
#include "wud_platform/src/product_update/product_update_detail.h"
#include "wud_platform/src/product_update/system_conditions.h"
#include "wud_platform/src/product_update/update_schedules.h"
#include "wud_platform/src/product_update/update_statistics.h"
#include "wud_platform/src/product_update/upgrade_news.h"

namespace bl::product_update {

QON_ENUM(InitState, std::uint32_t, NotInitialized = 0, Initializing = 1, Initialized = 2)

// Kept from one start to the next, by its number.
QON_ENUM(State, std::uint32_t, WaitForNewVersion = 0, WaitFirstNtfSchedule = 1,
         WaitRemindLaterSchedule = 2, DownloadDistrSilent = 3, ShowNewVersion = 4,
         WaitSilentInstRes = 5, Disabled = 6, WaitReloadDistrSchedule = 7, WaitInteractInstRes = 8,
         Stage1Finished = 9, Stage1Failed = 10, WaitConflictTasks = 11, WaitStartInstall = 12,
         WaitStartDownload = 13, Stopped = 14)

using UpdateEvents = EventsSubscriptionImpl<IProductUpdateEventsSubscription>;
using BlockEvents = EventsSubscriptionImpl<IProductUpdateBlockSubscription>;

class ProductUpdate final
    : public Logic<IProductUpdate, UpdateEvents, BlockEvents, ipm::IContentUpdatesSubscriber,
                   IPostponedConfigurationsEvents, INyqParticipationEvents> {
 public:
  // What drives the machines, besides ipm::VerCheck and the two questions below.
  struct Event {
    struct OnStartup {
      bool flag;  // the first start after a reboot or an installation
    };
    struct OnNewSubscriber {};
    struct OnNewBlockSubscriber {};
    struct OnGoingToStop {};
    struct SettingsChanged {};
    struct PaidNetwork {
      bool flag;
    };
    struct SilentBalloonMode {};  // is over
    struct UpdaterFinished {};
    struct SetupDownloaded {};
    struct DownloadFinished {
      bool success;
      std::uint32_t download;
    };
    struct InstallFinished {
      std::uint32_t category;
      bool retriable;
    };
    struct SetupStarted {  // by the user
      std::uint32_t processId;
    };
    struct SetupLost {};  // the downloaded program is gone, or cannot be trusted now
    struct NtfSchedule {
      ScheduleId id;
    };
    struct ProblemListUpdBtn {};
    struct NewVerScreenUpdBtn {};
    struct RemindMeLater {};
  };

  ProductUpdate(LogicEnvironment& environment, qon::objptr_t<ipm::IContentService> content,
                const qon::objptr_t<IPersistentStorage>& storage,
                qon::objptr_t<ICustomBuildInfo> build,
                qon::objptr_t<ICostAwareNetworking> networking,
                qon::objptr_t<IBalloonQueue> balloons, qon::objptr_t<IBalloonSilentMode> silentMode,
                qon::objptr_t<IMachineIdService> machineId,
                qon::objptr_t<IAgreementFiles> installedAgreements,
                qon::objptr_t<IUpdatePatchesSwitch> patches,
                qon::objptr_t<IPatchInstaller> patchInstaller,
                qon::objptr_t<IForceUpdateSettingsExporter> settingsExporter,
                qon::objptr_t<ISelfProtectedProcesses> selfProtection,
                qon::objptr_t<IBlLoc> localization, qon::objptr_t<IRebootManager> rebootManager);
  result_t FinalConstruct() override;

  result_t HandleGuiCommand(ProductUpdateCommand command) override;
  result_t GetSetupCommand(std::u16string& path, std::u16string& parameters) override;
  result_t IsNewVersionAvailable(bool& available) override;
  result_t WatchSetupProcess(std::uint32_t processId) override;
  result_t AcceptNyq() override;
  result_t GetEulaCollection(std::vector<AgreementInfo>& agreements) override;
  result_t GetNyqCollection(std::vector<AgreementInfo>& agreements) override;
  result_t GetLastUpdateResult(std::uint32_t& category, qon::FileTime& time) override;
  result_t CheckPrevVersionUninstall() override;
  result_t CanStartMigration(bool& allowed) override;
  result_t DisableAutoInstall() override;
  result_t ShouldShowUpgradeSuccess(bool& show) override;
  result_t UpgradeSuccessShown() override;
  result_t GetOnSuccessAgreements(std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                                  bool& showSeparately) override;

  // A user interface that listens makes the product begin to look for new versions.
  result_t Subscribe(IProductUpdateEvents* sink) override;
  result_t Subscribe(IProductUpdateBlockEvents* sink) override;

  result_t OnContentUpdated(const qon::anyptr_t& content, bool isDefault) override;
  result_t OnContentArrayUpdated(const std::vector<qon::anyptr_t>& items) override;
  result_t OnImportFinished() override;
  result_t OnParticipationChanged(bool isParticipant) override;

 private:
  // Whether the updater, or a migration of settings, may start. The answer is "no" when the
  // question gets lost.
  struct UpdaterTryStartData : std::promise<bool> {};
  struct MigrationTryStartData : std::promise<bool> {};

  void BuildInitMachine();
  void BuildMainMachine(State state);

  void OnStartup(bool);
  bool IsFirstStart() const;
  void OnPostInstall(PostInstallReason reason);
  void OnStartupDelayed();
  void OnStop();
  void OnTaskFinished(const tessel::cProfileBase& task);
  result_t OnTaskStart(const tessel::cProfileBase& task, qon::RecordRef parameters);
  void OnPaidNetworkChanged(bool isPaid);
  void OnSilentModeOff();
  void OnScheduledEvent(std::uint32_t id);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);

  // Runs after what was given before, away from the caller.
  void Run(std::function<void()> action);
  // To the main machine.
  void PostEvent(std::any event);
  template <class Question>
  bool Ask(const char* event, const char* who);
  void Allow(UpdaterTryStartData& question);
  void Allow(MigrationTryStartData& question);

  void RecordFirstStartup();
  void Initialize();
  void TakeSchedule(ScheduleId id);
  State GetStoredState();
  void StoreState(State state) { m_record.state.Set(static_cast<std::uint32_t>(state)); }
  void ForgetOffer();
  static bool IsInstallation(State state);
  bool IsOfferInstalled(State state) const;
  void DeleteForeignSchedules(State state);

  // Content that offers a version.
  void ReadVersionContent();
  std::optional<ipm::VerCheck> GetVersionContent() const;
  void SubscribeToVersionContent();
  bool IsNewVersionAcceptable(const ipm::VerCheck& content) const;
  bool IsWithdrawal(const ipm::VerCheck& content) const;
  void ApplyNewVersionContent(const ipm::VerCheck& content);
  void ScheduleFirstNotification();
  void RemoveOffer(const char* reason);
  bool UpdateNotificationsEnabled() const;

  // Installation.
  void UpdateSystemState();
  void CheckFreeSpace() { m_conditions.CheckFreeSpace(m_record.setupSize.Get()); }
  bool CanStartDownload() const;
  bool CanStartInstall() const;
  void StartDownload();
  void StartInstall();
  void ProcessLeftoverResults();
  void ResumeInstall(Installation::Starter starter);
  void TakeResultAfterReboot();
  void AbortInstall(bool showAsAvailable);
  void InstallLater();
  void FinishInstall();
  void DownloadAgain();
  void RemindLater();
  void InstallNow();
  void PrepareInteractiveInstall();

  // What the user sees.
  void SetNewVersionAvailable(bool available);
  void SetNeedReboot();
  void SendGuiNotification();
  static constexpr std::uint32_t kNothingBlocks = 0, kInstallationBlocks = 1;
  void SendGuiBlockReason(std::uint32_t reason);

  result_t GetCollection(const char* name, PersistentStruct<std::vector<AgreementInfo>>& stored,
                         std::vector<AgreementInfo>& agreements) const;

  const qon::objptr_t<ipm::IContentService> m_content;
  const qon::objptr_t<ICostAwareNetworking> m_networking;
  const qon::objptr_t<IBalloonSilentMode> m_silentMode;
  const qon::objptr_t<IUpdatePatchesSwitch> m_patches;
  const qon::objptr_t<IPatchInstaller> m_patchInstaller;
  const qon::objptr_t<IForceUpdateSettingsExporter> m_settingsExporter;
  const qon::objptr_t<ISelfProtectedProcesses> m_selfProtection;
  const qon::objptr_t<IRebootManager> m_rebootManager;

  UpdateRecord m_record;
  UpdateSchedules m_schedules;
  SystemConditions m_conditions;
  const NewAgreements m_agreements;
  UpdateStatistics m_statistics;
  UpgradeNews m_news;

  std::atomic<bool> m_startupSeen{false};
  std::atomic<bool> m_subscriberSeen{false};
  std::atomic<bool> m_remindLaterDue{false};
  std::atomic<bool> m_isPaidNetwork{false};
  std::atomic<bool> m_silentBalloonMode{false};
  std::atomic<bool> m_updaterRunning{false};
  std::atomic<std::uint64_t> m_migrationsEnd{0};  // at the latest, in ticks
  std::atomic<bool> m_autoInstallAllowed{true};

  std::set<ScheduleId> m_earlySchedules;  // that came due before the main machine was there

  StateMachine<InitState> m_initMachine;
  std::unique_ptr<StateMachine<State>> m_mainMachine;
  std::atomic<bool> m_isMainMachineBuilt{false};
  const qon::objptr_t<ILogicPipeline> m_pipeline;
  Installation m_installation;
};

}  // namespace bl::product_update
