// Opens files as streams.
#pragma once

#include <cstdint>
#include <string>

#include "platform/qon/stream.h"

namespace qon {

// An implementation that overrides nothing answers eNotImplemented and leaves `stream` as it was.
struct IFileFactory : IObject {
  static constexpr InterfaceId iid = 0x5E5D84C0;
  static constexpr ClassId clsid = 0x325E6BC8;

  // Bits: kRead | kWrite is 3.
  enum Access : std::uint32_t { kRead = 1, kWrite = 2, kExecute = 4 };
  enum Share : std::uint32_t { kShareRead = 1, kShareWrite = 2, kShareDelete = 4 };
  // One choice, not bits. The numbers differ from those of Win32, where CREATE_NEW is 1 and
  // OPEN_EXISTING is 3, so a plain cast would pick another action.
  enum class Disposition : std::uint32_t {
    kCreateAlways = 1,
    kCreateNew = 2,
    kOpenAlways = 3,
    kOpenExisting = 4,
    kTruncateExisting = 5,
  };
  static constexpr std::uint32_t kNormalAttributes = 0x80;

  // `access` and `share` may combine several.
  virtual result_t Open(const std::u16string& path, std::uint32_t access, std::uint32_t share,
                        Disposition disposition, std::uint32_t attributes, IStream** stream) {
    return eNotImplemented;
  }
};

}  // namespace qon
