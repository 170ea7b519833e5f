// What the host's services remember from one start to the next: storages of bytes under keys, kept
// in a folder.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "qon/object.h"

namespace qon {

struct IPersistentDataStorage : IObject {
  // "Already exists" changes nothing.
  virtual result_t CreateValue(std::span<const std::uint8_t> key,
                               std::span<const std::uint8_t> value) {
    return eNotImplemented;
  }
  virtual result_t ReplaceValue(std::span<const std::uint8_t> key,
                                std::span<const std::uint8_t> value) {
    return eNotImplemented;
  }
};

struct IPersistentDataFactory : IObject {
  static constexpr InterfaceId iid = 0xA126B8E4;
  static constexpr ClassId clsid = 0x5B27B9C0;
  virtual result_t OpenStorage(const std::u16string& name, IPersistentDataStorage** out) {
    return eNotImplemented;
  }
};
// The factory's other face.
struct IPersistentDataFolder : IObject {
  static constexpr InterfaceId iid = 0xB548F4D8;
  virtual result_t SetRootFolder(const std::u16string& path) { return eNotImplemented; }
};

}  // namespace qon
