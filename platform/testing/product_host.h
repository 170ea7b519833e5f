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
  ProductHost() {
    InstallProduct(drives);
    ServeTasks(*this, tasks);
  }

  Machine machine;
  DriveRoot drives;
  Tessel tessel{Locator()};
  TaskManager tasks{tessel, calls};
};

}  // namespace fake
