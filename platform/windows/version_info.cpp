#include "platform/windows/version_info.h"

#include <algorithm>
#include <cstring>

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

constexpr std::u16string_view kKey = u"VS_VERSION_INFO";
// Begins the block, and its layout's version follows.
constexpr std::uint32_t kSignature[] = {0xFEEF04BD, 0x00010000};
constexpr std::size_t kPadding = 5;  // between the key and the block at most
constexpr std::size_t kWholeSize =
    kKey.size() * 2 + kPadding + sizeof kSignature + sizeof(FixedFileInfo);

bool FindVersion(std::string_view data, FixedFileInfo& info) {
  const std::string_view key(reinterpret_cast<const char*>(kKey.data()), kKey.size() * 2);
  const std::string_view signature(reinterpret_cast<const char*>(kSignature), sizeof kSignature);
  for (std::size_t at = data.find(key); at != data.npos; at = data.find(key, at + 1)) {
    const std::string_view rest = data.substr(at + key.size(), kWholeSize - key.size());
    const std::size_t block = rest.find(signature);
    if (block == rest.npos || rest.size() - block < sizeof kSignature + sizeof info) continue;
    std::memcpy(&info, rest.data() + block + sizeof kSignature, sizeof info);
    return true;
  }
  return false;
}

}  // namespace

// The block stands behind its key, the zero that ends that, and up to three bytes that align it,
// wherever the file has its resources. Programs are large: they are read in pieces that overlap.
bool GetFileVersionInfo(std::u16string_view path, FixedFileInfo& info) {
  constexpr std::size_t kPiece = 1 << 20;
  constexpr std::uint32_t kShareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  File file;
  if (!file.Open(path, GENERIC_READ, kShareAll, OPEN_EXISTING)) return false;
  std::string data;
  for (std::size_t read = kPiece; read == kPiece;) {
    data.erase(0, data.size() - std::min(data.size(), kWholeSize));
    const std::size_t kept = data.size();
    data.resize(kept + kPiece);
    if (!file.Read(data.data() + kept, kPiece, read)) return false;
    data.resize(kept + read);
    if (FindVersion(data, info)) return true;
  }
  return Fail(ERROR_RESOURCE_NAME_NOT_FOUND);
}

}  // namespace windows
