// What the product's engine tells of objects that tasks have detected.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/qon/stream.h"

namespace tessel {
struct Object;
}

namespace product {

using qon::result_t;

struct IModuleMd5Provider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC8DBC17D;
  virtual result_t GetMd5(qon::IStream* file, std::array<std::uint8_t, 16>& md5) {
    return qon::eNotImplemented;
  }
};

// Writes paths without what is different on every machine. The kind says what was left out.
struct IFilePathCoder : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x183FFF00;
  virtual result_t CodePath(const std::u16string& path, std::u16string& coded,
                            std::uint32_t& kind) {
    return qon::eNotImplemented;
  }
};

// Makes the older framework's objects usable by the newer one.
struct IIoProxyFactory : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDF241B2F;
  static constexpr std::uint32_t kIoObject = 10;
  virtual result_t CreateProxy(std::uint32_t objectType, tessel::Object* object,
                               std::uint32_t value, qon::IStream** proxy) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
