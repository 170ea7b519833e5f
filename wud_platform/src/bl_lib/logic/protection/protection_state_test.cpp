#include "protection_state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/listening_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Tasks = std::vector<tessel::cProfileTree>;

constexpr std::uint32_t kRunning = tessel::kTaskRunning;
constexpr std::uint32_t kFaulty = tessel::kTaskRunningFaulty;
constexpr std::uint32_t kStopped = tessel::kTaskStopped;
constexpr std::uint32_t kFailed = tessel::kTaskFailed;

tessel::cProfileTree Task(const char16_t* name, std::uint32_t state, Tasks children = {}) {
  tessel::cProfileTree task;
  task.name = name;
  task.state = state;
  task.isMonitoring = 1;
  task.m_cfg.enabled = 1;
  task.children = std::move(children);
  return task;
}
tessel::cProfileTree Disabled(const char16_t* name, bool isPolicy = false) {
  auto task = Task(name, kStopped);
  task.m_cfg.enabled = 0;
  task.m_cfg.policyLocks[0] = isPolicy;
  return task;
}
tessel::cProfileTree Hidden(tessel::cProfileTree task) {
  task.flags = 1;
  return task;
}

class EventSink final : public qon::Object<ILegacyEventSink> {
 public:
  explicit EventSink(ListeningCore& core) : m_core(core) {}
  void Process(std::uint32_t notification, qon::RecordRef record, std::uint32_t,
               std::uint32_t) override {
    const auto* task = record.As<tessel::cProfileBase>();
    m_core.Note(notification == 0x3002B && task->name == u"Protection" ? "protection runs"
                                                                       : "unknown event");
  }

 private:
  ListeningCore& m_core;
};

class ProtectionStateTest : public ::testing::Test {
 protected:
  qon::objptr_t<ProtectionState> Create(qon::objptr_t<IProtectionTaskFilter> filter = {}) {
    return MakeLogic<ProtectionState>(core.Environment(), qon::MakeObject<EventSink>(core), states,
                                      filter);
  }
  std::string ItemsOf(const tessel::cProfileTree& protection) {
    core.tasks.AddProfile("Product", protection);
    core.Signals().OnStartup(false);
    std::vector<std::string> items;
    states->GetItems(items);
    std::string text;
    for (const std::string& item : items) text += (text.empty() ? "" : " ") + item;
    return text;
  }

  ListeningCore core;
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
};

TEST_F(ProtectionStateTest, ShowsWhatIsMostTelling) {
  const auto file = u"File_Monitoring", web = u"Web", mail = u"Mail", spam = u"Spam";
  const auto on = Task(mail, kRunning);
  const struct {
    Tasks tasks;
    std::string items;
  } cases[] = {
      {{}, "ProtectionNotInstalled"},
      {{Hidden(Task(file, kStopped))}, "ProtectionNotInstalled"},
      {{on, Task(file, kRunning)}, ""},
      {{Task(file, kStopped), Task(web, kStopped)}, "ProtectionNotRunning"},
      {{Task(file, kStopped), Task(web, kFailed)}, "ProtectionNotRunning TasksMalfunction"},
      {{on, Task(file, kStopped), Task(web, kStopped)}, "HighRiskTasksNotRunning"},
      {{on, Task(web, kStopped)}, "TasksNotRunning"},
      {{on, Task(file, kStopped), Task(web, kFailed)}, "TasksMalfunction"},
      {{on, Task(spam, kStopped)}, ""},
      {{on, Disabled(file), Disabled(web), Task(web, kStopped)}, "HighRiskTasksDisabled"},
      {{on, Disabled(web), Disabled(spam)}, "TasksDisabled"},
      {{on, Disabled(web, true)}, "TasksDisabled TasksDisabledByPolicy"},
      {{on, Disabled(spam, true)}, "NotImportantTasksDisabled"},
      {{on, Task(u"Group", kFaulty, {Task(web, kFailed)})}, "TasksMalfunction"},
      {{on, Task(u"Group", kFaulty, {Hidden(Task(web, kFailed))})}, ""},
      {{on, Task(u"Group", kRunning, {Task(web, kFailed)})}, ""},
  };
  const auto state = Create();
  state->AddNotImportantTask("Spam");
  state->AddNotImportantTask("File_Monitoring");  // always important
  for (const auto& [tasks, items] : cases) {
    EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, tasks)), items);
  }
}

TEST_F(ProtectionStateTest, SaysLittleOfTasksWhenProtectionItselfIsNotThere) {
  const auto state = Create();
  auto protection =
      Task(u"Protection", kStopped, {Task(u"Mail", kRunning), Disabled(u"Web", true)});
  protection.m_cfg.enabled = 0;
  EXPECT_EQ(ItemsOf(protection), "ProtectionDisabled TasksDisabledByPolicy");
  core.lifeCycle->isSelfDefenceAvailable = false;
  EXPECT_EQ(ItemsOf(protection), "ProtectionSafeMode TasksDisabledByPolicy");
  EXPECT_EQ(state->IsInterceptorAvailable(), 0);
  core.lifeCycle->isSelfDefenceAvailable = true;
  EXPECT_EQ(state->IsInterceptorAvailable(), 1);
}

struct OnlyWeb final : qon::Object<IProtectionTaskFilter> {
  result_t IsDisabledReported(const std::string& name) override { return name == "Web"; }
  result_t IsNotRunningReported(const std::string& name) override { return name == "Web"; }
};

TEST_F(ProtectionStateTest, LooksOnlyAtTheTasksThatTheProductNames) {
  const auto state = Create(qon::MakeObject<OnlyWeb>());
  const auto on = Task(u"Mail", kRunning);
  EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, {on, Disabled(u"Im"), Task(u"Spam", kFailed)})),
            "");
  EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, {on, Task(u"Web", kStopped)})),
            "TasksNotRunning");
}

// The life of a product, as the task manager tells it.
TEST_F(ProtectionStateTest, AnnouncesWhatTheTasksDo) {
  const auto state = Create();
  const struct {
    std::function<void(fake::TaskManager&)> act;
    std::vector<std::string> announced;
  } steps[] = {
      {[this](auto&) { core.Signals().OnStartup(false); },
       {"PRODUCT_STATE_CHANGED", " -> ProtectionNotRunning", "notifications",
        "report ProtectionNotRunning"}},
      {[](auto& tasks) { tasks.Start(); },
       {"PRODUCT_STATE_CHANGED", "ProtectionNotRunning -> TasksNotRunning", "notifications",
        "report TasksNotRunning", "PRODUCT_STATE_CHANGED", "TasksNotRunning -> ",
        "protection runs"}},
      {[](auto& tasks) { tasks.StopTask("File_Monitoring"); },
       {"PRODUCT_STATE_CHANGED", " -> HighRiskTasksNotRunning", "notifications",
        "report HighRiskTasksNotRunning"}},
      {[](auto& tasks) { tasks.StopTask("Web_Monitoring"); }, {}},
      {[](auto& tasks) { tasks.StartTask("File_Monitoring"); },
       {"PRODUCT_STATE_CHANGED", "HighRiskTasksNotRunning -> TasksNotRunning", "notifications",
        "report TasksNotRunning"}},
      {[](auto& tasks) { tasks.Finish("Web_Monitoring", tessel::kTaskFailed); },
       {"PRODUCT_STATE_CHANGED", "TasksNotRunning -> TasksMalfunction", "notifications",
        "report TasksMalfunction"}},
      {[](auto& tasks) { tasks.EnableProfile("Anti_Spam", false, true); },
       {"PRODUCT_STATE_CHANGED", "TasksMalfunction -> TasksDisabled,TasksMalfunction",
        "notifications", "report TasksDisabled"}},
      {[](auto& tasks) { tasks.EnableProfile("Protection", false, true); },
       {"PRODUCT_STATE_CHANGED", "TasksDisabled,TasksMalfunction -> ProtectionDisabled",
        "notifications", "report ProtectionDisabled"}},
      {[](auto& tasks) { tasks.StartTask("Scan_My_Computer"); }, {}},
  };
  for (const auto& step : steps) {
    step.act(core.tasks);
    EXPECT_EQ(core.Take(), step.announced) << "step " << &step - steps;
  }
}

// Has the task started while it is being looked at.
struct LateFilter final : qon::Object<IProtectionTaskFilter> {
  result_t IsNotRunningReported(const std::string&) override {
    onAsked();
    return 1;
  }
  std::function<void()> onAsked;
};

TEST_F(ProtectionStateTest, DoesNotGoBackToProfilesThatAreOutOfDate) {
  const auto filter = qon::MakeObject<LateFilter>();
  const auto state = Create(filter);
  const auto on = Task(u"Mail", kRunning);
  filter->onAsked = [&] {
    EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, {on, Task(u"Web", kRunning)})), "");
  };
  EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, {on, Task(u"Web", kStopped)})), "");
}

TEST_F(ProtectionStateTest, LeavesTheItemsUntilTheProfilesCanBeRead) {
  fake::StoppedClock clock;
  const auto state = Create();
  ItemsOf(Task(u"Protection", kRunning));
  core.Take();
  core.tasks.SetResult("GetProfileInfo Protection", qon::eNotReady);
  EXPECT_EQ(ItemsOf(Task(u"Protection", kRunning, {Task(u"Mail", kRunning)})),
            "ProtectionNotInstalled");
  EXPECT_THAT(core.Take(), IsEmpty());
  core.tasks.SetResult("GetProfileInfo Protection", qon::sOk);
  clock.Advance(1000);
  EXPECT_THAT(core.Take(), testing::Contains("protection runs"));
}

}  // namespace
}  // namespace bl
