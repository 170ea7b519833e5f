/*
 * Describes files by their path, and records which paths were asked about and how many requests
 * were made. A description keeps only the path and whether it was signed at that moment; the file
 * itself is opened anew for its size and for each stream. The records, patterns and signed paths
 * share one lock, so a test can change or take them while other threads ask.
 */
#include "platform/testing/module_info.h"

#include "platform/testing/host_service.h"
#include "platform/windows/file.h"

namespace fake {
namespace {

const HostService<ModuleInfo, product::IModuleInfoProvider, product::IWarmupFilePatterns,
                  product::INyqRequester>
    kService;

class ReadOnlyFile final : public qon::Object<qon::IStream> {
 public:
  explicit ReadOnlyFile(windows::File file) : m_file(std::move(file)) {}
  // The count is written on failure too, so read must not be null.
  qon::result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) override {
    std::size_t done = 0;
    const bool isRead = m_file.Read(buffer, count, done);
    *read = static_cast<std::uint32_t>(done);
    return isRead ? qon::sOk : qon::ePlatform;
  }
  qon::result_t Seek(std::uint32_t, std::int64_t offset, std::uint64_t*) override {
    return m_file.SetPosition(offset) ? qon::sOk : qon::ePlatform;
  }

 private:
  windows::File m_file;
};

class FileInfo final
    : public qon::Object<product::IModuleInfo, product::IIoCreator, product::IModuleInfo2> {
 public:
  FileInfo(std::u16string path, bool isSigned) : m_path(std::move(path)), m_isSigned(isSigned) {}

  qon::result_t GetName(std::u16string& name) override {
    // For "C:\a.exe" the last backslash is at 2 and the name starts at 3. Without a backslash
    // rfind gives npos, which wraps to 0 with the 1 added, and the whole path is the name.
    name = m_path.substr(m_path.rfind(u'\\') + 1);
    return qon::sOk;
  }
  qon::result_t GetSize(std::uint64_t& size) override {
    windows::File file;
    const bool isRead = file.Open(m_path, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                                  windows::OPEN_EXISTING) &&
                        file.GetSize(size);
    // A file that opens but does not tell its size is reported as not found as well.
    return isRead ? qon::sOk : qon::eFileNotFound;
  }
  qon::result_t GetSignature(product::SignatureInfo& signature) override {
    signature.flags = m_isSigned ? product::SignatureInfo::kSigned : 0;
    return qon::sOk;
  }
  // Succeeds and leaves the texts as the caller passed them.
  qon::result_t GetVersion2(void*, product::VersionTexts&) override { return qon::sOk; }
  // Whatever access and disposition are asked for, the file is opened for reading and must exist
  // already; nothing is created.
  qon::result_t CreateIo(std::uint32_t, std::uint32_t, qon::IFileFactory::Disposition,
                         std::uint32_t, qon::IStream** io) override {
    windows::File file;
    if (!file.Open(m_path, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                   windows::OPEN_EXISTING)) {
      return qon::eFileNotFound;
    }
    *io = qon::MakeObject<ReadOnlyFile>(std::move(file)).Detach();
    return qon::sOk;
  }

 private:
  const std::u16string m_path;
  const bool m_isSigned;
};

}  // namespace

// Goes past ModuleInfo, so the path does not turn up in TakeFiles.
qon::objptr_t<product::IModuleInfo> DescribeFile(const std::u16string& path) {
  return qon::MakeObject<FileInfo>(path, false);
}

void ModuleInfo::SetPatterns(std::vector<std::u16string> patterns) {
  std::scoped_lock lock(m_lock);
  m_patterns = std::move(patterns);
}

void ModuleInfo::Sign(const std::u16string& path) {
  std::scoped_lock lock(m_lock);
  m_signed.insert(path);
}

std::vector<std::u16string> ModuleInfo::TakeFiles() {
  std::scoped_lock lock(m_lock);
  // Leaves an empty list behind, so the next call returns only what was asked in between.
  return std::exchange(m_files, {});
}

int ModuleInfo::CountRequests() const {
  std::scoped_lock lock(m_lock);
  return m_requests;
}

// The file need not exist. Sign must come before this call and with the very same spelling of the
// path, since the set compares exactly and the description does not change later.
qon::result_t ModuleInfo::GetModuleInfoByPath(const std::u16string& path,
                                              product::IModuleInfo** info) {
  std::scoped_lock lock(m_lock);
  m_files.push_back(path);
  *info = qon::MakeObject<FileInfo>(path, m_signed.contains(path)).Detach();
  return qon::sOk;
}

qon::result_t ModuleInfo::GetPatterns(std::vector<std::u16string>& patterns) {
  std::scoped_lock lock(m_lock);
  patterns = m_patterns;
  return qon::sOk;
}

qon::result_t ModuleInfo::MakeAsyncRequest(const product::FileInfoRequest&,
                                           product::IRequesterCallback* callback) {
  {
    // The lock ends before the callback runs: a callback that asks this object again would
    // otherwise lock the mutex twice on one thread.
    std::scoped_lock lock(m_lock);
    ++m_requests;
  }
  // Completes on the caller's thread before returning, and passes on the callback's own result.
  return callback->OnCompleted();
}

}  // namespace fake
