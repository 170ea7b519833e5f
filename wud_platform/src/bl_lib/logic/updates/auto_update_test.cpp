/*
 * Checks which time the component gives for the next automatic update and when it has the schedule
 * stored again. Each test puts the component into a situation through signals and settable fakes
 * for the last update, idleness, databases, clock and task manager. It then has a blank schedule
 * filled in and reads the time from it, asks the component directly, or looks for a write among
 * the recorded calls. Reading those calls uses them up, so writes from the preparation are dropped
 * before the step under test. A changed task causes no write until the delayed start has been
 * signalled.
 */
#include "auto_update.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/updater_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/system_info.h"
#include "platform/testing/task_services.h"
#include "platform/testing/update_events.h"
#include "qon/datetime.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using product::BasesInfo;
using tessel::PowerEvent;
using tessel::ScheduleMode;

constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;
using qon::in_file_time::kSecond;
// In seconds, the unit of NextUpdate(). File times such as kNow need a further factor of kSecond,
// and clock.Advance() takes milliseconds.
constexpr std::int64_t kMinute = 60;

// Changing the fields is not enough: the component has to be told, by OnUpdaterTaskFinished as in
// SetLastUpdate() or by OnUpdateFinished(). With kNever there has been no update yet.
struct LastUpdate final : qon::Object<IUpdateState> {
  bool IsLastUpdateFailed() override { return isFailed; }
  std::uint64_t GetLastUpdateTime() override { return time; }
  bool isFailed = false;
  std::uint64_t time = kNever;
};
// A change counts from the next question on; no signal is needed.
struct Idleness final : qon::Object<IIdleDetector> {
  bool IsSystemIdle() override { return isIdle; }
  bool isIdle = false;
};

class AutoUpdateTest : public ::testing::Test {
 protected:
  // The members are built before this body runs, so the component already exists when the
  // automatic schedule is first stored.
  AutoUpdateTest() {
    fake::ServeTasks(core, core.tasks);
    SetMode(ScheduleMode::kAutomatic);
  }
  void SetMode(ScheduleMode mode) {
    tessel::cTaskSchedule schedule;
    schedule.mode = mode;
    core.tasks.SetProfileInfo("Updater", schedule);
  }
  // Seconds from now to the next update, as the component writes them into a schedule.
  std::int64_t NextUpdate() {
    const auto schedule = Customize();
    // firstRun is written in local time, so the current time is taken through the same conversion
    // before the two are subtracted. Comparing with UTC would be off by the offset of the time
    // zone.
    const auto now = qon::FileTimeToUnixSeconds(qon::datetime::detail::SystemTimeToFileTime(
        qon::datetime::ToLocalSystemTime(qon::GetCurrentUtcTime())));
    // Signed, because an overdue update lies in the past and gives a negative number.
    return static_cast<std::int64_t>(schedule.firstRun) - now;
  }
  // Plays the task manager that is about to store an automatic schedule. The record is always of
  // the automatic kind, whatever SetMode() has stored, and nothing is written to the fake.
  tessel::cTaskSchedule Customize() {
    tessel::cTaskSchedule schedule;
    schedule.mode = ScheduleMode::kAutomatic;
    core.Signals().OnCustomizeSettings("Updater", schedule, 0, 3, nullptr);
    return schedule;
  }
  // The signal makes the component read the time and the result again, and it also leads to a new
  // schedule once the start is over.
  void SetLastUpdate(std::uint64_t time, bool isFailed = false) {
    lastUpdate->time = time;
    lastUpdate->isFailed = isFailed;
    core.Signals().OnUpdaterTaskFinished();
  }
  void SendPower(PowerEvent code) {
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent, tessel::cPowerEvent{code});
  }
  // Whether the schedule has been written anew since the last time.
  bool IsRescheduled() {
    const auto calls = core.calls->Take();
    return std::find(calls.begin(), calls.end(), "SetProfileInfo Updater") != calls.end();
  }
  bool IsAuto() {
    bool isAuto = false;
    EXPECT_EQ(update->IsUpdateAuto(isAuto), qon::sOk);
    return isAuto;
  }

  fake::Machine machine;
  // Time stands still unless a test moves it, which is why the tests can compare seconds exactly.
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<LastUpdate> lastUpdate = qon::MakeObject<LastUpdate>();
  const qon::objptr_t<Idleness> idleness = qon::MakeObject<Idleness>();
  const qon::objptr_t<FakeBasesLoadHandler> bases = qon::MakeObject<FakeBasesLoadHandler>();
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  // Comes last because its initializer uses the members above. These are real storage and product
  // states, while the last update, idleness and databases are fakes.
  const qon::objptr_t<AutoUpdate> update = MakeLogic<AutoUpdate>(
      core.Environment(), qon::objptr_t<IUpdateState>(lastUpdate),
      qon::objptr_t<IIdleDetector>(idleness), states, qon::objptr_t<IBasesInfo>(bases), storage);
};

TEST_F(AutoUpdateTest, FollowsFromTheLastUpdate) {
  EXPECT_EQ(NextUpdate(), 15 * kMinute);
  core.Signals().OnStartupDelayed();
  EXPECT_EQ(NextUpdate(), 15 * kMinute);  // there was none

  // The success period of 120 minutes runs from the last update and is halved to 60 on an idle
  // machine.
  SetLastUpdate(kNow);
  EXPECT_EQ(NextUpdate(), 120 * kMinute);
  idleness->isIdle = true;
  EXPECT_EQ(NextUpdate(), 60 * kMinute);
  // The machine is still idle, yet the 20 minutes after a failure are not halved.
  SetLastUpdate(kNow, true);
  EXPECT_EQ(NextUpdate(), 20 * kMinute);
  // Both new periods are checked: 30 minutes apply after the failure set above, and 100 become 50
  // because the machine is idle.
  update->NotifyUpdateAutoPeroid(100, 30);
  EXPECT_EQ(NextUpdate(), 30 * kMinute);
  SetLastUpdate(kNow);
  EXPECT_EQ(NextUpdate(), 50 * kMinute);

  for (const std::uint64_t years : {1, 30}) {  // the clock was set back
    // Counting from a time in the future would put off the next update for years, so it is due at
    // once instead.
    SetLastUpdate(kNow + years * 365 * 24 * 3600 * kSecond);
    EXPECT_EQ(NextUpdate(), 0) << years;
  }
}

TEST_F(AutoUpdateTest, KnowsOfAnUpdateWhoseEndIsStillToBeTold) {
  SetLastUpdate(kNow - 120 * kMinute * kSecond);
  core.Signals().OnStartupDelayed();
  // Only the stored time changes here; OnUpdaterTaskFinished is not sent. OnUpdateFinished() alone
  // must make the component read it again, or the update of two hours ago would make the next one
  // due now.
  lastUpdate->time = kNow;
  update->OnUpdateFinished(0);
  EXPECT_EQ(NextUpdate(), 120 * kMinute);
}

// Their seconds would overflow, and updates follow each other without a pause.
TEST_F(AutoUpdateTest, WaitsNoLongerThanAWeekWhateverItIsTold) {
  core.Signals().OnStartupDelayed();
  SetLastUpdate(kNow);
  // In 32 bits, 71,582,789 minutes times 60 is 4,294,967,340, which is 44 above 2^32 and would
  // leave a pause of 44 seconds. The limit of a week is 10,080 minutes.
  update->NotifyUpdateAutoPeroid(71'582'789, 71'582'789);
  EXPECT_EQ(NextUpdate(), 7 * 24 * 60 * kMinute);
  for (const char* name : {"SuccessPeriod", "FailPeriod"}) {  // as they were stored before
    // The limited value is what gets stored. Writing the largest number straight into the storage
    // then goes past NotifyUpdateAutoPeroid(), so the limit must hold for values that are read as
    // well.
    const auto stored = OpenPersistentValue<std::uint32_t>(storage, "AutoUpdate", name, 0);
    EXPECT_EQ(GetPersistentValue<std::uint32_t>(stored), 7u * 24 * 60) << name;
    SetPersistentValue(stored, ~std::uint32_t{0});
  }
  // The two rounds use the success period and the failure period in turn.
  for (const bool isFailed : {false, true}) {
    SetLastUpdate(kNow, isFailed);
    EXPECT_EQ(NextUpdate(), 7 * 24 * 60 * kMinute);
  }
}

TEST_F(AutoUpdateTest, WaitsForNoClockThatWasAhead) {
  core.Signals().OnStartupDelayed();
  // Called only to drop the write caused by the start, so that the next check sees the one caused
  // by the new time.
  IsRescheduled();
  // Without any update the time follows from the start of the component, which now lies a year
  // ahead. The pause has to be 15 minutes from the new time, not a year and 15 minutes.
  clock.SetTime(kNow - 365 * 24 * 3600 * kSecond);
  core.tessel.Send(tessel::kSystemTimeClass, tessel::kSystemTimeChanged);
  EXPECT_TRUE(IsRescheduled());
  EXPECT_EQ(NextUpdate(), 15 * kMinute);
}

// A time that counts as past would start updates that fail one after the other.
TEST_F(AutoUpdateTest, KeepsItsPauseInTheNightInWhichTheClocksGoBack) {
  // At 00:45 UTC local clocks show 02:45 summer time, and 20 minutes later they show 02:05.
  // Converting that moment directly would give a first run 40 minutes in the past. The pause is
  // expected on top of the local time instead, at 03:05.
  constexpr std::uint64_t kQuarterToThree = 130902075000000000;  // 2015-10-25 00:45 UTC
  machine->timeZone = "Europe/Berlin";
  clock.SetTime(kQuarterToThree);
  core.Signals().OnStartupDelayed();
  SetLastUpdate(kQuarterToThree, true);
  EXPECT_EQ(NextUpdate(), 20 * kMinute);
}

TEST_F(AutoUpdateTest, TriesAgainWhatWasRefused) {
  core.Signals().OnStartupDelayed();
  // The update has been due for 22 hours, so any pause seen below comes from the refusal alone.
  SetLastUpdate(kNow - 24 * 3600 * kSecond);
  IsRescheduled();
  tessel::cProfileBase updater;
  updater.name = u"Updater";
  const auto isRescheduledAfter = [&](bool isAllowed, bool isScheduled) {
    isScheduled
        ? core.Signals().OnScheduledTaskStartDone(updater, {}, isAllowed)
        : core.Signals().OnTaskPreprocessed(updater, {}, isAllowed ? qon::sOk : qon::eCancelled);
    // Lets posted work finish first, so that a write it causes is among the calls read next.
    core.WaitForTasks();
    return IsRescheduled();
  };
  // A refusal can be reported after preprocessing or for a scheduled start, and both count. A
  // start that was allowed changes nothing.
  for (const bool isScheduled : {false, true}) {
    EXPECT_FALSE(isRescheduledAfter(true, isScheduled));
    EXPECT_TRUE(isRescheduledAfter(false, isScheduled));
    for (int i = 0; i < 2; ++i) EXPECT_EQ(NextUpdate(), 20 * kMinute);  // whoever asks first
    // The 20 minutes run from the refusal; once they have passed, the update is due again.
    clock.Advance(20 * 60'000);
    EXPECT_EQ(NextUpdate(), 0);
  }
  // The clock has moved 40 minutes by now, so kNow would be too old. A refusal must not bring an
  // update forward: 120 minutes after a success outweigh 20 after a refusal.
  SetLastUpdate(qon::GetCurrentUtcTime());
  isRescheduledAfter(false, true);
  EXPECT_EQ(NextUpdate(), 120 * kMinute);
}

// The schedule holds a single run: the one that is not stored would be the last.
TEST_F(AutoUpdateTest, PlansTheNextUpdateHoweverBusyTheTaskManagerIs) {
  core.Signals().OnStartupDelayed();
  for (const char* call : {"GetProfileInfo Updater", "SetProfileInfo Updater"}) {
    // The attempt fails first at reading, then at writing the schedule. After the failure is
    // lifted, no further signal is sent, so the write that follows can only be a retry.
    core.tasks.SetResult(call, qon::eNotReady);
    SetLastUpdate(qon::GetCurrentUtcTime());
    core.tasks.SetResult(call, 0);
    IsRescheduled();
    clock.Advance(1000);
    core.WaitForTasks();
    EXPECT_TRUE(IsRescheduled()) << call;
  }
}

TEST_F(AutoUpdateTest, LeavesTheUsersTimetableAlone) {
  core.Signals().OnStartupDelayed();
  const auto isRescheduledWith = [this](std::uint32_t sourceKind) {
    tessel::cUpdaterTaskSettings settings;
    settings.sources = {{.kind = sourceKind}};
    core.tasks.SetProfileInfo("Updater", settings);
    // Storing the settings is itself recorded as a call, so the record is emptied before the
    // signal under test.
    IsRescheduled();
    core.Signals().OnIdleTasksStart(true);
    return IsRescheduled();
  };
  constexpr std::uint32_t kFolder = 1, kServers = 2;
  // Puts the servers in place first; the result does not matter here.
  isRescheduledWith(kServers);
  core.tasks.SetProfileInfo(
      "Updater",
      tessel::cTaskSchedule{.mode = ScheduleMode::kTimetable, .hours = 2, .needsInternet = 1});
  // The stored timetable already says that the internet is needed, which fits the servers. Only a
  // folder as the source contradicts it and leads to a write.
  EXPECT_FALSE(isRescheduledWith(kServers));
  EXPECT_TRUE(isRescheduledWith(kFolder));
}

TEST_F(AutoUpdateTest, HearsOfEachUpdateOnceHoweverOftenTheStartIsTold) {
  for (int i = 0; i < 2; ++i) core.Signals().OnStartupDelayed();
  // A second subscription would deliver each event twice.
  EXPECT_EQ(core.Get<fake::UpdateEvents>().CountSinks(), 1u);
}

TEST_F(AutoUpdateTest, GivesTheNetworkTimeAfterAPause) {
  core.Signals().OnStartupDelayed();
  SetLastUpdate(kNow - 24 * 3600 * kSecond);
  // The last update was 24 hours ago and the period is 2 hours, so the next one is 22 hours
  // overdue.
  EXPECT_EQ(NextUpdate(), -22 * 60 * kMinute);
  for (const PowerEvent code : {PowerEvent::kSuspend, PowerEvent::kStandbyBegins}) {
    // Going to sleep gives no new pause; only waking up does.
    SendPower(code);
    EXPECT_LT(NextUpdate(), 0);
  }
  for (const PowerEvent code : {PowerEvent::kResume, PowerEvent::kStandbyEnds}) {
    SendPower(code);
    EXPECT_EQ(NextUpdate(), 15 * kMinute);
    // Ten of the 15 minutes pass, which leaves 5: the pause is counted from waking up, not from
    // the question.
    clock.Advance(600'000);
    EXPECT_EQ(NextUpdate(), 5 * kMinute);
    // The time stays the same; the report of an update alone ends the pause.
    SetLastUpdate(lastUpdate->time);
    EXPECT_LT(NextUpdate(), 0);
  }
  // This delay is separate from the pause after waking up. The reports sent by SetLastUpdate()
  // leave it at 15 minutes, and only OnUpdateFinished() from the update process takes it away.
  EXPECT_EQ(Customize().startDelay, 15u);
  core.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateFinished, 0u);
  EXPECT_EQ(Customize().startDelay, 0u);
}

// Who opens his laptop for ten minutes at a time would never get an update.
TEST_F(AutoUpdateTest, LetsOldBasesWaitForTheNetworkOnly) {
  // Databases are old from 72 hours on, including exactly 72, and then wait 2 minutes instead of
  // 15. A date in the future, as in the last case, does not count as old.
  const struct {
    int hours;  // the databases' age
    std::int64_t delay;
  } cases[] = {{71, 15}, {72, 2}, {24 * 365, 2}, {-24 * 365, 15}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.hours);
    bases->Load({.basesTime = kNow - c.hours * 3600 * kSecond, .state = BasesInfo::kDateValid});
    EXPECT_EQ(NextUpdate(), c.delay * kMinute);  // after the start, as long as there was none
  }
  core.Signals().OnStartupDelayed();
  // Makes the update overdue, so that after waking up only the delay decides the time.
  SetLastUpdate(kNow - 24 * 3600 * kSecond);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.hours);
    bases->Load({.basesTime = kNow - c.hours * 3600 * kSecond, .state = BasesInfo::kDateValid});
    EXPECT_EQ(Customize().startDelay, c.delay);
    SendPower(PowerEvent::kResume);
    EXPECT_EQ(NextUpdate(), c.delay * kMinute);
  }
}

TEST_F(AutoUpdateTest, ReplacesReducedBasesAtOnceAfterTheInstallation) {
  core.Signals().OnStartupDelayed();
  // Three things must come together for an update at once: reduced databases, the first start
  // since the installation, and handling switched on. The steps below leave out one at a time and
  // expect the usual 15 minutes.
  bases->Load({}, product::BasesType::kReduced);
  core.lifeCycle->startKind = StartKind::kFirstSinceInstall;
  EXPECT_EQ(NextUpdate(), 15 * kMinute);
  update->SetReducedBasesHandling(true);
  EXPECT_EQ(NextUpdate(), 0);
  core.lifeCycle->startKind = StartKind::kOrdinary;
  EXPECT_EQ(NextUpdate(), 15 * kMinute);
  core.lifeCycle->startKind = StartKind::kFirstSinceInstall;
  bases->Load({});
  EXPECT_EQ(NextUpdate(), 15 * kMinute);
}

TEST_F(AutoUpdateTest, ReschedulesWhenSomethingChanges) {
  tessel::cProfileBase updater;
  updater.name = u"Updater";
  const auto change = [&] { core.Signals().OnTaskChanged(updater); };
  core.calls->Take();
  change();
  EXPECT_FALSE(IsRescheduled());  // the product still starts
  core.Signals().OnStartupDelayed();
  EXPECT_TRUE(IsRescheduled());

  // The rows depend on their order. If the call with a period of 0 kept its 30 minutes, the later
  // one with 120 and 30 would change nothing and cause no write.
  const struct {
    const char* name;
    std::function<void()> event;
    bool isRescheduled;
  } cases[] = {
      {"settings", change, true},
      {"idleness", [&] { core.Signals().OnIdleTasksStart(true); }, true},
      {"databases", [&] { bases->Load({}); }, false},  // no component here tells of them
      {"same periods", [&] { update->NotifyUpdateAutoPeroid(120, 20); }, false},
      {"no period", [&] { update->NotifyUpdateAutoPeroid(0, 30); }, false},
      {"another period", [&] { update->NotifyUpdateAutoPeroid(120, 30); }, true},
      {"power", [&] { SendPower(PowerEvent::kResume); }, true},
      {"unknown power event", [&] { SendPower(PowerEvent{9}); }, false},
      {"rejected databases",
       [&] {
         update->OnBasesInfoChanged({}, product::BasesType::kFull, BasesInfoEventReason::kRejected);
       },
       false},
      {"loaded databases",
       [&] {
         update->OnBasesInfoChanged({}, product::BasesType::kFull, BasesInfoEventReason::kLoaded);
       },
       true},
  };
  for (const auto& c : cases) {
    c.event();
    EXPECT_EQ(IsRescheduled(), c.isRescheduled) << c.name;
  }
  // While the updater runs, even a change that caused a write above must leave the schedule alone.
  ProductSyncDataAccessor(core.Core(), true).GetData().isUpdaterRunning = true;
  change();
  EXPECT_FALSE(IsRescheduled());
}

TEST_F(AutoUpdateTest, SaysWhetherUpdatesAreAutomatic) {
  EXPECT_TRUE(IsAuto());
  tessel::cProfileBase updater;
  updater.name = u"Updater";
  // A timetable counts as automatic too; only the manual mode does not. The list ends with
  // kAutomatic, so the failed read after it is expected to leave the answer at true.
  for (const auto mode :
       {ScheduleMode::kManual, ScheduleMode::kTimetable, ScheduleMode::kAutomatic}) {
    SetMode(mode);
    core.Signals().OnProfileModified(updater);
    EXPECT_EQ(IsAuto(), mode != ScheduleMode::kManual);
  }
  core.tasks.SetResult("GetProfileInfo Updater", qon::eUnexpected);
  core.Signals().OnProfileModified(updater);
  EXPECT_TRUE(IsAuto());
}

TEST_F(AutoUpdateTest, UsesIdleTimeWhenAnUpdateIsDue) {
  core.Signals().OnStartupDelayed();
  SetLastUpdate(kNow);
  EXPECT_EQ(update->IsIdleUpdateNeeded(), qon::sFalse);
  // Exactly one success period after the last update, the update is due.
  clock.Advance(120 * 60'000);
  EXPECT_EQ(update->IsIdleUpdateNeeded(), qon::sOk);
  core.Get<fake::SystemInfo>().isOnBattery = true;
  EXPECT_EQ(update->IsIdleUpdateNeeded(), qon::sFalse);
  // Back on mains power, so that the timetable is the only reason left for the next refusal. No
  // signal follows SetMode(), so the mode has to be read at the time of the question.
  core.Get<fake::SystemInfo>().isOnBattery = false;
  SetMode(ScheduleMode::kTimetable);
  EXPECT_EQ(update->IsIdleUpdateNeeded(), qon::sFalse);
  core.tasks.SetResult("GetProfileInfo Updater", qon::eUnexpected);
  EXPECT_EQ(update->IsIdleUpdateNeeded(), qon::eUnexpected);
}

TEST_F(AutoUpdateTest, NeedsTheInternetUnlessAFolderServes) {
  using Sources = std::vector<tessel::cUpdateSource>;
  // One enabled folder, kind 1, is enough to do without the internet, even next to servers.
  // Disabled sources do not count, so a list without enabled ones needs no internet either.
  const struct {
    Sources sources;
    bool needsInternet;
  } cases[] = {
      {{{.kind = 2}}, true},
      {{{.kind = 2}, {.kind = 3}}, true},
      {{{.kind = 2}, {.kind = 1}}, false},
      {{{.kind = 2}, {.kind = 1, .enabled = 0}}, true},
      {{{.kind = 2, .enabled = 0}}, false},
      {{}, false},
  };
  for (const auto& c : cases) {
    tessel::cUpdaterTaskSettings settings;
    settings.sources = c.sources;
    core.tasks.SetProfileInfo("Updater", settings);
    EXPECT_EQ(Customize().needsInternet, c.needsInternet) << c.sources.size();
  }
  // When the settings cannot be read, the schedule does not demand the internet, and the failure
  // shows in the trace.
  core.tasks.SetResult("GetProfileInfo Updater", qon::eUnexpected);
  EXPECT_FALSE(Customize().needsInternet);
  EXPECT_THAT(core.tracer->Text(), ::testing::HasSubstr("GetTaskConfig() failed"));
}

}  // namespace
}  // namespace bl
