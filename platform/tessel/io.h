// Objects with content, as a file or what stands in an archive, and those that compute digests.
#pragma once

#include <cstdint>
#include <span>

#include "platform/tessel/root.h"

namespace tessel {

struct IoObject : Object {
  // Those of the files themselves. They are named before they are initialised.
  static constexpr std::uint32_t kFileClass = 3;
  static constexpr PropertyId kName = 0x20900041;
  static constexpr PropertyId kAccessMode = 0x2040004A;  // 1: read
  static constexpr PropertyId kOpenMode = 0x2040004E;    // 1: what exists
  static constexpr result_t kEndOfData = 0x41;

  virtual result_t GetSize(std::uint64_t& size) { return qon::eNotImplemented; }
  // Less than `size` only together with "end of data", or with nothing read.
  virtual result_t ReadAt(std::uint64_t offset, void* buffer, std::uint32_t size,
                          std::uint32_t& read) {
    return qon::eNotImplemented;
  }
};

struct HashObject : Object {
  static constexpr std::uint32_t kMd5Class = 0xE294;
  virtual result_t Add(std::span<const std::uint8_t> data) { return qon::eNotImplemented; }
  virtual result_t GetDigest(std::span<std::uint8_t> digest) { return qon::eNotImplemented; }
};

// Makes the host's own classes of these known.
void RegisterIoClasses(IRoot& root);

}  // namespace tessel
