// The way of a question about a threat through the whole product: from the scanner to the user, or
// to the product's own answer, and back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/clock.h"
#include "platform/testing/refusals.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/scan_task_state.h"

namespace bl {
namespace {

using namespace product::threat_action;
using tessel::ask_action::kDelete;

constexpr std::uint32_t kOffered = kCure | product::threat_action::kDelete | kSkip;

class ThreatQuestions : public ::testing::Test {
 protected:
  ThreatQuestions() {
    machine->processes.push_back({.id = 88, .sessionId = 2});
    refusals.StandBefore(product);
    EXPECT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(product.SendStartup(), qon::sOk);
    product.tasks.StartTask("Scan_Objects");
    taskId = product.tasks.Profile("Scan_Objects").m_nRuntimeId;
    scanner = product.GetService<IAskThreatDisinfectAction>();
  }
  ~ThreatQuestions() {
    scanner = nullptr;
    product.Unload();
  }

  void BeInteractive(bool interactive) {
    product.ChangeSetting(&tessel::cProductSettings::m_bInteractive, interactive);
  }
  // What the scanner is told to do; what it got if nobody told it anything.
  qon::result_t Ask(std::uint32_t& action, const std::string& threat = "Worm.A") {
    const auto context = qon::MakeObject<fake::ThreatContext>();
    context->processId = 88;
    context->verdict.threatName = threat;
    context->properties->Put(product::threat_property_id::kTaskId, taskId);
    bool applyToAll = false;
    return scanner->AskAction(kOffered, kOffered, 0, context.Get(), action, applyToAll);
  }

  // Once with a healthy host, and once for each of the calls that it gets then: that one fails.
  void WithEachRefusal(const std::function<void()>& act) {
    refusals.TakeCalls();
    act();
    for (const auto& [operation, calls] : refusals.TakeCalls()) {
      for (int call = 1; call <= calls; ++call) {
        SCOPED_TRACE(::testing::Message() << std::hex << "service " << operation.service << " slot "
                                          << operation.slot << " call " << call);
        refusals.FailOnce(operation, call, fake::Refusals::Failure::kException);
        act();
      }
    }
  }
  void Wait() {
    product.WaitForTasks();
    clock.Advance(1001);
    product.WaitForTasks();
  }

  fake::StoppedClock clock;
  fake::Refusals refusals;
  TestProduct product;
  fake::Machine& machine = product.machine;
  std::uint32_t taskId = 0;
  qon::objptr_t<IAskThreatDisinfectAction> scanner;
};
using ThreatQuestionsThreads = ThreatQuestions;

TEST_F(ThreatQuestions, ReachTheUserWhomTheyConcern) {
  BeInteractive(true);
  int asked = 0;
  product.tasks.SetAnswerOfSession(1, [](qon::RecordRef) { return ADD_FAILURE(), 1; });
  product.tasks.SetAnswerOfSession(2, [&](qon::RecordRef question) {
    question.As<tessel::cAskObjectAction>()->m_nResultAction = kDelete;
    return ++asked, 1;
  });
  std::uint32_t action = kCure;
  EXPECT_EQ(Ask(action), qon::sOk);
  EXPECT_EQ(action, product::threat_action::kDelete);
  EXPECT_EQ(asked, 1);

  // The session ends while its user is asked; then nobody is logged on.
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef) { return qon::Code(0x8002D001); });
  action = kCure;
  EXPECT_EQ(Ask(action), qon::eInvalidState);
  product.tasks.SetAnswerOfSession(2, nullptr);
  EXPECT_EQ(Ask(action), qon::eInvalidState);
  EXPECT_EQ(action, kCure);
}

TEST_F(ThreatQuestions, AreAnsweredByTheProductWhenTheUserIsNotToBeAsked) {
  BeInteractive(false);
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef) { return ADD_FAILURE(), 1; });
  std::uint32_t action = kCure;
  EXPECT_EQ(Ask(action), qon::sOk);
  EXPECT_EQ(action, kCure);
}

TEST_F(ThreatQuestions, AreAskedAndHeededAlsoWhenTheHostIsBusyForAMoment) {
  BeInteractive(true);
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef question) {
    question.As<tessel::cAskObjectAction>()->m_nResultAction = tessel::ask_action::kAddToExclusions;
    return 1;
  });
  WithEachRefusal([this] {
    product.calls->Take();
    std::uint32_t action = kCure;
    EXPECT_EQ(Ask(action), qon::sOk);
    EXPECT_EQ(action, kAddToExclusions);
    Wait();
    EXPECT_THAT(product.calls->Take(), ::testing::Contains("AddExclusionRule  Worm.A "));
  });
}

TEST_F(ThreatQuestions, GetTheAdvancedDisinfectionThatTheUserHasChosen) {
  const auto isScanDue = OpenPersistentValue<bool>(
      product.Core().QueryService<IPersistentStorage>(), "", "NeedAfterADFullScan", false);
  WithEachRefusal([&] {
    tessel::cAskObjectAction request;
    request.m_sObjectName = u"C:\\Windows\\rootkit.sys";
    product.tasks.AskAction(0, tessel::kRunAdvancedDisinfection, request);
    Wait();
    EXPECT_EQ(product.tasks.State("Active_Disinfect"), tessel::kTaskRunning);
    product.tasks.Finish("Active_Disinfect", tessel::kTaskFailed);
    Wait();

    SetPersistentValue(isScanDue, true);  // as after a restart of the machine
    product.GetService<IActiveDisinfectionManager>()->StartFullScanIfNeeded();
    Wait();
    EXPECT_EQ(product.tasks.State("Scan_My_Computer"), tessel::kTaskRunning);
    product.tasks.Finish("Scan_My_Computer");
  });
}

TEST_F(ThreatQuestions, ThatAreLeftToTheUserAreCountedAndAnsweredLater) {
  auto& threats = product.Get<fake::Threats>();
  notification_center::NotificationWithThreatData shown;
  shown.threatId = 7;
  WithEachRefusal([&] {
    product.tasks.StartTask("Scan_Qscan");
    const std::uint32_t scan = product.tasks.Profile("Scan_Qscan").m_nRuntimeId;
    threats.Describe({.taskId = scan, .threatId = 7, .dangerLevel = 1});
    threats.SetTaskStatistics(scan, {3, 1});
    product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                            std::vector<product::ThreatChange>{{.threatId = 7}});
    product.tasks.Finish("Scan_Qscan");
    ScanTaskState state;
    product.GetService<IScanTaskStateProvider>()->GetScanTaskStateById(scan, state);
    EXPECT_EQ(state.counters.threatsNotDisinfected, 1u);
    EXPECT_EQ(state.counters.maxThreatLevel, 1u);

    product.calls->Take();
    const auto actions = product.GetService<notification_center::IActionExecuter>();
    for (const char* action : {"ProcessThreat", "AddThreatToExclusionList"}) {
      EXPECT_EQ(actions->ExecuteAction(action, shown, nullptr, nullptr), qon::sOk);
    }
    product.WaitForTasks();
    EXPECT_THAT(product.calls->Take(),
                ::testing::IsSupersetOf({"ProcessThreats 7 0 0", "ExcludeThreat 7"}));
    Wait();
  });
}

TEST_F(ThreatQuestionsThreads, GetTheirOwnAnswers) {
  BeInteractive(true);
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef record) {
    auto& question = *record.As<tessel::cAskObjectAction>();
    question.m_nResultAction =
        question.m_sDetectName == u"Worm.0" ? kDelete : question.m_nDefaultAction;
    return 1;
  });
  std::vector<std::jthread> scanners;
  for (int i = 0; i < 8; ++i) {
    scanners.emplace_back([this, i] {
      for (int round = 0; round < 20; ++round) {
        std::uint32_t action = kCure;
        EXPECT_EQ(Ask(action, "Worm." + std::to_string(i % 2)), qon::sOk);
        EXPECT_EQ(action, i % 2 ? kCure : product::threat_action::kDelete);
      }
    });
  }
}

}  // namespace
}  // namespace bl
