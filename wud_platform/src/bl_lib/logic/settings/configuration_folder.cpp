#include "configuration_folder.h"

#include <sstream>

#include "common/system_owned.h"
#include "qon/system.h"
#include "qon/utf.h"

namespace bl {
namespace {

// All that is below the folder, until `visit` answers false. True when there is no more.
template <class Visit>
bool VisitAll(const std::u16string& folder, const Visit& visit) {
  qon::FileFind search;
  qon::result_t result = qon::OpenFolderSearch(search, folder);
  for (; result == qon::sOk; result = search.Next()) {
    if (qon::FileFind::IsDotOrDotDot(search.GetName())) continue;
    const std::u16string path = folder + u'\\' + search.GetName();
    if (!visit(path, search.Current())) return false;
    if (search.Current().IsDirectory() && !VisitAll(path, visit)) return false;
  }
  return result == qon::sFalse;
}

bool IsContentOfSystem(const std::u16string& folder, bool mayFoldersBeOpen) {
  return VisitAll(folder, [=](const std::u16string& path, const qon::FindData& entry) {
    windows::File file;
    return OpenSystemOwned(path, file) &&
           ((mayFoldersBeOpen && entry.IsDirectory()) || !IsOpenToOthers(file));
  });
}

bool CloseFoldersToOthers(const std::u16string& path) {
  return CloseToOthers(path) &&
         VisitAll(path, [](const std::u16string& below, const qon::FindData& entry) {
           return !entry.IsDirectory() || CloseToOthers(below);
         });
}

}  // namespace

// Below "C:\ProgramData" users may add files to any folder, but not change those of others.
bool OpenConfiguration(const std::u16string& path, windows::File& folder) {
  if (!OpenSystemOwned(path, folder)) return false;
  if (!IsOpenToOthers(folder) && IsContentOfSystem(path, /*mayFoldersBeOpen=*/false)) return true;
  return IsContentOfSystem(path, /*mayFoldersBeOpen=*/true) && CloseFoldersToOthers(path) &&
         IsContentOfSystem(path, /*mayFoldersBeOpen=*/false);
}

std::string ListFiles(const std::u16string& folder) {
  std::string files = "\n";
  const bool isComplete =
      VisitAll(folder, [&](const std::u16string& path, const qon::FindData& entry) {
        // Only the file itself knows what somebody is writing there. One that is being deleted is
        // none.
        windows::FileData file;
        if (!entry.IsDirectory() && windows::GetFileData(path, file)) {
          files += qon::ToUtf8(path) + '|' + std::to_string(file.size) + '|' +
                   std::to_string(file.lastWriteTime) + '\n';
        }
        return true;
      });
  return isComplete ? files : "";
}

bool HasOnly(const std::u16string& folder, const std::string& files) {
  std::istringstream present(ListFiles(folder));
  bool hasOnly = !files.empty() && !present.str().empty();
  for (std::string file; hasOnly && std::getline(present, file);) {
    hasOnly = files.find('\n' + file + '\n') != files.npos || file.empty();
  }
  return hasOnly;
}

}  // namespace bl
