// Sixty days of updates through the whole product: they succeed, bring nothing new, fail, are cut
// off by restarts and refused for a rollback.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/testing/network_cost.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::IsEmpty;
using ::testing::Not;

using qon::in_file_time::kMinute;

// Hourly steps of a stopped clock carry the product through days of life, and the tests compare
// what it did with fixed lists. The constructor puts the updater on its automatic schedule and
// starts the product; Live then moves time and passes a running update to EndUpdate, which ends it
// with the wanted outcome. Two listeners connected in Start fill pauses and verdicts, while Live
// itself collects the balloons. These lists grow until a test clears them, so a check covers all
// that came since the last clear.
class Updates : public ::testing::Test {
 protected:
  // Success and nothing new both complete the task; only success brings new databases first. A
  // restart leaves the task unfinished and unloads the product instead.
  enum class Outcome { kSuccess, kNothingNew, kFailure, kRestart };

  Updates() {
    product.tracer->SetLevel(0);
    product.tessel.Remember(false);
    Start();
    tessel::cTaskSchedule schedule;
    schedule.mode = tessel::ScheduleMode::kAutomatic;
    product.tasks.SetProfileInfo("Updater", schedule);
  }

  // Runs once for each life of the product. The signals belong to the loaded core, so they are
  // connected after Load and before the tasks start; otherwise an early update would go unseen.
  void Start() {
    ++starts;
    ASSERT_EQ(product.Load(), qon::sOk);
    product.Core().Signals().OnTaskStateChanged.Connect([this](const tessel::cProfileBase& task) {
      if (task.name != tessel::profile::kUpdater || task.state != tessel::kTaskStarting) return;
      // Zero means that no update has ended yet in this life, so there is nothing to count from.
      if (m_lastEnd) pauses.push_back((qon::GetCurrentUtcTime() - m_lastEnd) / kMinute);
    });
    product.Core().Signals().OnProductStateChanged.Connect(
        [this](const ProductStateChange& change) {
          std::string verdict;
          for (const std::string_view item : change.current) {
            if (item.starts_with("Bases")) verdict += item;
          }
          // A state change that leaves the items about the databases as they were is dropped here.
          // The last verdict outlives a restart, so the same state after a new start adds nothing
          // either.
          if (std::exchange(m_verdict, verdict) == verdict) return;
          verdicts.push_back(AgeOfBases() + verdict);
        });
    product.tasks.Start();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.GetService<IEula>()->Accept();
    product.ConnectUserInterface();
    product.WaitForTasks();
  }
  // Whole days, rounded down: 7 days and 23 hours give "7 ". The space parts the age from the text
  // that follows.
  std::string AgeOfBases() const {
    const std::uint64_t age = qon::GetCurrentUtcTime() - m_basesTime;
    return std::to_string(age / (24 * 60 * kMinute)) + ' ';
  }

  void Live(int days, Outcome outcome) {
    for (int i = 0; i < days * 24; ++i) {
      clock.Advance(60 * 60'000);
      // The user has gone to lunch, or is back.
      product.Core().Signals().OnIdleTasksStart(i % 2 == 0);
      product.WaitForTasks();
      // An update is ended at the hourly step that finds it running, so one that started 20
      // minutes after the last step runs for 40 minutes.
      if (product.tasks.State("Updater") == tessel::kTaskRunning) EndUpdate(outcome);
      while (const enNotification balloon = product.PopBalloon()) {
        balloons.push_back(AgeOfBases().append(ToString(balloon)));
      }
    }
  }
  void EndUpdate(Outcome outcome) {
    m_lastEnd = qon::GetCurrentUtcTime();
    if (outcome == Outcome::kRestart) {
      product.Unload();
      Start();
      // The databases come back with their old time: a restart must not make them younger.
      product.LoadBases(m_basesTime);
      m_lastEnd = 0;
      return;
    }
    if (outcome == Outcome::kSuccess) BringBases();
    product.FinishUpdate(outcome == Outcome::kFailure ? tessel::kTaskFailed
                                                      : tessel::kTaskCompleted);
  }
  void BringBases() {
    m_basesTime = qon::GetCurrentUtcTime();
    product.LoadBases(m_basesTime);
  }

  fake::StoppedClock clock;
  TestProduct product;
  std::vector<std::uint64_t> pauses;  // minutes between the end of an update and the next one
  // The age of the databases in days, and what is said of them then.
  std::vector<std::string> verdicts;  // each change of the items
  std::vector<std::string> balloons;
  std::size_t starts = 0;

 private:
  std::uint64_t m_lastEnd = 0;
  std::uint64_t m_basesTime = 0;
  std::string m_verdict;
};

TEST_F(Updates, KeepTheirScheduleForSixtyDays) {
  BringBases();
  Live(10, Outcome::kSuccess);
  EXPECT_GT(pauses.size(), 100u);
  EXPECT_THAT(verdicts, IsEmpty());
  EXPECT_THAT(balloons, IsEmpty());
  Live(9, Outcome::kNothingNew);
  // The pauses of the first ten days are still in the list, so success and nothing new are held to
  // the same two hours.
  EXPECT_THAT(pauses, Each(120u));
  EXPECT_THAT(verdicts, ElementsAre("7 BasesOldGrace", "7 BasesOld"));
  EXPECT_THAT(balloons, ElementsAre("7 eNtfAVBasesOld"));

  verdicts.clear();
  balloons.clear();
  Live(1, Outcome::kSuccess);
  // Age zero with no item after it: the warning has been taken back.
  EXPECT_THAT(verdicts, ElementsAre("0 "));
  verdicts.clear();
  pauses.clear();
  Live(20, Outcome::kFailure);
  pauses.erase(pauses.begin());  // after the last success
  // A failed update ends on a full hour and the next starts 20 minutes later, to be ended at the
  // next full hour.
  EXPECT_THAT(pauses, Each(20u));
  EXPECT_THAT(verdicts, ElementsAre("7 BasesOld", "14 BasesVeryOld"));
  EXPECT_THAT(balloons, ElementsAre("7 eNtfAVBasesOld", "14 eNtfAVBasesVeryOld"));

  verdicts.clear();
  balloons.clear();
  starts = 0;
  Live(5, Outcome::kRestart);
  EXPECT_GT(starts, 50u);
  EXPECT_EQ(balloons.size(), starts);  // each start tells once what is still wrong
  EXPECT_THAT(balloons, Each(EndsWith(" eNtfAVBasesVeryOld")));
  Live(5, Outcome::kSuccess);
  EXPECT_EQ(verdicts.back(), "0 ");

  // An update that was refused comes when the rollback is over.
  product.tasks.StartTask("RollbackUpdate");
  pauses.clear();
  Live(5, Outcome::kSuccess);
  // An update that started during the rollback would have added a pause, as the last end is still
  // known.
  EXPECT_THAT(pauses, IsEmpty());
  product.tasks.Finish("RollbackUpdate", tessel::kTaskFailed);
  Live(5, Outcome::kSuccess);
  EXPECT_THAT(pauses, Not(IsEmpty()));
}

TEST_F(Updates, KeepTheTimetableOfTheUser) {
  Live(1, Outcome::kSuccess);
  // A user interface changes what it knows of the automatic schedule, and leaves the rest.
  tessel::cTaskSchedule schedule;
  // Read first, so that the fields not set below keep what the product has stored.
  product.tasks.GetProfileInfo("Updater", schedule);
  schedule.mode = tessel::ScheduleMode::kTimetable;
  schedule.type = tessel::ScheduleType::kHours;
  schedule.hours = 6;
  product.tasks.SetProfileInfo("Updater", schedule);
  Live(1, Outcome::kSuccess);
  pauses.clear();
  Live(10, Outcome::kSuccess);
  // Ten days of 24 hours with an update every 6 hours make 40. The day before lets the change of
  // schedule pass uncounted.
  EXPECT_EQ(pauses.size(), 40u);
}

TEST_F(Updates, AreOfferedOnceADayWhileTheyCostSomething) {
  int questions = 0;
  product.tasks.SetAnswer(tessel::kAskUseMeteredConnection, [&](qon::RecordRef question) {
    ++questions;
    question.As<tessel::cGuiQuestion>()->answer = 1;
    return 1;
  });
  BringBases();
  fake::ChangeNetwork({.type = windows::NetworkCostType::kFixed});
  product.WaitForTasks();
  Live(1, Outcome::kFailure);
  EXPECT_EQ(questions, 0);
  clock.Advance(12 * 3'600'000);
  Live(5, Outcome::kFailure);  // from the third day on they are old
  // One question for each of the five days, though failed updates are tried again far more often,
  // as the pauses show.
  EXPECT_EQ(questions, 5);
  EXPECT_GT(pauses.size(), 100u);
}

}  // namespace
}  // namespace bl
