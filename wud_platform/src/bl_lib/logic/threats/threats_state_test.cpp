/*
 * Drives ThreatsState through fake threats, events and task signals, and checks both the items in
 * a real ProductStatesProvider and what the listening core has recorded. Taking the records
 * empties them, so each expectation covers only the steps since the last one. The clock stands
 * still, and a retry comes only when a test moves it on.
 */
#include "threats_state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/threats.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/listening_core.h"

namespace bl {
namespace {

using product::ThreatStatistics;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class ThreatsStateTest : public ::testing::Test {
 protected:
  // The counts are set before the event is fired, as the handler reads them at once. The list of
  // changes can be empty because the handler ignores it.
  void Report(const ThreatStatistics& threats) {
    core.Get<fake::Threats>().SetStatistics(threats);
    core.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                         std::vector<product::ThreatChange>());
  }
  // The name is the same for all scans: they are told apart by the runtime id alone.
  void ReportScan(std::uint32_t state, std::uint32_t id = 1, const char16_t* type = u"ods") {
    tessel::cProfileBase task;
    task.m_nRuntimeId = id;
    task.name = u"Scan_My_Computer";
    task.type = type;
    task.state = state;
    core.Signals().OnTaskStateChanged(task);
  }
  std::vector<std::string> Items() {
    std::vector<std::string> items;
    states->GetItems(items);
    return items;
  }

  // Members are built in this order and destroyed in reverse: the clock is stopped before the core
  // exists, and threatsState, which needs states, goes first.
  fake::StoppedClock clock;
  ListeningCore core;
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<ThreatsState> threatsState =
      MakeLogic<ThreatsState>(core.Environment(), states);
};

TEST_F(ThreatsStateTest, ShowsTheWorstKindAlone) {
  const struct {
    ThreatStatistics threats;
    std::vector<std::string> items;
  } cases[] = {
      {{.untreated = 1}, {"ThreatsMalwareUntreated"}},
      {{.untreated = 9, .untreatedMalware = 1, .untreatedRiskware = 2, .untreatedSuspicious = 3},
       {"ThreatsMalwareUntreated"}},
      {{.untreated = 2, .untreatedRiskware = 1, .untreatedSuspicious = 1},
       {"ThreatsSuspiciousUntreated"}},
      {{.untreated = 1, .untreatedRiskware = 1}, {"ThreatsRiskwareUntreated"}},
      {{.value1 = 1}, {}},
  };
  // All cases run on one object, so each also checks that the item of the case before it is gone.
  for (const auto& [threats, items] : cases) {
    Report(threats);
    EXPECT_EQ(Items(), items);
  }
}

TEST_F(ThreatsStateTest, IsSilentDuringScansAndTellsWhatIsLeft) {
  const std::vector<std::string> told = {"notifications", "report ThreatsMalwareUntreated"};
  const ThreatStatistics one = {.untreated = 1, .untreatedMalware = 1};
  const ThreatStatistics two = {.untreated = 2, .untreatedMalware = 2};
  ReportScan(tessel::kTaskStarting);
  ReportScan(tessel::kTaskStarting, 2);
  // The second signal for scan 1 must not count as a further scan, or its end would leave one
  // running for good.
  ReportScan(tessel::kTaskRunning);
  Report(one);
  // The item changes, but no notification is among the records, as two scans are running.
  EXPECT_THAT(core.Take(), ElementsAre("PRODUCT_STATE_CHANGED", " -> ThreatsMalwareUntreated"));
  // Scan 1 still runs, so the end of scan 2 tells nothing.
  ReportScan(tessel::kTaskCompleted, 2);
  EXPECT_THAT(core.Take(), IsEmpty());
  ReportScan(tessel::kTaskStopped);
  EXPECT_EQ(core.Take(), told);

  // Nothing new: nothing to tell.
  ReportScan(tessel::kTaskStarting);
  // The counts are the same as at the start of this scan, and the item is there already, so its
  // end is silent.
  ReportScan(tessel::kTaskFailed);
  EXPECT_THAT(core.Take(), IsEmpty());
  // An end without a start leaves the next scan as it should be.
  ReportScan(tessel::kTaskFailed);
  ReportScan(tessel::kTaskStarting);
  // No event is fired here: the end of the scan has to read the counts by itself. It finds 2 where
  // there was 1 and tells.
  core.Get<fake::Threats>().SetStatistics(two);
  ReportScan(tessel::kTaskCompleted);
  EXPECT_EQ(core.Take(), told);
  // As many as before, but one of them is new. Each scan has an id of its own.
  std::uint32_t id = 10;
  for (const auto end :
       {tessel::kTaskDisabled, tessel::kTaskFailed, tessel::kTaskStopped, tessel::kTaskCompleted}) {
    ReportScan(tessel::kTaskStarting, ++id);
    // The fall from 2 to 1 makes ThreatsState forget the counts from before the scan. Without
    // that, the 2 at the end would equal the 2 at the start and nothing would be told.
    Report(one);
    Report(two);
    ReportScan(end, id);
    EXPECT_EQ(core.Take(), told) << end;
  }
}

TEST_F(ThreatsStateTest, TellsOfThreatsWhileAScanIsPaused) {
  ReportScan(tessel::kTaskStarting);
  Report({.untreated = 1, .untreatedRiskware = 1});
  core.Take();
  // Pausing alone changes nothing; the report comes with the paused state.
  ReportScan(tessel::kTaskPausing);
  ReportScan(tessel::kTaskPaused);
  EXPECT_THAT(core.Take(), ElementsAre("notifications", "report ThreatsRiskwareUntreated"));
  // No scan counts as running now, so a worse kind is reported at once.
  Report({.untreated = 2, .untreatedMalware = 1, .untreatedRiskware = 1});
  EXPECT_THAT(core.Take(), testing::Contains("report ThreatsMalwareUntreated"));

  ReportScan(tessel::kTaskResuming);
  ReportScan(tessel::kTaskRunning);
  // The total stays 2 and only the kinds differ. The comparison takes in the whole statistics, so
  // the end of the scan still tells.
  Report({.untreated = 2, .untreatedSuspicious = 2});
  EXPECT_THAT(core.Take(), testing::Not(testing::Contains("report ThreatsSuspiciousUntreated")));
  ReportScan(tessel::kTaskStopped);
  EXPECT_THAT(core.Take(), testing::Contains("report ThreatsSuspiciousUntreated"));
}

TEST_F(ThreatsStateTest, LooksAtScansOfThreatsOnlyAndNotWhileTheProductStops) {
  // Neither this task, which is of another type, nor the scan that starts while the product stops
  // may count as running. If either did, the report below would be silent.
  ReportScan(tessel::kTaskStarting, 1, u"updater");
  core.lifeCycle->isStopping = true;
  ReportScan(tessel::kTaskStarting);
  Report({.untreated = 1});
  EXPECT_THAT(core.Take(), testing::Contains("report ThreatsMalwareUntreated"));
}

TEST_F(ThreatsStateTest, LeavesTheItemsWhenThereAreNoStatistics) {
  Report({.untreated = 1});
  // Without statistics an update ends before it touches the items, so the one shown last stays.
  core.Remove<product::IThreatStatistics>();
  core.Remove<product::IThreatsOperations>();
  core.Signals().OnStartup(false);
  EXPECT_THAT(Items(), ElementsAre("ThreatsMalwareUntreated"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("AM facade is not loaded"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to get threats::IStatistics"));
}

TEST(ThreatsStateAlone, HearsOfThreatsWhenTheirComponentComesLate) {
  ListeningCore core;
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  auto& source = core.Get<fake::ThreatsEvents>();
  // The source has to refuse before ThreatsState is made, which is why this test builds its
  // objects itself instead of using the fixture.
  source.Refuse(qon::eNotReady);
  const auto threatsState = MakeLogic<ThreatsState>(core.Environment(), states);
  source.Refuse(qon::sOk);
  core.Get<fake::Threats>().SetStatistics({.untreated = 1, .untreatedRiskware = 1});
  const auto items = [&] {
    std::vector<std::string> found;
    states->GetItems(found);
    return found;
  };
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(items(), ElementsAre("ThreatsRiskwareUntreated"));
  core.Get<fake::Threats>().SetStatistics({});
  // Only a subscription made at the delayed startup can bring this event, and with it the removal
  // of the item.
  source.Fire(&product::IThreatsEvents::OnThreatsChanged, std::vector<product::ThreatChange>());
  EXPECT_THAT(items(), IsEmpty());
}

// Has more threats reported while it answers.
struct SlowStatistics final : qon::Object<product::IThreatStatistics> {
  result_t GetInfo(std::uint32_t, ThreatStatistics& statistics) override {
    // Copied before the callback runs, so the caller gets counts that are out of date once the
    // callback has changed them.
    statistics = current;
    // Cleared before it is called: a reading that the callback itself sets off does not run it
    // again.
    if (onAsked) std::exchange(onAsked, nullptr)();
    return qon::sOk;
  }
  ThreatStatistics current;
  std::function<void()> onAsked;
};

TEST_F(ThreatsStateTest, AsksABusyEngineAgain) {
  auto& engine = core.Get<fake::Threats>();
  const auto becomeIdle = [&] {
    // The engine has to answer again before the clock moves, as moving it sets off the retry.
    engine.Refuse(qon::sOk);
    clock.Advance(1000);
  };
  Report({.untreated = 1, .untreatedMalware = 1});
  engine.Refuse(qon::eNotReady);
  Report({});
  EXPECT_THAT(Items(), ElementsAre("ThreatsMalwareUntreated"));
  becomeIdle();
  EXPECT_THAT(Items(), IsEmpty());

  // What a scan has left is told as soon as it is known.
  ReportScan(tessel::kTaskStarting);
  Report({.untreated = 2, .untreatedMalware = 2});
  engine.Refuse(qon::eNotReady);
  ReportScan(tessel::kTaskCompleted);
  // Drops what was recorded so far, so that the report below can come only from the retry.
  core.Take();
  becomeIdle();
  EXPECT_THAT(core.Take(), ElementsAre("notifications", "report ThreatsMalwareUntreated"));
}

TEST_F(ThreatsStateTest, DoesNotGoBackToStatisticsThatAreOutOfDate) {
  const auto statistics = qon::MakeObject<SlowStatistics>();
  core.Remove<product::IThreatStatistics>();
  core.Register<product::IThreatStatistics>(statistics);
  const auto reportMeanwhile = [&](const ThreatStatistics& threats) {
    // The threats are copied, as the callback runs after the reference has gone. It reports them
    // in the middle of a reading that has already answered with the old counts.
    statistics->onAsked = [&, threats] {
      statistics->current = threats;
      threatsState->OnThreatsChanged({});
    };
  };
  reportMeanwhile({.untreated = 1, .untreatedRiskware = 1});
  threatsState->OnThreatsChanged({});
  EXPECT_THAT(Items(), ElementsAre("ThreatsRiskwareUntreated"));

  // The end of a scan is told all the same.
  ReportScan(tessel::kTaskStarting);
  statistics->current = {.untreated = 2, .untreatedRiskware = 2};
  // The first reading gives 2 against 1 before the scan and tells. The second gives 3, but the
  // result is no longer due and the item is there, so there is one report and not two.
  reportMeanwhile({.untreated = 3, .untreatedRiskware = 3});
  core.Take();
  ReportScan(tessel::kTaskCompleted);
  EXPECT_THAT(core.Take(), ElementsAre("notifications", "report ThreatsRiskwareUntreated"));
}

TEST_F(ThreatsStateTest, KnowsThreatsAfterTheStartUnlessTheEngineIsSlow) {
  const auto statistics = qon::MakeObject<SlowStatistics>();
  core.Remove<product::IThreatStatistics>();
  core.Register<product::IThreatStatistics>(statistics);
  statistics->current = {.untreated = 1, .untreatedMalware = 1};
  core.Signals().OnStartup(false);
  EXPECT_THAT(Items(), ElementsAre("ThreatsMalwareUntreated"));

  std::latch started{1};
  statistics->current = {};
  statistics->onAsked = [&, start = std::this_thread::get_id()] {
    // On the test's own thread the wait below would never end, as only that thread counts the
    // latch down.
    ASSERT_NE(std::this_thread::get_id(), start);
    started.wait();
  };
  core.Signals().OnStartup(false);
  // Reached only because OnStartup gives up waiting for the engine; the update then finishes in
  // the background.
  started.count_down();
  core.WaitForTasks();
  EXPECT_THAT(Items(), IsEmpty());
}

}  // namespace
}  // namespace bl
