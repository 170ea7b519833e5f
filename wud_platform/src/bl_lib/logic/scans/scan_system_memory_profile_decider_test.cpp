/*
 * Checks the decider through a small task manager that keeps what is registered in a signal, and
 * asks that signal directly.
 */
#include "scan_system_memory_profile_decider.h"

#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

// AnyTrue makes the answer true if one decider says so, and false when none is connected.
struct TaskManager final : qon::Object<IResourceSavingTaskManager> {
  Connection SubscribeForceRun(ForceRun decider) override {
    return deciders.Connect(std::move(decider));
  }
  Signal<bool(const std::string&, const std::string&), AnyTrue> deciders;
};

TEST(ScanSystemMemoryProfileDecider, ForcesOnlyTheScanOfTheMemory) {
  TestEnvironment host;
  const auto tasks = qon::MakeObject<TaskManager>();
  auto decider = MakeLogic<ScanSystemMemoryProfileDecider>(host.Environment(), tasks);
  EXPECT_TRUE(tasks->deciders("ods", "Scan_System_Memory"));
  EXPECT_FALSE(tasks->deciders("ods", "scan_system_memory"));
  EXPECT_FALSE(tasks->deciders("ods", "Scan_System_Memory2"));
  // After the component has gone, even the memory scan is no longer forced, which shows that its
  // connection went with it.
  decider = nullptr;
  EXPECT_FALSE(tasks->deciders("ods", "Scan_System_Memory"));
}

}  // namespace
}  // namespace bl
