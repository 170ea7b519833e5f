// How long the machine has been running.
#pragma once

#include <cstdint>

#include "qon/object.h"

namespace system_services {

// In units of 100 nanoseconds.
struct ISystemUptime : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x55398936;
  virtual qon::result_t GetUptimeFromBoot(std::uint64_t& uptime) { return qon::eNotImplemented; }
  virtual qon::result_t GetUptimeFromWakeup(std::uint64_t& uptime) { return qon::eNotImplemented; }
};

}  // namespace system_services
