/*
 * Lists the folders where dumps and traces lie, and keeps the files whose extension, size, time
 * and origin fit the wanted kinds. FindNew and FindOld both lead to Find, which lists the trace
 * folder once, asks for the dumps of Windows separately, and hands each list to AddFiles with the
 * kind. A search for new files is stricter than one for old ones, which serves the clean-up.
 * Folders are listed, file data read and dumps tested under the rights that ActForOwnerOf picks
 * for the path, and these hold only while its answer lives.
 */
#include "report_files.h"

#include <algorithm>
#include <array>

#include "common/own_folder.h"
#include "common/product_version_info.h"
#include "common/support_environment.h"
#include "common/system_owned.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "related_traces.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\error_reporting_logic";

// What a file must look like to count as one kind, and how its size in an archive is guessed. The
// packing is a right shift: a trace of 8000 bytes counts as 8000 >> 3 = 1000, and 0 leaves the
// size as it is.
struct Rule {
  ReportFileKind kind;
  std::array<std::u16string_view, 3> extensions;  // some may be empty
  std::uint64_t minimalSize;
  int packing;  // an archive takes a half, a quarter, ... of the size
};

// What ends with "enc1" is enciphered, and goes to the maker as it is.
constexpr Rule kRules[] = {
    {ReportFileKind::kDump, {u".dmp", u".dmp.enc1"}, 1024, 2},
    {ReportFileKind::kBlueScreen, {u".dmp"}, 1024, 2},
    {ReportFileKind::kTrace, {u".log", u".log.enc1"}, 1, 3},
    {ReportFileKind::kSystemInformation, {u".txt", u".txt.enc1"}, 0, 0},
    {ReportFileKind::kArchive, {u".zip"}, 1024, 0},
    {ReportFileKind::kCrashStatistics, {u".stat"}, 0, 0},
    {kUnfinishedArchive, {u".zip.new", u".txt_", u".txt_.new"}, 0, 0},
};

// Null for kinds that are looked for in no folder.
const Rule* GetReportExtensionsAndMinSize(ReportFileKind kind) {
  // The answer points into the constant table, so it stays valid. A kind without an entry, such as
  // kClrLibrary, gives null, and AddFiles then finds nothing.
  const auto found = std::find_if(std::begin(kRules), std::end(kRules),
                                  [kind](const Rule& rule) { return rule.kind == kind; });
  return found == std::end(kRules) ? nullptr : found;
}

bool HasExtension(std::u16string_view path, const Rule& rule) {
  return std::any_of(rule.extensions.begin(), rule.extensions.end(), [path](auto extension) {
    // Unused places in the table are empty and must be passed over, since every path ends with an
    // empty string. The length is checked first because the subtraction is unsigned and would wrap
    // for a path shorter than the extension.
    return !extension.empty() && path.size() >= extension.size() &&
           windows::EqualNoCase(path.substr(path.size() - extension.size()), extension);
  });
}

// A second name leads to a file just as well.
bool IsLink(const windows::FileData& file) {
  // A hard link can't be told from the first name of a file, so with two names both count as
  // links.
  return file.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT || file.links > 1;
}

// Whether no user has made it. On drives without owners nobody can tell.
bool IsNoUsers(const std::u16string& path) {
  windows::Sid owner;
  // An owner that can't be read counts like a user, so ListTraceFolder drops the file unless its
  // name or its folder speaks for it.
  return windows::GetFileOwner(path, owner) && !MayBeUser(owner);
}

// While the clock is behind the last time, that was of a clock that was ahead, and all up to now
// counts as new; or the clock is lost, and what is ahead of it was shown.
bool IsNew(qon::FileTime written, qon::FileTime lastShown) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  // With the last time at 100 and the clock at 200, a file of 100 is not new and one of 101 is.
  // With the clock at 50, a file of 40 is new, one of 70 is not, and one of 120 is new again by
  // the first half.
  return written > lastShown || (now < lastShown && written <= now);
}

}  // namespace

bool IsFolderOfProduct(const std::u16string& traceFolder) {
  return SupportEnvironment(LoadProductVersionInfo().GetRegistryRoot(), /*plainByDefault=*/false)
             .IsForTracesOnly(traceFolder) &&
         !IsForeign(traceFolder);
}

ReportPlaces::ReportPlaces(const ReportFolders& ofService, const ReportFolders& named,
                           windows::Token namedBy)
    : ReportFolders(named), user(std::move(namedBy)) {
  for (const auto place : {&ReportFolders::traceFolder, &ReportFolders::minidumpFolder,
                           &ReportFolders::fullDumpFile}) {
    // A place that the service would use anyway is not noted as the user's, so it is read with the
    // service's own rights. If he names the same trace folder but another one for minidumps, only
    // the latter gets into ofUser.
    if (!qon::filesystem::PathsEqual(named.*place, ofService.*place)) ofUser.*place = named.*place;
  }
}

std::unique_ptr<AutoSwitchUser> ReportPlaces::ActForOwnerOf(const std::u16string& path) const {
  const auto isAt = [&path](const std::u16string& place) {
    // Places that were not named are empty and have to be skipped, or each path would seem to
    // begin with one.
    return !place.empty() && path.starts_with(place);
  };
  const bool isOfUser =
      isAt(ofUser.traceFolder) || isAt(ofUser.minidumpFolder) || isAt(ofUser.fullDumpFile);
  // The constructor that fills ofUser sets the user too, so there is a token wherever a place
  // matches. Null means that the thread keeps its own rights.
  return isOfUser ? std::make_unique<AutoSwitchUser>(*user) : nullptr;
}

ReportFiles ReportFileScanner::FindNew(const ReportPlaces& folders, Kinds kinds,
                                       qon::FileTime lastShown) {
  return Find({folders, /*isForNew=*/true, lastShown}, kinds);
}

ReportFiles ReportFileScanner::FindOld(const ReportPlaces& folders, Kinds kinds,
                                       qon::FileTime until) {
  return Find({folders, /*isForNew=*/false, until}, kinds);
}

ReportFiles ReportFileScanner::Find(const Search& search, Kinds kinds) {
  // Listed once for all kinds but blue screens, as deciding whose files these are takes questions
  // about the folder and its owners.
  const Listing traceFolder = ListTraceFolder(search.folders);
  ReportFiles found;
  for (const ReportFileKind kind : kinds) {
    if (kind == ReportFileKind::kBlueScreen) {
      AddFiles(search, kind, ListBlueScreenDumps(search.folders), found);
    } else {
      AddFiles(search, kind, traceFolder, found);
    }
  }
  return found;
}

// Goes from cheap checks to dear ones: the name, then the data of the file, then its contents. A
// file that fails one is passed over, and the rest go on.
void ReportFileScanner::AddFiles(const Search& search, ReportFileKind kind, const Listing& files,
                                 ReportFiles& found) {
  const Rule* const rule = GetReportExtensionsAndMinSize(kind);
  if (!qon::TraceFailedCheck(m_tracer, kSource, 476,
                             "GetReportExtensionsAndMinSize(type, extensions, minimalFileSize)",
                             rule)) {
    return;
  }
  for (const std::u16string& path : files) {
    // Windows lets its user choose any name for the full dump.
    if (!HasExtension(path, *rule) && path != search.folders.fullDumpFile) continue;
    windows::FileData file;
    if (!GetData(search.folders, path, file)) continue;
    // The clean-up must be able to find links and files that are too small, so only a search for
    // new files refuses them.
    if (search.isForNew && (IsLink(file) || !IsLargeEnough(path, file.size, rule->minimalSize))) {
      continue;
    }
    // Unless the clock is behind the given time, the two searches split the files without overlap:
    // one written exactly at that time is old and not new.
    const bool isWanted = search.isForNew ? IsNew(file.lastWriteTime, search.time)
                                          : file.lastWriteTime <= search.time;
    if (!isWanted) continue;
    // Comes last because the dump itself must be examined. Windows writes these dumps whatever has
    // failed, so those without modules of the product are left out of both searches.
    if (kind == ReportFileKind::kBlueScreen && !IsOfProduct(search.folders, path)) continue;
    QON_TRACE(m_tracer, 700) << "Found file " << path;
    found.push_back({.kind = kind,
                     .path = path,
                     .size = file.size,
                     .packedSize = file.size >> rule->packing,
                     .creationTime = file.creationTime});
  }
}

ReportFileScanner::Listing ReportFileScanner::ListFolder(const ReportPlaces& folders,
                                                         const std::u16string& folder) const {
  Listing files;
  if (folder.empty()) return files;
  // Must live until the loop ends, since the entries are read one by one under the same rights as
  // the opening.
  const auto asOwner = folders.ActForOwnerOf(folder);
  qon::FileFind search;
  qon::result_t more = search.Open(folder);
  if (!qon::TraceFailedCheck(m_tracer, kSource, 140, "QON_SUCCEEDED(fileFind.Open(folder))",
                             qon::QON_SUCCEEDED(more),
                             "Can't open folder " + qon::ToUtf8(folder))) {
    return files;
  }
  // Open already stands on the first entry. Anything but sOk ends the loop, so a failure on the
  // way keeps what was listed until then.
  for (; more == qon::sOk; more = search.Next()) {
    if (search.Current().attributes & windows::FILE_ATTRIBUTE_DIRECTORY) continue;
    files.push_back(qon::filesystem::Join(folder, search.GetName()));
  }
  return files;
}

ReportFileScanner::Listing ReportFileScanner::ListTraceFolder(const ReportPlaces& folders) const {
  Listing files = ListFolder(folders, folders.traceFolder);
  // Also the way out when the folder has no name or could not be opened.
  if (files.empty()) return files;
  const bool isOfProduct = IsFolderOfProduct(folders.traceFolder);
  const bool isUsual = IsBelowProgramData(folders.traceFolder);
  std::erase_if(files, [=](const std::u16string& path) {
    // A name with an ending that the product forms is enough in any folder. Other files stay only
    // in a folder of the product, and there, if it is not below ProgramData, only when their owner
    // is surely no user. So photos.zip goes from a foreign folder, and
    // QIV.16.0.1.596_05.03_14.07_7.GUI.FULL.dmp stays.
    return GetReportFileEnding(path).empty() && !(isOfProduct && (isUsual || IsNoUsers(path)));
  });
  return files;
}

ReportFileScanner::Listing ReportFileScanner::ListBlueScreenDumps(
    const ReportPlaces& folders) const {
  Listing dumps = ListFolder(folders, folders.minidumpFolder);
  const std::u16string& path = folders.fullDumpFile;
  const auto asOwner = folders.ActForOwnerOf(path);
  // Only a clear "no" drops the full dump. If the check itself fails, the path stays in the list,
  // and GetData decides and traces the reason.
  if (!path.empty() && qon::filesystem::CheckExists(path) != qon::sFalse) dumps.push_back(path);
  return dumps;
}

// Of the file itself: its folder doesn't know yet what is being written.
bool ReportFileScanner::GetData(const ReportPlaces& folders, const std::u16string& path,
                                windows::FileData& data) const {
  const auto asOwner = folders.ActForOwnerOf(path);
  if (windows::GetFileData(path, data)) return true;
  QON_TRACE(m_tracer, 500) << "Cannot get file size for " << path << " - size = 0 - error = "
                           << qon::ResultText{qon::Win32ErrorToResult(windows::GetLastError())};
  return false;
}

bool ReportFileScanner::IsLargeEnough(const std::u16string& path, std::uint64_t size,
                                      std::uint64_t minimalSize) const {
  // The limit itself is enough: 1024 bytes pass for a dump, 1023 don't. A minimum of 0 lets empty
  // files through.
  if (size >= minimalSize) return true;
  QON_TRACE(m_tracer, 500) << "Skip " << path << " - size = " << size
                           << " - error = " << qon::ResultText{qon::sOk};
  return false;
}

bool ReportFileScanner::IsOfProduct(const ReportPlaces& folders, const std::u16string& dump) {
  // The tester opens the dump while this lives, so it needs the rights for that path. What the
  // tester throws is not caught here and ends the whole search.
  const auto asOwner = folders.ActForOwnerOf(dump);
  if (m_tester.HasProductModules(dump)) return true;
  QON_TRACE(m_tracer, 700) << "Skip " << dump << " - there are no ZT modules";
  return false;
}

}  // namespace bl
