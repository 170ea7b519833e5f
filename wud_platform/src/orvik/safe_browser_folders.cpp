#include "wud_platform/src/orvik/safe_browser_folders.h"

#include "common/hips_tree.h"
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

constexpr std::uint32_t kShareUse = windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE;

// The folders above that of a user, which nobody can exchange meanwhile. One who had made them
// could lead elsewhere, or read what others keep there.
struct FoldersAbove {
  explicit FoldersAbove(const std::u16string& path) {
    const std::u16string ofProduct(qon::filesystem::GetParentPath(path));
    qon::Check(OpenSystemOwned(std::u16string(qon::filesystem::GetParentPath(ofProduct)), all) &&
                   OpenSystemOwned(ofProduct, product),
               kSource, 0);
  }
  windows::File all, product;
};

// Whoever has made a folder can open it at any time, whatever it allows.
bool MayOwn(const windows::Sid& owner, const windows::Sid& user) {
  return owner == user || IsOfSystem(owner);
}

bool IsSystems(const std::u16string& path) {
  windows::Sid owner;
  return windows::GetFileOwner(path, owner) && IsOfSystem(owner);
}

// A link, or a folder that another user has made.
bool IsForeign(const std::u16string& path, const std::u16string& userSid) {
  windows::FileData entry;
  windows::Sid owner;
  const auto user = windows::ConvertStringSidToSid(userSid);
  if (!user || !windows::GetFileData(path, entry)) return false;
  return entry.attributes & windows::FILE_ATTRIBUTE_REPARSE_POINT ||
         (windows::GetFileOwner(path, owner) && !MayOwn(owner, *user));
}

// Replaces what the entry itself allows; what it has inherited stays. It becomes the user's before
// he may move it: elsewhere the system's ownership is trusted. He may exchange it for a link at any
// time, but what was opened stays the entry itself. A file with a second name is left out: it may
// be another's, which he may only read.
void Give(qon::ITracer* tracer, const std::u16string& path, const windows::Sid& user) {
  constexpr std::uint8_t kAllBelow = windows::OBJECT_INHERIT_ACE | windows::CONTAINER_INHERIT_ACE;
  windows::File entry;
  windows::FileData data;
  windows::Sid owner;
  CheckLast(OpenItself(path, windows::READ_CONTROL | windows::WRITE_DAC | windows::WRITE_OWNER,
                       kShareUse | windows::FILE_SHARE_DELETE, entry,
                       windows::FILE_FLAG_BACKUP_SEMANTICS) &&
            entry.GetData(data) && windows::GetFileOwner(entry, owner));
  qon::Check(MayOwn(owner, user), kSource, 0);
  qon::Check(data.attributes & windows::FILE_ATTRIBUTE_DIRECTORY || data.links == 1, kSource, 0);
  windows::EnablePrivilege(u"SeRestorePrivilege");  // to make somebody else the owner
  if (windows::SetFileOwner(entry, user) &&
      windows::SetFileAccessList(entry, {{user, windows::GENERIC_ALL, kAllBelow}})) {
    return;
  }
  const std::uint32_t error = windows::GetLastError();
  QON_TRACE(tracer, 500) << "SetNamedSecurityInfoW failed. err: " << error;
  qon::CheckResult(qon::Win32ErrorToResult(error), kSource, 0);
}

// Nobody can put another folder in the place of one that is held.
void GiveContent(qon::ITracer* tracer, const std::u16string& path, const windows::Sid& user) {
  windows::File held;
  if (!OpenItself(path, windows::GENERIC_READ, kShareUse, held,
                  windows::FILE_FLAG_BACKUP_SEMANTICS)) {
    return;
  }
  qon::FileFind search;
  result_t found = qon::OpenFolderSearch(search, path);
  for (; found == qon::sOk; found = search.Next()) {
    if (qon::FileFind::IsDotOrDotDot(search.GetName())) continue;
    const std::u16string entry = qon::filesystem::Join(path, search.GetName());
    if (search.Current().IsDirectory()) GiveContent(tracer, entry, user);
    qon::Guard(tracer, [&] { Give(tracer, entry, user); });
  }
}

// With what is in it, if an older version has made it.
enum class Gift { kFolder, kFolderAndContent };

void GrantUserFullAccess(qon::ITracer* tracer, const std::u16string& path,
                         const std::u16string& userSid, Gift gift) {
  QON_TRACE(tracer, 700) << "Try give full access rights to " << userSid << " for path " << path;
  qon::Guard(tracer, [&] {
    const auto user = windows::ConvertStringSidToSid(userSid);
    CheckLast(user.has_value());
    const FoldersAbove held(path);
    if (gift == Gift::kFolderAndContent) GiveContent(tracer, path, *user);
    Give(tracer, path, *user);
  });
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

void RemoveForeignFolder(qon::ITracer* tracer, const std::u16string& folder,
                         const std::u16string& userSid) {
  const std::u16string ofProduct(qon::filesystem::GetParentPath(folder));
  RemoveForeign(std::u16string(qon::filesystem::GetParentPath(ofProduct)));
  RemoveForeign(ofProduct);
  if (!IsForeign(folder, userSid)) return;
  qon::Guard(tracer, [&] {
    const FoldersAbove held(folder);
    const result_t removed = qon::filesystem::RemoveAll(folder);
    QON_TRACE(tracer, 300) << folder << " is not the user's, removed: " << qon::ResultText{removed};
  });
}

void CreateUserFolder(qon::ITracer* tracer, const std::u16string& folder,
                      const std::u16string& userSid) {
  QON_TRACE(tracer, 700) << "Try create safe browser profile with proper access rights at "
                         << folder;
  const result_t created =
      TraceFailedResult(tracer, kSource, 0, "qon::filesystem::CreateDirectoryRecursively(path)",
                        qon::filesystem::CreateDirectories(folder));
  if (qon::QON_SUCCEEDED(created)) GrantUserFullAccess(tracer, folder, userSid, Gift::kFolder);
}

void AdjustProfileFolders(qon::ITracer* tracer, const std::u16string& traceFolder,
                          Folders folders) {
  if (qon::filesystem::CheckExists(traceFolder) != qon::sOk) return;
  qon::FileFind search;
  for (result_t found = search.Open(traceFolder); found == qon::sOk; found = search.Next()) {
    const std::u16string& name = search.GetName();
    if (qon::FileFind::IsDotOrDotDot(name) || !search.Current().IsDirectory()) continue;
    const std::u16string folder = qon::filesystem::Join(traceFolder, name);
    if (folders == Folders::kAll || IsSystems(folder)) {
      GrantUserFullAccess(tracer, folder, name, Gift::kFolderAndContent);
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
