/*
 * Packs the files of a report into archives and forms the name under which an archive is uploaded.
 * Pack has the machine described, sorts the files by their expected packed size, and then makes
 * either one archive of everything or separate ones for dumps and blue screens. The file list in
 * the settings is shared by all steps and changes on the way: AddSystemInformation must put a
 * record without a path into it before Pack, which fills it in, and files that can't be read are
 * struck out. Failure and cancelling leave as a SendingReportException that names the end.
 */
#include "report_packer.h"

#include <algorithm>

#include "common/product_version_info.h"
#include "common/zip_archive_writer.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/text.h"
#include "qon/trace.h"
#include "related_traces.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/logic_accessories.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

// Until it is there, the description of the machine counts as a file of this size.
constexpr std::uint64_t kExpectedSize = 1 << 20;
// An eighth of the size above, 1 MiB >> 3 = 128 KiB, by the same shift that SaveSystemInformation
// applies to the real size.
constexpr std::uint64_t kExpectedPackedSize = 128 << 10;
constexpr std::uint32_t kDescriptionForCrash = 1, kDescriptionForSupport = 2;
constexpr const char16_t *kLogArchive = u"log", *kDumpArchive = u"dump",
                         *kBlueScreenArchive = u"bsod";

void Require(bool condition, SendingEnd otherwise) {
  if (!condition) throw SendingReportException(otherwise);
}

std::uint64_t RequireSize(const std::u16string& path, SendingEnd otherwise) {
  std::uint64_t size = 0;
  Require(qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(path, size)), otherwise);
  return size;
}

// Without its dumps a report explains nothing. Everything else may vanish while the user reads, or
// be held by a program that shares it with nobody.
bool IsIndispensable(ReportFileKind kind) {
  using enum ReportFileKind;
  // Zip passes the opposite on to the archive writer, as leave to go on without the file.
  return kind == kDump || kind == kBlueScreen || kind == kSystemInformation;
}

}  // namespace

bool IsPackedReport(std::u16string_view path) {
  const std::u16string_view ending = GetReportFileEnding(path);
  for (const std::u16string name : {kLogArchive, kDumpArchive, kBlueScreenArchive}) {
    // The whole ending must match, so log.zip is a packed report, but GUI.log.zip is a trace that
    // was packed by itself.
    if (windows::EqualNoCase(ending, name + u".zip")) return true;
  }
  return false;
}

// The settings are held by reference: the caller sees what happens to the list, and even const
// methods such as LeaveOut can change it.
ReportPacker::ReportPacker(qon::IServiceLocator* locator, SendSettings& settings,
                           IsStopped isStopped, Progress progress)
    : m_locator(locator),
      m_environment(LoadProductVersionInfo().GetRegistryRoot(), /*plainByDefault=*/false),
      m_settings(settings),
      m_isStopped(std::move(isStopped)),
      m_progress(std::move(progress)) {}

void ReportPacker::AddSystemInformation() {
  // Has no path yet. It lets the description be shown and deselected before it exists.
  m_settings.files.push_back({.kind = ReportFileKind::kSystemInformation,
                              .size = kExpectedSize,
                              .packedSize = kExpectedPackedSize});
  const std::u16string repairReport =
      ExpandEnvironmentVars(*qon::GetInterface<qon::IEnvironment>(m_locator), u"%OhvSysInfo%");
  std::uint64_t size = 0;
  // The variable may lead nowhere. Then there is no repair report, which is no failure.
  if (repairReport.empty() ||
      !qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(repairReport, size))) {
    return;
  }
  m_settings.files.push_back({.kind = ReportFileKind::kRepairReport,
                              .path = repairReport,
                              .size = size,
                              .packedSize = size >> 1});
}

bool ReportPacker::IsSelected(ReportFileKind kind) const {
  return std::any_of(m_settings.files.begin(), m_settings.files.end(),
                     [kind](const auto& file) { return file.kind == kind && file.isSelected; });
}

ReportFiles ReportPacker::FilesOf(Kinds kinds) const {
  ReportFiles files;
  // Goes by the kind and keeps the order of the list, so the sorting in Pack carries over into
  // each archive. The result is a copy, which Zip relies on.
  std::copy_if(m_settings.files.begin(), m_settings.files.end(), std::back_inserter(files),
               [kinds](const ReportFileRecord& file) {
                 return std::find(kinds.begin(), kinds.end(), file.kind) != kinds.end();
               });
  return files;
}

ReportArchives ReportPacker::Pack() {
  // Only a name at first; the file appears if a description is wanted. The object must live until
  // the archives are made, since they read from this path.
  const TempFile systemInformation{m_environment.MakeTraceFileName(u"sysinfo", u"txt")};
  if (IsSelected(ReportFileKind::kSystemInformation)) {
    SaveSystemInformation(systemInformation.Path());
  }
  m_progress(SendingStage::kPacking, 0);
  // Has to follow the description, whose real size has just replaced the expected one. Files of
  // equal size keep their order.
  std::stable_sort(m_settings.files.begin(), m_settings.files.end(),
                   [](const auto& a, const auto& b) { return a.packedSize < b.packedSize; });
  ReportArchives archives = PackInto(systemInformation.Path());
  m_progress(SendingStage::kPacking, 100);
  return archives;
}

ReportArchives ReportPacker::PackInto(const std::u16string& systemInformation) {
  using enum ReportFileKind;
  const std::u16string& wantedFile = m_settings.reportsFileName;
  // A report that is saved under a name, or that isn't about a crash, goes into a single archive
  // with all files.
  if (!wantedFile.empty() || m_settings.sendType != kSendCrashReports) {
    // The file that the new archive replaces is no part of it.
    if (!wantedFile.empty()) {
      std::erase_if(m_settings.files, [&](const auto& file) { return file.path == wantedFile; });
    }
    // The copy is needed: Zip walks over the files it is given, while LeaveOut erases records from
    // the list in the settings.
    return {.log = PackAs(kLogArchive, ReportFiles(m_settings.files))};
  }
  // Must come before the archives below. It replaces the description by an archive with the traces
  // in it, and both of them then pick that up under the same kind.
  if (IsSelected(kTrace)) AddTracesTo(systemInformation);
  ReportArchives archives;
  if (IsSelected(kDump)) {
    archives.dump =
        PackAs(kDumpArchive, FilesOf({kDump, kSystemInformation, kClrLibrary, kClrInformation}));
  }
  if (IsSelected(kBlueScreen)) {
    archives.blueScreen = PackAs(kBlueScreenArchive, FilesOf({kBlueScreen, kSystemInformation}));
  }
  return archives;
}

void ReportPacker::SaveSystemInformation(const std::u16string& path) {
  m_progress(SendingStage::kSystemInformation, 0);
  const auto saver = qon::GetInterface<ISystemInfoSaver>(m_locator);
  const std::uint32_t length =
      m_settings.sendType == kSendCrashReports ? kDescriptionForCrash : kDescriptionForSupport;
  // Without such a record nothing is saved; otherwise the record gets its path and real size here.
  for (ReportFileRecord& file : m_settings.files) {
    if (file.kind != ReportFileKind::kSystemInformation) continue;
    const qon::result_t saved = saver->SaveSystemInfo(path, length, m_isStopped);
    // Asked before the general check, so that a stop by the user isn't reported as a missing
    // description.
    Require(saved != qon::eCancelled, SendingEnd::kCancelled);
    Require(qon::QON_SUCCEEDED(saved), SendingEnd::kNoSystemInformation);
    file.path = path;
    file.size = RequireSize(path, SendingEnd::kNoSystemInformation);
    file.packedSize = file.size >> 3;
  }
  m_progress(SendingStage::kSystemInformation, 100);
}

// The server expects one file beside the dumps, under the name of the machine's description.
void ReportPacker::AddTracesTo(const std::u16string& systemInformation) {
  using enum ReportFileKind;
  // sysinfo.txt becomes sysinfo.txt_ for a while. That extension is among those of
  // kUnfinishedArchive, so the clean-up can find the file if the product ends before the move.
  const std::u16string archive = systemInformation + u"_";
  // Runs without progress, as the percentage belongs to the archives that are sent.
  Zip(archive, FilesOf({kTrace, kSystemInformation}), {});
  // The text is inside the archive by now, and its name must be free for the move.
  qon::filesystem::DeleteFile(systemInformation);
  std::erase_if(m_settings.files, [](const auto& file) { return file.kind == kSystemInformation; });
  const bool isMoved = qon::QON_SUCCEEDED(qon::filesystem::MoveFile(archive, systemInformation));
  // Has to happen before Require, which leaves by an exception and would let the archive lie.
  if (!isMoved) qon::filesystem::DeleteFile(archive);
  Require(isMoved, SendingEnd::kNotPacked);
  const std::uint64_t size = RequireSize(systemInformation, SendingEnd::kNotPacked);
  // It is an archive already and won't shrink again, so both sizes are the same.
  m_settings.files.push_back(
      {.kind = kSystemInformation, .path = systemInformation, .size = size, .packedSize = size});
}

TempFile ReportPacker::PackAs(const std::u16string& name, const ReportFiles& files) const {
  TempFile archive(m_environment.MakeTraceFileName(name, u"zip"));
  const bool isAnyPacked = Zip(archive.Path(), files, m_progress);
  // An empty list may give an empty archive. But if there were files and not one could be read,
  // there is nothing worth sending.
  Require(isAnyPacked || files.empty(), SendingEnd::kNotPacked);
  return archive;
}

// Whoever deletes what was packed must not find it.
void ReportPacker::LeaveOut(const std::u16string& path) const {
  QON_TRACE(ModuleTracer(), 500) << "bl\tReport goes without " << path
                                 << ", which can't be read now";
  std::erase_if(m_settings.files, [&path](const auto& file) { return file.path == path; });
}

bool ReportPacker::Zip(const std::u16string& path, const ReportFiles& files,
                       const Progress& progress) const {
  // Removes what may lie under this name from before.
  qon::filesystem::DeleteFile(path);
  ZipArchiveWriter archive(m_isStopped);
  // Discards the half-made archive before the exception leaves.
  const auto require = [&](bool condition, SendingEnd otherwise) {
    if (!condition) archive.Discard();
    Require(condition, otherwise);
  };
  require(archive.Open(path), SendingEnd::kNotPacked);
  bool isAnyPacked = false;
  std::uint64_t total = 0, done = 0;
  for (const ReportFileRecord& file : files) total += file.size;
  for (const ReportFileRecord& file : files) {
    // Lives for one turn of the loop, so each file is read with the rights that fit its own path.
    const auto asOwner = m_settings.folders.ActForOwnerOf(file.path);
    const bool isAdded = archive.AddFile(file.path, !IsIndispensable(file.kind),
                                         file.kind == ReportFileKind::kClrLibrary);
    // Comes before the check of the result, because a stop can also be why the file wasn't added,
    // and it must end as cancelled.
    require(!m_isStopped(), SendingEnd::kCancelled);
    // A file that wasn't added is forgiven as long as the archive is still good; if the archive
    // has suffered, the whole packing ends.
    require(isAdded || archive.IsGood(), SendingEnd::kNotPacked);
    if (!isAdded) LeaveOut(file.path);
    isAnyPacked = isAnyPacked || isAdded;
    // Files that were left out count too, or the progress would stop short of the end.
    done += file.size;
    if (progress) {
      // Files that are all empty give a total of 0, which must not divide. With a total of 10 the
      // last step gives 11 * 100 / 10 = 110, hence the limit of 100 below.
      const std::uint64_t percent = total ? (done + 1) * 100 / total : 0;
      progress(SendingStage::kPacking, std::min<std::uint64_t>(percent, 100));
    }
  }
  Require(archive.Close(), SendingEnd::kNotPacked);
  return isAnyPacked;
}

std::u16string ReportPacker::GetUploadName(const std::u16string& archive) const {
  std::uint64_t size = 0;
  // No name means that there is nothing to upload: the archive is missing or empty.
  if (!qon::QON_SUCCEEDED(qon::filesystem::GetFileSize(archive, size)) || size == 0) return {};
  const std::string shownSize = std::to_string(static_cast<std::int32_t>(size));
  // The size, a dot and the machine's id go into the name, and the ending tells a crash report
  // from other sendings. For 2048 bytes and the id {AB} the inner part becomes 2048.AB once the
  // braces are gone.
  const std::u16string path = m_environment.MakeTraceFileName(
      qon::string_cast<std::u16string>(shownSize) + u"." + GetMachineId(),
      m_settings.sendType == kSendCrashReports ? u"dump.zip" : u"log.zip");
  // MakeTraceFileName gives a whole path, of which the upload needs only the part behind the
  // folder.
  std::u16string name = path.substr(qon::filesystem::FindFolderPartEnd(path));
  std::erase_if(name, [](char16_t c) { return c == u'{' || c == u'}'; });
  return name;
}

std::u16string ReportPacker::GetMachineId() const {
  const auto service = qon::TryGetInterface<IMachineIdService>(m_locator);
  std::u16string id;
  // Without the service, or when it fails, the id is empty and the name is formed all the same.
  return service && qon::QON_SUCCEEDED(service->GetMachineId(id)) ? id : std::u16string();
}

}  // namespace bl
