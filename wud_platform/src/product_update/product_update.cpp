#include "wud_platform/src/product_update/product_update.h"

#include <boost/core/demangle.hpp>
#include <limits>

#include "common/age_clock.h"
#include "platform/qon/service_hooks.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/logic_pipeline.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl::product_update {
namespace {

constexpr const char* kSource = "product_update";

std::int32_t GetUnixTime() {
  const auto now = static_cast<std::int64_t>(qon::GetCurrentUtcTime());
  const std::int64_t seconds = (now - 116444736000000000) / 10000000;
  constexpr std::int64_t kLast = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(seconds < 0 ? kLast : std::min(seconds, kLast));
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ProductUpdate, ipm::IContentService, IPersistentStorage, ICustomBuildInfo,
               ICostAwareNetworking, IBalloonQueue, IBalloonSilentMode, IMachineIdService,
               IAgreementFiles, IUpdatePatchesSwitch, IPatchInstaller, IForceUpdateSettingsExporter,
               ISelfProtectedProcesses, IBlLoc, IRebootManager>(0xD5976219);

ProductUpdate::ProductUpdate(
    LogicEnvironment& environment, qon::objptr_t<ipm::IContentService> content,
    const qon::objptr_t<IPersistentStorage>& storage, qon::objptr_t<ICustomBuildInfo> build,
    qon::objptr_t<ICostAwareNetworking> networking, qon::objptr_t<IBalloonQueue> balloons,
    qon::objptr_t<IBalloonSilentMode> silentMode, qon::objptr_t<IMachineIdService> machineId,
    qon::objptr_t<IAgreementFiles> installedAgreements, qon::objptr_t<IUpdatePatchesSwitch> patches,
    qon::objptr_t<IPatchInstaller> patchInstaller,
    qon::objptr_t<IForceUpdateSettingsExporter> settingsExporter,
    qon::objptr_t<ISelfProtectedProcesses> selfProtection, qon::objptr_t<IBlLoc> localization,
    qon::objptr_t<IRebootManager> rebootManager)
    : Logic(environment, "ProductUpdate"),
      m_content(std::move(content)),
      m_networking(std::move(networking)),
      m_silentMode(std::move(silentMode)),
      m_patches(std::move(patches)),
      m_patchInstaller(std::move(patchInstaller)),
      m_settingsExporter(std::move(settingsExporter)),
      m_selfProtection(std::move(selfProtection)),
      m_rebootManager(std::move(rebootManager)),
      m_record(GetServiceLocator(), storage),
      m_schedules(environment, Tracer()),
      m_conditions(GetServiceLocator(), Tracer()),
      m_agreements(GetServiceLocator(), Tracer(), m_record, std::move(installedAgreements)),
      m_statistics(environment, Tracer(), m_record,
                   {std::move(build), std::move(machineId), localization}),
      m_news(GetServiceLocator(), Tracer(), m_record, m_agreements, std::move(localization)),
      m_pipeline(CreatePipeline()),
      m_installation(GetServiceLocator(), Tracer(), m_record, m_agreements, m_statistics,
                     std::move(balloons),
                     {[this](std::any event) { PostEvent(std::move(event)); },
                      [this](std::function<void()> action) { Run(std::move(action)); }}) {
  BuildInitMachine();
}

result_t ProductUpdate::FinalConstruct() {
  const auto state = static_cast<State>(m_record.state.Get());
  if (state == State::WaitSilentInstRes || state == State::Stage1Finished) {
    m_patches->EnableAp(false);
  }
  if (IsOfferInstalled(state)) {
    // What was decided for the last version says nothing of the agreements of this one. The offer
    // goes, too: the next start would forget what is decided now.
    m_record.shouldShowUpgradeSuccess.Reset();
    ForgetOffer();
  } else if (IsInstallation(state)) {
    m_patchInstaller->HoldPatches(true);  // until its end is known
  } else if (m_record.contentId.Get().empty()) {
    // At the first start of a new version its setup program might still have run.
    Run([this] { m_installation.RemoveSetup(); });
  }
  Connect(Signals().OnPostInstall, &ProductUpdate::OnPostInstall);
  Connect(Signals().OnStartup, &ProductUpdate::OnStartup);
  Connect(Signals().OnStartupDelayed, &ProductUpdate::OnStartupDelayed);
  Connect(Signals().OnScheduledEvent, &ProductUpdate::OnScheduledEvent);
  Connect(Signals().OnStop, &ProductUpdate::OnStop);
  Connect(Signals().OnTaskStart, &ProductUpdate::OnTaskStart);
  Connect(Signals().OnTaskFinished, &ProductUpdate::OnTaskFinished);
  AddConnection(m_networking->SubscribePaidConnection(
      MakeTrackedHandler(&ProductUpdate::OnPaidNetworkChanged)));
  if (m_silentMode->IsSilent()) {
    m_silentBalloonMode = true;
    AddConnection(
        m_silentMode->ConnectModeOffHandler(MakeTrackedHandler(&ProductUpdate::OnSilentModeOff)));
  }
  // The import may begin with the end of this start.
  if (SubscribeEvents<IPostponedConfigurationsEventsSubscription>(this) < 0) {
    QON_TRACE(Tracer(), 700) << "Import cfg subscription not found";
    m_news.EndImportWait(true);
  }
  return qon::sOk;
}

void ProductUpdate::Run(std::function<void()> action) {
  const auto enqueue = [&] {
    return m_pipeline->Enqueue(LogicPipelineTask::Create(action, u"ProductUpdate").Get());
  };
  if (TryThreeTimes(enqueue) < 0) Guard(action);
}

void ProductUpdate::PostEvent(std::any event) {
  QON_TRACE(Tracer(), 700) << "Event: " << boost::core::demangle(event.type().name());
  if (!m_isMainMachineBuilt) return;
  Run([this, event = std::move(event)] { m_mainMachine->Post(event); });
}

void ProductUpdate::OnStartup(bool) {
  const bool wasStartup = IsFirstStart();
  QON_TRACE(Tracer(), 700) << "On startup, was startup: " << wasStartup;
  SubscribeEvents<INyqParticipationEventsSubscription>(this);
  m_initMachine.Post(Event::OnStartup{wasStartup});
}

bool ProductUpdate::IsFirstStart() const { return GetStartKind() != StartKind::kOrdinary; }

result_t ProductUpdate::Subscribe(IProductUpdateEvents* sink) {
  QON_TRACE(Tracer(), 700) << "On new subscriber, has subscr: " << m_subscriberSeen.load();
  const result_t result = UpdateEvents::Subscribe(sink);
  if (qon::QON_SUCCEEDED(result)) m_initMachine.Post(Event::OnNewSubscriber{});
  return result;
}

result_t ProductUpdate::Subscribe(IProductUpdateBlockEvents* sink) {
  const result_t result = BlockEvents::Subscribe(sink);
  if (qon::QON_SUCCEEDED(result)) PostEvent(Event::OnNewBlockSubscriber{});
  return result;
}

void ProductUpdate::RecordFirstStartup() {
  if (m_record.firstStartupTime.Get() == 0) m_record.firstStartupTime.Set(GetUnixTime());
}

void ProductUpdate::Initialize() {
  const State state = GetStoredState();
  DeleteForeignSchedules(state);
  SetNewVersionAvailable(m_record.isNewVersionAvailable.Get());
  m_conditions.CheckWindowsRebootPending();

  BuildMainMachine(state);
  m_isMainMachineBuilt = true;
  m_mainMachine->Post(Event::OnStartup{IsFirstStart()});
  m_mainMachine->Post(Event::SettingsChanged{});

  Run([this] { SubscribeToVersionContent(); });
  // An installation leaves a machine that has just been started in peace for a while. A user whose
  // machine is off at the time of his reminder would be put off again and again.
  if (IsFirstStart()) m_earlySchedules.erase(kStartInstall);
  for (const ScheduleId id : m_earlySchedules) TakeSchedule(id);
  Connect(Signals().OnSettingsChanged, &ProductUpdate::OnSettingsChanged);
  ReadVersionContent();
  QON_TRACE(Tracer(), 700) << "Initialize done";
}

// A state that nothing leads out of begins anew, and so does an offer of the version that runs. One
// that was cut off while it was stored would count as known, and never be made again.
State ProductUpdate::GetStoredState() {
  const auto state = static_cast<State>(m_record.state.Get());
  const bool isCutOff = state == State::WaitForNewVersion && !m_record.contentId.Get().empty();
  if (state < State::Stopped && !isCutOff && !IsOfferInstalled(state)) return state;
  ForgetOffer();
  return State::WaitForNewVersion;
}

// The state goes first: whatever is left without it counts as cut off.
void ProductUpdate::ForgetOffer() {
  m_record.state.Reset();
  m_record.ResetOffer();
  m_patches->EnableAp(true);
}

bool ProductUpdate::IsInstallation(State state) {
  return state == State::WaitSilentInstRes || state == State::WaitInteractInstRes ||
         state == State::Stage1Finished;
}

// Whatever the old version has learned of the end of an installation. The new one's first start may
// have been cut off, and a user may have installed it himself.
bool ProductUpdate::IsOfferInstalled(State state) const {
  if (IsInstallation(state) && GetStartKind() == StartKind::kFirstSinceInstall) return true;
  const std::u16string offered = m_record.newVersion.Get();
  const std::u16string present = GetEnvironmentString(u"ProductVersion");
  return !offered.empty() && !present.empty() && !IsVersionLower(present, offered);
}

void ProductUpdate::DeleteForeignSchedules(State state) {
  const std::pair<ScheduleId, State> waitedFor[] = {
      {kFirstNotification, State::WaitFirstNtfSchedule},
      {kReloadDistributive, State::WaitReloadDistrSchedule},
      {kRemindLater, State::WaitRemindLaterSchedule},
      {kStartInstall, State::WaitStartInstall}};
  for (const auto& [schedule, waits] : waitedFor) {
    if (state != waits) m_schedules.DeleteSchedule(schedule);
  }
}

void ProductUpdate::OnPostInstall(PostInstallReason) { m_news.OnInstalled(); }

void ProductUpdate::OnStartupDelayed() {
  Run([this] { m_statistics.OnStatisticsReady(); });
}

result_t ProductUpdate::OnParticipationChanged(bool isParticipant) {
  if (isParticipant) return qon::sOk;
  m_statistics.DropDeferred();
  m_record.isNyqAccepted.Reset();  // the new version would join again
  return qon::sOk;
}

void ProductUpdate::OnStop() {
  QON_TRACE(Tracer(), 700) << "OnGoingToStop";
  m_news.EndImportWait(false);
  m_installation.Stop();
  if (m_isMainMachineBuilt) m_mainMachine->Post(Event::OnGoingToStop{});
}

void ProductUpdate::OnTaskFinished(const tessel::cProfileBase& task) {
  if (!(tessel::profile::kUpdater == task.name)) return;
  m_updaterRunning = false;
  PostEvent(Event::UpdaterFinished{});
}

result_t ProductUpdate::OnTaskStart(const tessel::cProfileBase& task, qon::RecordRef) {
  if (!(tessel::profile::kUpdater == task.name)) return qon::sOk;
  return Ask<UpdaterTryStartData>("UpdaterTryStart", "updater") ? qon::sOk : qon::eCancelled;
}

template <class Question>
bool ProductUpdate::Ask(const char* event, const char* who) {
  auto question = std::make_shared<Question>();
  auto answer = question->get_future();
  if (m_isMainMachineBuilt) {
    PostEvent(std::move(question));
  } else {
    Allow(*question);
  }
  QON_TRACE(Tracer(), 700) << "Wait for " << event << " event processing";
  bool canStart = false;
  try {
    canStart = answer.get();
  } catch (const std::future_error&) {
    // Nobody is left who could answer.
  }
  QON_TRACE(Tracer(), 700) << "Can start " << who << ": " << canStart;
  return canStart;
}

void ProductUpdate::Allow(UpdaterTryStartData& question) {
  m_updaterRunning = true;
  question.set_value(true);
}
void ProductUpdate::Allow(MigrationTryStartData& question) {
  using qon::in_milliseconds::kDay;
  m_migrationsEnd = windows::GetTickCount64() + kDay;
  question.set_value(true);
}

void ProductUpdate::OnPaidNetworkChanged(bool isPaid) {
  m_isPaidNetwork = isPaid;
  PostEvent(Event::PaidNetwork{isPaid});
}
void ProductUpdate::OnSilentModeOff() {
  m_silentBalloonMode = false;
  PostEvent(Event::SilentBalloonMode{});
}

void ProductUpdate::OnScheduledEvent(std::uint32_t id) {
  const auto schedule = std::find(std::begin(kSchedules), std::end(kSchedules), id);
  if (schedule != std::end(kSchedules)) m_initMachine.Post(Event::NtfSchedule{*schedule});
}

void ProductUpdate::TakeSchedule(ScheduleId id) {
  if (!IsRepeated(id)) m_schedules.DeleteSchedule(id);
  PostEvent(Event::NtfSchedule{id});
}

void ProductUpdate::OnSettingsChanged(qon::RecordRef, qon::RecordRef) {
  PostEvent(Event::SettingsChanged{});
}

// --- The offer ---

void ProductUpdate::SubscribeToVersionContent() {
  const auto subscribe = [this] {
    return m_content->SubscribeToContentUpdates(ipm::VerCheck::serid, nullptr, this);
  };
  const auto unsubscribe = [this] { return m_content->UnsubscribeFromContentUpdates(this); };
  qon::TraceFailedResult(
      Tracer(), kSource, 650,
      "m_ipmService->SubscribeToContentUpdates(ipm::VerCheck::eIID, nullptr, p)",
      SubscribeEvents(subscribe, unsubscribe, ipm::IContentUpdatesSubscriber::iid));
}

void ProductUpdate::ReadVersionContent() {
  if (const auto content = GetVersionContent()) PostEvent(*content);
}

// Nothing when it is not known. The stop takes the content away, which withdraws nothing. Nor does
// a change of the language, for which the server has to be asked first.
std::optional<ipm::VerCheck> ProductUpdate::GetVersionContent() const {
  if (IsStopping()) return std::nullopt;
  const bool wasUpToDate = m_content->IsContentUpToDate() == qon::sOk;
  qon::anyptr_t content;
  const result_t result = m_content->GetContent(ipm::VerCheck::serid, nullptr, content);
  if (result == qon::sFalse) {
    QON_TRACE(Tracer(), 700) << "no content";
    if (wasUpToDate && m_content->IsContentUpToDate() == qon::sOk) return ipm::VerCheck();
  } else if (result != qon::sOk) {
    QON_TRACE(Tracer(), 700) << "Failed to get content, err: " << std::hex << result;
  } else if (const auto* version = content.As<ipm::VerCheck>()) {
    return *version;
  }
  return std::nullopt;
}

result_t ProductUpdate::OnContentUpdated(const qon::anyptr_t& content, bool) {
  QON_TRACE(Tracer(), 700) << "OnContentUpdated";
  const auto* version = content.As<ipm::VerCheck>();
  return Guard([&] { PostEvent(version ? *version : ipm::VerCheck()); });
}

result_t ProductUpdate::OnContentArrayUpdated(const std::vector<qon::anyptr_t>&) {
  QON_TRACE(Tracer(), 700) << "OnContentArrayUpdated";
  return qon::sOk;
}

bool ProductUpdate::IsNewVersionAcceptable(const ipm::VerCheck& content) const {
  if (content.version.empty()) {
    QON_TRACE(Tracer(), 700) << "New version is empty";
    return false;
  }
  if (m_record.contentId.Get() == qon::FromUtf8(content.contentId)) {
    QON_TRACE(Tracer(), 700) << "New version has same content id - ignore";
    return false;
  }
  const auto present = ExpandVariableOrThrow(GetServiceLocator(), u"%ProductVersion%");
  QON_TRACE(Tracer(), 700) << "Checking version " << present << " < " << content.version;
  if (IsVersionLower(present, content.version)) return true;
  QON_TRACE(Tracer(), 300) << "New version not greater, ignoring content " << content.version;
  return false;
}

// A clock that has lost the time shows a day on which nothing was offered yet.
bool ProductUpdate::IsWithdrawal(const ipm::VerCheck& content) const {
  return content.version.empty() && !IsClockLost() &&
         GetUnixTime() >= m_record.firstStartupTime.Get();
}

void ProductUpdate::ApplyNewVersionContent(const ipm::VerCheck& content) {
  QON_TRACE(Tracer(), 700) << "Content added/replaced";
  RemoveOffer("content replaced");
  // The setup of the version that runs may still lie there, and would count as the new one's.
  m_installation.RemoveSetup();
  const std::u16string contentId = qon::FromUtf8(content.contentId);
  QON_TRACE(Tracer(), 700) << "Content id: " << contentId;
  try {
    m_record.newVersion.Set(content.version);
    m_record.contentId.Set(contentId);
    m_record.loadBalance.Set(content.loadBalance);
    m_record.remindInDays.Set(content.remindInDays == 0 ? 7 : content.remindInDays);
    m_record.distributiveUrl.Set(content.distributiveUrl);
    m_record.skipEulaAcceptance.Set(content.skipEulaAcceptance);
    ScheduleFirstNotification();
  } catch (...) {
    // Else the same content would never be looked at again.
    m_record.ResetOffer();
    throw;
  }
  m_statistics.SendFullStat(UpdateEventType::kOffered, 0, content.statisticsValue);
}

// A first start that lies ahead was stored by a clock that was wrong: the offer would wait for it.
void ProductUpdate::ScheduleFirstNotification() {
  const std::int32_t now = GetUnixTime();
  if (now < m_record.firstStartupTime.Get()) m_record.firstStartupTime.Set(now);
  m_schedules.ScheduleFirstNotification(m_record.loadBalance.Get(),
                                        m_record.firstStartupTime.Get());
}

void ProductUpdate::RemoveOffer(const char* reason) {
  if (m_record.contentId.Get().empty()) return;
  QON_TRACE(Tracer(), 700) << "Content removed, reason: " << reason;
  SetNewVersionAvailable(false);
  m_schedules.DeleteAllSchedules();
  m_record.ResetOffer();
  m_installation.RemoveSetup();
}

bool ProductUpdate::UpdateNotificationsEnabled() const {
  constexpr std::uint32_t kOff = 2;
  return ReadProductSetting(Environment().Core(),
                            &tessel::cProductSettings::NewVersionNotifications) != kOff;
}

// --- The installation ---

// While the new version only waits for other tasks, no patch begins. But there may be no room for
// it for months.
void ProductUpdate::UpdateSystemState() {
  m_conditions.Update(m_record.setupSize.Get());
  m_patchInstaller->HoldPatches(m_conditions.HasFreeSpace());
}

bool ProductUpdate::CanStartDownload() const {
  return !m_isPaidNetwork && !m_silentBalloonMode && m_conditions.HasFreeSpace();
}

// What holds it up may end with the product, but then it is too late.
bool ProductUpdate::CanStartInstall() const {
  const bool isRebootScheduled =
      m_rebootManager->IsOsRebootRequested() || m_rebootManager->IsServiceRestartScheduled();
  QON_TRACE(Tracer(), 700) << "Reboot scheduled: " << isRebootScheduled;
  const bool isMigrationRunning = windows::GetTickCount64() < m_migrationsEnd;
  return !IsStopping() && !m_updaterRunning && !isMigrationRunning &&
         !m_conditions.IsBatteryLow() && !m_conditions.IsWindowsRebootPending() &&
         !isRebootScheduled && !m_patchInstaller->IsInstalling() && m_conditions.HasFreeSpace();
}

// The disk may have been too full for the address.
void ProductUpdate::StartDownload() {
  if (m_record.distributiveUrl.Get().empty()) {
    const auto content = GetVersionContent();
    if (content) m_record.distributiveUrl.Set(content->distributiveUrl);
  }
  m_installation.StartDownload();
}

void ProductUpdate::StartInstall() {
  SendGuiBlockReason(kInstallationBlocks);
  m_patches->EnableAp(false);
  m_statistics.SendMinStat(UpdateEventType::kInstallationStarted, 0);
  m_settingsExporter->RequestExport();
  m_installation.Start();
}

// Windows installs one thing at a time: while a patch is installed, the user has to ask again.
result_t ProductUpdate::GetSetupCommand(std::u16string& path, std::u16string& parameters) {
  if (m_patchInstaller->IsInstalling()) return qon::eNotReady;
  const result_t result = Guard([&] { return m_installation.GetCommandForUser(path, parameters); });
  if (result == qon::sOk) return result;
  // In the order of the user's steps: the one before may still be on its way.
  Run([this, result] {
    const auto state = static_cast<State>(m_record.state.Get());
    // Another user may have started it already.
    if (state != State::WaitInteractInstRes || m_installation.IsWatching()) return;
    if (result == qon::eAccessDenied) {
      m_mainMachine->Post(Event::SetupLost{});
    } else {
      m_installation.Fail();
    }
  });
  return result;
}

result_t ProductUpdate::WatchSetupProcess(std::uint32_t processId) {
  return Guard([&] { PostEvent(Event::SetupStarted{processId}); });
}

void ProductUpdate::ProcessLeftoverResults() {
  m_installation.ProcessLeftoverResults();
  m_record.isForceUpdateInProgress.Set(u"0");
}

// The service was only restarted: the setup program may still run.
void ProductUpdate::ResumeInstall(Installation::Starter starter) {
  if (starter == Installation::Starter::kService) SendGuiBlockReason(kInstallationBlocks);
  m_schedules.ScheduleSetupResult();
  m_installation.Resume(starter);
}

void ProductUpdate::TakeResultAfterReboot() {
  SetNewVersionAvailable(true);
  m_selfProtection->Resume();
  if (!m_installation.ProcessResult(Installation::Starter::kService)) m_installation.Fail();
}

void ProductUpdate::AbortInstall(bool showAsAvailable) {
  m_selfProtection->Resume();
  m_record.isForceUpdateInProgress.Set(u"0");
  m_patches->EnableAp(true);
  if (showAsAvailable) SetNewVersionAvailable(true);
  Guard([this] { m_installation.RemoveResults(); });  // which the next one does, too
}

void ProductUpdate::InstallLater() {
  AbortInstall(false);
  m_schedules.ScheduleNextInstall();
}

void ProductUpdate::FinishInstall() {
  m_patches->EnableAp(false);  // the user's own installation has not asked for it
  m_selfProtection->Resume();
  const auto catalogs = qon::TryGetInterface<qon::ICatalogRegistrar>(GetServiceLocator());
  const result_t result =
      Guard([&] { return catalogs ? catalogs->UnregisterCatalogs() : qon::eNotFound; });
  QON_TRACE(Tracer(), 700) << "Unregister cats res: " << std::hex << result;
  SetNewVersionAvailable(false);  // else the user is asked to install it, not to restart
  SetNeedReboot();
}

// What is there and can be trusted then is not fetched again.
void ProductUpdate::DownloadAgain() {
  SetNewVersionAvailable(false);
  m_installation.ReleaseDownloader();
  m_schedules.ScheduleReloadDistributive();
}

void ProductUpdate::RemindLater() {
  m_statistics.SendMinStat(UpdateEventType::kPostponed, 0);
  m_installation.ReleaseDownloader();
  m_schedules.ScheduleRemindLater(m_record.remindInDays.Get());
  m_record.isNyqAccepted.Reset();  // which went with the offer
}

void ProductUpdate::InstallNow() {
  m_schedules.DeleteAllSchedules();
  SetNewVersionAvailable(false);
}

void ProductUpdate::PrepareInteractiveInstall() {
  m_schedules.DeleteAllSchedules();
  m_installation.ReleaseDownloader();
  m_statistics.SendMinStat(UpdateEventType::kInstallationStarted, 0);
}

// --- What the user sees and says ---

void ProductUpdate::SetNewVersionAvailable(bool available) {
  {
    ProductSyncDataAccessor data(Environment().Core(), true);
    if (available) {
      data.GetData().items.Add(state_item::kNewVersionAvailable, NotifyNone);
    } else {
      data.GetData().items.Remove(state_item::kNewVersionAvailable);
    }
  }
  m_record.isNewVersionAvailable.Set(available);
}

void ProductUpdate::SetNeedReboot() {
  ProductSyncDataAccessor data(Environment().Core(), true);
  data.GetData().items.Add(state_item::kProductForceUpdateNeedReboot, NotifyNone);
}

// These two reach whoever subscribes before their turn comes. A user interface that hangs holds up
// nobody but itself.
void ProductUpdate::SendGuiNotification() {
  static constexpr std::uint32_t kNewVersion = 1;
  QON_TRACE(Tracer(), 700) << "Send GUI notification id: " << kNewVersion;
  Run([this] {
    TellAsync(UpdateEvents::GetListeners(), &IProductUpdateEvents::OnNotification, kNewVersion);
  });
}

void ProductUpdate::SendGuiBlockReason(std::uint32_t reason) {
  QON_TRACE(Tracer(), 700) << "Send GUI block reason: " << reason;
  Run([=, this] {
    TellAsync(BlockEvents::GetListeners(), &IProductUpdateBlockEvents::OnBlockReasonChanged,
              reason);
  });
}

result_t ProductUpdate::HandleGuiCommand(ProductUpdateCommand command) {
  return Guard([&]() -> result_t {
    qon::Check(m_isMainMachineBuilt, kSource, 560);
    switch (command) {
      case ProductUpdateCommand::kUpdateFromProblemList:
        PostEvent(Event::ProblemListUpdBtn{});
        QON_TRACE(Tracer(), 700) << "Wait for ProblemListUpdBtn event processing";
        return qon::sOk;
      case ProductUpdateCommand::kUpdateFromNewVersionScreen:
        PostEvent(Event::NewVerScreenUpdBtn{});
        return qon::sOk;
      case ProductUpdateCommand::kRemindLater:
        PostEvent(Event::RemindMeLater{});
        return qon::sOk;
    }
    return qon::eInvalidArgument;
  });
}

result_t ProductUpdate::IsNewVersionAvailable(bool& available) {
  return Guard([&] { available = m_record.isNewVersionAvailable.Get(); });
}

result_t ProductUpdate::AcceptNyq() {
  QON_TRACE(Tracer(), 700) << "AcceptNyq";
  return Guard([&] {
    if (!m_record.notAcceptedNyq.Get().empty()) m_record.isNyqAccepted.Set(true);
  });
}

result_t ProductUpdate::GetEulaCollection(std::vector<AgreementInfo>& agreements) {
  return GetCollection("GetEulaCollection", m_record.notAcceptedEula, agreements);
}
result_t ProductUpdate::GetNyqCollection(std::vector<AgreementInfo>& agreements) {
  return GetCollection("GetNyqCollection", m_record.notAcceptedNyq, agreements);
}
result_t ProductUpdate::GetCollection(const char* name,
                                      PersistentStruct<std::vector<AgreementInfo>>& stored,
                                      std::vector<AgreementInfo>& agreements) const {
  return Guard([&] {
    agreements = stored.Get();
    QON_TRACE(Tracer(), 700) << name << ", count: " << agreements.size();
    for (const AgreementInfo& agreement : agreements) {
      QON_TRACE(Tracer(), 700) << "Loc: " << agreement.locale << ", path: " << agreement.path;
    }
  });
}

result_t ProductUpdate::GetLastUpdateResult(std::uint32_t& category, qon::FileTime& time) {
  return Guard([&] { return m_installation.GetLastResult(category, time); });
}

result_t ProductUpdate::CheckPrevVersionUninstall() {
  return Guard([&] { return m_news.TakeUninstallFailure() ? qon::sOk : qon::sFalse; });
}

result_t ProductUpdate::CanStartMigration(bool& allowed) {
  return Guard([&] { allowed = Ask<MigrationTryStartData>("MigrationTryStart", "migration"); });
}

result_t ProductUpdate::DisableAutoInstall() {
  m_autoInstallAllowed = false;
  return qon::sOk;
}

result_t ProductUpdate::ShouldShowUpgradeSuccess(bool& show) {
  return Guard([&] { show = m_news.IsDue(); });
}
result_t ProductUpdate::UpgradeSuccessShown() {
  return Guard([&] { m_news.SetShown(); });
}

result_t ProductUpdate::OnImportFinished() {
  QON_TRACE(Tracer(), 700) << "OnImportPostponedCfgFinished";
  m_news.EndImportWait(true);
  return qon::sOk;
}

result_t ProductUpdate::GetOnSuccessAgreements(std::vector<AgreementInfo>& eula, AgreementInfo& nyq,
                                               bool& showSeparately) {
  return Guard([&] { return m_news.GetAgreements(eula, nyq, showSeparately); });
}

}  // namespace bl::product_update
