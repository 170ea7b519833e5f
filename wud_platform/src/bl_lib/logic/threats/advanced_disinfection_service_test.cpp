/*
 * Drives the advanced disinfection service through a TestCore and checks which task operations it
 * carries out, in which order, and when it refuses to start. Run() sends the request, waits for
 * the background work and hands back the recorded calls, so an empty list means that nothing was
 * attempted. The service remembers a start for as long as a test lasts; OnStop or an unsuccessful
 * end of Active_Disinfect makes the next one possible, and several tests depend on that.
 */
#include "advanced_disinfection_service.h"

#include <gmock/gmock.h>

#include <future>

#include "platform/tessel/messages.h"
#include "platform/testing/accounts.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// Keeps each opened window as task name and process id in one text, as in "Active_Disinfect 88".
struct Windows final : qon::Object<IGUIService> {
  result_t OpenTaskWindow(const std::string& taskName, std::uint32_t taskId,
                          std::int64_t processId) override {
    opened.push_back(taskName + ' ' + std::to_string(processId));
    lastTask = taskId;
    return qon::sOk;
  }
  std::vector<std::string> opened;
  std::uint32_t lastTask = 0;
};

// The counter is atomic so that a call from a background thread can be counted without a lock.
struct Questions final : qon::Object<IAskThreatDisinfectAction> {
  void ForgetAdvancedDisinfection() override { ++forgotten; }
  std::atomic<int> forgotten{0};
};

struct Manager final : qon::Object<IActiveDisinfectionManager> {
  bool IsDisinfectionDone() override { return true; }
};

class AdvancedDisinfectionServiceTest : public ::testing::Test {
 protected:
  // The body runs after all members are built: the service exists before the windows are
  // registered, so it has to find them when it needs them.
  AdvancedDisinfectionServiceTest() {
    core.Register(windows);
    request.m_nPid = 88;
    request.m_nTaskId = 0;
    request.m_sObjectName = u"C:\\rootkit.sys";
  }

  void SetProduct(bool hasWindows, bool isInteractive) {
    ProductSyncDataAccessor data(core.Core(), true);
    auto& settings = data.GetData().GetStateData();
    settings.Set(&tessel::cProductSettings::m_bGuiEnabled, hasWindows);
    settings.Set(&tessel::cProductSettings::m_bInteractive, isInteractive);
  }
  // Dropping the earlier calls first keeps the test's own preparations out of the result. The
  // question is answered with sOk even when the service then does nothing, so only the returned
  // calls tell whether a start was tried.
  std::vector<std::string> Run() {
    core.calls->Take();
    EXPECT_EQ(core.Signals().LegacyAskAction(tessel::kRunAdvancedDisinfection, request), qon::sOk);
    core.WaitForTasks();
    return core.calls->Take();
  }
  tessel::cObjectsScanSettings Settings() {
    tessel::cODSSettings settings;
    EXPECT_EQ(core.tasks.GetProfileInfo("Active_Disinfect", settings), 0);
    return settings;
  }
  // Writes type, name, a slash and value58 for each object. Type 3 with value 7 gives
  // "3C:\rootkit.sys/7 ", and an object without a name leaves just "4/15 ".
  std::string ScanObjects() {
    std::string text;
    for (const auto& object : Settings().extraObjects) {
      text += std::to_string(object.type) + qon::ToUtf8(object.name) + '/' +
              std::to_string(object.settings.value58) + ' ';
    }
    return text;
  }

  TestCore core;
  const qon::objptr_t<Windows> windows = qon::MakeObject<Windows>();
  const qon::objptr_t<AdvancedDisinfectionService> service =
      MakeLogic<AdvancedDisinfectionService>(core.Environment());
  tessel::cAskObjectAction request;
};

TEST_F(AdvancedDisinfectionServiceTest, ScansWhatThreatsHideInAndRestartsTheMachine) {
  core.tasks.StartTask("Scan_My_Computer");
  request.m_nTaskId = core.tasks.Profile("Scan_My_Computer").m_nRuntimeId;
  request.m_sTaskType = u"ods";
  // Turns up again as "/7" behind the first two extra objects below, while the other three carry
  // 15.
  request.m_scanSettings.value58 = 7;
  tessel::cODSSettings scan;
  scan.objects = {{2, u"C:\\"}};
  core.tasks.SetProfileInfo("Scan_Objects", scan);
  // ElementsAre also fails on a swapped or additional call. The settings have to be stored before
  // the task is created, and the question about the restart has to be answered before the task
  // starts.
  EXPECT_THAT(Run(), ElementsAre("CloneProfile Scan_Objects", "SetProfileInfo Active_Disinfect",
                                 "Stop Scan_My_Computer", "CreateTask Active_Disinfect",
                                 "AskOsRestart Active_Disinfect", "Start Active_Disinfect"));
  EXPECT_EQ(ScanObjects(),
            "3C:\\rootkit.sys/7 20" + std::to_string(request.m_nTaskId) + "/7 4/15 17/15 11/15 ");
  EXPECT_THAT(Settings().objects, IsEmpty());
  EXPECT_EQ(core.tasks.State("Active_Disinfect"), tessel::kTaskRunning);
  EXPECT_THAT(windows->opened, ElementsAre("Active_Disinfect 88"));
  EXPECT_EQ(windows->lastTask, core.tasks.Profile("Active_Disinfect").m_nRuntimeId);

  // Once in a run of the product.
  EXPECT_THAT(Run(), IsEmpty());
  std::uint32_t taskId = 0;
  // The direct call is refused as well, so both ways to start share one memory, and OnStop clears
  // it.
  EXPECT_EQ(service->StartActiveDisinfectTask(true, taskId), qon::eUnexpected);
  core.Signals().OnStop();
  EXPECT_EQ(service->StartActiveDisinfectTask(true, taskId), qon::sOk);
  EXPECT_NE(taskId, 0u);
}

TEST_F(AdvancedDisinfectionServiceTest, HangsInNoThreadOfAScanThatDoesNotEnd) {
  core.tasks.StartTask("Scan_My_Computer");
  request.m_nTaskId = core.tasks.Profile("Scan_My_Computer").m_nRuntimeId;
  request.m_sTaskType = u"ods";
  std::promise<void> answer;
  core.Signals().OnTaskStateChanged.Connect(
      [&, until = answer.get_future().share()](const tessel::cProfileBase& task) {
        if (task.name == u"Scan_My_Computer") core.Hang(until);
      });
  // The handler is still blocked here, as the promise is fulfilled only afterwards: the new task
  // must not wait for it.
  EXPECT_THAT(Run(), Contains("Start Active_Disinfect"));
  answer.set_value();
}

// Before the machine restarts he may have documents to save, also after a while at the logon
// screen.
TEST_F(AdvancedDisinfectionServiceTest, BeginsWhenTheUserHasAnsweredOrAnotherOneHasCome) {
  fake::Machine machine;
  machine->sessions.push_back({.id = 2});
  // The state goes to the added session 2, at index 1, whichever session comes to the console.
  const auto comeToConsole = [&](std::uint32_t session, windows::SessionState state) {
    machine->sessions[1].state = state;
    machine->consoleSession = session;
    core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                         qon::SessionChange::kConsoleConnect);
  };
  enum End { kStop, kAnswer, kOtherUser };
  for (const End end : {kStop, kAnswer, kOtherUser}) {
    std::promise<void> asked, answer;
    core.tasks.SetAnswerOfSession(
        1, [&, until = answer.get_future().share()](qon::RecordRef) -> result_t {
          asked.set_value();
          core.Hang(until);
          return qon::sOk;
        });
    EXPECT_EQ(core.Signals().LegacyAskAction(tessel::kRunAdvancedDisinfection, request), qon::sOk);
    asked.get_future().wait();
    // Session 2 is merely connected here, with nobody logged on, and then session 1 returns.
    // Neither may count as an answer, which the kStop case proves: there the task never runs.
    comeToConsole(2, windows::WTSConnected);
    comeToConsole(1, windows::WTSConnected);
    if (end == kStop) {
      core.lifeCycle->isStopping = true;
      core.Signals().OnStop();
    }
    // An active session 2 stands in for the answer, which the first user still owes at this point.
    if (end == kOtherUser) comeToConsole(2, windows::WTSActive);
    if (end == kAnswer) answer.set_value();
    core.WaitForTasks();
    EXPECT_EQ(core.tasks.State("Active_Disinfect") == tessel::kTaskRunning, end != kStop) << end;

    // The thread that hangs in the question refers to this round's promises, so it has to be
    // released before they go out of scope.
    if (end != kAnswer) answer.set_value();
    core.WaitForTasks();
    core.lifeCycle->isStopping = false;
    core.tasks.Finish("Active_Disinfect", tessel::kTaskStopped);
  }
}

TEST_F(AdvancedDisinfectionServiceTest, LeavesOtherQuestionsAndTasksAlone) {
  // Another action id is left to other handlers, while the right id with an empty or a foreign
  // record is an error.
  EXPECT_EQ(core.Signals().LegacyAskAction(tessel::kAskAdvancedDisinfection, request), eNotHandled);
  EXPECT_EQ(core.Signals().LegacyAskAction(tessel::kRunAdvancedDisinfection, {}),
            qon::eInvalidArgument);
  EXPECT_EQ(core.Signals().LegacyAskAction(tessel::kRunAdvancedDisinfection, tessel::cGuiAction()),
            qon::eInvalidArgument);

  core.tasks.StartTask("File_Monitoring");
  request.m_nTaskId = core.tasks.Profile("File_Monitoring").m_nRuntimeId;
  request.m_sTaskType = u"oas";
  request.m_nObjectType = 1;
  // This task goes on running, unlike the scan in the first test. Its id still gets into the scan,
  // but the object's name does not.
  EXPECT_THAT(Run(), Not(Contains("Stop File_Monitoring")));
  EXPECT_THAT(ScanObjects(), HasSubstr("20" + std::to_string(request.m_nTaskId)));
  EXPECT_THAT(ScanObjects(), Not(HasSubstr("rootkit")));
}

TEST_F(AdvancedDisinfectionServiceTest, AsksAsMuchAsTheUserWants) {
  const struct {
    bool hasWindows, isInteractive;
    // Without windows but interactive, the mode is 4 whatever the treatments are. With neither, it
    // is 4 only if both treatments are 1, and a single 0 brings it down to 1.
    std::uint32_t reason, treatment1, treatment2, questionMode;
  } cases[] = {
      {true, true, 0, 1, 1, 1},   {true, true, 4, 1, 1, 4},   {false, true, 0, 1, 1, 4},
      {false, true, 0, 1, 0, 4},  {false, false, 0, 1, 1, 4}, {false, false, 0, 1, 0, 1},
      {false, false, 0, 0, 1, 1},
  };
  for (const auto& c : cases) {
    SetProduct(c.hasWindows, c.isInteractive);
    tessel::cODSSettings scan;
    scan.treatment74[0] = c.treatment1;
    scan.treatment74[1] = c.treatment2;
    core.tasks.SetProfileInfo("Scan_Objects", scan);
    request.m_nDetectNotCuredReason = c.reason;
    windows->opened.clear();
    Run();
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(Settings().questionMode, c.questionMode);
    // Compares a count with a bool: one window if the product has them, otherwise none.
    EXPECT_EQ(windows->opened.size(), c.hasWindows);
    // Makes the service forget this start; otherwise the next case would find it used up and call
    // nothing.
    core.Signals().OnStop();
    core.tasks.Finish("Active_Disinfect");
  }
}

TEST_F(AdvancedDisinfectionServiceTest, MayBeTriedAgainUntilOneIsDone) {
  const auto questions = qon::MakeObject<Questions>();
  core.Register<IAskThreatDisinfectAction>(questions);
  // True as soon as one operation was recorded, even if the start then failed.
  const auto isTried = [this] { return !Run().empty(); };
  for (const char* step :
       {"CloneProfile Scan_Objects", "CreateTask Active_Disinfect", "Start Active_Disinfect"}) {
    core.tasks.SetResult(step, qon::eAccessDenied);
    EXPECT_TRUE(isTried()) << step;
    core.tasks.SetResult(step, 0);
  }
  core.lifeCycle->taskAdmission = qon::eCancelled;
  EXPECT_TRUE(isTried());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Start of Active_Disinfect was cancelled"));
  core.lifeCycle->taskAdmission = qon::sOk;
  EXPECT_THAT(windows->opened, IsEmpty());
  // Three failed steps and one cancelled admission: each takes back the user's choice once, so
  // that he can be asked again.
  EXPECT_EQ(questions->forgotten, 4);

  for (const auto end : {tessel::kTaskFailed, tessel::kTaskStopped}) {
    EXPECT_TRUE(isTried());
    // The task is still running, so a second request does nothing until it has ended.
    EXPECT_FALSE(isTried());
    core.tasks.Finish("Active_Disinfect", end);
  }
  EXPECT_TRUE(isTried());
  tessel::cProfileBase task;
  task.name = u"Active_Disinfect";
  core.tessel.Send(tessel::kTaskMessageClass, tessel::kTaskCannotRun, qon::RecordRef(task));
  core.tasks.Finish("Active_Disinfect", tessel::kTaskNeverRan);
  // Three more for failed, stopped and never ran. The last one sends a message and ends the task,
  // too, yet counts once.
  EXPECT_EQ(questions->forgotten, 7);

  EXPECT_TRUE(isTried());
  core.tasks.Finish("Active_Disinfect");
  EXPECT_FALSE(isTried());
  core.Signals().OnStop();
  // OnStop has cleared the service's own memory, so now only the manager's answer holds back
  // another start.
  core.Register<IActiveDisinfectionManager>(qon::MakeObject<Manager>());
  EXPECT_FALSE(isTried());  // the service has restarted, not the machine
}

}  // namespace
}  // namespace bl
