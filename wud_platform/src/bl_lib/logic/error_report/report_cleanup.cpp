/*
 * Report files are read, listed and deleted here; finding them is left to the scanner that the
 * callers pass in. Crash statistics are consumed: once the file has been read it is deleted,
 * whether or not its two lines say anything. Removal by age and listing share one set of kinds, to
 * which the removal adds the dumps of Windows in a second pass, while the list leaves them out.
 */
#include "report_cleanup.h"

#include "common/system_owned.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "qon/trace.h"

namespace bl {
namespace {

constexpr std::int64_t kLifeTime = qon::MakeTimeSpan(7, 0, 0, 0);
constexpr std::size_t kLongestStatistics = 64 << 10;

// What the product itself has written. All else is Windows'.
constexpr ReportFileScanner::Kinds kKindsOfProduct = {
    ReportFileKind::kDump,    ReportFileKind::kTrace,           ReportFileKind::kSystemInformation,
    ReportFileKind::kArchive, ReportFileKind::kCrashStatistics, kUnfinishedArchive};

// The first part of a file, as far as anybody needs it. One that lies elsewhere, too, may be
// anybody's.
std::optional<std::string> ReadStart(const std::u16string& path) {
  windows::File file;
  windows::FileData data;
  // Sharing everything lets other processes read, write or delete the file while it is open here.
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  if (!OpenItself(path, windows::GENERIC_READ, kShareAll, file) || !file.GetData(data) ||
      data.links > 1) {
    return {};
  }
  std::string text(kLongestStatistics, '\0');
  std::size_t read = 0;
  file.Read(text.data(), text.size(), read);
  // Of a longer file the first 65536 bytes are kept; a shorter one loses the zeros that filled the
  // buffer behind it.
  text.resize(read);
  return text;
}

std::u16string TakeLine(std::string_view& text) {
  const std::size_t end = std::min(text.find('\n'), text.size());
  std::string_view line = text.substr(0, end);
  // Without a line break end is the size, and min keeps remove_prefix within the view; a further
  // call then returns an empty line.
  text.remove_prefix(std::min(end + 1, text.size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return qon::string_cast<std::u16string>(line);
}

}  // namespace

std::optional<CrashStatistics> TakeCrashStatistics(const std::u16string& path,
                                                   qon::ITracer* tracer) {
  const std::optional<std::string> text = ReadStart(path);
  if (!text) {
    QON_TRACE(tracer, 500) << "Can't open crash statistics " << path
                           << ", err = " << windows::GetLastError();
    return {};
  }
  std::string_view rest = *text;
  // Braces evaluate their initializers from left to right, so process takes the first line and
  // module the second.
  CrashStatistics statistics{.process = TakeLine(rest), .module = TakeLine(rest)};
  qon::filesystem::DeleteFile(path);
  if (!statistics.process.empty() || !statistics.module.empty()) return statistics;
  QON_TRACE(tracer, 500) << "Load crash statistics from " << path << " failed";
  return {};
}

void RemoveOldReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                          qon::ITracer* tracer) {
  const auto remove = [&](ReportFileScanner::Kinds kinds) {
    for (const ReportFileRecord& file :
         scanner.FindOld(folders, kinds, qon::GetCurrentUtcTime() - kLifeTime)) {
      // It has to be a named object: a temporary would be gone at the end of this statement,
      // before the file is deleted.
      const auto asOwner = folders.ActForOwnerOf(file.path);
      const qon::result_t deleted = qon::filesystem::DeleteFile(file.path);
      QON_TRACE(tracer, 700) << "Delete old file: " << file.path << " - "
                             << qon::ResultText{deleted};
    }
  };
  remove(kKindsOfProduct);
  // Last: when nobody can tell whose a dump of Windows is, the product's own files are gone at
  // least.
  remove({ReportFileKind::kBlueScreen});
}

std::vector<std::u16string> ListReportFiles(ReportFileScanner& scanner, const ReportPlaces& folders,
                                            const std::u16string& repairReport) {
  // With all its bits set the limit is beyond the time of a file written just now, so age keeps
  // nothing out of the list.
  constexpr qon::FileTime kAnyTime = ~qon::FileTime{0};
  std::vector<std::u16string> paths;
  for (ReportFileRecord& file : scanner.FindOld(folders, kKindsOfProduct, kAnyTime)) {
    paths.push_back(std::move(file.path));
  }
  const bool isThere =
      !repairReport.empty() && qon::filesystem::CheckExists(repairReport) == qon::sOk;
  if (isThere) paths.push_back(repairReport);
  return paths;
}

bool RemoveReportFiles(const ReportPlaces& folders, const std::vector<std::u16string>& paths,
                       qon::ITracer* tracer) {
  bool areGone = true;
  for (const std::u16string& path : paths) {
    QON_TRACE(tracer, 700) << "Remove file: " << path;
    const auto asOwner = folders.ActForOwnerOf(path);
    const qon::result_t deleted = qon::filesystem::DeleteFile(path);
    const bool isGone = qon::QON_SUCCEEDED(deleted) || deleted == qon::eFileNotFound ||
                        deleted == qon::ePathNotFound;
    // isGone is worked out first, so a file that stays does not keep the loop from deleting the
    // rest.
    areGone = areGone && isGone;
  }
  return areGone;
}

}  // namespace bl
