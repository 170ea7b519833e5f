#include "platform/windows/version_info.h"

#include <cstring>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

constexpr std::uint64_t kMaximumSize = 64 << 20;
constexpr std::u16string_view kKey = u"VS_VERSION_INFO";
// Begins the block, and its layout's version follows.
constexpr std::uint32_t kSignature[] = {0xFEEF04BD, 0x00010000};

}  // namespace

// The block stands behind its key and up to three bytes that align it, wherever the file has its
// resources.
bool GetFileVersionInfo(std::u16string_view path, FixedFileInfo& info) {
  const auto file = ReadWholeFile(path, kMaximumSize);
  if (!file) return false;
  const std::string_view key(reinterpret_cast<const char*>(kKey.data()), kKey.size() * 2);
  const std::string_view signature(reinterpret_cast<const char*>(kSignature), sizeof kSignature);
  const std::size_t found = file->find(key);
  const std::size_t block = found == file->npos ? found : file->find(signature, found + key.size());
  const std::size_t distance = block - found - key.size();
  if (block == file->npos || distance > 5) return Fail(ERROR_RESOURCE_NAME_NOT_FOUND);
  if (file->size() - block < sizeof kSignature + sizeof info) return Fail(ERROR_INVALID_DATA);
  std::memcpy(&info, file->data() + block + sizeof kSignature, sizeof info);
  return true;
}

}  // namespace windows
