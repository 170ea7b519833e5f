#include "wud_platform/src/orvik/safe_browser_folders.h"

#include <algorithm>

#include "common/hips_tree.h"
#include "common/own_folder.h"
#include "common/system_owned.h"
#include "platform/qon/thread_pool.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/process_memory.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/system.h"
#include "qon/trace.h"

namespace bl::orvik {
namespace {

constexpr const char* kSource = "safe_browser_profiles_controller";
constexpr std::u16string_view kGroup = u"ZTSafeBrowserProfiles";
constexpr std::u16string_view kProfile = u"SafeBrowserProfile";
constexpr std::u16string_view kFiles = u"SafeBrowserFiles";
constexpr std::uint32_t kResourceFlags = 34;

void CheckLast(bool hasSucceeded) {
  if (hasSucceeded) return;
  qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 0);
}

std::u16string Expand(qon::IServiceLocator* locator, const std::u16string& macro) {
  std::u16string text;
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(locator);
  if (environment) environment->Expand(macro, text);
  return text;
}

// Replaces what the folder allows; services keep their rights. It becomes the user's before he may
// move it: elsewhere the system's ownership is trusted. What is in it he has made himself, or it
// follows the folder: going through it would only lead to what he has put there for others.
void Give(qon::ITracer* tracer, const std::u16string& path, const windows::Sid& user) {
  constexpr std::uint32_t kAccess =
      windows::READ_CONTROL | windows::WRITE_DAC | windows::WRITE_OWNER;
  constexpr std::uint32_t kShareAll =
      windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
  constexpr std::uint8_t kAllBelow = windows::OBJECT_INHERIT_ACE | windows::CONTAINER_INHERIT_ACE;
  windows::File folder;
  windows::Sid owner;
  windows::AccessList former, rights = GetAccessOfSystem();
  CheckLast(OpenItself(path, kAccess, kShareAll, folder, windows::FILE_FLAG_BACKUP_SEMANTICS) &&
            windows::GetFileOwner(folder, owner) && windows::GetFileAccessList(folder, former));
  qon::Check(owner == user || IsOfSystem(owner), kSource, 0);
  for (windows::AccessEntry& entry : former) {
    if (!MayBeUser(entry.user) && !IsOfSystem(entry.user)) rights.push_back(std::move(entry));
  }
  rights.push_back({user, windows::GENERIC_ALL, kAllBelow});
  windows::EnablePrivilege(u"SeRestorePrivilege");  // to make somebody else the owner
  if (windows::SetFileOwner(folder, user) &&
      windows::SetFileAccessList(folder, rights, /*isProtected=*/true)) {
    return;
  }
  const std::uint32_t error = windows::GetLastError();
  QON_TRACE(tracer, 500) << "SetNamedSecurityInfoW failed. err: " << error;
  qon::CheckResult(qon::Win32ErrorToResult(error), kSource, 0);
}

void GrantUserFullAccess(qon::ITracer* tracer, const std::u16string& path,
                         const std::u16string& userSid) {
  QON_TRACE(tracer, 700) << "Try give full access rights to " << userSid << " for path " << path;
  qon::Guard(tracer, [&] {
    const auto user = windows::ConvertStringSidToSid(userSid);
    CheckLast(user.has_value());
    Give(tracer, path, *user);
  });
}

// He has it, and no other user can put anything there.
bool IsHisAlone(const std::u16string& folder, const std::u16string& userSid) {
  const auto user = windows::ConvertStringSidToSid(userSid);
  windows::Sid owner;
  windows::AccessList rights;
  return windows::GetFileOwner(folder, owner) && owner == user &&
         windows::GetFileAccessList(folder, rights) &&
         std::none_of(rights.begin(), rights.end(), [&](const windows::AccessEntry& entry) {
           return entry.mask & windows::kRightsToChange && entry.user != user &&
                  MayBeUser(entry.user);
         });
}

// A link, or a folder that another user has made: he can open it at any time, whatever it allows.
bool IsForeign(const std::u16string& path, const std::u16string& userSid) {
  windows::FileData entry;
  windows::Sid owner;
  return windows::GetFileData(path, entry) &&
         (entry.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT ||
          (windows::GetFileOwner(path, owner) && IsUsers(owner) &&
           owner != windows::ConvertStringSidToSid(userSid)));
}

// Users add nothing to the folders above theirs.
result_t MakeFoldersAbove(const std::u16string& traceFolder) {
  const result_t made = MakeOwnFolder(std::u16string(qon::filesystem::GetParentPath(traceFolder)));
  return qon::QON_SUCCEEDED(made) ? MakeOwnFolder(traceFolder) : made;
}

// Descriptions of single files are no groups, but may bear the name.
tessel::HipsResource* FindResource(tessel::HipsResource& root, std::u16string_view name) {
  tessel::HipsResource* found = root.name == name ? &root : nullptr;
  hips::WalkBelow(root, [&](tessel::HipsResource& resource) {
    if (!found && resource.name == name) found = &resource;
    return !found;
  });
  return found;
}

qon::anyptr_t MakeGuardedFiles(qon::ITracer* tracer, const std::u16string& folder) {
  tessel::HipsFilePath files;
  files.path = qon::filesystem::Join(folder, u"*");
  QON_TRACE(tracer, 700) << "Apply HIPS protection for path [" << files.path << "]";
  return qon::anyptr_t(files);
}

}  // namespace

std::u16string GetSafeBrowserTraceFolder(qon::IServiceLocator* locator) {
  using qon::filesystem::Join;
  return Join(Join(Expand(locator, u"%TraceRoot%"), u"SafeBrowser"),
              Expand(locator, u"%ProductType%"));
}

std::u16string GetUserSafeBrowserTraceFolder(qon::IServiceLocator* locator,
                                             const std::u16string& userSid) {
  return qon::filesystem::Join(GetSafeBrowserTraceFolder(locator), userSid);
}

void EnsureUserFolder(qon::ITracer* tracer, const std::u16string& folder,
                      const std::u16string& userSid) {
  result_t made = MakeFoldersAbove(std::u16string(qon::filesystem::GetParentPath(folder)));
  if (IsForeign(folder, userSid)) {
    const result_t removed = RemoveEntry(folder);
    QON_TRACE(tracer, 300) << folder << " is not the user's, removed: " << qon::ResultText{removed};
  }
  if (qon::filesystem::CheckExists(folder) == qon::sOk) return;
  QON_TRACE(tracer, 700) << "Try create safe browser profile with proper access rights at "
                         << folder;
  if (qon::QON_SUCCEEDED(made)) made = qon::filesystem::CreateDirectory(folder);
  TraceFailedResult(tracer, kSource, 0, "qon::filesystem::CreateDirectoryRecursively(path)", made);
  if (qon::QON_SUCCEEDED(made)) GrantUserFullAccess(tracer, folder, userSid);
}

void AdjustProfileFolders(qon::ITracer* tracer, const std::u16string& traceFolder,
                          bool isFirstTime) {
  if (!qon::QON_SUCCEEDED(MakeFoldersAbove(traceFolder))) return;
  qon::FileFind search;
  auto found = qon::OpenFolderSearch(search, traceFolder);
  for (; found == qon::sOk; found = search.Next()) {
    const std::u16string& name = search.GetName();
    if (qon::FileFind::IsDotOrDotDot(name) || !search.Current().IsDirectory()) continue;
    const std::u16string folder = qon::filesystem::Join(traceFolder, name);
    if (isFirstTime || !IsHisAlone(folder, name)) {
      GrantUserFullAccess(tracer, folder, name);
    }
  }
}

void ApplyHipsProtection(qon::ITracer* tracer, tessel::CHipsSettings& settings,
                         const std::u16string& traceFolder) {
  tessel::HipsResource* group = FindResource(settings.resources, kGroup);
  if (!group) {
    QON_TRACE(tracer, 700) << "Resource " << kGroup
                           << " was not found. Found with skip terminal = false: " << 0;
    return;
  }
  if (tessel::HipsResource* const profile = hips::FindResourceGroup(*group, kProfile)) {
    QON_TRACE(tracer, 700) << "Resource " << kProfile << " already exists";
    // Another edition of the product has another folder.
    for (tessel::HipsResource& resource : profile->children) {
      if (resource.name == kFiles) resource.data = MakeGuardedFiles(tracer, traceFolder);
    }
    return;
  }
  // Both nodes come in at once: a profile without its files would never get them.
  const std::uint32_t id = (hips::GetLargestId(settings.resources) + 1) | hips::kOwnNode;
  const tessel::HipsResource files{.id = (id + 1) | hips::kOwnNode,
                                   .parentId = id,
                                   .flags = kResourceFlags,
                                   .name = std::u16string(kFiles),
                                   .data = MakeGuardedFiles(tracer, traceFolder)};
  qon::CheckResult(hips::GrowingTree(settings.resources)
                       .Append({.id = id,
                                .parentId = group->id,
                                .children = {files},
                                .flags = kResourceFlags,
                                .name = std::u16string(kProfile)}),
                   kSource, 0);
}

}  // namespace bl::orvik
