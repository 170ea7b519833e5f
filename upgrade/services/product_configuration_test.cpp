#include "product_configuration.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/settings.h"
#include "platform/testing/settings_export.h"
#include "platform/testing/task_services.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// Writes down what is asked of the tasks.
struct Tasks final : qon::Object<product::IMonitoringTaskManager> {
  struct Task final : qon::Object<product::IMonitoringTask> {
    explicit Task(Tasks& owner) : tasks(owner) {}
    qon::result_t Add(std::string call) { return tasks.calls.push_back(std::move(call)), qon::sOk; }
    qon::result_t AllowStart() override { return Add("allow"); }
    qon::result_t DenyStart() override { return Add("deny"); }
    qon::result_t IsStartAllowed(bool& allowed) override {
      return allowed = tasks.isAllowed, qon::sOk;
    }
    qon::result_t Start(std::uint32_t value) override {
      return Add("start" + std::to_string(value));
    }
    qon::result_t Stop(std::uint32_t value) override { return Add("stop" + std::to_string(value)); }
    qon::result_t SetSettings(const qon::anyptr_t&, std::int32_t) override {
      Add("set");
      return tasks.setResult;
    }
    Tasks& tasks;
  };
  qon::result_t GetTask(const std::u16string& name, product::IMonitoringTask** task) override {
    if (name == u"unknown") return qon::eNotFound;
    *task = qon::MakeObject<Task>(*this).Detach();
    return qon::sOk;
  }

  bool isAllowed = true;
  qon::result_t setResult = qon::sOk;
  std::vector<std::string> calls;
};

struct ProductConfiguration : testing::Test {
  ProductConfiguration() { fake::ServeTasks(core, core.tasks); }
  qon::result_t Apply(const std::set<std::u16string>& startStop = {}) {
    return ApplyProductConfig(*configuration, startStop);
  }

  TestCore core;
  const qon::objptr_t<fake::ProductConfig> configuration = qon::MakeObject<fake::ProductConfig>();
  const qon::anyptr_t settings{tessel::cScanSettings()};
};

TEST_F(ProductConfiguration, ATaskIsOnlySwitchedWhenItsStateChanges) {
  const auto tasks = qon::MakeObject<Tasks>();
  core.Register<product::IMonitoringTaskManager>(tasks);
  const struct {
    bool enabled, isAllowed, isInSet;
    std::vector<std::string> calls;
  } cases[] = {
      {false, true, true, {"deny", "stop5", "set"}},
      {false, true, false, {"deny", "set"}},
      {false, false, true, {"set"}},
      {true, true, true, {"set"}},
      {true, false, true, {"set", "allow", "start5"}},
      {true, false, false, {"set", "allow"}},
  };
  for (const auto& [enabled, isAllowed, isInSet, calls] : cases) {
    configuration->monitoringTasks = {{u"task", {enabled, settings}}, {u"unknown", {}}};
    tasks->isAllowed = isAllowed;
    EXPECT_EQ(Apply(isInSet ? std::set<std::u16string>{u"task"} : std::set<std::u16string>()),
              qon::sOk);
    EXPECT_EQ(std::exchange(tasks->calls, {}), calls);
  }
  configuration->monitoringTasks = {{u"task", {false, {}}}};
  EXPECT_EQ(Apply({u"task"}), qon::sOk);
  EXPECT_THAT(tasks->calls, IsEmpty()) << "without settings";

  configuration->monitoringTasks = {{u"a", {true, settings}}, {u"b", {true, settings}}};
  tasks->setResult = qon::eAccessDenied;
  EXPECT_EQ(Apply(), qon::eAccessDenied);
  EXPECT_THAT(tasks->calls, ElementsAre("set")) << "the second task";
}

TEST_F(ProductConfiguration, AnOnDemandTaskGetsThePartsThatThereAre) {
  tessel::cTaskSchedule schedule;
  schedule.days = 3;
  configuration->onDemandTasks = {{u"Scan_Startup", {.schedule = qon::anyptr_t(schedule)}},
                                  {u"Scan_Qscan", {}},
                                  {u"Unknown", {.settings = settings}},
                                  {u"Updater", {.account = {u"user", u"password"}}}};
  core.calls->Take();
  EXPECT_EQ(Apply(), qon::sOk);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetProfileInfo Scan_Startup",
                                              "SetProfileInfo Unknown", "SetProfileInfo Updater"));
  EXPECT_EQ(core.tasks.Profile("Scan_Startup").m_cfg.schedule.days, 3u);
  EXPECT_EQ(core.tasks.Profile("Updater").m_cfg.runAs, u"user");
}

TEST_F(ProductConfiguration, ServicesGetTheirSettingsAndTracesNoSecrets) {
  tessel::cProductSettings secret;
  secret.m_PrtctPassword = u"hidden";
  secret.text492 = u"shown";
  configuration->services = {
      {u"broken", settings}, {u"empty", {}}, {u"last", qon::anyptr_t(secret)}};
  auto& manager = core.Get<fake::Settings>();
  manager.Refuse(u"broken", qon::eAccessDenied);
  EXPECT_EQ(Apply(), qon::sOk);
  EXPECT_TRUE(manager.Get(u"last"));
  EXPECT_THAT(core.tracer->Text(),
              AllOf(HasSubstr("service empty settings are empty"), HasSubstr("shown"),
                    HasSubstr("<<< end of last config"), Not(HasSubstr("hidden"))));
}

TEST_F(ProductConfiguration, WhatTheConfigurationCannotGiveEndsIt) {
  configuration->services = {{u"service", settings}};
  configuration->monitoringTasks = {{u"HipsTask", {true, settings}}};
  for (const char16_t* broken : {u"on demand", u"monitoring", u"HipsTask", u"services"}) {
    configuration->failures = {{broken, qon::eAccessDenied}};
    EXPECT_EQ(Apply(), qon::eAccessDenied);
    EXPECT_FALSE(core.Get<fake::Settings>().Get(u"service"));
  }
  configuration->failures.clear();
  core.Remove<product::IOnDemandTaskManager>();
  EXPECT_LT(Apply(), 0);
}

}  // namespace
}  // namespace bl::upgrade
