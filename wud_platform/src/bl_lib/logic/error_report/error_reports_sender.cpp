#include "error_reports_sender.h"

#include <algorithm>
#include <future>
#include <random>

#include "common/address_credentials.h"
#include "common/auto_switch_user.h"
#include "common/parameter_expansion.h"
#include "common/put_in_place.h"
#include "common/system_owned.h"
#include "platform/qon/file_factory.h"
#include "qon/filesystem.h"
#include "qon/text.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\error_reports_sender";

thread_local bool t_isCalling = false;

// While it lives, its thread tells of what a sender does. The client of an upload may do so in the
// sender's own thread.
struct CallingMark {
  ~CallingMark() { t_isCalling = before; }
  const bool before = std::exchange(t_isCalling, true);
};

// Where a stage begins and how much of the whole it takes, in percent.
struct StageShare {
  std::uint32_t start;
  std::uint32_t weight;
};
StageShare GetShare(SendingStage stage, bool describesMachine) {
  switch (stage) {
    case SendingStage::kPreparing:
      return {0, 5};
    case SendingStage::kSystemInformation:
      return {5, describesMachine ? 50u : 0u};
    case SendingStage::kPacking:
      return describesMachine ? StageShare{55, 20} : StageShare{5, 40};
    case SendingStage::kUploading:
      return describesMachine ? StageShare{75, 25} : StageShare{45, 55};
    default:
      return {100, 0};
  }
}

// Until it is closed, nobody can put another file in its place. Links are refused, and files with a
// second name: they may be anybody's. So is what others hold.
bool Hold(const std::u16string& path, windows::File& file) {
  windows::FileData data;
  return OpenItself(path, windows::GENERIC_READ, windows::FILE_SHARE_READ, file) &&
         file.GetData(data) && data.links == 1;
}

// The client may hold the file a little longer than it is needed.
qon::objptr_t<qon::IStream> OpenArchive(qon::IServiceLocator* locator, const ReportPlaces& folders,
                                        const std::u16string& path) {
  using qon::IFileFactory;
  const auto asOwner = folders.ActForOwnerOf(path);
  const auto files = qon::GetInterface<IFileFactory>(locator, IFileFactory::clsid);
  qon::objptr_t<qon::IStream> stream;
  windows::File held;
  qon::CheckResult(Hold(path, held)
                       ? files->Open(path, IFileFactory::kRead,
                                     IFileFactory::kShareRead | IFileFactory::kShareDelete,
                                     IFileFactory::Disposition::kOpenExisting, 0, stream.Ref())
                       : qon::eAccessDenied,
                   kSource, 604);
  return stream;
}

// An old archive that is gone, or that somebody holds, keeps no new report back.
bool CanBeRead(const ReportPlaces& folders, const std::u16string& path) {
  const auto asOwner = folders.ActForOwnerOf(path);
  windows::File file;
  return Hold(path, file);
}

qon::TraceStream& operator<<(qon::TraceStream& trace, const SendSettings& settings) {
  trace << "files to send";
  for (const ReportFileRecord& file : settings.files) {
    trace << " [" << file.path << " of type " << static_cast<std::uint32_t>(file.kind) << "]";
  }
  return trace << ", sendType " << settings.sendType << ", reportsFileName "
               << settings.reportsFileName << ", srfNumber " << settings.srfNumber << ", tracesUrl "
               << WithoutCredentials(qon::string_cast<std::u16string>(settings.tracesUrl))
               << ", shouldSendSystemInfo " << static_cast<int>(settings.shouldSendSystemInfo);
}

// Users paste the number of their request from a letter or a page.
std::u16string_view Trim(std::u16string_view text) {
  constexpr std::u16string_view kBlanks = u" \t\r\n\u00A0";
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// From 0 to 32767. Tests that hold the clock have the same draws each time.
std::int32_t Draw() {
  return std::mt19937(qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime()))() & 0x7FFF;
}

}  // namespace

ErrorReportsSender::ErrorReportsSender(qon::IServiceLocator* locator,
                                       IErrorReportsSenderEvents& events, SendSettings settings)
    : TracedComponentBase(locator, nullptr, "bl\tErrorReportsSender"),
      m_events(events),
      m_hold(events),
      m_settings(std::move(settings)),
      m_packer(
          locator, m_settings, [this] { return m_isStopped.load(); },
          [this](SendingStage stage, std::uint64_t percent) { Progress(stage, percent); }),
      m_config(locator, Tracer()),
      m_http(locator) {
  qon::CheckResult(m_stopEvent.Create(false), kSource, 177);
  if (m_settings.shouldSendSystemInfo) m_packer.AddSystemInformation();
  m_describesMachine = std::any_of(
      m_settings.files.begin(), m_settings.files.end(), [](const ReportFileRecord& file) {
        return file.kind == ReportFileKind::kSystemInformation && file.isSelected;
      });
  QON_TRACE(Tracer(), 700) << "Constructed with settings: " << m_settings;
}

bool ErrorReportsSender::IsCalling() { return t_isCalling; }

template <class Argument>
void ErrorReportsSender::Tell(qon::result_t (IErrorReportsSenderEvents::*event)(Argument),
                              Argument argument) {
  if (const auto alive = m_hold.alive.lock()) (m_events.*event)(argument);
}

// While something is uploaded, the client tells of it from a thread of its own.
void ErrorReportsSender::Progress(SendingStage stage, std::uint64_t percent) {
  if (m_stage.exchange(stage) != stage) {
    Tell(&IErrorReportsSenderEvents::OnStage, static_cast<std::uint32_t>(stage));
  }
  const StageShare share = GetShare(stage, m_describesMachine);
  const auto overall = static_cast<std::uint32_t>(share.start + percent * share.weight / 100);
  if (m_percent.exchange(overall) != overall) {
    Tell(&IErrorReportsSenderEvents::OnProgress, overall);
  }
}

void ErrorReportsSender::Run() {
  qon::Check(!m_isRunning.exchange(true), kSource, 304);
  const CallingMark mark;
  std::uint32_t code;
  try {
    code = Send();
  } catch (const SendingReportException& end) {
    code = static_cast<std::uint32_t>(end.Reason());
    QON_TRACE(Tracer(), 600) << end.what() << ", code = " << code;
  } catch (...) {
    code = static_cast<std::uint32_t>(qon::ManageException(Tracer(), ""));
    if (m_isStopped) code = static_cast<std::uint32_t>(SendingEnd::kCancelled);
  }
  const bool isSent = code == static_cast<std::uint32_t>(SendingEnd::kSent);
  Progress(isSent ? SendingStage::kFinished : SendingStage::kFailed, 100);
  Tell(&IErrorReportsSenderEvents::OnFinished, code);
  qon::TraceFailedResult(Tracer(), kSource, 360, "m_stopEvent.Set()", m_stopEvent.Set());
}

std::uint32_t ErrorReportsSender::Send() {
  using enum ReportFileKind;
  Progress(SendingStage::kPreparing, 0);
  const ReportArchives archives = m_packer.Pack();
  if (m_settings.reportsFileName.empty()) {
    UploadAll(archives);
  } else {
    SaveForUser(archives.log.Path());
    DeleteFiles(kTrace);
    DeleteFiles(kDump);
  }
  // Written for this sending only; the libraries are the machine's own.
  DeleteFiles(kClrInformation);
  return static_cast<std::uint32_t>(SendingEnd::kSent);
}

void ErrorReportsSender::UploadAll(const ReportArchives& archives) {
  Progress(SendingStage::kUploading, 0);
  bool isAnyLeftOut = false;
  bool isAnySent =
      !(archives.blueScreen.Path() + archives.dump.Path() + archives.log.Path()).empty();
  for (const ReportFileRecord& file : m_settings.files) {
    if (file.kind != ReportFileKind::kArchive) continue;
    if (CanBeRead(m_settings.folders, file.path)) {
      Upload(file.path, file.kind);
      isAnySent = true;
    } else {
      isAnyLeftOut = true;
      QON_TRACE(Tracer(), 500) << "Report goes without " << file.path
                               << ", which can't be read now";
    }
  }
  // The machine's description goes only with something else.
  if (isAnyLeftOut && !isAnySent) throw SendingReportException(SendingEnd::kNotUploaded);
  UploadAndDelete(archives.blueScreen.Path(), ReportFileKind::kBlueScreen);
  UploadAndDelete(archives.dump.Path(), ReportFileKind::kDump);
  UploadAndDelete(archives.log.Path(), ReportFileKind::kTrace);
}

void ErrorReportsSender::UploadAndDelete(const std::u16string& archive, ReportFileKind kind) {
  if (archive.empty()) return;
  Upload(archive, kind);
  DeleteFiles(kind);
}

// A user gets no file replaced that he could not replace himself. What the archive was made of is
// deleted next, so it must be on the disk.
void ErrorReportsSender::SaveForUser(const std::u16string& archive) const {
  std::optional<AutoSwitchUser> asUser;
  if (m_settings.user) asUser.emplace(*m_settings.user);
  const std::u16string& path = m_settings.reportsFileName;
  const TempFile copy{windows::GetTempFileName(qon::filesystem::GetParentPath(path), u"rep")};
  const bool isSaved = !copy.Path().empty() && windows::CopyFile(archive, copy.Path()) &&
                       PutInPlace(copy.Path(), path);
  if (!isSaved) throw SendingReportException(SendingEnd::kNotPacked);
}

void ErrorReportsSender::Upload(const std::u16string& archive, ReportFileKind kind) {
  QON_TRACE(Tracer(), 700) << "Ready to send \"" << archive << "\"...";
  const std::u16string name = m_packer.GetUploadName(archive);
  if (name.empty()) throw SendingReportException(SendingEnd::kNotUploaded);
  RequireNotStopped();
  const std::optional<std::u16string> server = ChooseServer(kind);
  if (server) {
    UploadTo(*server + name, archive);
  } else {
    QON_TRACE(Tracer(), 700) << "File will not be uploaded due to dump server config";
  }
}

// A crash is no request to the support, though its user may have had one: such have an address.
std::optional<std::u16string> ErrorReportsSender::ChooseServer(ReportFileKind kind) {
  const std::u16string request = PercentEncode(Trim(m_settings.srfNumber));
  if (!request.empty() && !m_settings.tracesUrl.empty()) {
    return qon::string_cast<std::u16string>(m_settings.tracesUrl) + u"/" + request + u"/";
  }
  return ChooseDumpServer(m_config.Run(), GetDumpServerVersion(m_packer.Environment()), kind,
                          Draw());
}

void ErrorReportsSender::UploadTo(const std::u16string& url, const std::u16string& archive) {
  QON_TRACE(Tracer(), 700) << "Uploading to \"" << WithoutCredentials(url) << "\"...";
  const auto stream = OpenArchive(Locator(), m_settings.folders, archive);
  const auto end = std::make_shared<std::promise<qon::result_t>>();
  RequireNotStopped();
  m_http.Start(
      url, stream.Get(), [end](qon::result_t result) { end->set_value(result); },
      [this](std::uint64_t done, std::uint64_t total, std::uint32_t) {
        const CallingMark mark;
        Progress(SendingStage::kUploading, total ? done * 100 / total : 0);
      });
  // Whoever stopped the sending just before found nothing to cancel.
  if (m_isStopped) m_http.Cancel();
  const qon::result_t result = end->get_future().get();
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "File upload completed";
    return;
  }
  QON_TRACE(Tracer(), 500) << "File upload failed, code " << qon::Hex(result);
  throw SendingReportException(result == qon::eCancelled ? SendingEnd::kCancelled
                                                         : SendingEnd::kNotUploaded);
}

void ErrorReportsSender::DeleteFiles(ReportFileKind kind) const {
  for (const ReportFileRecord& file : m_settings.files) {
    if (file.kind != kind) continue;
    const auto asOwner = m_settings.folders.ActForOwnerOf(file.path);
    qon::filesystem::DeleteFile(file.path);
  }
}

void ErrorReportsSender::RequireNotStopped() const {
  if (m_isStopped) throw SendingReportException(SendingEnd::kCancelled);
}

void ErrorReportsSender::Stop() {
  QON_TRACE(Tracer(), 700) << "Stop reports sending";
  m_isStopped = true;
  m_config.Cancel();
  m_http.Cancel();
  if (!IsCalling()) qon::CheckResult(qon::WaitForObject(m_stopEvent), kSource, 677);
}

}  // namespace bl
