/*
 * Tests how a question is put to several user interfaces, how it ends and who is told to take it
 * back. Fake sessions answer through lambdas that a test supplies, and a fake locator hands out
 * whichever sessions the test has put there. Ask() puts the question and keeps the future, Wait()
 * reads the answer from it. Promises, not sleeps, force the order of threads, so that a service
 * that breaks the order shows up as a wrong result or a hang.
 */
#include "ask_action_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "platform/testing/accounts.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

constexpr qon::InterfaceId kQuestion = 0x12345678;

// Plays a user interface. The promise can be fulfilled once: a second withdrawal from the same
// session throws std::future_error unless the test has put in a new promise.
struct Session final : qon::Object<qon::IServiceLocator> {
  std::function<result_t()> ask = [] { return qon::sOk; };
  std::promise<void> withdrawn;
  std::function<result_t()> onWithdrawn = [] { return qon::sOk; };
};

struct Sessions final : qon::Object<IUIServiceLocator> {
  // A set failure goes before the list, and an empty list is eNotFound, so tests can tell "cannot
  // be found out" from "nobody there".
  result_t GetActiveSessionsInterfaces(qon::InterfaceId, qon::ClassId, Interfaces& out) override {
    if (failure != qon::sOk) return failure;
    for (const auto& session : list) out.push_back(qon::objptr_t<qon::IObject>(session.Get()));
    return list.empty() ? qon::eNotFound : qon::sOk;
  }
  // Looks in others and not in list: a session reachable by its id here is one that joins while
  // the question is already open.
  result_t GetSessionInterface(std::uint64_t id, qon::InterfaceId, qon::ClassId,
                               void** out) override {
    const auto found = others.find(id);
    return found == others.end() ? qon::eNotFound : found->second->QueryInterface(0, out);
  }
  std::vector<qon::objptr_t<Session>> list;
  std::map<std::uint64_t, qon::objptr_t<Session>> others;  // that come later
  result_t failure = qon::sOk;
};

class AskActionServiceThreads : public ::testing::Test {
 protected:
  // The registration function is a parameter so that a derived fixture can leave out the thread
  // pool.
  explicit AskActionServiceThreads(
      ToyCore::RegisterLogicsFunction registerLogics = &RegisterThreadPool)
      : core(std::move(registerLogics)) {}

  // The reference stays valid when list grows, because the vector moves pointers and not the
  // sessions. A test that passes {} must set ask before Ask(), or the call throws
  // std::bad_function_call.
  Session& Add(std::function<result_t()> ask) {
    sessions->list.push_back(qon::MakeObject<Session>());
    sessions->list.back()->ask = std::move(ask);
    return *sessions->list.back();
  }
  result_t Ask() {
    return service->AskAction(
        kQuestion,
        [](qon::IServiceLocator*, qon::IObject* session, qon::anyptr_t&) {
          // The casts here and in the cancel function hold because the fake locator hands out
          // nothing but Session objects.
          return static_cast<Session*>(session)->ask();
        },
        [](qon::IObject* object) {
          auto* const session = static_cast<Session*>(object);
          // Fulfilled before onWithdrawn runs, so a test can see the withdrawal while onWithdrawn
          // still blocks.
          session->withdrawn.set_value();
          session->onWithdrawn();
        },
        question.Ref());
  }
  result_t Wait() {
    qon::anyptr_t answer;
    return question->WaitForResult(answer);
  }

  TestCore core;
  const qon::objptr_t<Sessions> sessions = qon::MakeObject<Sessions>();
  qon::objptr_t<AskActionService> service =
      MakeLogic<AskActionService>(core.Environment(), sessions);
  qon::objptr_t<IAskActionFuture> question;
};

// A refusal decides as well as an answer: with sFalse and with eCancelled alike the slow session
// is freed. It returns sOk only after its withdrawal, so an sOk from Wait() would mean that the
// late answer had replaced the decision.
TEST_F(AskActionServiceThreads, FirstUserDecidesAndTheOthersAreFreed) {
  for (const result_t decision : {qon::sFalse, qon::eCancelled}) {
    sessions->list.clear();
    Session& slow = Add({});
    slow.ask = [&] {
      slow.withdrawn.get_future().wait();
      return qon::sOk;
    };
    Add([=] { return decision; });
    ASSERT_EQ(Ask(), qon::sOk);
    EXPECT_EQ(Wait(), decision);
    EXPECT_EQ(Wait(), decision);
    // Afterwards the late sOk of the slow session has come in, which gives the last Wait() its
    // point.
    core.WaitForTasks();
    EXPECT_EQ(Wait(), decision);
  }
}

// All calls are made by the caller, so that a withdrawal would come at the earliest moment.
struct AskActionServiceWithoutThreads : AskActionServiceThreads {
  AskActionServiceWithoutThreads() : AskActionServiceThreads([](LogicFactory&) {}) {}
};

TEST_F(AskActionServiceWithoutThreads, WhoeverHasAnsweredIsNotToldToTakeTheQuestionBack) {
  Session& session = Add([] { return qon::sFalse; });
  ASSERT_EQ(Ask(), qon::sOk);
  EXPECT_EQ(Wait(), qon::sFalse);
  // A wait of zero seconds merely polls: timeout means that the promise has not been fulfilled.
  EXPECT_EQ(session.withdrawn.get_future().wait_for(std::chrono::seconds(0)),
            std::future_status::timeout);
}

// The second session answers only after the first is about to fail, so the failure has every
// chance to be taken for the answer. When nobody else is left to answer, the failure itself is the
// result.
TEST_F(AskActionServiceThreads, AUserInterfaceThatFailsDoesNotAnswerForTheOthers) {
  std::promise<void> failed;
  Add([&] { return failed.set_value(), qon::eAccessDenied; });
  Add([&] { return failed.get_future().wait(), qon::sFalse; });
  ASSERT_EQ(Ask(), qon::sOk);
  EXPECT_EQ(Wait(), qon::sFalse);

  sessions->list.clear();
  Add([] { return qon::eAccessDenied; });
  ASSERT_EQ(Ask(), qon::sOk);
  EXPECT_EQ(Wait(), qon::eAccessDenied);
}

// Session 0 returns neither from the question nor from the withdrawal, and yet forty questions in
// a row must be answered by the session beside it.
TEST_F(AskActionServiceThreads, AFrozenUserInterfaceKeepsNobodyFromTheAnswer) {
  std::promise<void> thaws;
  const auto thawed = thaws.get_future().share();
  const auto freeze = [&] { return thawed.wait(), qon::sOk; };
  for (int i = 0; i < 40; ++i) {
    // Keeps the frozen session and drops the one of the last round. The minimum matters in the
    // first round, where resize(1) on the empty list would add a null pointer.
    sessions->list.resize(std::min<std::size_t>(sessions->list.size(), 1));
    if (i == 0) Add(freeze).onWithdrawn = freeze;
    Add([] { return qon::sFalse; });
    ASSERT_EQ(Ask(), qon::sOk);
    EXPECT_EQ(Wait(), qon::sFalse);
  }
  // Must come before WaitForTasks, which would otherwise wait for tasks that cannot end. The tasks
  // refer to locals of this test and have to be over before it returns.
  thaws.set_value();
  core.WaitForTasks();
}

TEST_F(AskActionServiceThreads, AWithdrawalNeverEndsTheNextQuestion) {
  std::promise<void> asked, withdrawalGoesOn;
  std::atomic<int> questions{0};
  Session& session = Add({});
  session.ask = [&] {
    // The first call lasts until its withdrawal, the second returns at once.
    if (++questions == 1) {
      asked.set_value();
      session.withdrawn.get_future().wait();
    }
    return qon::sOk;
  };
  session.onWithdrawn = [&] { return withdrawalGoesOn.get_future().wait(), qon::sOk; };
  ASSERT_EQ(Ask(), qon::sOk);
  asked.get_future().wait();
  // Has to return although onWithdrawn still blocks, since this same thread lets it go on further
  // down.
  question->CancelWaiting();  // the user interface takes its time
  ASSERT_EQ(Ask(), qon::sOk);
  // The second question is open but waits its turn: the session must not get it while the
  // withdrawal of the first could still hit it.
  EXPECT_EQ(questions, 1);
  withdrawalGoesOn.set_value();
  EXPECT_EQ(Wait(), qon::sOk);
  EXPECT_EQ(questions, 2);
}

TEST_F(AskActionServiceThreads, ExceptionIsAnAnswer) {
  // The return type is spelled out because a lambda that only throws would be deduced as void and
  // would not fit the std::function.
  Add([]() -> result_t { throw std::bad_alloc(); });
  ASSERT_EQ(Ask(), qon::sOk);
  EXPECT_EQ(Wait(), qon::eOutOfMemory);
}

TEST_F(AskActionServiceThreads, CancelledQuestionIsWithdrawnEverywhere) {
  std::promise<void> asked, released;
  Session& session = Add([&] {
    asked.set_value();
    released.get_future().wait();
    return qon::sFalse;
  });
  ASSERT_EQ(Ask(), qon::sOk);
  asked.get_future().wait();
  // The withdrawal must go to those who were asked, not to those who are active when it happens.
  sessions->list.clear();  // another user is at the machine now
  EXPECT_EQ(question->CancelWaiting(), qon::sOk);
  // Polled without waiting: the withdrawal has to have arrived by the time CancelWaiting returns.
  EXPECT_EQ(session.withdrawn.get_future().wait_for(std::chrono::seconds(0)),
            std::future_status::ready);
  EXPECT_EQ(Wait(), qon::eCancelled);
  // A late answer counts for those who ask later.
  released.set_value();
  core.WaitForTasks();
  EXPECT_EQ(Wait(), qon::sFalse);
}

// Sessions 1 and 2 are active at first, 3 is not. When 2 leaves, the question stays open; 3 joins,
// fails, starts anew and decides with sFalse. In the second half the last active session leaves,
// which ends the question with eCancelled.
TEST_F(AskActionServiceThreads, AQuestionFollowsTheUsers) {
  fake::Machine machine;
  machine->sessions.resize(3, machine->sessions.at(0));
  for (std::uint32_t i = 0; i < 3; ++i) machine->sessions[i].id = i + 1;
  auto &ann = machine->sessions[0], &rita = machine->sessions[1], &bob = machine->sessions[2];
  const auto change = [&](windows::Session& session, windows::SessionState state) {
    // Set before the event is fired, so that whoever looks at the sessions because of it sees the
    // new state. The kind of change does not matter, as OnSessionChange ignores its argument.
    session.state = state;
    core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                         qon::SessionChange::kConsoleDisconnect);
  };
  bob.state = windows::WTSDisconnected;
  std::promise<void> isAsked;
  Session& first = Add({});
  first.ask = [&] {
    isAsked.set_value();
    return first.withdrawn.get_future().wait(), qon::eCancelled;
  };
  const auto closing = qon::MakeObject<Session>(), startedAnew = qon::MakeObject<Session>();
  std::promise<void> isClosed;
  closing->ask = [&] { return isClosed.set_value(), qon::eAccessDenied; };
  startedAnew->ask = [] { return qon::sFalse; };
  sessions->others[bob.id] = closing;

  ASSERT_EQ(Ask(), qon::sOk);
  isAsked.get_future().wait();
  change(rita, windows::WTSDisconnected);  // the other one is still typing
  change(bob, windows::WTSActive);
  isClosed.get_future().wait();
  // Replaced before the registration is reported, or the question would go to closing again, whose
  // promise is used up.
  sessions->others[bob.id] = startedAnew;
  service->OnServiceLocatorRegistered(bob.id);
  EXPECT_EQ(Wait(), qon::sFalse);
  core.WaitForTasks();

  // Promises serve once, so the second half needs new ones. They may be replaced now that the
  // tasks of the first half are over.
  isAsked = {};
  first.withdrawn = {};
  change(bob, windows::WTSDisconnected);
  ASSERT_EQ(Ask(), qon::sOk);
  isAsked.get_future().wait();
  change(ann, windows::WTSDisconnected);
  EXPECT_EQ(Wait(), qon::eCancelled);
  core.WaitForTasks();
}

TEST_F(AskActionServiceThreads, NobodyWaitsForAQuestionThatIsNeverAsked) {
  EXPECT_EQ(Ask(), qon::eNotFound);
  sessions->failure = qon::eAccessDenied;
  EXPECT_EQ(Ask(), qon::eAccessDenied);
  // Works after a failed Ask() because a future is handed out even then; once cancelled, it does
  // not keep Wait() waiting.
  question->CancelWaiting();
  EXPECT_EQ(Wait(), qon::eCancelled);

  sessions->failure = qon::sOk;
  Add([] { return qon::sOk; });
  const auto pool = core.Core()->GetService<IThreadPool>();
  // A stopped pool runs no more tasks. The question then has to end as cancelled, or Wait() would
  // hang.
  qon::query_interface_cast<IStoppable>(pool.Get())->Stop();
  ASSERT_EQ(Ask(), qon::sOk);
  EXPECT_EQ(Wait(), qon::eCancelled);
}

}  // namespace
}  // namespace bl
