// The whole host of a test that starts the module: a machine with the product installed, both
// frameworks, the task manager and the product's other components.
//
//   fake::ProductHost host;
//   host.tessel.Attach(pluginEntry);
#pragma once

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/task_services.h"
#include "platform/testing/tessel.h"

namespace fake {

// Puts the product's small libraries into its folder.
void InstallProduct(DriveRoot& drives);

class ProductHost : public Host {
 public:
  ProductHost() : ProductHost(nullptr) {}
  // The next life of a machine that has these drives, with the product on them; null: a new one.
  explicit ProductHost(const DriveRoot* former) : drives(former) {
    if (!former) InstallProduct(drives);
    ServeTasks(*this, tasks);
  }

  // What the frameworks keep on the disk, to hand it to the machine's next life: the task manager's
  // profiles and schedules, the settings of services, the small secure items.
  std::string SaveMemory() const;
  qon::result_t LoadMemory(const std::string& saved);

  Machine machine;
  DriveRoot drives;
  Tessel tessel{Locator()};
  TaskManager tasks{tessel, calls};
  // What the module gets for it.
  tessel::ITaskManager* taskManager = &tasks;
};

}  // namespace fake
