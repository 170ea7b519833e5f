/*
 * Makes and copies folders, and hands back a result code for each job. For a folder that is
 * missing, the path is first walked upwards to collect the absent levels, which are then made from
 * the top down. The copy follows a recursive walk and stops at the first entry that it can't
 * handle. No state is kept between calls.
 */
#include "wud_platform/src/ipm/updates/update_folders.h"

#include <vector>

#include "common/own_folder.h"
#include "common/recursive_directory_walk.h"
#include "common/system_owned.h"
#include "qon/filesystem.h"
#include "qon/trace.h"
#include "wud_platform/src/ipm/secure_content.h"

namespace bl::ipm {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using qon::filesystem::CheckIsDirectory;

constexpr const char* kTag = "bl\tipm.content.updater ";

// The outermost last.
result_t FindNonExistentDirectories(qon::ITracer* tracer, std::u16string path,
                                    std::vector<std::u16string>& missing) {
  QON_TRACE(tracer, 800) << kTag << "Find non existent directories";
  // With a separator at the end, the first round tests the path itself: "C:\a\b\" gives "C:\a\b",
  // then "C:\a", then "C:".
  qon::filesystem::SetTrailingPathSeparator(path, true);
  // Stopping at position 0 leaves out a leading separator and keeps end - 1 from wrapping around
  // to npos.
  for (std::size_t end = path.find_last_of(u"\\/"); end != path.npos && end != 0;
       end = path.find_last_of(u"\\/", end - 1)) {
    std::u16string folder = path.substr(0, end);
    if (CheckIsDirectory(folder) == qon::sOk) {
      QON_TRACE(tracer, 800) << kTag << folder << " exists";
      break;
    }
    if (qon::filesystem::CheckExists(folder) == qon::sOk) {
      QON_TRACE(tracer, 800) << kTag << folder << " is a file!";
      return qon::eUnexpected;
    }
    QON_TRACE(tracer, 800) << kTag << folder << " does not exist";
    missing.push_back(std::move(folder));
  }
  return qon::sOk;
}

}  // namespace

result_t PrepareDownloadDirectory(qon::ITracer* tracer, const std::u16string& path) {
  RemoveEntry(path);
  const result_t result = MakeOwnFolder(path);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << kTag
                           << "Can not prepare download directory, err = " << qon::Hex(result);
  }
  return result;
}

result_t EnsureLocalizedContentDirectoryExists(qon::ITracer* tracer, const std::u16string& path) {
  QON_TRACE(tracer, 800) << kTag << "Ensure localized root directory exists " << path;
  SecureContent(path, ContentOrigin::kDownloaded);
  if (CheckIsDirectory(path) == qon::sOk) return qon::sOk;
  QON_TRACE(tracer, 800) << kTag << path << " does not exist";
  std::vector<std::u16string> missing;
  result_t result = FindNonExistentDirectories(tracer, path, missing);
  // The last element is the outermost folder, and a folder needs its parent: with only "C:\a"
  // present, "C:\a\b" is made before "C:\a\b\c". After a failed search nothing is made, even if
  // some folders were collected.
  for (; QON_SUCCEEDED(result) && !missing.empty(); missing.pop_back()) {
    result = MakeOwnFolder(missing.back());
    QON_TRACE(tracer, 800) << kTag << "Create directory " << missing.back()
                           << ", err = " << qon::Hex(result);
  }
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(tracer, 300) << kTag << "Failed to create localized root directory, err = "
                           << qon::Hex(result);
  }
  return result;
}

result_t CopyFolder(const std::u16string& from, const std::u16string& to) {
  RecursiveDirectoryWalk walk;
  result_t more = walk.Open(from);
  for (; more == qon::sOk; more = walk.Increment()) {
    const qon::FindData& entry = walk.Current();
    if (entry.name == u"..") continue;
    // The part below the source, empty for the source itself: with "C:\s" as the source, "C:\s\x"
    // gives "\x".
    const std::u16string inner = walk.CurrentDirectory().substr(from.size());
    // Stays an error unless the entry is "." or a file, so any other kind ends the copy.
    result_t result = qon::eInvalidType;
    if (entry.name == u".") {
      result = qon::filesystem::CreateDirectories(to + inner);
    } else if (entry.IsFile()) {
      result = qon::filesystem::CopyFile(qon::filesystem::Join(from + inner, entry.name),
                                         qon::filesystem::Join(to + inner, entry.name),
                                         /*failIfExists=*/true);
    }
    // What has been copied so far stays in the target.
    if (!QON_SUCCEEDED(result)) return result;
  }
  // The walk ends with a code other than sOk; if that is still a success, there are no more
  // entries.
  return QON_SUCCEEDED(more) ? qon::sOk : more;
}

}  // namespace bl::ipm
