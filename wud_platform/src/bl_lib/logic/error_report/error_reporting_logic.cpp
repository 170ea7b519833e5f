/*
 * Finds new dumps, tells the user interfaces of them, collects files for each user and sends them
 * on a thread of its own. A scheduled event leads to CheckNewDumps; a sending takes what was
 * collected and not skipped, and its success moves the time up to which reports count as shown.
 * What users chose and collected lies in m_users, by their SID, with the empty caller for the
 * service; Lock() guards it together with m_sender. m_startLock orders the start and end of
 * sendings and is taken before Lock().
 */
#include "error_reporting_logic.h"

#include <algorithm>
#include <system_error>

#include "clr_information.h"
#include "common/age_clock.h"
#include "common/product_version_info.h"
#include "common/schedule_at.h"
#include "common/support_environment.h"
#include "error_reporting_for_caller.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
#include "qon/filesystem.h"
#include "qon/security_token.h"
#include "qon/sync.h"
#include "report_cleanup.h"
#include "report_collection.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\error_reporting_logic";
constexpr result_t eSendingInProgress = qon::Code(0xA1910002);
constexpr std::uint32_t kCheckSchedule = 0x6C39F479, kRemovalSchedule = 0x938F52BC;
constexpr std::uint32_t kRemovalPeriod = qon::in_seconds::kDay,
                        kFirstRemoval = qon::in_seconds::kMinute;
constexpr std::uint32_t kCollectAfterCrash = 2;
constexpr std::uint32_t kSystemInfoAnswer = 0x400;
constexpr std::size_t kMaxPath = 260;

// No report is older.
qon::FileTime GetEarliestTime() {
  // The default for the last shown time: where none is stored, dumps since then count as new.
  return qon::datetime::detail::SystemTimeToFileTime({.year = 2000, .month = 2, .day = 1});
}

// Whether a text in the registry ends with a zero, and within the length of a path.
bool IsWholePath(const std::vector<std::uint8_t>& data) {
  // The registry gives bytes and the text is UTF-16, so an odd last byte is left out: 7 bytes make
  // a length of 3. The closing zero is counted too. A length of 0 must be ruled out first, as the
  // index 2 * length - 2 would wrap round.
  const std::size_t length = data.size() / 2;
  return length != 0 && length <= kMaxPath && data[2 * length - 2] == 0 &&
         data[2 * length - 1] == 0;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ErrorReportingLogic, IBalloonSilentMode, IPersistentStorage>(
        0xCDFDA768, Inside<ICallerService>(), AlsoInsideAs({IErrorReportsSenderEvents::iid}));

ErrorReportingLogic::ErrorReportingLogic(LogicEnvironment& environment,
                                         qon::objptr_t<IBalloonSilentMode> silentMode,
                                         const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ErrorReportingLogic"),
      m_silentMode(std::move(silentMode)),
      m_lastShownTime(storage, "", "LastShownReportFilesTime", GetEarliestTime()),
      m_scanner(environment.GetServiceLocator(), Tracer()) {
  UserOf({}).choices.sendsSystemInfo = true;
  Connect(Signals().OnStartupDelayed, &ErrorReportingLogic::OnStartupDelayed);
  Connect(Signals().OnScheduledEvent, &ErrorReportingLogic::OnScheduledEvent);
  Connect(Signals().AutomaticAnswer, &ErrorReportingLogic::AnswerQuestion);
  Connect(Signals().OnStop, &ErrorReportingLogic::EndSending);
}

// Destroying a std::thread that is still joinable would end the process.
ErrorReportingLogic::~ErrorReportingLogic() { EndSending(); }

void ErrorReportingLogic::OnStartupDelayed() {
  Environment().GetScheduler()->SetSimpleSchedule(kRemovalSchedule,
                                                  {.period = kRemovalPeriod,
                                                   .delay = kFirstRemoval,
                                                   .name = "RemoveOldReportFilesScheduleId",
                                                   .flag = true});
}

// A folder that somebody has named may lie far away, and never answer.
void ErrorReportingLogic::OnScheduledEvent(std::uint32_t id) {
  if (id == kCheckSchedule) {
    QON_TRACE(Tracer(), 700) << "Internet available, checking for new dumps...";
    // A check that falls into a sending is dropped, not put off.
    if (IsSendingIdle()) FireAsync([this] { CheckNewDumps(); });
  } else if (id == kRemovalSchedule) {
    QON_TRACE(Tracer(), 700) << "Check and remove old dumps and traces...";
    FireAsync([this] { RemoveOldFiles(); });
  }
}

// Somebody may have named any folder for dumps of Windows: old ones go only where Windows writes
// them.
void ErrorReportingLogic::RemoveOldFiles() {
  const ReportFolders ofWindows = FindFolders();
  // These are copies, so the changed folders stay in this loop. Trace folders remain as named;
  // both places for dumps are replaced in each entry.
  for (ReportPlaces& folders : GetAllFolders()) {
    folders.minidumpFolder = ofWindows.minidumpFolder;
    folders.fullDumpFile = ofWindows.fullDumpFile;
    Guard([&] { RemoveOldReportFiles(m_scanner, folders, Tracer()); });
  }
}

// True when the question was the one about system information and now has its answer; others are
// left alone with false.
bool ErrorReportingLogic::AnswerQuestion(std::uint32_t action, qon::RecordRef info) {
  auto* const question =
      action == tessel::kAskSystemInfo ? info.As<tessel::cGuiQuestion>() : nullptr;
  if (question) question->answer = kSystemInfoAnswer;
  return question;
}

// The scheduler waits until there is a connection to the internet.
result_t ErrorReportingLogic::ScheduleNewDumpsCheck() {
  return Guard([this]() -> result_t {
    if (IsInitMode() || m_silentMode->IsSilent()) {
      QON_TRACE(Tracer(), 700) << "Skip check";
      return qon::sFalse;
    }
    QON_TRACE(Tracer(), 700) << "Waiting for internet available...";
    tessel::cTaskSchedule schedule = ScheduleAt(qon::GetCurrentUtcTime());
    schedule.needsInternet = 1;
    return Environment().GetScheduler()->SetSchedule(kCheckSchedule, schedule, "CheckNewDumps");
  });
}

void ErrorReportingLogic::CheckNewDumps() {
  bool isAny = false;
  for (const ReportPlaces& folders : GetAllFolders()) {
    Guard([&] {
      const ReportFiles dumps = m_scanner.FindNew(
          folders, {ReportFileKind::kDump, ReportFileKind::kBlueScreen}, m_lastShownTime.Get());
      // Counts dumps that TellOfDump passes over in silence as well, so the question may be asked
      // without a report having been told of.
      isAny = isAny || !dumps.empty();
      for (const ReportFileRecord& dump : dumps) TellOfDump(folders, dump);
    });
  }
  if (isAny) return AskUserInterface();
  QON_TRACE(Tracer(), 700) << "No dumps found";
}

// What was shown before stays shown, also where the clock is lost at each start; but not what a
// clock that was ahead has made of it.
void ErrorReportingLogic::SetLastShownTime(qon::FileTime time) {
  const auto last = m_lastShownTime.Get();
  // With 10:00 stored, a time of 9:50 changes nothing if it is 10:05 now. If it is 9:55 now and
  // the clock is not lost, 10:00 came from a clock that was ahead, and 9:50 takes its place.
  const bool wasClockAhead = qon::GetCurrentUtcTime() < last && !IsClockLost();
  m_lastShownTime.Set(wasClockAhead ? time : std::max(time, last));
}

// A process that could not describe its crash is not told of.
void ErrorReportingLogic::TellOfDump(const ReportPlaces& folders, const ReportFileRecord& dump) {
  const bool isBlueScreen = dump.kind == ReportFileKind::kBlueScreen;
  // No .stat file is read for a blue screen, so it goes on with empty statistics; for other dumps
  // the result of the read replaces them, and may be nothing.
  std::optional<CrashStatistics> crash(std::in_place);
  if (!isBlueScreen) {
    // Acts for the owner just in this block, which ends before the listeners are called.
    const auto asOwner = folders.ActForOwnerOf(dump.path);
    crash = TakeCrashStatistics(dump.path + u".stat", Tracer());
  }
  if (!crash) return;
  TellAll(&IErrorReportingEvents::OnNewReport, crash->process, crash->module, isBlueScreen,
          qon::datetime_t{dump.creationTime});
}

void ErrorReportingLogic::AskUserInterface() {
  // Holds the environment and not `this`, so the question does not depend on the logic still being
  // there.
  m_question.Ask([environment = qon::objptr_t(&Environment())] {
    tessel::cGuiQuestion question;
    environment->GetTM().AskAction(0, tessel::kAskSystemInfo, question);
  });
}

// Each user who hears of a crash has its files collected.
result_t ErrorReportingLogic::CollectReportFilesFor(const Caller& caller, std::uint32_t mode) {
  // Taken before the search, so that a crash during it is later than this time and stays new after
  // the sending.
  Collected collected{.time = qon::GetCurrentUtcTime()};
  const result_t result = Guard([&] {
    collected.folders = GetFolders(caller);
    if (collected.folders.traceFolder.empty()) return;
    // Runs without Lock(), as a folder may be slow to answer.
    collected.files = CollectNewReportFiles(m_scanner, collected.folders, m_lastShownTime.Get(),
                                            mode == kCollectAfterCrash, Tracer());
  });
  return Guard([&]() -> result_t {
    std::scoped_lock lock(Lock());
    // The earlier list is read before the new one replaces it; for a user who has collected
    // nothing yet it is that of the service.
    collected.files =
        ArrangeReportFiles(std::move(collected.files), GetCollected(caller).files, Tracer());
    const bool isEmpty = collected.files.empty();
    UserOf(caller).collected = std::move(collected);
    return result == qon::sOk && isEmpty ? qon::sFalse : result;
  });
}

result_t ErrorReportingLogic::ShowReportFilesTo(const Caller& caller, ReportFiles& files) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    files = GetMarkedFiles(caller);
  });
}

result_t ErrorReportingLogic::SkipReportFileFor(const Caller& caller, std::uint32_t index,
                                                bool skip) {
  return Guard([&]() -> result_t {
    std::scoped_lock lock(Lock());
    // The index counts in the list as it is now. It is turned into a path at once, so the mark
    // still holds when the files are collected anew.
    const ReportFiles& files = GetCollected(caller).files;
    if (!qon::TraceFailedCheck(Tracer(), kSource, 547, "index < m_reportFiles.size()",
                               index < files.size())) {
      return qon::eInvalidArgument;
    }
    UserOf(caller).skipped[files[index].path] = skip;
    return qon::sOk;
  });
}

// Users.

ErrorReportingLogic::User& ErrorReportingLogic::UserOf(const Caller& caller) {
  // Adds an entry for a caller not met before, so even a mere question changes the map and needs
  // Lock(). The newest token of the user replaces the former one.
  User& user = m_users[caller ? caller->user : windows::Sid()];
  user.caller = caller;
  return user;
}

const ErrorReportingLogic::Collected& ErrorReportingLogic::GetCollected(const Caller& caller) {
  const Collected& own = UserOf(caller).collected;
  // A time of 0 means that the user has not collected yet; then he gets what the service holds. A
  // collection that found nothing has a time and is kept as his own.
  return own.time != 0 ? own : UserOf({}).collected;
}

ReportFiles ErrorReportingLogic::GetMarkedFiles(const Caller& caller) {
  ReportFiles files = GetCollected(caller).files;
  for (ReportFileRecord& file : files) file.isSelected = !IsSkipped(caller, file.path);
  return files;
}

// What one user has left out stays out for each who has not taken it in himself.
bool ErrorReportingLogic::IsSkipped(const Caller& caller, const std::u16string& path) {
  const auto& own = UserOf(caller).skipped;
  const auto found = own.find(path);
  // His own word comes first, either way: if one user skips a file and another sets it back to
  // false, it stays out for the first and goes in for the second.
  if (found != own.end()) return found->second;
  return std::ranges::any_of(m_users, [&path](const auto& user) {
    const auto ofOther = user.second.skipped.find(path);
    return ofOther != user.second.skipped.end() && ofOther->second;
  });
}

bool ErrorReportingLogic::HaveSeveralCollected() {
  std::scoped_lock lock(Lock());
  // A question about a user is enough to make an entry, so the time of a collection is what
  // counts.
  return std::ranges::count_if(
             m_users, [](const auto& user) { return user.second.collected.time != 0; }) > 1;
}

result_t ErrorReportingLogic::SetSecondFlag(bool on) {
  m_secondFlag = on;
  return qon::sOk;
}

bool ErrorReportingLogic::SendsSystemInfo(const Caller& caller) {
  std::scoped_lock lock(Lock());
  return GetChoice(caller, &Choices::sendsSystemInfo);
}

// Who the user is, is asked now: later the process may have ended, and another have its number.
result_t ErrorReportingLogic::GetForCaller(std::uint32_t processId, qon::InterfaceId id,
                                           void** out) {
  return Guard([&] {
    windows::Token caller;
    const result_t result = qon::OpenProcessTokenById(processId, caller);
    if (!qon::QON_SUCCEEDED(result)) return result;
    // A temporary holds the object until the end of this statement; after that it lives by the
    // reference that QueryInterface gives out.
    return qon::MakeObject<ErrorReportingForCaller>(*this, caller)->QueryInterface(id, out);
  });
}

result_t ErrorReportingLogic::MarkReportFilesShown() {
  return Guard([this] { SetLastShownTime(qon::GetCurrentUtcTime()); });
}

result_t ErrorReportingLogic::HasReportFilesFor(const Caller& caller) {
  bool isAny = false;
  // The result of Guard is dropped, so a listing that fails looks like no files.
  Guard([&] { isAny = !ListAllReportFiles(GetFolders(caller)).empty(); });
  return isAny ? qon::sOk : qon::sFalse;
}

result_t ErrorReportingLogic::RemoveAllReportFilesFor(const Caller& caller) {
  return Guard([&] {
    const ReportPlaces folders = GetFolders(caller);
    const bool areGone = RemoveReportFiles(folders, ListAllReportFiles(folders), Tracer());
    return areGone ? qon::sOk : qon::sFalse;
  });
}

std::vector<std::u16string> ErrorReportingLogic::ListAllReportFiles(const ReportPlaces& folders) {
  return ListReportFiles(m_scanner, folders, ExpandEnvironmentString(u"%OhvSysInfo%"));
}

// Folders.

ReportPlaces ErrorReportingLogic::GetFolders(const Caller& caller) {
  std::optional<ReportFolders> ofService, named;
  {
    std::scoped_lock lock(Lock());
    ofService = UserOf({}).choices.folders;
    if (caller) named = UserOf(caller).choices.folders;
  }
  if (!ofService) ofService = FindFolders();
  return named ? ReportPlaces(*ofService, *named, *caller) : ReportPlaces(*ofService);
}

// Those of the service, then what only users have named.
std::vector<ReportPlaces> ErrorReportingLogic::GetAllFolders() {
  // Called before the lock below is taken, because GetFolders takes it itself.
  std::vector<ReportPlaces> all = {GetFolders({})};
  std::scoped_lock lock(Lock());
  for (const auto& [sid, user] : m_users) {
    if (!user.caller || !user.choices.folders) continue;
    ReportPlaces folders(all.front(), *user.choices.folders, *user.caller);
    // Leaves the entry with what the user has named himself, so that the places of the service,
    // first in the list, are not searched again for him.
    static_cast<ReportFolders&>(folders) = folders.ofUser;
    all.push_back(std::move(folders));
  }
  return all;
}

ReportFolders ErrorReportingLogic::FindFolders() const {
  const SupportEnvironment support(LoadProductVersionInfo().GetRegistryRoot(),
                                   /*plainByDefault=*/false);
  return {.traceFolder = support.GetTraceRoot(),
          .minidumpFolder = ReadCrashControl(u"MinidumpDir"),
          .fullDumpFile = ReadCrashControl(u"DumpFile")};
}

// Where Windows writes its dumps; empty when it does not say.
std::u16string ErrorReportingLogic::ReadCrashControl(std::u16string_view name) const {
  windows::RegistryKey key;
  windows::RegistryValue value;
  const bool isText =
      key.Open(windows::HKEY_LOCAL_MACHINE, u"SYSTEM\\CurrentControlSet\\Control\\CrashControl",
               windows::KEY_READ) == 0 &&
      key.GetValue(name, value) == 0 &&
      (value.type == windows::REG_SZ || value.type == windows::REG_EXPAND_SZ);
  // The registry does not make sure that a text ends with a zero, so the bytes are checked before
  // AsText reads them.
  return isText && IsWholePath(value.data) ? ExpandEnvironmentString(value.AsText())
                                           : std::u16string();
}

// Sending.

bool ErrorReportingLogic::IsSendingIdle() {
  std::scoped_lock lock(Lock());
  // Idle means that no sender is held; the thread of a stopped one may still be running.
  return !m_sender;
}

result_t ErrorReportingLogic::RefuseSending() const {
  QON_TRACE(Tracer(), 500) << "Sending is already in progress, do nothing";
  return eSendingInProgress;
}

result_t ErrorReportingLogic::SendReportsFor(const Caller& caller, std::uint32_t sendType,
                                             const std::string& tracesUrl) {
  return Guard([&]() -> result_t {
    // An event of the sender may lead here on the sender's own thread. That is refused before
    // m_startLock is taken, since a thread cannot join itself below.
    if (ErrorReportsSender::IsCalling() || !IsSendingIdle()) return RefuseSending();
    TellAll(&IErrorReportingEvents::OnSendingStage,
            static_cast<std::uint32_t>(SendingStage::kPreparing));
    std::scoped_lock start(m_startLock);
    // Asked again under m_startLock, because another user may have started a sending since the
    // first look.
    if (!IsSendingIdle()) return RefuseSending();
    // One that was stopped may still be on its way out.
    if (m_thread.joinable()) m_thread.join();
    SendSettings settings = PrepareSending(caller, sendType, tracesUrl);
    if (HaveSeveralCollected()) {  // another user may have sent some of them
      std::erase_if(settings.files, [](const ReportFileRecord& file) {
        // Files known to be missing are dropped; where the check itself fails, the file stays.
        return qon::filesystem::CheckExists(file.path) == qon::sFalse;
      });
    }
    StartSender(settings);
    return qon::sOk;
  });
}

SendSettings ErrorReportingLogic::PrepareSending(const Caller& caller, std::uint32_t sendType,
                                                 const std::string& tracesUrl) {
  // One lock for the whole, so that files, folders and time belong to the same collection.
  std::scoped_lock lock(Lock());
  SendSettings settings{.folders = GetCollected(caller).folders,
                        .sendType = sendType,
                        .reportsFileName = GetChoice(caller, &Choices::reportsFileName),
                        .user = caller,
                        .srfNumber = GetChoice(caller, &Choices::srfNumber),
                        .tracesUrl = tracesUrl,
                        .shouldSendSystemInfo = GetChoice(caller, &Choices::sendsSystemInfo)};
  const ReportFiles files = GetMarkedFiles(caller);
  // The files of the CLR go along with a full dump of the user interface, and are left out
  // otherwise even when selected.
  const bool isClrNeeded = HasFullDumpOfUserInterface(files);
  for (const ReportFileRecord& file : files) {
    const bool isOfClr =
        file.kind == ReportFileKind::kClrLibrary || file.kind == ReportFileKind::kClrInformation;
    if (file.isSelected && (!isOfClr || isClrNeeded)) settings.files.push_back(file);
  }
  // Kept for OnFinished, which may run after another collection has changed the user's time.
  m_sentTime = GetCollected(caller).time;
  return settings;
}

// The sender's first events wait for the lock, so that they find it here.
void ErrorReportingLogic::StartSender(const SendSettings& settings) {
  const auto sender = std::make_shared<ErrorReportsSender>(GetServiceLocator(), *this, settings);
  std::scoped_lock lock(Lock());
  try {
    // Assigning to a joinable std::thread would end the process; SendReportsFor has joined the
    // former one. If no thread can be had, m_sender stays empty and sending stays idle.
    m_thread = std::thread([sender] { sender->Run(); });
  } catch (const std::system_error&) {
    throw qon::CheckResultFailedException(kSource, 628, qon::eInsufficientResources);
  }
  m_sender = sender;
}

result_t ErrorReportingLogic::StopSending() {
  return Guard([this] {
    // Taking it makes sending idle at once, and Stop is called without the lock, which OnFinished
    // needs.
    auto sender = qon::TakeUnder(Lock(), m_sender);
    if (sender) sender->Stop();
  });
}

// The last reference may go while the sender tells of something: then its thread ends by itself.
void ErrorReportingLogic::EndSending() {
  // First, so that a sending that has just begun to start is stopped as well.
  std::scoped_lock start(m_startLock);
  StopSending();
  if (!m_thread.joinable()) return;
  // A thread cannot join itself, so it is let go when the call comes from the sender.
  ErrorReportsSender::IsCalling() ? m_thread.detach() : m_thread.join();
}

result_t ErrorReportingLogic::OnStage(std::uint32_t stage) {
  TellAll(&IErrorReportingEvents::OnSendingStage, stage);
  return qon::sOk;
}

result_t ErrorReportingLogic::OnProgress(std::uint32_t percent) {
  TellAll(&IErrorReportingEvents::OnSendingProgress, percent);
  return qon::sOk;
}

// What has crashed since the files were collected is still new after they are sent, unless the user
// has seen it meanwhile.
result_t ErrorReportingLogic::OnFinished(std::uint32_t code) {
  return Guard([&] {
    qon::FileTime sentTime;
    {
      std::scoped_lock lock(Lock());
      // This does not clear a newer sender, because SendReportsFor joins the old thread before it
      // starts another.
      m_sender = nullptr;
      sentTime = m_sentTime ? m_sentTime : qon::GetCurrentUtcTime();
    }
    // A sending that ended in another way leaves the last shown time as it was.
    if (code == static_cast<std::uint32_t>(SendingEnd::kSent)) SetLastShownTime(sentTime);
    TellAll(&IErrorReportingEvents::OnSendingFinished, code);
  });
}

}  // namespace bl
