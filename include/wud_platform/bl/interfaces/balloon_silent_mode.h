// Keeps balloons quiet in the first hour of a new product, where the product wants that.
#pragma once

#include <functional>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IBalloonSilentMode : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD0C2F082;
  virtual bool IsSilent() { return false; }
  // Called once, when the hour is over.
  virtual Connection ConnectModeOffHandler(std::function<void()> handler) { return {}; }
};

struct IBalloonsAllowed : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xAB6EDE79;
  virtual bool AreBalloonsAllowed() { return true; }
};

}  // namespace bl
