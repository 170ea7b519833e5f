// Sixty days of updates through the whole product: they succeed, fail, are cut off by restarts and
// refused for a rollback.
#include <gmock/gmock.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/update_events.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

constexpr std::uint64_t kMinute = 600'000'000;  // of file times

class Updates : public ::testing::Test {
 protected:
  enum class Outcome { kSuccess, kFailure, kRestart, kRollback };

  Updates() {
    product.tracer->SetLevel(0);
    product.tessel.Remember(false);
    Start();
    tessel::cTaskSchedule schedule;
    schedule.mode = tessel::ScheduleMode::kAutomatic;
    product.tasks.SetProfileInfo("Updater", schedule);
  }

  void Start() {
    ASSERT_EQ(product.Load(), qon::sOk);
    product.Core().Signals().OnTaskStateChanged.Connect([this](const tessel::cProfileBase& task) {
      if (task.name != tessel::profile::kUpdater || task.state != tessel::kTaskStarting) return;
      if (m_lastEnd) pauses.push_back((qon::GetCurrentUtcTime() - m_lastEnd) / kMinute);
    });
    product.Core().Signals().OnProductStateChanged.Connect(
        [this](const ProductStateChange& change) {
          std::string verdict;
          for (const std::string_view item : change.current) {
            if (item.starts_with("Bases")) verdict += item;
          }
          if (std::exchange(m_verdict, verdict) == verdict) return;
          const std::uint64_t age = (qon::GetCurrentUtcTime() - m_basesTime) / (24 * 60 * kMinute);
          verdicts.push_back(std::to_string(age) + ' ' + verdict);
        });
    product.SendStartup();
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.WaitForTasks();
  }

  void Live(int days, Outcome outcome) {
    for (int i = 0; i < days * 24; ++i) {
      clock.Advance(60 * 60'000);
      product.WaitForTasks();
      if (product.tasks.State("Updater") == tessel::kTaskRunning) EndUpdate(outcome);
    }
  }
  void EndUpdate(Outcome outcome) {
    m_lastEnd = qon::GetCurrentUtcTime();
    if (outcome == Outcome::kRestart) {
      product.Unload();
      Start();
      LoadBases();
      m_lastEnd = 0;
      return;
    }
    if (outcome == Outcome::kSuccess) BringBases();
    product.tasks.Finish(
        "Updater", outcome == Outcome::kSuccess ? tessel::kTaskCompleted : tessel::kTaskFailed);
    product.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateFinished, 1u);
    product.WaitForTasks();
  }
  void BringBases() {
    m_basesTime = qon::GetCurrentUtcTime();
    LoadBases();
  }
  // As the engine does after each update and at each start.
  void LoadBases() {
    const product::BasesInfo info{.basesTime = m_basesTime,
                                  .state = product::BasesInfo::kDateValid};
    product.Get<fake::Bases>().Set(info);
    product.Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded, info, 0u);
    product.WaitForTasks();
  }

  fake::StoppedClock clock;
  TestProduct product;
  std::vector<std::uint64_t> pauses;  // minutes between the end of an update and the next one
  std::vector<std::string> verdicts;  // each change: the age of the databases in days, the items

 private:
  std::uint64_t m_lastEnd = 0;
  std::uint64_t m_basesTime = 0;
  std::string m_verdict;
};

TEST_F(Updates, KeepTheirScheduleForSixtyDays) {
  BringBases();
  Live(20, Outcome::kSuccess);
  EXPECT_GT(pauses.size(), 200u);
  EXPECT_THAT(pauses, Each(120u));
  EXPECT_THAT(verdicts, IsEmpty());

  pauses.clear();
  verdicts.clear();
  Live(20, Outcome::kFailure);
  pauses.erase(pauses.begin());  // after the last success
  EXPECT_THAT(pauses, Each(20u));
  EXPECT_THAT(verdicts, ElementsAre(StartsWith("7 BasesOld"), StartsWith("14 BasesVeryOld")));

  verdicts.clear();
  pauses.clear();
  Live(5, Outcome::kRestart);
  Live(5, Outcome::kSuccess);
  EXPECT_EQ(verdicts.back(), "0 ");

  // An update that was refused comes when the rollback is over.
  product.tasks.StartTask("RollbackUpdate");
  pauses.clear();
  Live(5, Outcome::kSuccess);
  EXPECT_THAT(pauses, IsEmpty());
  product.tasks.Finish("RollbackUpdate", tessel::kTaskFailed);
  Live(5, Outcome::kSuccess);
  EXPECT_THAT(pauses, Not(IsEmpty()));
}

}  // namespace
}  // namespace bl
