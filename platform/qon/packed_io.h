// Opens files that are stored packed.
#pragma once

#include <string>

#include "platform/qon/stream.h"

namespace qon {

struct IPackedIOFactory : IObject {
  static constexpr InterfaceId iid = 0x5FD84AFF;
  static constexpr std::uint32_t kRead = 1, kOpenExisting = 4;
  // The stream is that of the unpacked content, and can only be read.
  virtual result_t Open(const std::u16string& path, std::uint32_t mode, std::uint32_t flags,
                        IStream** stream) {
    return eNotImplemented;
  }
};

}  // namespace qon
