// The small components around the cloud services: what they hear of keys, networks and updates.
#include "platform/testing/cloud_services.h"

#include <gmock/gmock.h>

#include "nyq_need_update.h"
#include "nyq_network_settings_notification.h"
#include "platform/qon/host_control.h"
#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/settings.h"
#include "web_console_event_publishing_logic.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

struct CloudServicesTest : ::testing::Test {
  fake::StoppedClock clock;
  TestCore core;
};

TEST_F(CloudServicesTest, TheUpdaterRunsSoonWhenKeysAreOverdue) {
  core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
  const auto logic = MakeLogic<NyqNeedUpdate>(core.Environment());
  const std::string start = "Start Updater";
  core.Signals().OnStartupDelayed();
  clock.Advance(60'000);
  EXPECT_THAT(core.calls->Take(), Not(Contains(start)));
  core.Get<fake::CloudServices>().keysState = qon::sOk;
  core.Signals().OnStartupDelayed();
  clock.Advance(60'000);
  EXPECT_THAT(core.calls->Take(), Contains(start));

  core.Signals().OnStartupDelayed();
  core.Environment().ForgetCore();  // the product stops
  clock.Advance(60'000);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("failed start updater"));
}

struct Client final : qon::Object<qon::INyqNotification> {
  result_t Notify() override { return ++calls, qon::sOk; }
  int calls = 0;
};

TEST_F(CloudServicesTest, TheClientHearsOfNewWaysToItsServers) {
  const auto client = qon::MakeObject<Client>();
  core.Register<qon::INyqNotification>(client);
  const auto logic = MakeLogic<NyqNetworkSettingsNotification>(core.Environment());
  for (const std::uint32_t code : {1, 2, 3, 4}) {
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent,
                     tessel::cPowerEvent{tessel::PowerEvent{code}});
  }
  EXPECT_EQ(client->calls, 1);
  core.Get<fake::Settings>().Set(u"bl.ProxySettingsProvider", qon::anyptr_t(tessel::cPowerEvent()));
  EXPECT_EQ(client->calls, 2);
}

TEST_F(CloudServicesTest, TheClientHearsOfTheProxyThoughItsSettingsComeLate) {
  const auto client = qon::MakeObject<Client>();
  core.Register<qon::INyqNotification>(client);
  auto& settings = core.Get<fake::Settings>();
  core.Remove<qon::ISettingsEvents>();
  const auto logic = MakeLogic<NyqNetworkSettingsNotification>(core.Environment());
  core.Register<qon::ISettingsEvents>(&settings);
  core.Signals().OnStartupDelayed();
  settings.Set(u"bl.ProxySettingsProvider", qon::anyptr_t(tessel::cPowerEvent()));
  EXPECT_EQ(client->calls, 1);
}

struct Updates final : qon::Object<IUpdateState> {
  bool IsLastUpdateFailed() override { return hasFailed; }
  bool hasFailed = true;
};

TEST_F(CloudServicesTest, TheWebConsoleHearsOfUpdatesThatSucceed) {
  const auto updates = qon::MakeObject<Updates>();
  const auto logic = MakeLogic<WebConsoleEventPublishingLogic>(core.Environment(), updates);
  core.calls->Take();
  const auto end = [this](const char16_t* task, tessel::TaskState state) {
    tessel::cProfileBase profile;
    profile.name = task;
    profile.state = state;
    core.Signals().OnTaskFinished(profile);
    return core.calls->Take();
  };
  EXPECT_THAT(end(u"Updater", tessel::kTaskFailed), IsEmpty());
  updates->hasFailed = false;
  EXPECT_THAT(end(u"Updater", tessel::kTaskCompleted), ElementsAre("PublishUpdateSucceeded"));
  EXPECT_THAT(end(u"Updater", tessel::kTaskStopped), IsEmpty());
  EXPECT_THAT(end(u"RollbackUpdate", tessel::kTaskCompleted), IsEmpty());
  core.lifeCycle->isStopping = true;
  EXPECT_THAT(end(u"Updater", tessel::kTaskFailed), IsEmpty());
}

}  // namespace
}  // namespace bl
