// Services that look into a program's file. Who calls them brings its pages into memory.
#pragma once

#include <cstdint>
#include <string>

#include "platform/qon/stream.h"

namespace product {

using qon::result_t;

struct IFileExaminer : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x542673D0;
  virtual result_t Read(qon::IStream* file, std::uint32_t mode, std::uint32_t timeout) {
    return qon::eNotImplemented;
  }
};

struct IProgramExaminer : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x850EBB8E;
  static constexpr std::uint32_t kPages = 8;
  virtual result_t Examine(const std::u16string& path, std::uint32_t request) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
