/*
 * Drives the provider with a fake task manager and fake threats, and with a reports database that
 * the tests fill row by row. Results are seen in three places: what the listener was told, which
 * balloons the queue got, and what the provider answers when asked. Listeners and balloons are
 * served by posted tasks, so a test has to wait for these before it looks; Told does both. The
 * last two tests use threads to check that listeners run side by side and that late questions do
 * not undo the end of a scan.
 */
#include "scan_task_state_provider.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "common/sqlite_db.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/threats.h"
#include "platform/windows/file.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/reports_db_model.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using enum ScanTaskStateValue;

// The clock stands still until a test advances it, so times can be compared exactly.
constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;

// A database of reports with the rows that a test publishes.
struct Reports final : qon::Object<reporting::IReportsWriter> {
  // The tables must be there before the first Add. Both members are initialized before this body
  // runs.
  Reports() { model.CreateSchema(*db); }
  result_t OpenExternalConnection(std::shared_ptr<sqlite_wrappers::SqliteDb>& out) override {
    // Called before the connection is given out, so a test can change things just while the
    // provider turns to the reports. An empty database pointer makes the opening fail.
    if (whileOpening) whileOpening();
    out = db;
    return out ? qon::sOk : qon::eNotReady;
  }
  // The rows are written by the operations of the reports model itself, at once and under the
  // given task number.
  void Add(std::uint32_t taskId, qon::RecordRef event) {
    for (const auto& write : model.MakeOperations({u"Scan_Objects", u"ods", taskId}, event)) {
      write(*db);
    }
  }
  reporting::ReportsDbModel model{u"1", {}};
  std::shared_ptr<sqlite_wrappers::SqliteDb> db =
      std::make_shared<sqlite_wrappers::SqliteDb>(u"C:\\reports.db", nullptr);
  std::function<void()> whileOpening;
};

struct Listener final : qon::Object<IScanTaskStateEvents> {
  result_t OnScanTaskStateChanged(ScanTaskType type, const ScanTaskState& state) override {
    EXPECT_EQ(type, state.type);
    // A copy is kept for each call, so the whole sequence of states can be checked afterwards.
    states.push_back(state);
    return qon::sOk;
  }
  std::vector<ScanTaskState> states;
};

class ScanTaskStateProviderTest : public ::testing::Test {
 protected:
  ScanTaskStateProviderTest() { Restart(); }

  // Makes a provider without any records while tasks, threats, reports and balloons stay, as after
  // a restart of the host. The followed name and the listener have to be given again.
  void Restart() {
    provider = MakeLogic<ScanTaskStateProvider>(core.Environment(), reports, balloons);
    // Scans with other names are not followed unless a test adds them.
    provider->AddScanTaskProfileName("Scan_Qscan");
    provider->Subscribe(listener.Get());
  }
  std::uint32_t Start(const char* name) {
    core.tasks.StartTask(name);
    // Read after the start, since the id belongs to the task that was just started.
    return core.tasks.Profile(name).m_nRuntimeId;
  }
  void SetStatistics(const char* name, std::uint32_t scanned) {
    tessel::cODSStatistics statistics;
    // The provider takes the number of scanned objects from this first counter.
    statistics.counters[0] = scanned;
    statistics.currentObject = 7;
    statistics.objectName = u"C:\\file";
    core.tasks.SetStatistics(name, statistics);
  }
  void SetThreats(std::uint32_t taskId, std::uint32_t detected, std::uint32_t untreated) {
    // The first two fields are the detected and the untreated threats; the others stay zero.
    core.Get<fake::Threats>().SetTaskStatistics(taskId, {detected, untreated});
  }
  std::vector<ScanTaskState> Told() {
    core.WaitForTasks();
    // Empties the list, so the next call returns only what was told since.
    return std::exchange(listener->states, {});
  }
  std::vector<ScanTaskStateValue> ToldStates() {
    std::vector<ScanTaskStateValue> values;
    for (const ScanTaskState& state : Told()) values.push_back(state.state);
    return values;
  }
  // For questions that must succeed; those that should fail call the provider directly.
  ScanTaskState Get(std::uint32_t taskId) {
    ScanTaskState state;
    EXPECT_EQ(provider->GetScanTaskStateById(taskId, state), qon::sOk);
    return state;
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Reports> reports = qon::MakeObject<Reports>();
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  // Declared last, so it is released before the fakes that it works with.
  qon::objptr_t<ScanTaskStateProvider> provider;
};
using ScanTaskStateProviderThreads = ScanTaskStateProviderTest;

TEST_F(ScanTaskStateProviderTest, TellsWhatAScanIsDoing) {
  // One start is told twice, as starting and as running.
  const std::uint32_t taskId = Start("Scan_Qscan");
  auto told = Told();
  ASSERT_EQ(told.size(), 2u);
  EXPECT_EQ(told[0].state, kStarting);
  EXPECT_EQ(told[0].taskId, taskId);
  EXPECT_EQ(told[0].type, ScanTaskType::kStartup);
  EXPECT_EQ(told[0].profileName, "Scan_Qscan");
  EXPECT_EQ(told[0].startTime, kNow);
  EXPECT_EQ(told[0].finishTime, std::nullopt);
  EXPECT_EQ(told[1].state, kRunning);

  SetStatistics("Scan_Qscan", 100);
  SetThreats(taskId, 5, 2);
  // Pausing and paused are two signals. The time is set at the first and must still be there at
  // the second, and the counters are read anew for each.
  core.tasks.SetProfileState("Scan_Qscan", tessel::TaskRequest::kPause);
  told = Told();
  ASSERT_EQ(told.size(), 2u);
  EXPECT_EQ(told[1].state, kPaused);
  EXPECT_EQ(told[1].stateTwoSince, kNow);
  EXPECT_EQ(told[1].currentObjectNumber, 7u);
  EXPECT_EQ(told[1].currentObjectName, u"C:\\file");
  EXPECT_EQ(told[1].counters.threatsDetected, 5u);
  EXPECT_EQ(told[1].counters.scanned, 100u);

  std::vector<ScanTaskState> active;
  provider->GetActiveScanTaskStates(active);
  // A paused scan is still an active one.
  EXPECT_EQ(active.size(), 1u);

  // Starting a paused task resumes it, which must empty the time of the pause.
  core.tasks.StartTask("Scan_Qscan");
  EXPECT_EQ(Told().back().stateTwoSince, std::nullopt);
  // The finish time below grows by 600'000'000 for these 60'000, which is 10'000 for each, as from
  // milliseconds to units of 100 nanoseconds.
  clock.Advance(60'000);
  SetThreats(taskId, 6, 1);
  core.tasks.Finish("Scan_Qscan", tessel::kTaskFailed, qon::Code(0x800000C5));
  told = Told();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].state, kFailed);
  EXPECT_EQ(told[0].finishTime, kNow + 600'000'000);
  EXPECT_EQ(told[0].lastStopReason, qon::eNotFound);
  EXPECT_EQ(told[0].counters.threatsDetected, 6u);
  // A failed scan is told to the listeners but gets no balloon.
  EXPECT_EQ(balloons->Take().size(), 0u);
  active.clear();
  provider->GetActiveScanTaskStates(active);
  EXPECT_THAT(active, IsEmpty());
}

TEST_F(ScanTaskStateProviderTest, ShowsOneBalloonForEachCompletedScan) {
  // Drops the calls that setting up the fixture may have left, as the lists below are compared
  // whole.
  core.calls->Take();
  const auto scan = [this](tessel::TaskState end) {
    SetThreats(Start("Scan_Qscan"), 3, 1);
    product::ThreatDescription threat;
    threat.threatId = 5;
    threat.taskId = core.tasks.Profile("Scan_Qscan").m_nRuntimeId;
    threat.dangerLevel = 2;
    core.Get<fake::Threats>().Describe(threat);
    // Threat 4 has no description. The provider has to pass over it and still take the level of
    // threat 5, which is seen as 2 in the balloon.
    core.Get<fake::ThreatsEvents>().Fire(
        &product::IThreatsEvents::OnThreatsChanged,
        std::vector<product::ThreatChange>{{.threatId = 4}, {.threatId = 5}});
    core.tasks.Finish("Scan_Qscan", end);
    core.WaitForTasks();
    return core.calls->Take();
  };
  constexpr const char* kRemoved = "RemoveBalloonsByToastTag OdsScanFinished";
  // The old balloon goes when the scan runs, the new one comes at its end, so the order counts.
  EXPECT_THAT(scan(tessel::kTaskCompleted), ElementsAre(kRemoved, "ShowBalloon 0x00030067"));
  const auto shown = balloons->Take();
  const auto* data = shown.at(0).payload.As<ScanFinishedBalloonData>();
  ASSERT_TRUE(data);
  EXPECT_EQ(data->counters.maxThreatLevel, 2u);
  EXPECT_EQ(data->threatsNeutralized, 1u);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("object name - <empty>, threatsDetected - 3"));

  // A stopped scan still removed the old balloon when it began to run, but shows none of its own.
  EXPECT_THAT(scan(tessel::kTaskStopped), ElementsAre(kRemoved));
  // A disabled task is treated as completed.
  EXPECT_THAT(scan(tessel::kTaskDisabled), ElementsAre(kRemoved, "ShowBalloon 0x00030067"));
  // The upper half of 0x00030067 is 3, the class that is suppressed here. Removing old balloons
  // goes on.
  provider->SuppressBalloonClass(3);
  EXPECT_THAT(scan(tessel::kTaskCompleted), ElementsAre(kRemoved));

  // While the host stops, posted tasks are not carried out, so neither the removal nor the balloon
  // is seen.
  core.lifeCycle->isStopping = true;
  EXPECT_THAT(scan(tessel::kTaskCompleted), IsEmpty());
}

TEST_F(ScanTaskStateProviderTest, RemembersHowAScanWasStarted) {
  tessel::cProfileBase task;
  task.name = u"Scan_Qscan";
  tessel::cPreprocessStartTaskParams start;
  const auto finish = [&](bool isScheduled, result_t admission) {
    start.isScheduled = isScheduled;
    // Sent by hand, so that the test decides on the schedule mark and on whether the start was
    // admitted.
    core.Signals().OnTaskPreprocessed(task, start, admission);
    Start("Scan_Qscan");
    core.tasks.Finish("Scan_Qscan");
    core.WaitForTasks();
    return balloons->Take().at(0).displayMode;
  };
  // The refused start leaves no mark, so the scan counts as started manually and its balloon is
  // shown.
  EXPECT_EQ(finish(true, qon::eCancelled), BalloonDisplayMode::kShow);
  // An admitted scheduled start makes the balloon a ghost, and the manual one after it must
  // replace that mark.
  EXPECT_EQ(finish(true, qon::sOk), BalloonDisplayMode::kGhost);
  EXPECT_EQ(finish(false, qon::sOk), BalloonDisplayMode::kShow);
}

// What the threats component counts need not fit together: vulnerabilities are left untreated, and
// are no detected threats.
TEST(ScanTaskCounters, AreMadeOfWhatTheThreatsComponentCounts) {
  const auto counters = [](const ScanTaskCounters::ThreatStatistics& threats) {
    // The 9 and the 8 are there to show that SetThreats leaves them alone: they end each row
    // below.
    ScanTaskThreatCounters c{.scanned = 9, .maxThreatLevel = 8};
    ScanTaskCounters::SetThreats(threats, c);
    return std::vector{c.threatsDetected, c.threatsNotDisinfected, c.threatsDisinfected,
                       c.threatsDeleted,  c.threatsQuarantined,    c.threatsTreated,
                       c.scanned,         c.maxThreatLevel};
  };
  // 2 and 1 make 3 that are left, 10 less 3 makes 7 treated, and 7 less the 3 deleted makes 4
  // disinfected.
  EXPECT_THAT(counters({10, 2, 6, 0, 0, 1, 0, 3}), ElementsAre(10, 3, 4, 3, 6, 7, 9, 8));
  // 3 are left but only 1 was detected: treated must be 0 and not wrap around below zero.
  EXPECT_THAT(counters({1, 0, 0, 0, 0, 3, 0, 0}), ElementsAre(1, 3, 0, 0, 0, 0, 9, 8));
  // 5 less 3 makes 2 treated, fewer than the 4 deleted, so disinfected stays at 0 in the same way.
  EXPECT_THAT(counters({5, 3, 0, 0, 0, 0, 0, 4}), ElementsAre(5, 3, 0, 4, 0, 2, 9, 8));
}

TEST_F(ScanTaskStateProviderTest, JoinsAScanThatRunsAlready) {
  const std::uint32_t taskId = Start("Scan_Qscan");
  Told();
  // The new provider has not heard the start. The signal of the end alone must give it a record
  // with type and name.
  Restart();
  core.tasks.Finish("Scan_Qscan");
  const auto told = Told();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].taskId, taskId);
  EXPECT_EQ(told[0].type, ScanTaskType::kStartup);
  EXPECT_EQ(told[0].profileName, "Scan_Qscan");
}

TEST_F(ScanTaskStateProviderTest, AnswersForScansThatItDoesNotFollow) {
  const std::uint32_t taskId = Start("Scan_My_Computer");
  // An older scan had the number, before the host was started again.
  reports->Add(taskId, reporting::ScanStartedEvent{reporting::ODSScanTypeEnum::FullScan});
  reports->db->Exec("update ODSTaskStatisticsEvent set threats=77,taskState=3");
  // The clock stands still, so without this both scans would have the same time and neither would
  // be the older.
  reports->db->Exec("update TaskEvent set timestamp=timestamp-1");
  reports->Add(taskId, reporting::ScanStartedEvent{reporting::ODSScanTypeEnum::FullScan});
  // The numbers differ from each other, so a mixed-up column would be noticed. The 99
  // vulnerabilities must not appear among the detected threats.
  reports->db->Exec(
      "update ODSTaskStatisticsEvent set threats=9,vulnerabilities=99,cured=1,"
      "deleted=2,quarantined=3,untreated=4,totalScanned=50 where TaskEvent_id=2");
  // With its end written, the row is whole and the provider can rely on the reports alone.
  reports->Add(taskId,
               reporting::ScanStateChangedEvent{reporting::OnDemandTaskStateEnum::TaskCompleted,
                                                qon::datetime_t{kNow}, 4});
  // Numbers that the reports do not have for this scan. If one turned up below, the wrong source
  // would have been asked.
  SetThreats(taskId, 77, 7);
  core.tasks.Finish("Scan_My_Computer");

  const ScanTaskThreatCounters counters = Get(taskId).counters;
  EXPECT_EQ(counters.threatsDetected, 9u);
  EXPECT_EQ(counters.threatsDisinfected, 1u);
  EXPECT_EQ(counters.threatsDeleted, 2u);
  EXPECT_EQ(counters.threatsQuarantined, 3u);
  EXPECT_EQ(counters.threatsNotDisinfected, 4u);
  // 9 detected less 4 untreated makes 5, although cured and deleted add up to just 3.
  EXPECT_EQ(counters.threatsTreated, 5u);
  EXPECT_EQ(counters.scanned, 50u);
  // With the rows gone the second answer can only come from the record that the first question has
  // made.
  reports->db->Exec("delete from ODSTaskStatisticsEvent");
  EXPECT_EQ(Get(taskId).counters.scanned, 50u);

  // It was asked about while it ran, so its end counts, but nobody else hears of it. The reports
  // only know an older one with its number yet.
  const std::uint32_t second = Start("Scan_My_Computer");
  reports->Add(second,
               reporting::ScanStateChangedEvent{reporting::OnDemandTaskStateEnum::TaskCompleted,
                                                qon::datetime_t{kNow}, 8});
  SetThreats(second, 1, 0);
  // Asking gives the running scan its record, with the counts of the threats component in place of
  // those from the reports.
  const ScanTaskState running = Get(second);
  EXPECT_EQ(running.state, kRunning);
  EXPECT_EQ(running.counters.threatsNotDisinfected, 0u);
  SetThreats(second, 4, 0);
  ScanTaskThreatCounters live;
  // Goes by the profile to the same id. The scan is on record and alive, so its counters are
  // fetched again: 1 has become 4.
  EXPECT_EQ(provider->GetScanTaskThreatCountersByType(ScanTaskType::kMyComputer, live), qon::sOk);
  EXPECT_EQ(live.threatsDetected, 4u);
  core.tasks.Finish("Scan_My_Computer");
  // The signal of the end was accepted because the task was on record, though its name is not
  // followed.
  EXPECT_EQ(Get(second).state, kFinished);
  EXPECT_THAT(Told(), IsEmpty());
  EXPECT_THAT(balloons->Take(), IsEmpty());

  // The reports do not know of the last second yet.
  for (const bool hasRow : {false, true}) {
    // Without a row the reports answer "not found", with a row that lacks the end sFalse. Both
    // must lead to the threats component, whose 1 untreated threat is expected.
    const std::uint32_t brief = Start("Scan_My_Computer");
    if (hasRow) {
      reports->Add(brief, reporting::ScanStartedEvent{reporting::ODSScanTypeEnum::FullScan});
    }
    SetThreats(brief, 3, 1);
    core.tasks.Finish("Scan_My_Computer");
    EXPECT_EQ(Get(brief).counters.threatsNotDisinfected, 1u);
  }

  // One that ends while the reports are searched.
  const std::uint32_t third = Start("Scan_My_Computer");
  // The task has no record yet, so the signal of this end is dropped, and the provider must notice
  // the end by asking again.
  reports->whileOpening = [this] { core.tasks.Finish("Scan_My_Computer"); };
  EXPECT_EQ(Get(third).state, kFinished);
  std::vector<ScanTaskState> active;
  // The stored record must have ended too, not just the answer that was given.
  provider->GetActiveScanTaskStates(active);
  EXPECT_THAT(active, IsEmpty());
}

TEST_F(ScanTaskStateProviderTest, RefusesWhatIsNoScan) {
  ScanTaskState state;
  // A mark: the failing calls below must leave the state as it is.
  state.taskId = 77;
  EXPECT_EQ(provider->GetScanTaskStateById(12345, state), qon::eNotFound);
  // A task that exists but is no scan.
  EXPECT_EQ(provider->GetScanTaskStateById(Start("Updater"), state), qon::eInvalidArgument);
  EXPECT_EQ(provider->GetScanTaskStateByType(ScanTaskType{10}, state), qon::eInvalidArgument);
  EXPECT_EQ(state.taskId, 77u);
  // The profile exists but has not been started: a success that carries the type and no task id.
  EXPECT_EQ(provider->GetScanTaskStateByType(ScanTaskType::kObjects, state), qon::sOk);
  EXPECT_EQ(state.type, ScanTaskType::kObjects);
  EXPECT_EQ(state.taskId, tessel::kNoTask);

  // A scan that the reports do not know, and reports that cannot be read.
  const std::uint32_t taskId = Start("Scan_Startup");
  // Missing reports are no reason to refuse the answer: the counters just stay at zero.
  EXPECT_EQ(Get(taskId).counters.threatsDetected, 0u);
  reports->db = nullptr;
  EXPECT_EQ(Get(Start("Scan_Rootkits")).counters.threatsDetected, 0u);
}

TEST_F(ScanTaskStateProviderTest, KnowsWhatACustomScanLooksAt) {
  // Drives and files are told apart by what is found on the disk, so the test has to lay them out
  // first.
  drives.MakeFolder(u"E:\\");
  drives.SetDriveType(u'E', windows::DRIVE_REMOVABLE);
  drives.Write(u"C:\\a.zip", "PK\x03\x04...");
  drives.Write(u"C:\\a.exe", "MZ");
  drives.Write(u"C:\\a.txt", "text");
  tessel::cODSSettings settings;
  // The first number is the type in the settings. Type 1 gives 0 or 1 by the kind of drive, type 2
  // gives 2, and type 3 gives 4 for the archive and 3 for other files, even one that is missing.
  // The last entry has an unknown type and is left out, so eight entries give seven objects.
  settings.objects = {{1, u"C:\\"},      {1, u"E:\\"},      {2, u"C:\\Photos"}, {3, u"C:\\a.zip"},
                      {3, u"C:\\a.exe"}, {3, u"C:\\a.txt"}, {3, u"C:\\none"},   {4, u""}};
  core.tasks.SetProfileInfo("Scan_Objects", settings);
  provider->AddScanTaskProfileName("Scan_Objects");
  const std::uint32_t taskId = Start("Scan_Objects");

  const auto types = [](const std::vector<CustomScanObject>& objects) {
    std::string text;
    for (const CustomScanObject& object : objects) {
      text += qon::ToUtf8(object.name) + '=' + std::to_string(int(object.type)) + ' ';
    }
    return text;
  };
  const std::string expected =
      "C:\\=0 E:\\=1 C:\\Photos=2 C:\\a.zip=4 C:\\a.exe=3 C:\\a.txt=3 C:\\none=3 ";
  std::vector<CustomScanObject> objects;
  EXPECT_EQ(provider->GetCustomScanObjects(taskId, objects), qon::sOk);
  EXPECT_EQ(types(objects), expected);
  // The first state told, that of starting, already has the objects.
  EXPECT_EQ(types(Told().at(0).customScanObjects), expected);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Can't recognize file C:\\none"));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Unknown scan object type: 4"));

  core.tasks.Finish("Scan_Objects");
  EXPECT_EQ(provider->GetCustomScanObjects(taskId, objects), qon::sOk);
  // The scan is over, so the reports are asked. They have nothing on it yet, and the list is
  // replaced by an empty one.
  EXPECT_THAT(objects, IsEmpty());
  Restart();
  // The new provider recalls the scan. As the reports do not know it, the objects are taken from
  // the profile.
  EXPECT_EQ(types(Get(taskId).customScanObjects), expected);
  // A path that is not in the settings, so the answer below shows that it came from the reports.
  reports->Add(taskId, reporting::ScanStartedEvent{reporting::ODSScanTypeEnum::CustomScan,
                                                   {},
                                                   {},
                                                   {{u"D:\\a.zip", CustomScanObjectType::Packed}}});
  EXPECT_EQ(provider->GetCustomScanObjects(taskId, objects), qon::sOk);
  EXPECT_EQ(types(objects), "D:\\a.zip=4 ");
  // Other scans have none, and leave the list alone.
  EXPECT_EQ(provider->GetCustomScanObjects(Start("Scan_Qscan"), objects), qon::sOk);
  EXPECT_EQ(objects.size(), 1u);
}

TEST_F(ScanTaskStateProviderTest, TellsTheEndOfAScanOfWhichNothingElseCanBeHad) {
  Start("Scan_Qscan");
  Told();
  // The query fails after the state was stored, so the end has to be told all the same.
  core.tasks.SetResult("GetTaskInfo Scan_Qscan", qon::eNotReady);
  core.tasks.Finish("Scan_Qscan");
  EXPECT_THAT(ToldStates(), ElementsAre(kFinished));
}

TEST_F(ScanTaskStateProviderThreads, UserInterfacesDoNotWaitForEachOther) {
  struct Waiting final : qon::Object<IScanTaskStateEvents> {
    explicit Waiting(std::latch& l) : both(l) {}
    result_t OnScanTaskStateChanged(ScanTaskType, const ScanTaskState& state) override {
      // Each listener waits here until the other has come as well. Told one after the other, the
      // first would block for good and the test would hang.
      if (state.state == kFinished) both.arrive_and_wait();
      return qon::sOk;
    }
    std::latch& both;
  };
  std::latch both(2);
  const auto first = qon::MakeObject<Waiting>(both), second = qon::MakeObject<Waiting>(both);
  provider->Subscribe(first.Get());
  provider->Subscribe(second.Get());
  Start("Scan_Qscan");
  core.tasks.Finish("Scan_Qscan");
  // The latch lives on this stack, so both listeners must be through before the test returns.
  core.WaitForTasks();
}

TEST_F(ScanTaskStateProviderThreads, TheEndOfAScanHasTheLastWord) {
  for (std::uint32_t round = 1; round <= 20; ++round) {
    // The number of the round is used as the count, so a number left from an earlier round can't
    // pass for the right one.
    const std::uint32_t taskId = Start("Scan_Qscan");
    std::vector<std::jthread> curious;
    for (int i = 0; i < 3; ++i) {
      curious.emplace_back([&] {
        // Each question to a running scan fetches the counters again, so some are likely to be
        // under way just when the scan ends.
        while (Get(taskId).state != kFinished) {
        }
      });
    }
    SetThreats(taskId, round, 0);
    core.tasks.Finish("Scan_Qscan");
    // Destroying the threads joins them, so no question is left that could still write when the
    // count is checked.
    curious.clear();
    EXPECT_EQ(Get(taskId).counters.threatsDetected, round);
  }
}

}  // namespace
}  // namespace bl
