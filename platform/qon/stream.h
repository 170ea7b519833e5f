// A stream of bytes with a position.
#pragma once

#include "qon/object.h"

namespace qon {

struct IStream : IObject {
  static constexpr InterfaceId iid = 0x0000000A;
  enum Origin : std::uint32_t { kStart = 0, kPosition = 1, kEnd = 2 };

  // At the end nothing is read, and that is a success.
  virtual result_t Read(void* buffer, std::uint32_t count, std::uint32_t* read) {
    return eNotImplemented;
  }
  virtual result_t Write(const void* data, std::uint32_t count, std::uint32_t* written) {
    return eNotImplemented;
  }
  virtual result_t Seek(std::uint32_t origin, std::int64_t offset, std::uint64_t* position) {
    return eNotImplemented;
  }
  virtual result_t GetPosition(std::uint64_t* position) { return eNotImplemented; }
  virtual result_t GetSize(std::uint64_t* size) { return eNotImplemented; }
  virtual result_t SetSize(std::uint64_t size) { return eNotImplemented; }
  // Returns when what was written is safe.
  virtual result_t Flush() { return eNotImplemented; }
};

}  // namespace qon
