// The host's tracer: it lends the memory of a record and takes the finished record back.
#pragma once

#include "qon/object.h"

namespace qon {

struct ITracer : IObject {
  static constexpr InterfaceId iid = 0x6EF3329B;

  // With a null buffer: a new record of `size` bytes at `level`. Otherwise the record is to grow to
  // `size`; the level is then kGrowLevel. Anything but 0 means that there is no buffer.
  static constexpr std::uint32_t kGrowLevel = 1000;
  virtual result_t GetRecordMemory(std::uint32_t level, char** buffer, std::uint32_t size) {
    return eNotImplemented;
  }
  virtual void Commit(char* buffer, std::uint32_t length) {}
};

}  // namespace qon
