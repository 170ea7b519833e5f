// Starts and stops the update of the databases.
#pragma once

#include "qon/object.h"

namespace bl {

// Who wants the update. Scheduled ones spare the disk.
enum class UpdateStartLevel : std::uint32_t { kScheduled = 0, kUser = 1 };

struct IUpdaterControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0D639D2D;
  virtual qon::result_t StartUpdater(UpdateStartLevel level) { return qon::eNotImplemented; }
  // Returns when the updater has started.
  virtual qon::result_t StartUpdaterEx(UpdateStartLevel level) { return qon::eNotImplemented; }
  virtual qon::result_t StopUpdater() { return qon::eNotImplemented; }
};

// Whether updates bring patches of the product along with the databases.
struct IUpdatePatchesSwitch : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x526E61AC;
  virtual qon::result_t EnableAp(bool enable) { return qon::eNotImplemented; }
};

}  // namespace bl
