// How the last update of the databases, or its rollback, ended.
#pragma once

#include "qon/object.h"

namespace bl {

struct IUpdateState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7911C7F5;
  static constexpr std::uint64_t kNever = ~std::uint64_t{0};
  virtual bool IsLastUpdateFailed() { return false; }
  // A file time, or kNever.
  virtual std::uint64_t GetLastUpdateTime() { return kNever; }
};

}  // namespace bl
