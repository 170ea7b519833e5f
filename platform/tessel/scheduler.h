// The service "scheduler": sends a message of a given class and id when its time has come.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/tessel/root.h"
#include "qon/record.h"

namespace tessel {

// Its properties 0x20601002 (32-bit flag) and 0x20401000 (milliseconds) switch it on and off and
// say how often it looks at its entries.
struct IScheduler : Object {
  static constexpr PropertyId kEnabled = 0x20601002;
  static constexpr PropertyId kCheckInterval = 0x20401000;

  // The schedule is a cTaskSchedule or a cSimpleSchedule; an entry of the same class and id goes.
  virtual result_t SetSchedule(std::uint32_t messageClass, std::uint32_t messageId,
                               qon::RecordRef schedule, std::u16string_view name = {}) {
    return qon::eNotImplemented;
  }
  // An empty record asks only whether there is such an entry.
  virtual result_t GetSchedule(std::uint32_t messageClass, std::uint32_t messageId,
                               qon::RecordRef schedule = {}) {
    return qon::eNotImplemented;
  }
  virtual result_t DeleteSchedule(std::uint32_t messageClass, std::uint32_t messageId) {
    return qon::eNotImplemented;
  }
};

}  // namespace tessel
