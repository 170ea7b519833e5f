// How often the machine was restarted since the product came to it.
#pragma once

#include "qon/object.h"

namespace bl {

struct IRebootCounters : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6ED7209B;
  virtual std::uint32_t GetRebootsSinceInstall() { return 0; }
  virtual qon::result_t SetRebootsSinceInstall(std::uint32_t count) { return qon::eNotImplemented; }
  virtual std::uint32_t IncrementRebootsSinceInstall() { return 0; }
  virtual std::uint32_t GetRebootsInUserMode() { return 0; }
  virtual qon::result_t SetRebootsInUserMode(std::uint32_t count) { return qon::eNotImplemented; }
  virtual std::uint32_t IncrementRebootsInUserMode() { return 0; }
  // All bits set while there was no such start.
  virtual std::uint64_t GetFirstStartInUserMode() { return ~std::uint64_t{0}; }
  virtual qon::result_t SetFirstStartInUserMode(std::uint64_t time) { return qon::eNotImplemented; }
};

}  // namespace bl
