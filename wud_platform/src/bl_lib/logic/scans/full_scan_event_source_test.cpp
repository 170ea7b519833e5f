#include "full_scan_event_source.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/task_settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Objects = std::vector<tessel::cScanObject>;

TEST(FullScanCompletedEventSource, KnowsFullScansByWhatTheyLookAt) {
  TestCore core;
  const auto source = MakeLogic<FullScanCompletedEventSource>(core.Environment());
  std::vector<std::uint32_t> states;
  const Connection connection = source->SubscribeFullScanEvents(
      [&](const tessel::cProfileBase& task) { states.push_back(task.state); });
  const auto run = [&](const char* name, const Objects& objects) {
    tessel::cODSSettings settings;
    settings.objects = objects;
    core.tasks.SetProfileInfo(name, settings);
    states.clear();
    core.tasks.StartTask(name);
    core.tasks.Finish(name);
    return states;
  };
  const auto all = ElementsAre(tessel::kTaskStarting, tessel::kTaskRunning, tessel::kTaskCompleted);
  const Objects parts = {{4}, {5}, {14}, {9}, {8}};
  EXPECT_THAT(run("Scan_My_Computer", {}), all);
  EXPECT_THAT(run("Scan_Objects", {}), IsEmpty());
  EXPECT_THAT(run("Scan_Objects", {{2, u"C:\\"}, {0}}), all);
  EXPECT_THAT(run("Scan_Objects", {{0, u"", 0}}), IsEmpty());
  EXPECT_THAT(run("Scan_Objects", parts), all);
  for (std::size_t i = 0; i < parts.size(); ++i) {
    Objects without = parts;
    without[i].enabled = 0;
    EXPECT_THAT(run("Scan_Objects", without), IsEmpty());
  }
  core.tasks.SetResult("GetTaskInfo Scan_Objects", qon::eAccessDenied);
  EXPECT_THAT(run("Scan_Objects", parts), IsEmpty());
  EXPECT_THAT(run("Updater", {}), IsEmpty());
  connection.disconnect();
  EXPECT_THAT(run("Scan_My_Computer", {}), IsEmpty());
}

}  // namespace
}  // namespace bl
