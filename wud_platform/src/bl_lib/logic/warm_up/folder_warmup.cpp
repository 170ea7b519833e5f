/*
 * Walks a folder tree and asks for signature, version or network information on the executables in
 * it. ProcessFolder() expands the path and walks it, with LinkGuard deciding which folders to
 * enter. Entries go to ProcessFile(), which opens them through the module information and passes
 * over what is no PE file. Signed files have their version read, and the others are sent to the
 * network requester without waiting. Trouble with one file is traced and the walk goes on, while a
 * folder that cannot be opened throws.
 */
#include "folder_warmup.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <set>

#include "common/recursive_directory_walk.h"
#include "platform/windows/file.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/trace.h"

namespace app_ctrl::integrity_control {

using qon::QON_SUCCEEDED;
using qon::result_t;

namespace {

constexpr const char* kSource = "application_control/integrity_control/folder_warmup";

// The answers fill the network's own cache; nobody waits for them here.
struct RequesterCallback final : qon::Object<product::IRequesterCallback> {
  result_t OnCompleted() override { return qon::sOk; }
};

// A weak reference does not keep the requester alive, so GetNyqInfo() has to lock it for each use.
qon::objptr_t<qon::IWeakService> CreateWeakRequester(qon::IServiceLocator* locator) {
  qon::objptr_t<qon::IWeakService> reference;
  qon::objptr_t<qon::IWeakServiceProvider> provider;
  result_t result = qon::GetInterface(locator, provider);
  if (QON_SUCCEEDED(result)) {
    result = provider->CreateWeakReference(product::INyqRequester::iid, 0, reference.Ref(), 0);
  }
  if (!QON_SUCCEEDED(result)) {
    throw qon::SystemException("weak_service_ptr", 55, result, u"Can't create weak ptr");
  }
  return reference;
}

// Fills the target with raw bytes, so it is meant for plain structs and arrays. A short read
// counts as failure.
template <class Struct>
bool ReadStructAt(qon::IStream& io, std::int64_t offset, Struct& target) {
  std::uint32_t read = 0;
  return QON_SUCCEEDED(io.Seek(qon::IStream::kStart, offset, nullptr)) &&
         QON_SUCCEEDED(io.Read(&target, sizeof target, &read)) && read == sizeof target;
}

// A drive is walked as a whole, so that links within it lead to nothing new. On other drives, to
// which links may lead as well, each folder is entered once: folders that link to each other would
// be walked in countless ways. Only there is each one asked who it is: any other that is no link
// lies on the drive itself.
class LinkGuard {
 public:
  explicit LinkGuard(const std::u16string& drive)
      : m_drive(ReadIdentity(drive).value_or(Identity()).first) {}

  bool MayEnter(const std::u16string& path, const qon::FindData& entry) {
    const bool isLink = !entry.IsDirectory();
    // m_link ends in a backslash, so after a link c:\a\b the folder c:\a\b2 does not count as
    // lying below it.
    const bool isElsewhere = !m_link.empty() && path.starts_with(m_link);
    if (!isLink && !isElsewhere) return true;
    const std::optional<Identity> folder = ReadIdentity(path);
    // Without an identity a link is refused, since it might lead back, but an ordinary folder on
    // another drive is still entered.
    if (!folder) return !isLink;
    // A link back to the walked drive is refused before anything is stored. On another drive the
    // insert fails for a folder met a second time, which ends circles of links.
    if (folder->first == m_drive || !m_entered.insert(*folder).second) return false;
    // Links met below m_link do not replace it: their paths begin with it as well, and it must
    // still match when the walk comes back out of them.
    if (!isElsewhere) m_link = path + u'\\';
    return true;
  }

 private:
  // Size and time are left out: they change while somebody writes into the folder.
  using Identity = std::pair<std::uint32_t, std::uint64_t>;

  static std::optional<Identity> ReadIdentity(const std::u16string& path) {
    constexpr std::uint32_t kShareAll =
        windows::FILE_SHARE_READ | windows::FILE_SHARE_WRITE | windows::FILE_SHARE_DELETE;
    windows::File file;
    windows::FileData data;
    // No access right is asked for, as only the identity is read. FILE_FLAG_BACKUP_SEMANTICS is
    // what lets Windows open a folder, and a link is followed to its target.
    const bool isRead = file.Open(path, 0, kShareAll, windows::OPEN_EXISTING,
                                  windows::FILE_FLAG_BACKUP_SEMANTICS) &&
                        file.GetData(data);
    if (!isRead) return {};
    return Identity(data.volumeSerialNumber, data.fileIndex);
  }

  const std::uint32_t m_drive;
  std::u16string m_link;  // the last one that has led to another drive
  std::set<Identity> m_entered;
};

}  // namespace

bool IsPeFile(qon::IStream& io) {
  struct DosHeader {
    char magic[2];
    char others[58];
    std::int32_t newHeader;
  } header;
  // The fields take 2 + 58 + 4 bytes, which puts newHeader at offset 60 without padding.
  static_assert(sizeof(DosHeader) == 64);
  char signature[4];
  // Each check relies on the one before: newHeader serves as an offset only once it is read and
  // not negative. An offset beyond the end gives a short read and so false.
  return ReadStructAt(io, 0, header) && std::memcmp(header.magic, "MZ", 2) == 0 &&
         header.newHeader >= 0 && ReadStructAt(io, header.newHeader, signature) &&
         std::memcmp(signature, "PE\0\0", 4) == 0;
}

FolderWarmupProcessor::FolderWarmupProcessor(qon::IServiceLocator* locator)
    : m_tracer(qon::TryGetInterface<qon::ITracer>(locator)),
      m_moduleInfoProvider(qon::GetInterface<product::IModuleInfoProvider>(locator)),
      m_requester(CreateWeakRequester(locator)),
      m_environment(qon::GetInterface<qon::IEnvironment>(locator)),
      m_requesterCallback(qon::MakeObject<RequesterCallback>()) {}

void FolderWarmupProcessor::ProcessFolder(const std::u16string& folder) {
  QON_TRACE(m_tracer, 600) << "ProcessFolder begin";
  std::u16string path;
  qon::CheckResult(m_environment->Expand(folder, path), kSource, 169);
  qon::filesystem::ToLowerInPlace(path);

  LinkGuard links(path);
  // The filter is handed to the walk's constructor but needs the walk to build a path. It goes
  // through this pointer, which is null until the walk exists, so the filter must not run before
  // Open().
  const bl::RecursiveDirectoryWalk* current = nullptr;
  const auto pathOf = [&current](const qon::FindData& entry) {
    return qon::filesystem::Join(current->CurrentDirectory(), entry.name);
  };
  bl::RecursiveDirectoryWalk walk(
      [&](const qon::FindData& entry) { return links.MayEnter(pathOf(entry), entry); }, true);
  current = &walk;
  result_t more = walk.Open(path);
  qon::CheckResult(more, kSource, 174);
  // Only sOk goes on, so the end of the walk and a failing Increment() both end the loop without
  // an exception. The flag is read between files: one already begun is finished.
  for (; more == qon::sOk && !m_isStopped; more = walk.Increment()) {
    if (!qon::FileFind::IsDotOrDotDot(walk.Current().name)) ProcessFile(pathOf(walk.Current()));
  }
  QON_TRACE(m_tracer, 600) << "ProcessFolder end";
}

void FolderWarmupProcessor::ProcessFile(const std::u16string& path) {
  QON_TRACE(m_tracer, 600) << "Processing file: " << path;
  qon::objptr_t<product::IModuleInfo> moduleInfo;
  qon::objptr_t<qon::IStream> io;
  if (TryGetModuleInfoAndIo(path, moduleInfo, io)) {
    if (!IsPeFile(*io)) {
      QON_TRACE(m_tracer, 600) << "Is not pe file, path: " << path;
    } else if (!TryGetSignatureAndVersion(*moduleInfo)) {
      // Reached for files without a signature, and also when the signature or the version could
      // not be read.
      GetNyqInfo(io);
    }
  }
  QON_TRACE(m_tracer, 600) << "Processing file end";
}

bool FolderWarmupProcessor::Succeeded(const char* operation, const char* call,
                                      result_t result) const {
  // Success codes other than sOk are traced too, though they still count as success.
  if (result != qon::sOk) {
    QON_TRACE(m_tracer, 500) << "?\t[app_ctrl::integrity_control::FolderWarmupProcessor::"
                             << operation << "] " << call
                             << " call failed, result = " << qon::ResultText{result};
  }
  return QON_SUCCEEDED(result);
}

bool FolderWarmupProcessor::TryGetModuleInfoAndIo(const std::u16string& path,
                                                  qon::objptr_t<product::IModuleInfo>& moduleInfo,
                                                  qon::objptr_t<qon::IStream>& io) const {
  constexpr const char* kOperation = "TryGetModuleInfoAndIo";
  qon::objptr_t<product::IIoCreator> ioCreator;
  // Each step uses the pointer that the one before it filled. moduleInfo and io are tested as
  // well, since a call may succeed and hand nothing over.
  return Succeeded(kOperation, "res = m_moduleInfoProvider->GetModuleInfoByPath(path, moduleInfo)",
                   m_moduleInfoProvider->GetModuleInfoByPath(path, moduleInfo.Ref())) &&
         moduleInfo &&
         Succeeded(kOperation, "res = qon::query_interface_cast(*moduleInfo, ioCreator)",
                   moduleInfo->QueryInterface(product::IIoCreator::iid, ioCreator.RefVoid())) &&
         Succeeded(kOperation,
                   "res = ioCreator->CreateIo(qon::io_access_mode::Read, qon::io_share_mode::Read, "
                   "qon::io_disposition::OpenIfExist, qon::file_attributes::Normal, io)",
                   ioCreator->CreateIo(qon::IFileFactory::kRead, qon::IFileFactory::kShareRead,
                                       qon::IFileFactory::Disposition::kOpenExisting,
                                       qon::IFileFactory::kNormalAttributes, io.Ref())) &&
         io;
}

bool FolderWarmupProcessor::TryGetSignatureAndVersion(product::IModuleInfo& moduleInfo) const {
  constexpr const char* kOperation = "TryGetSignatureAndVersion";
  product::SignatureInfo signature;
  if (!Succeeded(kOperation, "res = moduleInfo->GetSignature(signatureInfo)",
                 moduleInfo.GetSignature(signature)) ||
      !(signature.flags & product::SignatureInfo::kSigned)) {
    return false;
  }
  qon::objptr_t<product::IModuleInfo2> moduleInfo2;
  product::VersionTexts version;
  return Succeeded(kOperation, "res = qon::query_interface_cast(moduleInfo, moduleInfo2)",
                   moduleInfo.QueryInterface(product::IModuleInfo2::iid, moduleInfo2.RefVoid())) &&
         Succeeded(kOperation, "res = moduleInfo2->GetVersion2(NULL, versionInfo)",
                   moduleInfo2->GetVersion2(nullptr, version));
}

void FolderWarmupProcessor::GetNyqInfo(const qon::objptr_t<qon::IStream>& io) const {
  qon::objptr_t<product::INyqRequester> requester;
  // Fails once the requester is gone; the file is then passed over without an error.
  if (!QON_SUCCEEDED(m_requester->Lock(requester.RefVoid())) || !requester) {
    QON_TRACE(m_tracer, 600) << "request is null";
    return;
  }
  Succeeded("GetNyqInfo", "requester->MakeAsyncRequest(request, m_requesterCallback)",
            requester->MakeAsyncRequest({io}, m_requesterCallback.Get()));
}

void FolderWarmupProcessor::Stop() {
  QON_TRACE(m_tracer, 600) << "Stop processing...";
  // ProcessFolder() does not reset the flag, so a walk started afterwards handles no file.
  m_isStopped = true;
}

}  // namespace app_ctrl::integrity_control
