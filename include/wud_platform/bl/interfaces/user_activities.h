// When the user last touched the machine, as the user interfaces report it.
#pragma once

#include <functional>

#include "qon/datetime.h"
#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IUserActivities : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x27F18228;
  // `tickCount` is in milliseconds since the machine's start; the values are not used.
  virtual qon::result_t ReportUserActivity(std::uint32_t value1, std::uint32_t value2,
                                           std::uint32_t tickCount) {
    return qon::eNotImplemented;
  }
  // The start of the product, until there is a report.
  virtual qon::result_t GetLastActivityTime(qon::FileTime& time) { return qon::eNotImplemented; }
  virtual bool IsActivityUnreported() { return true; }
};

struct IUserActivityEvents : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0CA32345;
  virtual Connection SubscribeActivity(std::function<void(qon::FileTime time)> handler) {
    return {};
  }
};

}  // namespace bl
