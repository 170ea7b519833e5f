#include <algorithm>
#include <cstring>

#include "signature/module_check.h"

namespace signature {

ModuleCheckResult ClearImageSignatureFields(Buffer& image, std::size_t* end) {
  constexpr std::size_t kHeaderOffset = 0x3C, kMagic = 0x18, kChecksum = 0x58, kCertificates = 0x98,
                        kCertificates64 = 0xA8;
  if (image.empty()) return kNoImage;
  const auto read = [&image](std::size_t at, auto value) {
    if (at + sizeof value <= image.size()) std::memcpy(&value, &image[at], sizeof value);
    return value;
  };
  const std::size_t header = read(kHeaderOffset, std::uint32_t{0});
  if (read(0, std::uint16_t{0}) != 0x5A4D || read(header, std::uint32_t{0}) != 0x00004550) {
    return kMalformedFile;
  }
  const auto magic = read(header + kMagic, std::uint16_t{0});
  const bool is64 = magic == 0x20B;
  const std::size_t certificates = header + (is64 ? kCertificates64 : kCertificates);
  if ((!is64 && magic != 0x10B) || certificates + 8 > image.size()) return kMalformedFile;

  if (end) {
    const std::size_t begin = read(certificates, std::uint32_t{0});
    const std::size_t size = read(certificates + 4, std::uint32_t{0});
    *end = begin + size == image.size() ? begin : image.size();
  }
  const auto clear = [&](std::size_t at, std::size_t count) {
    std::fill_n(image.begin() + header + at, count, 0);
  };
  clear(kChecksum, 4);
  clear(kCertificates, 8);
  if (is64) clear(kCertificates64, 8);
  return kModuleVerified;
}

}  // namespace signature
