// The fixes that the product has got since its installation, by their names: "a.b".
#pragma once

#include <functional>
#include <string>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IProductHotfix : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE62FBC51;
  virtual std::u16string GetProductHotfix() { return {}; }
  // False from the arrival of a fix to the restart that makes it work.
  virtual bool IsServiceUsingLatestBinaries() { return true; }
  // Told the name of each fix that begins to work, not all of them.
  virtual Connection SubscribeHotfixApplied(
      std::function<void(const std::u16string& name)> handler) {
    return {};
  }
  // Those that will work after the next restart.
  virtual std::u16string GetProductHotfixNew() { return {}; }
};

}  // namespace bl
