// The way of a question about a threat through the whole product: from the scanner to the user, or
// to the product's own answer, and back.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/threat_context.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl {
namespace {

using namespace product::threat_action;
using tessel::ask_action::kDelete;

// Here kDelete needs its full name: the using declaration above makes the bare name mean the one
// of tessel::ask_action, which is what a user's answer holds.
constexpr std::uint32_t kOffered = kCure | product::threat_action::kDelete | kSkip;

// Loads and starts the product with one process, 88, in session 2, and a running scan whose
// runtime id goes with each threat. The tests ask through the scanner's interface and play the
// users with an answer function per session.
class ThreatQuestions : public ::testing::Test {
 protected:
  ThreatQuestions() {
    machine->processes.push_back({.id = 88, .sessionId = 2});
    EXPECT_EQ(product.Load(), qon::sOk);
    EXPECT_EQ(product.SendStartup(), qon::sOk);
    product.tasks.StartTask("Scan_Objects");
    taskId = product.tasks.Profile("Scan_Objects").m_nRuntimeId;
    scanner = product.GetService<IAskThreatDisinfectAction>();
  }
  ~ThreatQuestions() {
    // The interface comes from the module, so it is released before the module is unloaded.
    scanner = nullptr;
    product.Unload();
  }

  void BeInteractive(bool interactive) {
    product.ChangeSetting(&tessel::cProductSettings::m_bInteractive, interactive);
  }
  // What the scanner is told to do; what it got if nobody told it anything.
  qon::result_t Ask(std::uint32_t& action, const std::string& threat = "Worm.A",
                    std::uint32_t processId = 88, std::uint32_t offered = kOffered) {
    // Each call makes its own context, so several threads can ask at once. The process decides who
    // is asked: 88 belongs to session 2. The action goes in as the caller's default and comes out
    // as the answer.
    const auto context = qon::MakeObject<fake::ThreatContext>();
    context->processId = processId;
    context->verdict.threatName = threat;
    context->properties->Put(product::threat_property_id::kTaskId, taskId);
    bool applyToAll = false;
    return scanner->AskAction(offered, offered, 0, context.Get(), action, applyToAll);
  }

  TestProduct product;
  fake::Machine& machine = product.machine;
  std::uint32_t taskId = 0;
  qon::objptr_t<IAskThreatDisinfectAction> scanner;
};
using ThreatQuestionsThreads = ThreatQuestions;

TEST_F(ThreatQuestions, ReachTheUserWhomTheyConcern) {
  BeInteractive(true);
  int asked = 0;
  // The comma lets the function record the failure and still return a value; being asked at all is
  // the mistake here.
  product.tasks.SetAnswerOfSession(1, [](qon::RecordRef) { return ADD_FAILURE(), 1; });
  product.tasks.SetAnswerOfSession(2, [&](qon::RecordRef question) {
    // The user answers in the terms of tessel::ask_action, and the scanner gets the matching value
    // of product::threat_action.
    question.As<tessel::cAskObjectAction>()->m_nResultAction = kDelete;
    return ++asked, 1;
  });
  std::uint32_t action = kCure;
  EXPECT_EQ(Ask(action), qon::sOk);
  EXPECT_EQ(action, product::threat_action::kDelete);
  EXPECT_EQ(asked, 1);

  // The session ends while its user is asked; then nobody is logged on.
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef) { return qon::Code(0x8002D001); });
  // Set back, because the first answer has left kDelete in it. Below, both a session that ends and
  // one without an answer function give eInvalidState, and the action stays kCure.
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
  // Unlike a question that reaches nobody, this one succeeds: the product supplies the answer
  // itself.
  EXPECT_EQ(Ask(action), qon::sOk);
  EXPECT_EQ(action, kCure);
}

TEST_F(ThreatQuestionsThreads, GetTheirOwnAnswers) {
  BeInteractive(true);
  product.tasks.SetAnswerOfSession(2, [](qon::RecordRef record) {
    auto& question = *record.As<tessel::cAskObjectAction>();
    // Touches nothing but its own record, so it needs no lock when several questions are open.
    question.m_nResultAction =
        question.m_sDetectName == u"Worm.0" ? kDelete : question.m_nDefaultAction;
    return 1;
  });
  // The threads are joined when this vector goes at the end of the test, before the fixture
  // unloads the product.
  std::vector<std::jthread> scanners;
  for (int i = 0; i < 8; ++i) {
    scanners.emplace_back([this, i] {
      for (int round = 0; round < 20; ++round) {
        std::uint32_t action = kCure;
        // Even threads ask about Worm.0 and get it deleted, odd ones about Worm.1 and get the
        // default. Thread 5, for example, has 5 % 2 = 1 and expects kCure in all 20 rounds; a
        // mixed-up answer would show as the other action.
        EXPECT_EQ(Ask(action, "Worm." + std::to_string(i % 2)), qon::sOk);
        EXPECT_EQ(action, i % 2 ? kCure : product::threat_action::kDelete);
      }
    });
  }
}

// Two users at the machine in turn, and one from afar. Whoever leaves a question open, the others
// are asked, and can have the same threat treated in the main window.
TEST_F(ThreatQuestionsThreads, AreLeftOpenByOneUserAndReachTheOthers) {
  BeInteractive(true);
  constexpr std::uint32_t kUsers[] = {2, 3, 4}, kService = 5;  // sessions; processes with their ids
  machine->processes.push_back({.id = kService, .sessionId = 0});
  for (const std::uint32_t user : kUsers) {
    machine->processes.push_back({.id = 100 + user, .sessionId = user});
  }
  const auto isDeletedBy = [this](std::uint32_t processId, std::uint32_t offered) {
    // Starts as kCure, so kDelete can only have come from an answer.
    std::uint32_t action = kCure;
    return Ask(action, "Worm.A", processId, offered) == qon::sOk &&
           action == product::threat_action::kDelete;
  };
  const auto answer = [](qon::RecordRef question) {
    question.As<tessel::cAskObjectAction>()->m_nResultAction = kDelete;
    return 1;
  };
  for (const std::uint32_t offered : {kOffered, kOffered | kAdvancedDisinfection}) {
    for (const std::uint32_t absent : kUsers) {
      SCOPED_TRACE(absent);
      // New for each round, since a promise can be set only once. For the same reason the absent
      // user must be asked only once in a round.
      std::promise<void> isAsked, returns;
      // Also replaces the waiting function of the round before, whose promises are gone.
      for (const std::uint32_t user : kUsers) product.tasks.SetAnswerOfSession(user, answer);
      product.tasks.SetAnswerOfSession(absent, [&](qon::RecordRef question) {
        isAsked.set_value();
        returns.get_future().wait();
        return answer(question);
      });
      machine->consoleSession = absent;
      // Needs a thread of its own: a deferred call would not start before get(), and the wait
      // below would never end. The service runs in session 0, so its question goes to the console
      // session, that of the absent user.
      auto open = std::async(std::launch::async, isDeletedBy, kService, offered);
      // The console may change hands only once the question is open. With 3 absent, process 102
      // then asks user 2, the console passes to 2 and the service asks there; the same follows
      // with 104 and 4.
      isAsked.get_future().wait();
      for (const std::uint32_t user : kUsers) {
        if (user == absent) continue;
        EXPECT_TRUE(isDeletedBy(100 + user, offered));
        machine->consoleSession = user;
        EXPECT_TRUE(isDeletedBy(kService, offered));
      }
      notification_center::NotificationWithThreatData threat;
      threat.threatId = 7;
      // Drops the calls recorded so far, so that the next Take shows what the action has caused.
      // The first question is still open meanwhile.
      product.calls->Take();
      EXPECT_EQ(product.GetService<notification_center::IActionExecuter>()->ExecuteAction(
                    "ProcessThreat", threat, nullptr, nullptr),
                qon::sOk);
      product.WaitForTasks();
      EXPECT_THAT(product.calls->Take(), ::testing::Contains("ProcessThreats 7 0 0"));
      // Has to come before get(), which waits for the absent user's function to return. His late
      // answer still counts.
      returns.set_value();
      EXPECT_TRUE(open.get());
    }
  }
}

}  // namespace
}  // namespace bl
