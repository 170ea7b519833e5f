/*
 * Checks that the monitoring interface and the task manager work on the same profiles: changes
 * made through one are read back through the other.
 */
#include "platform/testing/task_services.h"

#include <gmock/gmock.h>

#include "platform/product/tasks.h"
#include "platform/tessel/records/task_settings.h"
#include "platform/testing/task_manager.h"
#include "qon/exception.h"

namespace fake {
namespace {

TEST(TaskServices, ShowTheProfilesOfTheTaskManager) {
  Host host;
  Tessel tessel(host.Locator());
  TaskManager tasks(tessel);
  ServeTasks(host, tasks);
  const auto manager = qon::GetInterface<product::IMonitoringTaskManager>(host.Locator());
  qon::objptr_t<product::IMonitoringTask> mail;
  EXPECT_LT(manager->GetTask(u"Unknown", mail.Ref()), 0);
  // Asserted rather than expected, because the rest of the test calls through this pointer.
  ASSERT_EQ(manager->GetTask(u"Mail_Monitoring", mail.Ref()), 0);

  tasks.Start();
  mail->DenyStart();
  EXPECT_EQ(tasks.State(tessel::profile::kMailMonitoring), tessel::kTaskDisabled);
  // Starts as true, so that false can only come from the call.
  bool allowed = true;
  mail->IsStartAllowed(allowed);
  EXPECT_FALSE(allowed);

  tessel::cMailMonitoringSettings settings;
  settings.masks.push_back({1, u"*.exe"});
  EXPECT_EQ(mail->SetSettings(qon::anyptr_t(settings)), 0);
  // Read past the service, straight from the task manager, to prove that the settings got there.
  tessel::cMailMonitoringSettings stored;
  tasks.GetProfileInfo(tessel::profile::kMailMonitoring, stored);
  EXPECT_EQ(stored.masks.size(), 1u);
}

}  // namespace
}  // namespace fake
