/*
 * Plays the product around the quick scan's schedule and checks when the component lets the scan
 * start, makes it wait, starts it later or stops it. A test asks through MayStart as the scheduler
 * would, moves other tasks with core.tasks, whose state changes reach the component as signals,
 * and reads the component's answer from Requests or from the scan's state. Requests empties the
 * record of calls, so each check sees what happened since the one before. Restart replaces the
 * component over the same core, so what it still knows afterwards came from the stored values. Two
 * tests put BusyTaskManager in the place of core.tasks to let something happen in the middle of a
 * start.
 */
#include "qscan_schedule.h"

#include <gmock/gmock.h>

#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/logic/environment/resource_saving_task_manager.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/task_questions.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// Who starts a task.
struct Requester : tessel::Object {
  explicit Requester(std::uint64_t from) : origin(from) {}
  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override {
    // Other ids fail with kUnknownProperty, so this requester can tell its origin and nothing
    // else.
    return id == 0x2050100E ? tessel::AccessValue(origin, access) : kUnknownProperty;
  }
  std::uint64_t origin;
};

// The task manager of a product in which something happens while the quick scan is looked up.
struct BusyTaskManager final : tessel::ITaskManager {
  // Takes the place of core.tasks in the core for as long as it lives; the destructor puts
  // core.tasks back, so the core must outlive it.
  BusyTaskManager(TestCore& core, std::function<void()> happens)
      : m_core(core), m_happens(std::move(happens)) {
    Use(*this);
  }
  ~BusyTaskManager() { Use(m_core.tasks); }
  // Runs the event inside the component's own lookup, between its decision to start the scan and
  // its request. The record stays as the caller passed it, though the answer is success.
  qon::result_t GetProfileInfo(const tessel::ProfileName&, qon::RecordRef, Extent) override {
    m_happens();
    return qon::sOk;
  }
  // Passes the request on to the usual fake, which records it, but without the requester and the
  // last two arguments.
  qon::result_t SetProfileState(const tessel::ProfileName& name, tessel::TaskRequest request,
                                tessel::Object*, std::uint32_t, std::uint32_t*) override {
    return m_core.tasks.SetProfileState(name, request);
  }
  qon::result_t IsProfileEnabled(const tessel::ProfileName& name, std::uint32_t& answer) override {
    return m_core.tasks.IsProfileEnabled(name, answer);
  }

 private:
  void Use(tessel::ITaskManager& tasks) {
    tessel::SetValue(*m_core.Core(), BlCore::kTaskManager, &tasks);
  }
  TestCore& m_core;
  const std::function<void()> m_happens;
};

class QscanScheduleTest : public ::testing::Test {
 protected:
  // False means either postponed or refused. The tests tell the two apart by whether the scan
  // starts once the other task has ended.
  bool MayStart(const char* name = "Scan_Qscan") {
    return core.Signals().OnScheduledTaskStart(core.tasks.Profile(name), tessel::cTaskSchedule());
  }
  // The old value is the opposite of the new one, so the component sees a change at each call.
  void Enable(bool isEnabled) {
    tessel::cProductSettings old, now;
    old.EnableQscan = !isEnabled;
    now.EnableQscan = isEnabled;
    core.Signals().OnSettingsChanged(old, now);
  }
  // What the module has asked of the quick scan.
  std::vector<std::string> Requests() {
    // Take also empties the record. Calls are kept by the end of their text: "Start Scan_Qscan"
    // and "Stop Scan_Qscan" stay, while "Start Updater" goes.
    std::vector<std::string> requests = core.calls->Take();
    std::erase_if(requests, [](const std::string& call) { return !call.ends_with("Scan_Qscan"); });
    return requests;
  }

  // The product with its service; the machine and its other tasks stay.
  void Restart() {
    // The old component goes before the new one is made, so that two of them do not answer the
    // same signals.
    schedule = nullptr;
    schedule = MakeLogic<QscanSchedule>(
        core.Environment(),
        qon::objptr_t<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment())));
    // A postponed scan is taken up again at this signal, so a restart without it would show
    // nothing.
    core.Signals().OnStartupDelayed();
  }

  fake::Machine machine;
  TestCore core;
  qon::objptr_t<QscanSchedule> schedule = MakeLogic<QscanSchedule>(
      core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
};

// Two tasks run at first, so the end of one must not start the scan: it starts when the Updater
// ends as the last of them. The schedule of another scan is let through meanwhile.
TEST_F(QscanScheduleTest, WaitsForOtherScansAndUpdates) {
  core.tasks.StartTask("Updater");
  core.tasks.StartTask("Scan_Objects");
  EXPECT_TRUE(MayStart("Scan_My_Computer"));
  EXPECT_FALSE(MayStart());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Postponing scheduled qscan start"));
  // A task that failed has ended too, and holds nothing back any more.
  core.tasks.Finish("Scan_Objects", tessel::kTaskFailed);
  EXPECT_THAT(Requests(), IsEmpty());
  core.tasks.Finish("Updater");
  EXPECT_THAT(Requests(), Contains("Start Scan_Qscan"));
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskRunning);
  core.tasks.Finish("Scan_Qscan");

  // Nothing waits any more, and guards are no scans.
  core.tasks.StartTask("Updater");
  core.tasks.Finish("Updater");
  EXPECT_THAT(Requests(), IsEmpty());
  // This guard keeps running to the end of the test, so the later steps also show that it does not
  // count as a task to wait for.
  core.tasks.StartTask("File_Monitoring");
  EXPECT_TRUE(MayStart());

  // Another component has a say when the time has come.
  core.tasks.StartTask("RollbackUpdate");
  EXPECT_FALSE(MayStart());
  // The scan was postponed first and is refused admission when its turn comes; the component then
  // asks for a stop.
  core.lifeCycle->taskAdmission = qon::eCancelled;
  core.tasks.Finish("RollbackUpdate");
  EXPECT_THAT(Requests(), Contains("Stop Scan_Qscan"));
}

// An update that ends because the product is stopping must not start the scan; the next run of the
// product does it. Once the scan has finished, a further restart starts nothing, so the kept mark
// is gone by then.
TEST_F(QscanScheduleTest, RemembersOverARestartWhatItHasPostponed) {
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  core.lifeCycle->isStopping = true;
  core.tasks.Finish("Updater", tessel::kTaskStopped);
  core.lifeCycle->isStopping = false;
  EXPECT_THAT(Requests(), IsEmpty());
  Restart();
  EXPECT_THAT(Requests(), ElementsAre("Start Scan_Qscan"));
  core.tasks.Finish("Scan_Qscan");
  Restart();
  EXPECT_THAT(Requests(), IsEmpty());
}

// The start fails with eNotReady both when the Updater ends and right after the restart. The fake
// gets ready only after that, so the scan can run only through a repeated attempt, which the
// stopped clock holds back until Advance.
TEST_F(QscanScheduleTest, AsksABusyTaskManagerAgainForWhatItHasPostponed) {
  fake::StoppedClock clock;
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  core.tasks.SetResult("Start Scan_Qscan", qon::eNotReady);
  core.tasks.Finish("Updater");
  Restart();
  core.tasks.SetResult("Start Scan_Qscan", qon::sOk);
  clock.Advance(1000);
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskRunning);
}

// A change of the profile that leaves it without a schedule drops the postponed start, so the end
// of the Updater starts nothing.
TEST_F(QscanScheduleTest, ForgetsWhatItHasPostponedWithTheSchedule) {
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  core.Signals().OnProfileModified(core.tasks.Profile("Scan_Qscan"));  // has no schedule here
  core.tasks.Finish("Updater");
  EXPECT_THAT(Requests(), IsEmpty());
}

// The order of the two events decides. A scan paused before the Updater started stays paused when
// that ends; a scan paused while the Updater was already running goes on after it.
TEST_F(QscanScheduleTest, LeavesAPausedScanToItsUserUnlessItHeldAnotherTaskUp) {
  // The closing Requests throws away the calls that this helper itself has caused, so the tests
  // see just what the component asks.
  const auto pause = [this] {
    core.tasks.StartTask("Scan_Qscan");
    core.tasks.SetProfileState("Scan_Qscan", tessel::TaskRequest::kPause);
    Requests();
  };
  pause();
  core.tasks.StartTask("Updater");
  core.tasks.Finish("Updater");
  EXPECT_THAT(Requests(), IsEmpty());
  // Ends the first case, so that the second does not begin with a paused scan.
  core.tasks.StopTask("Scan_Qscan");

  core.tasks.StartTask("Updater");
  pause();
  core.tasks.Finish("Updater");
  // A held scan is continued by a start request as well, and by exactly one.
  EXPECT_THAT(Requests(), ElementsAre("Start Scan_Qscan"));
}

// What holds back scheduled scans must not take it for one of the user's.
TEST_F(QscanScheduleTest, StaysAScheduledScanWhenItHadToWait) {
  const TaskQuestions questions(core);
  const qon::objptr_t<IResourceSavingTaskManager> modes =
      MakeLogic<resource_saving_modes::ResourceSavingTaskManager>(
          core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
  core.Provide<IResourceSavingTaskManager>(modes);
  // The suppression is registered now but its mode is still off, so the scan can start when the
  // Updater ends.
  modes->Suppress("the user works", "Scan_Qscan", qon::eCancelled);
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  core.tasks.Finish("Updater");
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskRunning);
  // The mode comes on while the scan is running. The stop that follows shows that the late start
  // still counts as a scheduled one.
  modes->EnableMode("the user works");
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskStopped);
}

// The Updater ends, but while the component looks the scan up, RollbackUpdate begins and the
// schedule asks once more. No request may go out then, and the postponed scan must still start,
// once, after RollbackUpdate.
TEST_F(QscanScheduleTest, KeepsWaitingWhenTheNextTaskComesFirst) {
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  {
    const BusyTaskManager busy(core, [this] {
      tessel::cProfileBase next = core.tasks.Profile("RollbackUpdate");
      // The state is set on a copy and sent as a signal, so the component hears of the new task
      // before the lookup returns.
      next.state = tessel::kTaskStarting;
      core.Signals().OnTaskStateChanged(next);
      // Admission follows the component's own answer: its refusal here, as expected, cancels the
      // start that is under way.
      core.lifeCycle->taskAdmission = MayStart() ? qon::sOk : qon::eCancelled;
    });
    core.tasks.Finish("Updater");
  }
  EXPECT_THAT(Requests(), IsEmpty());
  core.lifeCycle->taskAdmission = qon::sOk;
  core.tasks.Finish("RollbackUpdate");
  EXPECT_THAT(Requests(), ElementsAre("Start Scan_Qscan"));
}

// The setting goes off during the lookup, after the component has begun to start the scan.
// Whatever was already asked for, the scan must be stopped in the end.
TEST_F(QscanScheduleTest, StopsWhatWasSwitchedOffWhileItStarted) {
  core.tasks.StartTask("Updater");
  EXPECT_FALSE(MayStart());
  const BusyTaskManager busy(core, [this] { Enable(false); });
  core.tasks.Finish("Updater");
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskStopped);
}

// Without protection, or when the question about it fails, the schedule is refused outright. The
// Updater runs through these steps because its end would start a scan that had been postponed.
TEST_F(QscanScheduleTest, NeedsTheSettingsAndTheProtection) {
  core.tasks.StartTask("Updater");
  core.tasks.EnableProfile("Protection", false, false);
  EXPECT_FALSE(MayStart());
  core.tasks.EnableProfile("Protection", true, false);
  core.tasks.SetResult("IsProfileEnabled Protection", qon::eAccessDenied);
  EXPECT_FALSE(MayStart());
  core.tasks.SetResult("IsProfileEnabled Protection", 0);
  core.tasks.Finish("Updater");
  EXPECT_THAT(Requests(), IsEmpty());  // refused, not postponed

  tessel::cProductSettings settings;
  settings.EnableQscan = 0;
  // The settings applied as a whole switch the schedule off just as a change of them does.
  core.Signals().OnSettingsApplied(settings);
  EXPECT_FALSE(MayStart());
  Enable(true);
  EXPECT_TRUE(MayStart());

  core.tasks.StartTask("Scan_Qscan");
  Enable(false);
  EXPECT_THAT(Requests(), Contains("Stop Scan_Qscan"));
  EXPECT_EQ(core.tasks.State("Scan_Qscan"), tessel::kTaskStopped);
  // No scan runs this time, so switching off has nothing to stop and sends no request.
  Enable(true);
  Enable(false);
  EXPECT_THAT(Requests(), IsEmpty());
}

// The scan is made fast when several conditions meet: the variable is "1", the start is not
// scheduled and comes from the command line, the profile is the quick scan, and the settings are
// on their way to the task. Each case below breaks one of them.
TEST_F(QscanScheduleTest, MakesTheScanFastForTheCommandLine) {
  core.environment->Set(u"EnableFastQscan", u"1");
  // AllowAbs is the sign of a fast scan: it is 0 after the component has changed the settings, and
  // not 0 in the untouched record.
  const auto customized = [this](const char* name, std::uint32_t direction) {
    tessel::cODSSettings settings;
    core.Signals().OnCustomizeSettings(name, settings, 0, direction, nullptr);
    return settings.AllowAbs == 0;
  };
  // Signals the start, asks for the settings, then runs the task to its end, so that no case
  // inherits the requester of the one before.
  const auto start = [&](bool isScheduled, tessel::Object* requester) {
    core.Signals().OnTaskStart(core.tasks.Profile("Scan_Qscan"),
                               tessel::cPreprocessStartTaskParams{1, isScheduled, requester});
    const bool isFast = customized("Scan_Qscan", tessel::kSettingsToTask);
    core.tasks.StartTask("Scan_Qscan");
    core.tasks.Finish("Scan_Qscan");
    return isFast;
  };
  // The origin with all bits set is taken for the command line, 7 for something else. The plain
  // object below has no origin to tell.
  Requester commandLine(~0ull), window(7);
  tessel::Object unknown;
  EXPECT_TRUE(start(false, &commandLine));
  EXPECT_FALSE(start(true, &commandLine));
  EXPECT_FALSE(start(false, &window));
  EXPECT_FALSE(start(false, &unknown));
  EXPECT_FALSE(start(false, nullptr));

  // This start is not followed by a finish, so the scan still counts as started from the command
  // line, and the checks below fail for their own reason alone.
  core.Signals().OnTaskStart(core.tasks.Profile("Scan_Qscan"),
                             tessel::cPreprocessStartTaskParams{1, 0, &commandLine});
  EXPECT_FALSE(customized("scan_qscan", tessel::kSettingsToTask));
  EXPECT_FALSE(customized("Scan_Qscan", tessel::kSettingsStored));
  core.environment->Set(u"EnableFastQscan", u"0");
  EXPECT_FALSE(customized("Scan_Qscan", tessel::kSettingsToTask));
  // A record of another type is reported in the trace instead of being written to.
  core.Signals().OnCustomizeSettings("Scan_Qscan", tessel::cTaskSettings(), 0,
                                     tessel::kSettingsToTask, nullptr);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("settings->isBasedOn(cODSSettings::eIID)"));
}

}  // namespace
}  // namespace bl
