#include "wud_platform/src/product_update/product_update.h"

namespace bl::product_update {

// The product looks for new versions once it has started and somebody can tell the user of them.
void ProductUpdate::BuildInitMachine() {
  using enum InitState;

  // clang-format off
  m_initMachine.AddTransitions({
      // from              when                           does                                                 to
      {{NotInitialized},   On<Event::OnStartup>(),        [this] { m_startupSeen = true; },                    {}},
      {{NotInitialized},   On<Event::OnNewSubscriber>(),  [this] { m_subscriberSeen = true; },                 {}},
      {{Initialized},      On<Event::OnNewSubscriber>(),  [this](const Event::OnNewSubscriber& e) { PostEvent(e); }, {}},
      {{Initialized},      On<Event::NtfSchedule>(),      [this](const Event::NtfSchedule& e) { TakeSchedule(e.id); }, {}},
      {{},                 On<Event::NtfSchedule>(),      [this](const Event::NtfSchedule& e) { m_earlySchedules.insert(e.id); }, {}},
  });
  m_initMachine.AddCompletionTransitions({
      {{NotInitialized},   When([this] { return m_startupSeen && m_subscriberSeen; }),
                                                          [this] { RecordFirstStartup(); },                    {Initializing}},
      {{Initializing},     {},                            [this] { Initialize(); },                            {Initialized}},
  });
  // clang-format on
  m_initMachine.OnTransition = [this](InitState from, InitState to) {
    QON_TRACE(Tracer(), 700) << "Init state machine transition " << qon::NameOf(from) << " -> "
                             << qon::NameOf(to);
  };
}

void ProductUpdate::BuildMainMachine(State state) {
  using enum State;
  using ipm::VerCheck;
  using DownloadFinished = Event::DownloadFinished;
  using InstallFinished = Event::InstallFinished;
  using OnStartup = Event::OnStartup;
  using Starter = Installation::Starter;
  using Updater = std::shared_ptr<UpdaterTryStartData>;
  using Migration = std::shared_ptr<MigrationTryStartData>;

  const std::vector<State> withOffer = {
      WaitFirstNtfSchedule, WaitRemindLaterSchedule, WaitReloadDistrSchedule,
      WaitConflictTasks,    WaitStartInstall,        WaitStartDownload,
      Stage1Failed,         DownloadDistrSilent};
  std::vector<State> withOrWithoutOffer = withOffer;
  withOrWithoutOffer.push_back(WaitForNewVersion);

  const auto isAcceptable = [this](const VerCheck& e) { return IsNewVersionAcceptable(e); };
  const auto isWithdrawal = [this](const VerCheck& e) { return IsWithdrawal(e); };
  const auto isSet = [](const auto& e) { return e.flag; };
  const auto fires = [](ScheduleId id) {
    return On<Event::NtfSchedule>([id](const Event::NtfSchedule& e) { return e.id == id; });
  };
  const auto lacks = [this](ScheduleId id) {
    return On<OnStartup>([this, id] { return !m_schedules.ScheduleExists(id); });
  };
  const auto isOutdated = [this](const DownloadFinished& e) {
    return m_installation.IsOutdated(e.download);
  };
  const auto forTheUser = [this](const DownloadFinished& e) {
    return e.success && !m_autoInstallAllowed;
  };
  const auto toBeAgreed = [this](const DownloadFinished& e) {
    return e.success && m_autoInstallAllowed && m_agreements.ShowBefore();
  };
  const auto succeeded = [](const DownloadFinished& e) { return e.success; };
  const auto installed = [](const InstallFinished& e) { return e.category == 0; };
  const auto retriable = [](const InstallFinished& e) { return e.retriable; };
  const auto failed = [](const InstallFinished& e) { return e.category != 0; };
  const auto failedOnItsWay = [this](const InstallFinished& e) {
    return e.category != 0 && m_autoInstallAllowed;
  };
  const auto isAutomatic = [this](const OnStartup& e) { return e.flag && m_autoInstallAllowed; };
  const auto isWanted = [this] { return UpdateNotificationsEnabled(); };
  // Nobody hears of it while the user is asked, nor where the clock was lost at the start.
  const auto isWithdrawn = [this] {
    const auto content = GetVersionContent();
    return content && IsWithdrawal(*content);
  };
  const auto removeWithdrawn = [this] { RemoveOffer("empty content"); };
  const auto remindAgain = [this] { m_schedules.ScheduleRemindLater(m_record.remindInDays.Get()); };
  const auto lookFor = [this](Starter starter) {
    return [this, starter] { m_installation.LookForResult(starter); };
  };
  const auto watch = [this](const Event::SetupStarted& e) {
    m_installation.Watch(e.processId, Starter::kUser);
  };
  const auto loadAgain = [this] { m_schedules.ScheduleReloadDistributive(); };

  m_mainMachine = std::make_unique<StateMachine<State>>(state);
  // clang-format off
  m_mainMachine->AddTransitions({
      // from                      when                                does                                                 to
      {withOrWithoutOffer,         On<VerCheck>(isAcceptable),         [this](const VerCheck& e) { ApplyNewVersionContent(e); }, {WaitFirstNtfSchedule}},
      {withOffer,                  On<VerCheck>(isWithdrawal),         removeWithdrawn,                                     {WaitForNewVersion}},

      {{WaitFirstNtfSchedule},     fires(kFirstNotification),          {},                                                  {WaitStartDownload}},
      {{WaitReloadDistrSchedule,
        DownloadDistrSilent},      fires(kReloadDistributive),         {},                                                  {WaitStartDownload}},
      {{WaitRemindLaterSchedule},  fires(kRemindLater),                [this] { m_remindLaterDue = true; },                 {}},
      {{WaitStartInstall},         fires(kStartInstall),               {},                                                  {WaitConflictTasks}},
      {{WaitConflictTasks},        fires(kUpdateSystemState),          [this] { UpdateSystemState(); },                     {}},
      {{WaitStartDownload},        fires(kUpdateSystemState),          [this] { CheckFreeSpace(); },                        {}},

      {{DownloadDistrSilent},      On<Event::PaidNetwork>(isSet),      {},                                                  {WaitStartDownload}},

      {{DownloadDistrSilent},      On<DownloadFinished>(isOutdated),   {},                                                  {}},
      {{DownloadDistrSilent},      On<DownloadFinished>(forTheUser),   [this] { SetNewVersionAvailable(true); },            {Stage1Failed}},
      {{DownloadDistrSilent},      On<DownloadFinished>(toBeAgreed),   {},                                                  {ShowNewVersion}},
      {{DownloadDistrSilent},      On<DownloadFinished>(succeeded),    {},                                                  {WaitConflictTasks}},
      {{DownloadDistrSilent},      On<DownloadFinished>(),             loadAgain,                                           {WaitReloadDistrSchedule}},

      // What one user has put off, another may want.
      {{ShowNewVersion, WaitRemindLaterSchedule, WaitStartInstall,
        Stage1Failed},             On<Event::NewVerScreenUpdBtn>(),    [this] { InstallNow(); },                            {WaitConflictTasks}},
      {{ShowNewVersion},           On<Event::RemindMeLater>(),         [this] { RemindLater(); },                           {WaitRemindLaterSchedule}},
      {{ShowNewVersion, WaitRemindLaterSchedule,
        Stage1Failed},             On<Event::ProblemListUpdBtn>(isWithdrawn), removeWithdrawn,                              {WaitForNewVersion}},
      {{ShowNewVersion, WaitRemindLaterSchedule,
        Stage1Failed},             On<Event::ProblemListUpdBtn>(),     [this] { PrepareInteractiveInstall(); },             {WaitInteractInstRes}},

      // A user interface that comes only now hears where things stand.
      {{ShowNewVersion},           On<Event::OnNewSubscriber>(),       [this] { SendGuiNotification(); },                   {}},
      {{WaitSilentInstRes},        On<Event::OnNewBlockSubscriber>(),  [this] { SendGuiBlockReason(kInstallationBlocks); }, {}},

      {{WaitInteractInstRes},      On<Event::SetupStarted>(),          watch,                                               {}},
      {{WaitSilentInstRes},        fires(kSetupResult),                lookFor(Starter::kService),                          {}},
      {{WaitInteractInstRes},      fires(kSetupResult),                lookFor(Starter::kUser),                             {}},
      {{WaitSilentInstRes,
        WaitInteractInstRes},      On<InstallFinished>(installed),     [this] { FinishInstall(); },                         {Stage1Finished}},
      {{WaitSilentInstRes},        On<InstallFinished>(retriable),     [this] { InstallLater(); },                          {WaitStartInstall}},
      {{WaitSilentInstRes},        On<InstallFinished>(),              [this] { AbortInstall(true); },                      {Stage1Failed}},
      {{WaitSilentInstRes},        On<Event::SetupLost>(),             [this] { AbortInstall(false); DownloadAgain(); },    {WaitReloadDistrSchedule}},
      {{WaitInteractInstRes},      On<Event::SetupLost>(),             [this] { DownloadAgain(); },                         {WaitReloadDistrSchedule}},
      {{WaitInteractInstRes},      On<InstallFinished>(failedOnItsWay),[this] { RemindLater(); },                           {WaitRemindLaterSchedule}},
      {{WaitInteractInstRes},      On<InstallFinished>(failed),        {},                                                  {Stage1Failed}},

      {{Disabled},                 On<Event::SettingsChanged>(isWanted), [this] { ReadVersionContent(); },                  {WaitForNewVersion}},

      // The databases stay as they are while an installation runs, and the settings until it is over.
      {{WaitSilentInstRes,
        WaitInteractInstRes},      On<Updater>(),                      [](const Updater& e) { e->set_value(false); },       {}},
      {{Stage1Finished, WaitSilentInstRes,
        WaitInteractInstRes},      On<Migration>(),                    [](const Migration& e) { e->set_value(false); },     {}},
      {{},                         On<Updater>(),                      [this](const Updater& e) { Allow(*e); },             {}},
      {{},                         On<Migration>(),                    [this](const Migration& e) { Allow(*e); },           {}},

      {{},                         On<Event::OnGoingToStop>(),         {},                                                  {Stopped}},
      // The next run of the product would wait for an installation that has not begun.
      {{Stopped},                  On<Event::SetupLost>(),             [this] { StoreState(WaitReloadDistrSchedule); },     {}},
      {{},                         On<Event::SetupDownloaded>(),       [this] { m_record.isSetupDownloaded.Set(true); },    {}},

      // What the last run of the product has left.
      {{WaitFirstNtfSchedule},     lacks(kFirstNotification),          [this] { ScheduleFirstNotification(); },             {}},
      {{WaitRemindLaterSchedule},  lacks(kRemindLater),                remindAgain,                                         {}},
      {{WaitReloadDistrSchedule},  lacks(kReloadDistributive),         loadAgain,                                           {}},
      {{WaitStartInstall},         On<OnStartup>(isSet),               [this] { m_schedules.ScheduleStartInstall(); },      {}},
      {{WaitStartInstall},         lacks(kStartInstall),               [this] { m_schedules.ScheduleStartInstall(); },      {}},
      {{WaitStartDownload},        On<OnStartup>(),                    loadAgain,                                           {WaitReloadDistrSchedule}},
      {{DownloadDistrSilent},      On<OnStartup>(),                    loadAgain,                                           {WaitReloadDistrSchedule}},
      {{ShowNewVersion},           On<OnStartup>(),                    remindAgain,                                         {WaitRemindLaterSchedule}},
      {{WaitForNewVersion},        On<OnStartup>(),                    [this] { ProcessLeftoverResults(); },                {}},
      {{WaitInteractInstRes},      On<OnStartup>(isAutomatic),         [this] { m_installation.ProcessUsersResult(); RemindLater(); }, {WaitRemindLaterSchedule}},
      {{WaitInteractInstRes},      On<OnStartup>(isSet),               [this] { m_installation.ProcessUsersResult(); SetNewVersionAvailable(true); }, {Stage1Failed}},
      {{WaitInteractInstRes},      On<OnStartup>(),                    [this] { ResumeInstall(Starter::kUser); },           {}},
      {{WaitConflictTasks},        On<OnStartup>(),                    [this] { m_schedules.ScheduleStartInstall(); },      {WaitStartInstall}},
      {{WaitSilentInstRes},        On<OnStartup>(isSet),               [this] { TakeResultAfterReboot(); },                 {}},
      {{WaitSilentInstRes},        On<OnStartup>(),                    [this] { ResumeInstall(Starter::kService); },        {}},
      {{Stage1Failed},             On<OnStartup>(isSet),               [this] { SetNewVersionAvailable(true); },            {}},
      // The restart was to end the old version: the installation has not come through.
      {{Stage1Finished},           On<OnStartup>(isSet),               [this] { AbortInstall(true); },                      {Stage1Failed}},
      {{Stage1Finished},           On<OnStartup>(),                    [this] { SetNeedReboot(); },                         {}},
  });
  m_mainMachine->AddCompletionTransitions({
      {{WaitRemindLaterSchedule},  When([this] { return m_remindLaterDue && !m_silentBalloonMode; }), {},                   {ShowNewVersion}},
      {{WaitStartDownload, WaitConflictTasks},
                                   When(isWithdrawn),                  removeWithdrawn,                                     {WaitForNewVersion}},
      {{WaitStartDownload},        When([this] { return CanStartDownload(); }), [this] { StartDownload(); },                {DownloadDistrSilent}},
      {{WaitForNewVersion, WaitFirstNtfSchedule, WaitRemindLaterSchedule, WaitReloadDistrSchedule,
        Stage1Failed, WaitStartDownload, DownloadDistrSilent},
                                   When([this] { return !UpdateNotificationsEnabled(); }),
                                                                       [this] { RemoveOffer("Update notifications disabled"); }, {Disabled}},
      {{WaitConflictTasks},        When([this] { return CanStartInstall(); }), [this] { StartInstall(); },                  {WaitSilentInstRes}},
  });
  // clang-format on

  m_mainMachine->SetEnterHook(ShowNewVersion, [this] {
    m_record.isNyqAccepted.Reset();  // what he has said before he put the question off
    SendGuiNotification();
  });
  m_mainMachine->SetEnterHook(WaitRemindLaterSchedule, [this] { SetNewVersionAvailable(true); });
  m_mainMachine->SetEnterHook(WaitStartDownload, [this] {
    CheckFreeSpace();
    if (!CanStartDownload()) m_schedules.ScheduleUpdSysState();
  });
  m_mainMachine->SetEnterHook(WaitConflictTasks, [this] {
    UpdateSystemState();
    if (!CanStartInstall()) m_schedules.ScheduleUpdSysState();
  });
  const auto stopLooking = [this] { m_schedules.DeleteSchedule(kUpdateSystemState); };
  m_mainMachine->SetExitHook(WaitStartDownload, stopLooking);
  m_mainMachine->SetExitHook(WaitConflictTasks, stopLooking);
  m_mainMachine->SetExitHook(WaitRemindLaterSchedule, [this] { m_remindLaterDue = false; });
  // A server that sends next to nothing, or a program that hangs, would go on for ever.
  m_mainMachine->SetEnterHook(DownloadDistrSilent, [this] { m_schedules.ScheduleDownloadAnew(); });
  m_mainMachine->SetExitHook(DownloadDistrSilent, [this] {
    m_installation.CancelDownload();
    m_schedules.DeleteSchedule(kReloadDistributive);
  });
  // Content that comes meanwhile goes by.
  m_mainMachine->SetExitHook(ShowNewVersion, [this] { ReadVersionContent(); });
  // Nobody may tell of the end of a program that the last run of the product has started, nor of
  // one that the user does not let run after all.
  for (const State waits : {WaitSilentInstRes, WaitInteractInstRes}) {
    m_mainMachine->SetEnterHook(waits, [this] { m_schedules.ScheduleSetupResult(); });
    m_mainMachine->SetExitHook(waits, [this, waits] {
      m_installation.End();
      m_schedules.DeleteSchedule(kSetupResult);
      if (waits == WaitSilentInstRes) SendGuiBlockReason(kNothingBlocks);
      ReadVersionContent();
    });
  }

  m_mainMachine->OnTransition = [this](State from, State to) {
    QON_TRACE(Tracer(), 700) << "Main state machine transition " << qon::NameOf(from) << " -> "
                             << qon::NameOf(to);
    if (to != Stopped) m_patchInstaller->HoldPatches(IsInstallation(to));
  };
  // The stop ends this run of the product, not what the next one has to go on with.
  m_mainMachine->OnStateChanged = [this](State, State to) {
    QON_TRACE(Tracer(), 700) << "state set to " << qon::NameOf(to);
    if (to != Stopped) StoreState(to);
  };
}

}  // namespace bl::product_update
