// Checks a program module against its companion file, which lies beside it and carries the
// registries for it (signature/file_format.h).
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "signature/signature_check.h"

namespace signature {

enum ModuleCheckResult : std::uint32_t {
  kModuleVerified = 0,
  kNoImage = 1,
  kNoMemory = 2,
  kModuleNotRead = 4,
  kFileNotOpened = 5,
  kMalformedFile = 6,
  kModuleNotVerified = 7,
};

// What a companion file carries: the keys that a module is checked with.
using Registries = std::array<Buffer, 3>;
ModuleCheckResult ReadCompanionFile(std::u16string_view path, Registries& registries);

// True only for kModuleVerified. The fallback, a file or what was read from one, stands in for a
// companion file that cannot be used; it may be empty.
bool CheckModuleSignature(std::u16string_view modulePath, std::u16string_view fallbackCompanionPath,
                          std::uint32_t& result);
bool CheckModuleSignature(std::u16string_view modulePath, const Registries& fallback,
                          std::uint32_t& result);

// Zeroes what changes when an image gets a signature of the platform's own: the checksum and the
// place of the certificates. `end` receives where the image ends and its certificates begin.
ModuleCheckResult ClearImageSignatureFields(Buffer& image, std::size_t* end = nullptr);

}  // namespace signature
