// What the host knows of the names of the network.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace qon {

struct IUrlNormalizer : IObject {
  static constexpr InterfaceId iid = 0xABA741BB;
  enum class Mode : std::uint32_t { kTechnical = 0 };
  // Texts are UTF-8.
  virtual result_t NormalizeUrl(const std::string& url, Mode mode, std::uint32_t flags,
                                std::string& normalized) {
    return eNotImplemented;
  }
};

struct IHostResolver : IObject {
  static constexpr InterfaceId iid = 0x7996082A;
  virtual result_t Resolve(const std::u16string& host, std::vector<std::string>& addresses) {
    return eNotImplemented;
  }
};

}  // namespace qon
