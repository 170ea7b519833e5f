// Whether the databases have been updated since the product was installed.
#pragma once

#include <functional>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IUpdateHistory : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD4E463AC;
  enum class UpdateHistoryValue : std::uint32_t {
    kNever = 0,
    kBeforeInstallation = 1,  // of the present version
    kUpdated = 2,
  };
  virtual qon::result_t GetUpdateHistoryValue(UpdateHistoryValue& value) {
    return qon::eNotImplemented;
  }
  using Changed = std::function<void(UpdateHistoryValue old, UpdateHistoryValue now)>;
  virtual Connection SubscribeUpdateHistoryChanged(Changed handler) { return {}; }
};

struct IUpdatePerformed : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x16999A5A;
  virtual qon::result_t IsUpdatePerformed(bool& performed) { return qon::eNotImplemented; }
};

}  // namespace bl
