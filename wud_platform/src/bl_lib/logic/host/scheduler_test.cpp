/*
 * Tests the scheduler component with a clock that moves only when told to and with a task manager
 * whose events can be saved and loaded. Product stands for one run of the product, and
 * SchedulerTest::Restart() carries the saved events from one run into the next. Setting the clock
 * does not tell the component about it: tests that need FollowClock() send the system time message
 * themselves. Fired events gather in a list that TakeEvents() empties, so each check sees what
 * came since the last one.
 */
#include "scheduler.h"

#include <gmock/gmock.h>

#include <atomic>
#include <optional>
#include <thread>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/schedule.h"
#include "platform/testing/clock.h"
#include "qon/datetime.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// In milliseconds, as Advance() takes them.
constexpr std::uint64_t kMinute = 60'000;
constexpr std::uint64_t kDay = 24 * 60 * kMinute;

constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;
// In units of file time, as SetTime() takes them: 86,400,000 ms times 10,000.
constexpr std::uint64_t kFileTimeDay = kDay * 10'000;

// The members exist before the constructor's body runs, so the scheduler already listens when
// OnStartup is sent. Saved events are loaded and the list is connected before that, so that
// nothing overdue is missed.
struct Product {
  explicit Product(const std::string& saved) {
    if (!saved.empty()) core.tasks.Load(saved);
    core.tasks.SetCore(core.Core());
    core.Signals().OnScheduledEvent.Connect([this](std::uint32_t id) { events.push_back(id); });
    core.Signals().OnStartup(false);
  }

  std::vector<std::uint32_t> events;
  TestCore core;
  // Must follow the core, from whose environment it is made; it is also destroyed before it.
  const qon::objptr_t<Scheduler> scheduler = MakeLogic<Scheduler>(core.Environment());
};

struct SchedulerTest : ::testing::Test {
  // The machine is switched off, and on again at the given time.
  void Restart(std::uint64_t time) {
    // The events are saved after the stop and before the core is gone. The clock changes while no
    // product exists, so the next one has no chance to notice the jump.
    product->core.Signals().OnStop();
    product->core.tasks.SetCore(nullptr);
    const std::string saved = product->core.tasks.Save();
    product.reset();
    clock.SetTime(time);
    product.emplace(saved);
  }
  std::vector<std::uint32_t> TakeEvents() { return std::exchange(product->events, {}); }
  Scheduler& scheduler() { return *product->scheduler; }

  // Comes before the product, which needs the time from its start.
  fake::StoppedClock clock;
  std::optional<Product> product{""};
};

TEST_F(SchedulerTest, MakesIdsOfNames) {
  // Saved events are found again by these ids, so another way to compute them would cut names off
  // from their events.
  EXPECT_EQ(scheduler().MakeScheduleId("abc"), 0xCA6598D0u);
  EXPECT_EQ(scheduler().MakeScheduleId(""), 0u);
}

TEST_F(SchedulerTest, FiresWhatIsDue) {
  EXPECT_EQ(
      scheduler().SetSimpleSchedule(1, {.delay = 60, .value = 5, .name = "Once", .flag = true}),
      qon::sOk);
  EXPECT_EQ(scheduler().SetSimpleSchedule(2, {.period = 60, .delay = 120, .name = "Often"}),
            qon::sOk);
  tessel::cSimpleSchedule stored;
  EXPECT_EQ(scheduler().GetSchedule(1, stored), qon::sOk);
  EXPECT_EQ(stored.name, u"Once");
  EXPECT_EQ(stored.value, 5u);
  EXPECT_EQ(stored.flag, 1u);
  // The delay of 60 seconds is 60,000 ms or 600,000,000 units of file time.
  EXPECT_EQ(qon::datetime::RebaseTime({stored.firstRunTime}), kNow + kMinute * 10'000);

  clock.Advance(kMinute - 1);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  // This reaches 180 seconds: the single event was due at 60, the repeated one at 120 and at 180.
  clock.Advance(2 * kMinute + 1);
  EXPECT_THAT(TakeEvents(), ElementsAre(1, 2, 2));
  // A single event is gone once it has fired, while the repeated one stays until it is deleted.
  EXPECT_EQ(scheduler().GetSchedule(1, {}), qon::eNotFound);
  EXPECT_EQ(scheduler().GetSchedule(2, {}), qon::sOk);
  EXPECT_EQ(scheduler().DeleteSchedule(2), qon::sOk);
  EXPECT_EQ(scheduler().DeleteSchedule(2), qon::eNotFound);
}

TEST_F(SchedulerTest, SchedulesSurviveARestartAndAWrongClockAndFireOnce) {
  const struct {
    const char* clock;
    std::uint64_t time;
    std::uint64_t wait;  // until the event is due; 0: it is overdue
  } cases[] = {{"right", kNow, 60 * kMinute},
               {"a day behind", kNow - kFileTimeDay, kDay + 60 * kMinute},
               {"a year ahead", kNow + 365 * kFileTimeDay, 0}};
  for (const auto& c : cases) {
    for (const bool restarts : {false, true}) {
      SCOPED_TRACE(std::string(c.clock) + (restarts ? ", restarted" : ""));
      clock.SetTime(kNow);
      scheduler().SetSimpleSchedule(1, {.delay = 3600, .name = "Once", .flag = true});
      restarts ? Restart(c.time) : clock.SetTime(c.time);
      // The first check comes a millisecond before the event is due. For an overdue event time
      // stands still until the step below.
      if (c.wait > 0) clock.Advance(c.wait - 1);
      EXPECT_THAT(TakeEvents(), IsEmpty());
      clock.Advance(1);
      EXPECT_THAT(TakeEvents(), ElementsAre(1));
      // A second restart shows that the firing was saved too: in two more days the event does not
      // come again.
      Restart(c.time);
      clock.Advance(2 * kDay);
      EXPECT_THAT(TakeEvents(), IsEmpty());
    }
  }
}

// What happens every hour must not stop for as long as the clock was ahead.
TEST_F(SchedulerTest, PeriodsGoOnWhenTheClockIsSetRight) {
  for (const bool restarts : {false, true}) {
    SCOPED_TRACE(restarts);
    clock.SetTime(kNow);
    scheduler().SetSimpleSchedule(1, {.period = 3600, .delay = 3600, .name = "Hourly"});
    // A year ahead the first run is overdue and fires, which puts the next one an hour later in
    // that wrong year.
    clock.SetTime(kNow + 365 * kFileTimeDay);
    clock.Advance(1);
    EXPECT_THAT(TakeEvents(), ElementsAre(1));
    restarts ? Restart(kNow) : clock.SetTime(kNow);
    // No time message is sent and the component is not asked for the schedule, so the task manager
    // itself has to get over the jump. Two hours bring one run.
    clock.Advance(120 * kMinute);
    EXPECT_THAT(TakeEvents(), ElementsAre(1, 1));
  }
}

// Also what was set before the product's last start, and what runs once.
TEST_F(SchedulerTest, KeepsDelaysWhenTheClockIsSetRight) {
  constexpr std::uint64_t kAhead = kNow + 3650 * kFileTimeDay;
  for (const bool restarts : {false, true}) {
    SCOPED_TRACE(restarts);
    clock.SetTime(kAhead);
    scheduler().SetSimpleSchedule(1, {.delay = 3600, .name = "Once", .flag = true});
    scheduler().SetSimpleSchedule(2, {.period = 3600, .delay = 5400, .name = "Hourly"});
    tessel::cTaskSchedule task;
    task.mode = tessel::ScheduleMode::kTimetable;
    task.type = tessel::ScheduleType::kOnce;
    // This record counts in seconds, so event 3 is due after two hours.
    task.firstRun = qon::FileTimeToUnixSeconds(kAhead) + 7200;
    scheduler().SetSchedule(3, task, "Task");
    if (restarts) Restart(kAhead);
    // After a restart the component knows no schedules. Asking for them enters them in m_clocks
    // with the clock that is still ahead; otherwise FollowClock() would pass them over.
    for (std::uint32_t id : {1, 2, 3}) EXPECT_EQ(scheduler().GetSchedule(id, {}), qon::sOk);

    clock.SetTime(kNow);
    product->core.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
    clock.Advance(60 * kMinute - 1);
    EXPECT_THAT(TakeEvents(), IsEmpty());
    // The time reached is a millisecond short of 151 minutes. Event 1 is due at 60, 2 at 90, 3 at
    // 120, and 2 again at 150.
    clock.Advance(91 * kMinute);
    EXPECT_THAT(TakeEvents(), ElementsAre(1, 2, 3, 2));
    // The repeated event would otherwise fire in the next pass, when the clock is set ahead again.
    scheduler().DeleteSchedule(2);
  }
}

TEST_F(SchedulerTest, GoesOnWhenTheClockWasSetRightWhileTheProductWasOff) {
  clock.SetTime(kNow + 3650 * kFileTimeDay);
  scheduler().SetSimpleSchedule(1, {.period = 3600, .delay = 7200, .name = "Hourly"});
  Restart(kNow);
  // This first question sets off CheckEarlierSchedule(). The wait is ten years and two hours, far
  // more than a period and an hour, so the event is put one period from now and fires after 60
  // minutes, not 120.
  EXPECT_EQ(scheduler().GetSchedule(1, {}), qon::sOk);
  clock.Advance(60 * kMinute);
  EXPECT_THAT(TakeEvents(), ElementsAre(1));
}

TEST_F(SchedulerTest, KeepsDelaysWhenTheSchedulerIsBusyAsTheClockIsSetRight) {
  clock.SetTime(kNow + 3650 * kFileTimeDay);
  scheduler().SetSimpleSchedule(1, {.delay = 3600, .name = "Once", .flag = true});
  product->core.Signals().OnStop();  // it forgets the service that it knows
  // FollowClock() now fails and has to be repeated. The event still fires after exactly an hour,
  // as the lead comes from the difference of the clocks and not from the time of the retry.
  product->core.tasks.SetResult("GetService scheduler", qon::eNotReady);
  clock.SetTime(kNow);
  product->core.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
  product->core.tasks.SetResult("GetService scheduler", 0);
  clock.Advance(60 * kMinute);
  EXPECT_THAT(TakeEvents(), ElementsAre(1));
}

// Lets a move and a deletion of the same event run against each other. A move that has read the
// event before the deletion must not set it again afterwards.
TEST_F(SchedulerTest, MovesNothingThatIsDeletedMeanwhile) {
  constexpr int kRounds = 2000;
  std::atomic<int> begun{0}, done{0};
  const auto wait = [](const std::atomic<int>& reached, int round) {
    while (reached != round) std::this_thread::yield();
  };
  std::jthread mover([&] {
    for (int round = 1; round <= kRounds; ++round) {
      // Both threads go round by round: the mover starts when the event is set and the clock is
      // back, and the main thread checks when the mover is done.
      wait(begun, round);
      product->core.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
      done = round;
    }
  });
  int left = 0;
  for (int round = 1; round <= kRounds; ++round) {
    clock.SetTime(kNow + kFileTimeDay);
    scheduler().SetSimpleSchedule(1, {.delay = 3600, .name = "Once", .flag = true});
    clock.SetTime(kNow);
    begun = round;
    // Up to 19 calls delay the deletion by a different amount from round to round, so that it
    // meets the move at different points.
    for (int i = 0; i < round % 20; ++i) scheduler().GetSchedule(1, {});
    scheduler().DeleteSchedule(1);
    // Without this wait a late move could bring the event back after the check.
    wait(done, round);
    left += scheduler().GetSchedule(1, {}) != qon::eNotFound;
  }
  EXPECT_EQ(left, 0);
}

TEST_F(SchedulerTest, WaitsForTheProductWithWhatIsDue) {
  scheduler().SetSimpleSchedule(1, {.period = 60, .delay = 60, .name = "Often"});
  product->core.tasks.SetCore(nullptr);
  clock.Advance(10 * kMinute);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  product->core.tasks.SetCore(product->core.Core());
  clock.Advance(1);
  // Ten runs came due while there was no core to take them, but only one event follows.
  EXPECT_THAT(TakeEvents(), ElementsAre(1));
}

TEST_F(SchedulerTest, SetsAndFiresNothingWhileTheProductStops) {
  scheduler().SetSimpleSchedule(1, {.delay = 60, .name = "Once", .flag = true});
  product->core.lifeCycle->isStopping = true;
  // The answer is no error, but nothing is stored, as the question below shows.
  EXPECT_EQ(scheduler().SetSimpleSchedule(2, {.delay = 60, .name = "Late", .flag = true}),
            qon::sFalse);
  EXPECT_EQ(scheduler().SetSchedule(2, tessel::cTaskSchedule(), nullptr), qon::sFalse);
  EXPECT_EQ(scheduler().GetSchedule(2, {}), qon::eNotFound);
  EXPECT_EQ(scheduler().GetSchedule(1, {}), qon::sOk);
  clock.Advance(kMinute);
  // The event set before the stop is still there, and yet no signal is sent for it.
  EXPECT_THAT(TakeEvents(), IsEmpty());
}

TEST_F(SchedulerTest, SwitchesTheSchedulerAndItsInterval) {
  scheduler().SetSimpleSchedule(1, {.delay = 60, .name = "Once", .flag = true});
  EXPECT_EQ(scheduler().EnableScheduler(false), qon::sOk);
  clock.Advance(kMinute);
  EXPECT_THAT(TakeEvents(), IsEmpty());
  EXPECT_EQ(scheduler().EnableScheduler(true), qon::sOk);
  // The event came due while the scheduler was off. It is not lost and fires with the next step.
  clock.Advance(1);
  EXPECT_THAT(TakeEvents(), ElementsAre(1));
  EXPECT_EQ(scheduler().SetCheckInterval(60'000), qon::sOk);
  EXPECT_EQ(scheduler().GetCheckInterval(), 60'000u);
}

TEST(Scheduler, KeepsWhatIsRefusedUntilItIsTaken) {
  fake::StoppedClock clock;
  TestCore core;
  core.tasks.SetCore(core.Core());
  const auto scheduler = MakeLogic<Scheduler>(core.Environment());
  // Set while the service is still there, so that the deletion further down concerns an event
  // which the scheduler really has.
  scheduler->SetSimpleSchedule(4, {.period = 60, .delay = 600, .name = "Old"});
  core.Signals().OnStop();  // it forgets the service that it knows
  core.tasks.SetResult("GetService scheduler", qon::eNotReady);
  // With no service to ask, the interval reads as 0.
  EXPECT_EQ(scheduler->GetCheckInterval(), 0u);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to get tessel scheduler"));

  EXPECT_EQ(
      scheduler->SetSimpleSchedule(1, {.delay = 60, .value = 5, .name = "Once", .flag = true}),
      qon::sOk);
  EXPECT_EQ(scheduler->SetSimpleSchedule(2, {.delay = 60, .name = "Deleted", .flag = true}),
            qon::sOk);
  EXPECT_EQ(scheduler->SetSimpleSchedule(3, {.delay = 60, .name = "First", .flag = true}),
            qon::sOk);
  // The later wish replaces the one just refused, so only this one may arrive in the end.
  EXPECT_EQ(scheduler->SetSimpleSchedule(3, {.delay = 90, .name = "Anew", .flag = true}), qon::sOk);
  // sOk and not eNotFound: the scheduler could not be asked, and the deletion is kept.
  EXPECT_EQ(scheduler->DeleteSchedule(2), qon::sOk);
  scheduler->DeleteSchedule(4);
  scheduler->SetCheckInterval(5'000);
  tessel::cSimpleSchedule kept;
  // Answered from the kept wish, as the service is still out of reach.
  EXPECT_EQ(scheduler->GetSchedule(1, kept), qon::sOk);
  EXPECT_EQ(kept.value, 5u);
  EXPECT_EQ(scheduler->GetSchedule(2, {}), qon::eNotFound);

  core.tasks.SetResult("GetService scheduler", 0);
  // Time for the repeated steps to run, now that the service can be had again.
  clock.Advance(2'000);
  EXPECT_EQ(scheduler->GetSchedule(1, {}), qon::sOk);
  EXPECT_EQ(scheduler->GetSchedule(3, kept), qon::sOk);
  EXPECT_EQ(kept.name, u"Anew");
  EXPECT_EQ(scheduler->GetCheckInterval(), 5'000u);
  // Event 2 never got to the scheduler, so its deletion finds nothing and counts as done; event 4
  // was there and is gone now.
  for (const std::uint32_t id : {2, 4}) EXPECT_EQ(scheduler->GetSchedule(id, {}), qon::eNotFound);
}

TEST(Scheduler, UsesTheHostsServicesFromStartToStop) {
  TestCore core;
  // Drops the calls made while the core was set up.
  core.calls->Take();
  const auto scheduler = MakeLogic<Scheduler>(core.Environment());
  core.Signals().OnStartup(false);
  core.Signals().OnStop();
  // The service goes back before the support stops, which is the order that OnStop() keeps.
  EXPECT_THAT(core.calls->Take(), ElementsAre("SchedulingSupport Start", "GetService scheduler",
                                              "ReleaseService", "SchedulingSupport Stop"));

  // Without this service the constructor throws, so the product learns of the lack at once and not
  // at the start.
  core.Remove<qon::ISchedulingSupport>();
  EXPECT_THROW(MakeLogic<Scheduler>(core.Environment()), qon::ResultCodeException);
}

}  // namespace
}  // namespace bl
