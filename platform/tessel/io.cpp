#include "platform/tessel/io.h"

#include <openssl/evp.h>

#include <algorithm>
#include <string>

#include "platform/qon/win32_result.h"
#include "platform/tessel/property.h"
#include "platform/windows/file.h"

namespace tessel {
namespace {

result_t LastError() { return fake::Win32Result(windows::GetLastError()); }

class File final : public IoObject {
 public:
  result_t AccessProperty(PropertyId id, PropertyAccess& access) override {
    if (id == kName) return AccessText(m_name, access);
    if (id == kAccessMode) return AccessValue(m_accessMode, access);
    if (id == kOpenMode) return AccessValue(m_openMode, access);
    return kUnknownProperty;
  }
  result_t Init() override {
    if (m_accessMode != 1 || m_openMode != 1) return qon::eNotSupported;
    const bool isOpen = m_file.Open(m_name, windows::GENERIC_READ, windows::FILE_SHARE_READ,
                                    windows::OPEN_EXISTING);
    return isOpen ? qon::sOk : LastError();
  }

  result_t GetSize(std::uint64_t& size) override {
    return m_file.GetSize(size) ? qon::sOk : LastError();
  }
  result_t ReadAt(std::uint64_t offset, void* buffer, std::uint32_t size,
                  std::uint32_t& read) override {
    std::size_t count = 0;
    if (!m_file.SetPosition(offset) || !m_file.Read(buffer, size, count)) return LastError();
    read = static_cast<std::uint32_t>(count);
    return count < size ? kEndOfData : qon::sOk;
  }

 private:
  std::u16string m_name;
  std::uint32_t m_accessMode = 0;
  std::uint32_t m_openMode = 0;
  windows::File m_file;
};

class Md5 final : public HashObject {
 public:
  ~Md5() override { EVP_MD_CTX_free(m_context); }

  result_t Init() override { return Check(EVP_DigestInit_ex(m_context, EVP_md5(), nullptr)); }
  result_t Add(std::span<const std::uint8_t> data) override {
    return Check(EVP_DigestUpdate(m_context, data.data(), data.size()));
  }
  result_t GetDigest(std::span<std::uint8_t> digest) override {
    if (digest.size() < static_cast<std::size_t>(EVP_MD_size(EVP_md5()))) {
      return qon::eBufferTooSmall;
    }
    return Check(EVP_DigestFinal_ex(m_context, digest.data(), nullptr));
  }

 private:
  static result_t Check(int answer) { return answer == 1 ? qon::sOk : qon::eUnspecified; }

  EVP_MD_CTX* const m_context = EVP_MD_CTX_new();
};

}  // namespace

void RegisterIoClasses(IRoot& root) {
  root.RegisterClass(IoObject::kFileClass, [](std::uint32_t) { return std::make_unique<File>(); });
  root.RegisterClass(HashObject::kMd5Class, [](std::uint32_t) { return std::make_unique<Md5>(); });
}

}  // namespace tessel
