#include "platform/testing/task_manager.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/scheduler.h"
#include "platform/tessel/structure.h"
#include "platform/testing/clock.h"
#include "qon/datetime.h"

namespace tessel {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The module as the task manager sees it.
struct Core : Object, ILegacyBlService {
  ILegacyBlService* GetBlService() override { return this; }

  result_t SetSettings(qon::RecordRef settings) override {
    Assign(product, settings);
    return ++settingsCalls, 0;
  }
  result_t GetSettings(qon::RecordRef settings) override { return Assign(settings, product); }
  result_t CustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t,
                             enCustomizeSettingsDirection direction, std::uint32_t*) override {
    if (customize) customize(profile, settings, direction);
    return 0;
  }
  result_t AskAction(const cProfileBase* profile, std::uint32_t action, qon::RecordRef info,
                     std::uint64_t*, std::uint32_t*) override {
    if (!profile) return kNotHandled;
    questions.push_back(action);
    return profile->name == refused ? qon::eCancelled : 0;
  }

  cProductSettings product;
  int settingsCalls = 0;
  std::function<void(const std::string&, qon::RecordRef, enCustomizeSettingsDirection)> customize;
  std::u16string refused;
  std::vector<std::uint32_t> questions;
};

struct TaskManager : testing::Test {
  // The states that were told of a task since the last time, in their order.
  std::vector<std::uint32_t> States(std::u16string_view name) {
    std::vector<std::uint32_t> states;
    for (const fake::SentMessage& message : tessel.Messages(kTaskMessageClass)) {
      const auto* profile = message.As<cProfileBase>();
      if (profile->name == name && message.messageId == kTaskStateChanged) {
        states.push_back(profile->state);
      }
    }
    tessel.Forget();
    return states;
  }

  fake::StoppedClock clock;
  fake::Tessel tessel;
  fake::TaskManager tasks{tessel};
  Core core;
};

TEST_F(TaskManager, StartsProtectionWithItsChildren) {
  EXPECT_EQ(tasks.State("File_Monitoring"), kTaskAwaitsStart);
  EXPECT_EQ(tasks.Start(), 0);
  EXPECT_EQ(tasks.State("Protection"), kTaskRunning);
  EXPECT_EQ(tasks.State("Firewall"), kTaskRunning);
  EXPECT_EQ(tasks.State("Scan_My_Computer"), kTaskNeverRan);
  EXPECT_THAT(States(u"Protection"), ElementsAre(kTaskStarting, kTaskRunning));
}

TEST_F(TaskManager, OneChildOfProtectionFails) {
  tasks.FailTask("Web_Monitoring", qon::eNotReady);
  tasks.Start();
  EXPECT_EQ(tasks.State("Protection"), kTaskRunningFaulty);
  EXPECT_EQ(tasks.Profile("Web_Monitoring").lastError, qon::Code(0x80000063));
}

TEST_F(TaskManager, AsksTheModuleBeforeATaskStarts) {
  core.refused = u"Updater";
  tasks.SetCore(&core);
  EXPECT_EQ(tasks.SetProfileState("Updater", TaskRequest::kStart), qon::eCancelled);
  EXPECT_THAT(core.questions, ElementsAre(kPreprocessStartTask));
  const auto messages = tessel.Messages(kTaskMessageClass);
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].messageId, kTaskCannotRun);
  EXPECT_EQ(messages[0].As<cProfileBase>()->lastError, qon::eCancelled);
}

TEST_F(TaskManager, MayAskAboutAStartOnlyOnceItHasAnswered) {
  tasks.SetCore(&core);
  tasks.AskAfterAnswer();
  EXPECT_LT(tasks.SetProfileState("Nothing", TaskRequest::kStart), 0);
  EXPECT_EQ(tasks.SetProfileState("Updater", TaskRequest::kStart), 0);
  EXPECT_THAT(core.questions, IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(core.questions, ElementsAre(kPreprocessStartTask));
  EXPECT_EQ(tasks.State("Updater"), kTaskRunning);
}

TEST_F(TaskManager, MayEndItsTasksWhenTheModuleSaysThatItStops) {
  tasks.Start();
  tessel.Send(kProductClass, kProductGoingToStop);
  EXPECT_EQ(tasks.State("Firewall"), kTaskRunning);
  tasks.EndTasksAtStop(kTaskFailed);
  tessel.Send(kProductClass, kProductGoingToStop);
  EXPECT_THAT(States(u"Firewall"), ElementsAre(kTaskStarting, kTaskRunning, kTaskFailed));
}

TEST_F(TaskManager, GoesThroughTheStatesOfATask) {
  std::uint32_t taskId = 0;
  tasks.SetProfileState("Updater", TaskRequest::kStart, nullptr, 0, &taskId);
  tasks.SetProfileState("Updater", TaskRequest::kPause);
  tasks.SetTaskState(taskId, TaskRequest::kStart);
  clock.Advance(5000);
  tasks.Finish("Updater");
  EXPECT_THAT(States(u"Updater"),
              ElementsAre(kTaskStarting, kTaskRunning, kTaskPausing, kTaskPaused, kTaskResuming,
                          kTaskRunning, kTaskCompleted));
  EXPECT_EQ(tasks.Profile("updater").m_nRuntimeId, kNoTask);

  cTaskStatistics statistics;
  EXPECT_EQ(tasks.GetTaskInfo(taskId, statistics), 0);
  EXPECT_EQ(statistics.finishTime - statistics.startTime, 5u);

  tasks.SetProfileState("Updater", TaskRequest::kStart);
  tasks.SetProfileState("Updater", TaskRequest::kStop);
  EXPECT_THAT(States(u"Updater"),
              ElementsAre(kTaskStarting, kTaskRunning, kTaskStopping, kTaskStopped));
}

TEST_F(TaskManager, GuardsRunWhileTheyAreEnabled) {
  tasks.EnableProfile("Mail_Monitoring", false, true);
  EXPECT_THAT(States(u"Mail_Monitoring"), ElementsAre(kTaskDisabled));
  tasks.Start();
  tasks.EnableProfile("Protection", false, true);
  EXPECT_EQ(tasks.State("Protection"), kTaskDisabled);
  EXPECT_EQ(tasks.State("File_Monitoring"), kTaskStopped);
  EXPECT_EQ(tasks.SetProfileState("Protection", TaskRequest::kStart), qon::eProhibited);
  tasks.EnableProfile("Protection", true, true);
  EXPECT_EQ(tasks.State("File_Monitoring"), kTaskRunning);
}

TEST_F(TaskManager, RecordsSayWhichPartOfAProfileIsMeant) {
  cProductSettings settings;
  cBLBaseSettings base;
  cProfileTree tree;
  cCfg configuration;
  cTaskSchedule schedule;
  for (qon::RecordRef record :
       std::initializer_list<qon::RecordRef>{settings, base, tree, configuration, schedule}) {
    EXPECT_EQ(tasks.GetProfileInfo(u"PRODUCT", record), 0) << record.Type()->name;
  }
  EXPECT_EQ(tree.children.at(0).name, u"Protection");
  EXPECT_EQ(tree.children.at(0).children.at(0).name, u"File_Monitoring");

  // What the caller gets is his.
  configuration.m_settings.As<cProductSettings>()->InitMode = 1;
  tasks.GetProfileInfo("Product", settings);
  EXPECT_EQ(settings.InitMode, 0u);

  EXPECT_EQ(tasks.GetProfileInfo("Protection", settings), qon::eInvalidType);
  EXPECT_EQ(tasks.GetProfileInfo("Nothing", settings), qon::Code(0x800000C5));
  tasks.SetResult("GetProfileInfo Product", qon::eAccessDenied);
  EXPECT_EQ(tasks.GetProfileInfo("Product", settings), qon::eAccessDenied);
}

TEST_F(TaskManager, StoredSettingsComeBackToTheModule) {
  tasks.SetCore(&core);
  EXPECT_EQ(core.settingsCalls, 1);

  core.customize = [](const std::string&, qon::RecordRef settings, auto direction) {
    if (direction == kSettingsStored) settings.As<cBLBaseSettings>()->InitMode = 0;
  };
  cBLBaseSettings changed;
  changed.EnableSelfProtection = 0;
  changed.InitMode = BL_INITMODE_INIT;
  tasks.SetProfileInfo("Product", changed);
  EXPECT_EQ(core.settingsCalls, 2);
  EXPECT_EQ(core.product.EnableSelfProtection, 0u);
  EXPECT_EQ(core.product.InitMode, 0u);

  // The other way round the module only says that something has changed.
  core.product.HypervisorAllowed = 0;
  tessel.Send(kSettingsChangedClass, kSettingsChanged);
  tasks.GetProfileInfo("Product", changed);
  EXPECT_EQ(changed.HypervisorAllowed, 0u);
  EXPECT_EQ(core.settingsCalls, 2);
}

TEST_F(TaskManager, ATaskRunsWithTheSettingsThatItStartedWith) {
  tasks.SetCore(&core);
  core.customize = [](const std::string&, qon::RecordRef settings, auto direction) {
    if (auto* scan = settings.As<cODSSettings>(); scan && direction == kSettingsToTask) {
      scan->AllowAbs = 0;
    }
  };
  std::uint32_t taskId = 0;
  tasks.SetProfileState("Scan_Qscan", TaskRequest::kStart, nullptr, 0, &taskId);
  cODSSettings settings;
  tasks.GetTaskInfo(taskId, settings);
  EXPECT_EQ(settings.AllowAbs, 0u);
  tasks.GetProfileInfo("Scan_Qscan", settings);
  EXPECT_EQ(settings.AllowAbs, 1u);

  settings.questionMode = 1;
  tasks.SetProfileInfo("Scan_Qscan", settings, nullptr, /*keepTask=*/true);
  tasks.GetTaskInfo(taskId, settings);
  EXPECT_EQ(settings.questionMode, 4u);

  tasks.GetSettingsByLevel("Scan_Qscan", kSettingsRecommended, false, settings);
  EXPECT_EQ(settings.questionMode, 4u);
}

TEST_F(TaskManager, SchedulesStartTasks) {
  tasks.SetCore(&core);
  cTaskSchedule schedule;
  schedule.mode = ScheduleMode::kTimetable;
  schedule.type = ScheduleType::kHours;
  schedule.hours = 2;
  tasks.SetProfileInfo("Updater", schedule);
  clock.Advance(2 * 3600 * 1000 - 1);
  EXPECT_EQ(tasks.State("Updater"), kTaskNeverRan);
  clock.Advance(1);
  EXPECT_EQ(tasks.State("Updater"), kTaskRunning);
  EXPECT_THAT(core.questions, ElementsAre(kPreprocessScheduledEvent, kPreprocessStartTask));

  tasks.Finish("Updater");
  core.refused = u"Updater";
  clock.Advance(2 * 3600 * 1000);
  EXPECT_EQ(tasks.State("Updater"), kTaskCompleted);

  // The same schedule again changes nothing.
  tessel.Forget();
  tasks.GetProfileInfo("Updater", schedule);
  tasks.SetProfileInfo("Updater", schedule);
  EXPECT_THAT(tessel.Messages(), IsEmpty());
}

TEST_F(TaskManager, SchedulesKeepTheirTimeOfDayThroughRestartsAndAWrongClock) {
  using qon::in_file_time::kSecond;
  constexpr std::uint64_t kDay = 86400 * kSecond;
  const std::uint64_t threeOClock = 150'000 * kDay + 3 * 3600 * kSecond;
  clock.SetTime(threeOClock + 365 * kDay - 3600 * kSecond);  // a year ahead
  tasks.SetCore(&core);
  cTaskSchedule daily;
  daily.mode = ScheduleMode::kTimetable;
  daily.type = ScheduleType::kDays;
  daily.days = 1;
  daily.firstRun = static_cast<std::uint32_t>((threeOClock / kSecond) - 11644473600);
  tasks.SetProfileInfo("Updater", daily);

  clock.SetTime(threeOClock + 10 * kDay - 3600 * kSecond);
  clock.Advance(3600 * 1000 - 1);
  EXPECT_EQ(tasks.State("Updater"), kTaskNeverRan);
  clock.Advance(1);
  EXPECT_EQ(tasks.State("Updater"), kTaskRunning);
  tasks.Finish("Updater");

  // Three o'clock passes while the product does not run.
  for (const std::uint32_t runMissed : {0, 1}) {
    SCOPED_TRACE(runMissed);
    clock.SetTime(threeOClock + 10 * kDay + 3600 * kSecond);
    daily.runMissed = runMissed;
    daily.firstRun += 86400;
    tasks.SetProfileInfo("Updater", daily);
    clock.Advance(1);
    tasks.Finish("Updater");
    const std::string saved = tasks.Save();
    clock.SetTime(threeOClock + 13 * kDay + 3600 * kSecond);
    fake::TaskManager next{tessel};
    ASSERT_EQ(next.Load(saved), 0);
    next.SetCore(&core);
    clock.Advance(1);
    EXPECT_EQ(next.State("Updater"), runMissed ? kTaskRunning : kTaskNeverRan);
  }
}

// A type that only the module knows, and that goes with it.
struct ModuleSettings {
  static constexpr qon::SerialId serid = 0x0E570020;
  std::uint32_t value = 0;
  QON_FIELDS(ModuleSettings, value)
};
QON_RECORD(ModuleSettings)

TEST_F(TaskManager, KeepsProfilesOverARestart) {
  ModuleSettings settings;
  settings.value = 7;
  tasks.SetProfileInfo("Hips", settings);
  tasks.EnableProfile("SW2", false, /*store=*/false);
  tasks.EnableProfile("Anti_Spam", false, /*store=*/true);
  tasks.SetCore(nullptr);
  const std::string saved = tasks.Save();

  fake::TaskManager next(tessel);
  EXPECT_LT(next.Load(saved.substr(0, saved.size() / 2)), 0);
  EXPECT_EQ(next.State("Anti_Spam"), kTaskAwaitsStart);
  ASSERT_EQ(next.Load(saved), 0);
  settings.value = 0;
  EXPECT_EQ(next.GetProfileInfo("Hips", settings), 0);
  EXPECT_EQ(settings.value, 7u);
  next.Start();
  EXPECT_EQ(next.State("SW2"), kTaskRunning);
  EXPECT_EQ(next.State("Anti_Spam"), kTaskNeverRan);
}

TEST_F(TaskManager, TasksAreAsBeforeAStartWhenTheProductHasEnded) {
  tasks.SetCore(&core);
  tasks.Start();
  tasks.StartTask("Updater");
  tasks.EnableProfile("SW2", false, /*store=*/false);
  tasks.SetCore(nullptr);
  EXPECT_EQ(tasks.State("Protection"), kTaskAwaitsStart);
  EXPECT_EQ(tasks.State("SW2"), kTaskAwaitsStart);
  EXPECT_EQ(tasks.State("Updater"), kTaskNeverRan);
  cProductSettings settings;
  EXPECT_EQ(tasks.GetProfileInfo("Product", settings), 0);
}

TEST_F(TaskManager, QuestionsGoToTheUserWhenTheModuleHasNoAnswer) {
  tasks.SetCore(&core);
  cBLBaseSettings request;
  EXPECT_EQ(tasks.AskAction(0, kAskServiceRestart, request), 2);
  tasks.SetAnswer(kAskServiceRestart, [](qon::RecordRef record) {
    record.As<cBLBaseSettings>()->InitMode = 5;
    return 0;
  });
  EXPECT_EQ(tasks.AskAction(0, kAskServiceRestart, request), 0);
  EXPECT_EQ(request.InitMode, 5u);
}

TEST_F(TaskManager, ProfilesAreClonedAndDeleted) {
  cProfileBase clone;
  clone.name = u"Backup$Scan";
  EXPECT_EQ(tasks.CloneProfile("Scan_Objects", clone, 0, nullptr), 0);
  EXPECT_NE(clone.m_cfg.m_settings.As<cODSSettings>(), nullptr);
  EXPECT_EQ(tasks.Profile("Backup$Scan").type, u"ods");
  EXPECT_EQ(tasks.DeleteProfile("Backup$Scan", 0), 0);
  EXPECT_LT(tasks.GetProfileInfo("Backup$Scan", clone), 0);
}

TEST_F(TaskManager, SchedulerSendsMessagesWhenTheirTimeHasCome) {
  Object* service = nullptr;
  ASSERT_EQ(tasks.GetService(nullptr, "scheduler", &service), 0);
  auto& scheduler = static_cast<IScheduler&>(*service);

  cSimpleSchedule simple;
  simple.firstRunTime =
      qon::FileTimeToDatetime(fake::StoppedClock::kDefaultTime + 10 * 10000000).value;
  simple.period = 60;
  scheduler.SetSchedule(kScheduleClass, 1, simple);
  cTaskSchedule once;
  once.type = ScheduleType::kOnce;
  once.firstRun = fake::StoppedClock::kDefaultTime / 10000000 - 11644473600 + 30;
  scheduler.SetSchedule(kScheduleClass, 2, once);

  const auto ids = [this] {
    std::vector<std::uint32_t> sent;
    for (const auto& message : tessel.Messages(kScheduleClass)) sent.push_back(message.messageId);
    tessel.Forget();
    return sent;
  };
  clock.Advance(9999);
  EXPECT_THAT(ids(), IsEmpty());
  clock.Advance(61000);
  EXPECT_THAT(ids(), ElementsAre(1, 2, 1));
  EXPECT_EQ(scheduler.GetSchedule(kScheduleClass, 1, {}), 0);
  EXPECT_EQ(scheduler.GetSchedule(kScheduleClass, 2, {}), qon::Code(0x800000C5));

  SetValue(scheduler, IScheduler::kEnabled, std::uint32_t{0});
  clock.Advance(180000);
  EXPECT_THAT(ids(), IsEmpty());
  SetValue(scheduler, IScheduler::kEnabled, std::uint32_t{1});
  clock.Advance(1);
  EXPECT_THAT(ids(), ElementsAre(1));  // made up for once
  EXPECT_EQ(scheduler.DeleteSchedule(kScheduleClass, 1), 0);
  clock.Advance(180000);
  EXPECT_THAT(ids(), IsEmpty());
}

// Messages about one task arrive in the order of its changes, whoever causes them.
TEST(TaskManagerThreads, MessagesComeInTheOrderOfTheChanges) {
  struct Receiver : IMessageReceiver {
    result_t OnMessage(const Message& message) override {
      const auto* profile = message.As<cProfileBase>();
      const bool isNext = profile->state == kTaskStarting  ? (last & kTaskStateAlive) == 0
                          : profile->state == kTaskRunning ? last == kTaskStarting
                                                           : true;
      EXPECT_TRUE(isNext) << last << " to " << profile->state;
      last = profile->state;
      return 0;
    }
    std::uint32_t last = 0;
  } receiver;
  fake::Tessel tessel;
  tessel.Remember(false);
  tessel.Root().RegisterReceiver(nullptr, kTaskMessageClass, ReceiverKind::kOrdinary, &receiver);
  fake::TaskManager tasks(tessel);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int k = 0; k < 100; ++k) {
        tasks.SetProfileState("Updater", TaskRequest::kStart);
        tasks.SetProfileState("Updater", TaskRequest::kStop);
      }
    });
  }
}

}  // namespace
}  // namespace tessel
