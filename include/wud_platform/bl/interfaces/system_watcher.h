// What the system watcher asks before it acts.
#pragma once

#include "qon/object.h"

namespace bl {

struct ISystemWatcherSettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x422B18EC;
  // Whether the user is asked.
  virtual qon::result_t GetInteractiveMode(bool& interactive) { return qon::eNotImplemented; }
};

// 1 when it may, "prohibited" when not.
struct ISystemWatcherPermissions : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF15EB353;
  // Under which others find it in the root locator.
  static constexpr qon::InterfaceId publishedAs = 0x918D58C5;
  virtual qon::result_t CheckProfilePermission() { return qon::eNotImplemented; }
  virtual qon::result_t CheckPermission2() { return qon::eNotImplemented; }
  virtual qon::result_t CheckPermission3() { return qon::eNotImplemented; }
};

}  // namespace bl
