#include "error_reporting_logic.h"

#include <algorithm>
#include <system_error>

#include "clr_information.h"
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
  return qon::datetime::detail::SystemTimeToFileTime({.year = 2000, .month = 2, .day = 1});
}

// Whether a text in the registry ends with a zero, and within the length of a path.
bool IsWholePath(const std::vector<std::uint8_t>& data) {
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
      m_lastShownTime(OpenPersistentValue<std::uint64_t>(storage, "", "LastShownReportFilesTime",
                                                         GetEarliestTime())),
      m_scanner(environment.GetServiceLocator(), Tracer()) {
  Connect(Signals().OnStartupDelayed, &ErrorReportingLogic::OnStartupDelayed);
  Connect(Signals().OnScheduledEvent, &ErrorReportingLogic::OnScheduledEvent);
  Connect(Signals().AutomaticAnswer, &ErrorReportingLogic::AnswerQuestion);
  Connect(Signals().OnStop, &ErrorReportingLogic::EndSending);
}

ErrorReportingLogic::~ErrorReportingLogic() { EndSending(); }

void ErrorReportingLogic::OnStartupDelayed() {
  const result_t result = Environment().GetScheduler()->SetSimpleSchedule(
      kRemovalSchedule, {.period = kRemovalPeriod,
                         .delay = kFirstRemoval,
                         .name = "RemoveOldReportFilesScheduleId",
                         .flag = true});
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can not init schedule for RemoveOldReportFilesScheduleId";
  }
}

void ErrorReportingLogic::OnScheduledEvent(std::uint32_t id) {
  if (id == kCheckSchedule) {
    QON_TRACE(Tracer(), 700) << "Internet available, checking for new dumps...";
    if (IsSendingIdle()) FireAsync([this] { CheckNewDumps(); });
  } else if (id == kRemovalSchedule) {
    QON_TRACE(Tracer(), 700) << "Check and remove old dumps and traces...";
    RemoveOldFiles();
  }
}

// A user interface may have named any folder for dumps of Windows: old ones go only where Windows
// writes them.
void ErrorReportingLogic::RemoveOldFiles() {
  ReportFolders folders = FindFolders();
  folders.traceFolder = GetFolders().traceFolder;
  RemoveOldReportFiles(m_scanner, folders, Tracer());
}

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
  const ReportFiles dumps = m_scanner.FindNew(
      GetFolders(), {ReportFileKind::kDump, ReportFileKind::kBlueScreen}, GetLastShownTime());
  if (dumps.empty()) {
    QON_TRACE(Tracer(), 700) << "No dumps found";
    return;
  }
  for (const ReportFileRecord& dump : dumps) TellOfDump(dump);
  AskUserInterface();
}

// A time to come was set by a clock that was ahead: no crash would be new until then.
qon::FileTime ErrorReportingLogic::GetLastShownTime() const {
  const auto time = GetPersistentValue<std::uint64_t>(m_lastShownTime);
  return time <= qon::GetCurrentUtcTime() ? time : GetEarliestTime();
}

// A process that could not describe its crash is not told of.
void ErrorReportingLogic::TellOfDump(const ReportFileRecord& dump) {
  const bool isBlueScreen = dump.kind == ReportFileKind::kBlueScreen;
  const auto crash = isBlueScreen ? std::optional(CrashStatistics())
                                  : TakeCrashStatistics(dump.path + u".stat", Tracer());
  if (!crash) return;
  TellAll(&IErrorReportingEvents::OnNewReport, crash->process, crash->module, isBlueScreen,
          qon::datetime_t{dump.creationTime});
}

void ErrorReportingLogic::AskUserInterface() {
  m_questions.Add([tasks = Environment().GetTM()] {
    tessel::cGuiQuestion question;
    if (tasks) tasks->AskAction(0, tessel::kAskSystemInfo, question);
  });
}

// Each user who hears of a crash has its files collected. What another one sees already, and has
// left out, stays so.
result_t ErrorReportingLogic::CollectReportFilesFor(std::uint32_t processId, std::uint32_t mode) {
  ReportFiles files;
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const result_t result = Guard([&] {
    const ReportFolders folders = GetFolders();
    if (folders.traceFolder.empty()) return;
    files = CollectNewReportFiles(m_scanner, folders, GetLastShownTime(),
                                  mode == kCollectAfterCrash, Tracer());
  });
  return Guard([&]() -> result_t {
    std::scoped_lock lock(Lock());
    m_reportFiles = ArrangeReportFiles(std::move(files), m_reportFiles, Tracer());
    for (ReportFileRecord& file : m_reportFiles) {
      file.isSelected = !m_skippedFiles.contains(file.path);
    }
    m_collectionTime = now;
    m_shown[processId] = {m_reportFiles, now};
    return result == qon::sOk && m_reportFiles.empty() ? qon::sFalse : result;
  });
}

result_t ErrorReportingLogic::SetReportFileSkipped(std::uint32_t index, bool skip) {
  return SkipReportFileFor(kHost, index, skip);
}

result_t ErrorReportingLogic::ShowReportFilesTo(std::uint32_t processId, ReportFiles& files) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    m_shown[processId] = {m_reportFiles, m_collectionTime};
    files = m_reportFiles;
  });
}

ErrorReportingLogic::Shown ErrorReportingLogic::FindShown(std::uint32_t processId) const {
  const auto found = m_shown.find(processId);
  return found == m_shown.end() ? Shown{m_reportFiles, m_collectionTime} : found->second;
}

// The places of files change when some are gone, and others may have had them collected since.
result_t ErrorReportingLogic::SkipReportFileFor(std::uint32_t processId, std::uint32_t index,
                                                bool skip) {
  return Guard([&]() -> result_t {
    std::scoped_lock lock(Lock());
    const ReportFiles shown = FindShown(processId).files;
    const ReportFiles& known = index < shown.size() ? shown : m_reportFiles;
    if (!qon::TraceFailedCheck(Tracer(), kSource, 547, "index < m_reportFiles.size()",
                               index < known.size())) {
      return qon::eInvalidArgument;
    }
    const std::u16string path = known[index].path;
    if (skip) {
      m_skippedFiles.insert(path);
    } else {
      m_skippedFiles.erase(path);
    }
    for (ReportFileRecord& file : m_reportFiles) {
      if (file.path == path) file.isSelected = !skip;
    }
    return qon::sOk;
  });
}

result_t ErrorReportingLogic::SetSendSystemInfo(bool on) {
  m_sendsSystemInfo = on;
  return qon::sOk;
}

result_t ErrorReportingLogic::SetSecondFlag(bool on) {
  m_secondFlag = on;
  return qon::sOk;
}

result_t ErrorReportingLogic::SetReportsFileName(const std::u16string& name) {
  return Choose(kHost, {.file = {{name, {}}}});
}

result_t ErrorReportingLogic::Choose(std::uint32_t processId, const Choices& choices) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    Choices& held = m_choices[processId];
    if (choices.file) held.file = choices.file;
    if (choices.sendsSystemInfo) held.sendsSystemInfo = choices.sendsSystemInfo;
    if (choices.srfNumber) held.srfNumber = choices.srfNumber;
  });
}

bool ErrorReportingLogic::SendsSystemInfo(std::uint32_t processId) {
  std::scoped_lock lock(Lock());
  return m_choices[processId].sendsSystemInfo.value_or(m_sendsSystemInfo);
}

// The number of a process may be that of another user's by now.
ErrorReportingLogic::ReportsFile ErrorReportingLogic::FindReportsFile(std::uint32_t processId) {
  windows::Token present;
  const bool isRunning = qon::QON_SUCCEEDED(qon::OpenProcessTokenById(processId, present));
  std::scoped_lock lock(Lock());
  const auto& own = m_choices[processId].file;
  const bool isOfAnother = own && own->user && isRunning && own->user->user != present.user;
  return own && !isOfAnother ? *own : m_choices[kHost].file.value_or(ReportsFile());
}

result_t ErrorReportingLogic::GetForCaller(std::uint32_t processId, qon::InterfaceId id,
                                           void** out) {
  return Guard([&] {
    return qon::MakeObject<ErrorReportingForCaller>(*this, processId)->QueryInterface(id, out);
  });
}

result_t ErrorReportingLogic::SetSrfNumber(const std::u16string& number) {
  return Choose(kHost, {.srfNumber = number});
}

result_t ErrorReportingLogic::MarkReportFilesShown() {
  return Guard([this] { SetPersistentValue(m_lastShownTime, qon::GetCurrentUtcTime()); });
}

result_t ErrorReportingLogic::HasReportFiles() {
  bool isAny = false;
  Guard([&] { isAny = !ListAllReportFiles().empty(); });
  return isAny ? qon::sOk : qon::sFalse;
}

result_t ErrorReportingLogic::RemoveAllReportFiles() {
  return Guard([this] {
    return RemoveReportFiles(ListAllReportFiles(), Tracer()) ? qon::sOk : qon::sFalse;
  });
}

std::vector<std::u16string> ErrorReportingLogic::ListAllReportFiles() {
  return ListReportFiles(m_scanner, GetFolders(), ExpandEnvironmentString(u"%OhvSysInfo%"));
}

// Folders.

result_t ErrorReportingLogic::SetReportFolders(const ReportFolders& folders) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    m_folders = folders;
  });
}

ReportFolders ErrorReportingLogic::GetFolders() {
  {
    std::scoped_lock lock(Lock());
    if (m_folders) return *m_folders;
  }
  ReportFolders found = FindFolders();
  std::scoped_lock lock(Lock());
  if (!m_folders) m_folders = std::move(found);
  return *m_folders;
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
  return isText && IsWholePath(value.data) ? ExpandEnvironmentString(value.AsText())
                                           : std::u16string();
}

// Sending.

bool ErrorReportingLogic::IsSendingIdle() {
  std::scoped_lock lock(Lock());
  return !m_sender;
}

result_t ErrorReportingLogic::RefuseSending() const {
  QON_TRACE(Tracer(), 500) << "Sending is already in progress, do nothing";
  return eSendingInProgress;
}

result_t ErrorReportingLogic::SendReports(std::uint32_t sendType, const std::string& tracesUrl) {
  return SendReportsFor(kHost, sendType, tracesUrl);
}

result_t ErrorReportingLogic::SendReportsFor(std::uint32_t processId, std::uint32_t sendType,
                                             const std::string& tracesUrl) {
  return Guard([&]() -> result_t {
    if (ErrorReportsSender::IsCalling() || !IsSendingIdle()) return RefuseSending();
    TellAll(&IErrorReportingEvents::OnSendingStage,
            static_cast<std::uint32_t>(SendingStage::kPreparing));
    std::scoped_lock start(m_startLock);
    if (!IsSendingIdle()) return RefuseSending();
    // One that was stopped may still be on its way out.
    if (m_thread.joinable()) m_thread.join();
    SendSettings settings = PrepareSending(processId, sendType, tracesUrl);
    if (IsShownToSeveral()) {  // another user may have sent some of them
      std::erase_if(settings.files, [](const ReportFileRecord& file) {
        return qon::filesystem::CheckExists(file.path) == qon::sFalse;
      });
    }
    StartSender(settings);
    return qon::sOk;
  });
}

SendSettings ErrorReportingLogic::PrepareSending(std::uint32_t processId, std::uint32_t sendType,
                                                 const std::string& tracesUrl) {
  const ReportsFile file = FindReportsFile(processId);
  const bool sendsSystemInfo = SendsSystemInfo(processId);
  std::scoped_lock lock(Lock());
  m_sendSettings.reportsFileName = file.name;
  m_sendSettings.reportsFileUser = file.user;
  const auto& ownNumber = m_choices[processId].srfNumber;
  m_sendSettings.srfNumber = ownNumber ? *ownNumber : m_choices[kHost].srfNumber.value_or(u"");
  m_sendSettings.sendType = sendType;
  m_sendSettings.tracesUrl = tracesUrl;
  m_sendSettings.shouldSendSystemInfo = sendsSystemInfo;
  m_sendSettings.files.clear();
  auto [files, collectionTime] = FindShown(processId);
  for (ReportFileRecord& file : files) file.isSelected = !m_skippedFiles.contains(file.path);
  const bool isClrNeeded = HasFullDumpOfUserInterface(files);
  for (ReportFileRecord& file : files) {
    const bool isOfClr =
        file.kind == ReportFileKind::kClrLibrary || file.kind == ReportFileKind::kClrInformation;
    if (isOfClr && !isClrNeeded) file.isSelected = false;
    if (file.isSelected) m_sendSettings.files.push_back(file);
  }
  m_sentTime = collectionTime;
  return m_sendSettings;
}

// The sender's first events wait for the lock, so that they find it here.
void ErrorReportingLogic::StartSender(const SendSettings& settings) {
  const auto sender = std::make_shared<ErrorReportsSender>(GetServiceLocator(), *this, settings);
  std::scoped_lock lock(Lock());
  try {
    m_thread = std::thread([sender] { sender->Run(); });
  } catch (const std::system_error&) {
    throw qon::CheckResultFailedException(kSource, 628, qon::eInsufficientResources);
  }
  m_sender = sender;
}

result_t ErrorReportingLogic::StopSending() {
  return Guard([this] {
    std::shared_ptr<ErrorReportsSender> sender;
    {
      std::scoped_lock lock(Lock());
      sender.swap(m_sender);
    }
    if (sender) sender->Stop();
  });
}

// The last reference may go while the sender tells of something: then its thread ends by itself.
void ErrorReportingLogic::EndSending() {
  // First, so that a sending that has just begun to start is stopped as well.
  std::scoped_lock start(m_startLock);
  StopSending();
  if (!m_thread.joinable()) return;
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
      m_sender = nullptr;
      sentTime = m_sentTime ? m_sentTime : qon::GetCurrentUtcTime();
    }
    if (code == static_cast<std::uint32_t>(SendingEnd::kSent)) {
      SetPersistentValue(m_lastShownTime, std::max(sentTime, GetLastShownTime()));
    }
    TellAll(&IErrorReportingEvents::OnSendingFinished, code);
  });
}

}  // namespace bl
