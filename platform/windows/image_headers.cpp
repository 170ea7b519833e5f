/*
 * Reads two fields from an executable's headers without loading it. The file is opened with full
 * sharing, so others may go on using it, and both signatures are checked before a field is read.
 */
#include "platform/windows/image_headers.h"

#include "platform/windows/file.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

// The places of what is read, in bytes. The new header begins where the old one says.
constexpr std::uint64_t kNewHeader = 0x3C, kTimeDateStamp = 8, kSizeOfImage = 80;
constexpr std::uint16_t kOldSignature = 0x5A4D;      // "MZ"
constexpr std::uint32_t kNewSignature = 0x00004550;  // "PE"

// A read that ends early means the file is too short to be an image, so it counts as a bad format.
template <class Value>
bool ReadAt(File& file, std::uint64_t position, Value& value) {
  std::size_t read = 0;
  return file.SetPosition(position) && file.Read(&value, sizeof value, read) &&
         (read == sizeof value || Fail(ERROR_BAD_EXE_FORMAT));
}

}  // namespace

bool ReadImageHeaders(std::u16string_view path, ImageHeaders& headers) {
  File file;
  std::uint16_t oldSignature = 0;
  std::uint32_t header = 0, signature = 0;
  const std::uint32_t share = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  if (!file.Open(path, GENERIC_READ, share, OPEN_EXISTING) || !ReadAt(file, 0, oldSignature) ||
      !ReadAt(file, kNewHeader, header) || !ReadAt(file, header, signature)) {
    return false;
  }
  if (oldSignature != kOldSignature || signature != kNewSignature) {
    return Fail(ERROR_BAD_EXE_FORMAT);
  }
  // Both places count from the new header: if it begins at 0x80, the stamp is read at 0x88 and the
  // size at 0xD0.
  return ReadAt(file, header + kTimeDateStamp, headers.timeDateStamp) &&
         ReadAt(file, header + kSizeOfImage, headers.sizeOfImage);
}

}  // namespace windows
