/*
 * Tests the ThreadPool component together with the helpers RunAsync and RunAndWait. The cases
 * cover work before and after a stop, a host without a pool factory, null arguments, and callers
 * who wait for an answer with a time limit.
 */
#include "thread_pool_logic.h"

#include <gtest/gtest.h>

#include <latch>

#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(ThreadPoolThreads, RunsActionsUntilItIsStopped) {
  TestEnvironment host;
  const auto pool = MakeLogic<ThreadPool>(host.Environment());
  // Atomic because the actions may run on several pool threads at once.
  std::atomic<int> runs{0};
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(RunAsync(pool.Get(), [&runs] { ++runs; }), qon::sOk);
  }
  EXPECT_EQ(pool->Stop(), qon::sOk);
  // Exact without further waiting, because Stop returns only after the submitted actions have run.
  EXPECT_EQ(runs, 100);
  // Stop took the pool out of the component, so RunAsync finds none; the second Stop below finds
  // none either and answers sOk.
  EXPECT_EQ(RunAsync(pool.Get(), [&runs] { ++runs; }), qon::eInvalidState);
  EXPECT_EQ(pool->Stop(), qon::sOk);
  EXPECT_EQ(runs, 100);
}

TEST(ThreadPool, IsNotCreatedWithoutTheHostsFactory) {
  TestEnvironment host;
  host.Remove<qon::IThreadPoolFactory>();
  // The constructor checks the factory lookup with CheckResult, which throws, so no half-built
  // component comes into being.
  EXPECT_THROW(MakeLogic<ThreadPool>(host.Environment()), qon::CheckResultFailedException);
}

TEST(ThreadPool, TracesWhatIsMissing) {
  const TestEnvironment host;
  // The casts choose the overload, since a bare nullptr would not say which one is meant.
  EXPECT_EQ(RunAsync(static_cast<IThreadPool*>(nullptr), [] {}), qon::eInvalidArgument);
  EXPECT_EQ(RunAsync(static_cast<BlCore*>(nullptr), [] {}), qon::eInvalidArgument);
  EXPECT_EQ(host.tracer->Text(),
            "300 logic\\thread_pool:81(!!threadPool),(bool) failed: result = 0\n"
            "300 logic\\thread_pool:63(!!bl),(bool) failed: result = 0\n");
}

struct Question final : WaitableTask {
  explicit Question(std::function<qon::result_t()> w) : work(std::move(w)) {}
  qon::result_t Work() override { return work(); }
  void HandOverOutput() override { handedOver = true; }
  // A copy of its own, so a question that outlives its wait does not depend on the table of cases.
  const std::function<qon::result_t()> work;
  bool handedOver = false;
};

TEST(ThreadPoolThreads, AnswersCallersWhoWait) {
  // Declared before core and so destroyed after it: the work that timed out still refers to the
  // latch.
  std::latch goOn{1};
  TestCore core;
  const struct {
    std::function<qon::result_t()> work;
    std::uint32_t milliseconds;
    qon::result_t result;
    bool handedOver;
  } cases[] = {
      {[] { return 1; }, 60000, 1, true},
      {[] { return qon::eNotFound; }, 60000, qon::eNotFound, false},
      {[]() -> qon::result_t { throw qon::ResultCodeException("", 0, qon::eNotFound, u""); }, 60000,
       qon::Code(0x800000C5), false},
      {[&] { return goOn.wait(), 0; }, 0, qon::eTimeout, false}};
  // The output is handed over only for the success code 1, not after a returned failure, an
  // exception or a timeout. The last case waits 0 milliseconds for work that the closed latch
  // holds back, so it cannot finish in time.
  for (const auto& c : cases) {
    const auto question = qon::MakeObject<Question>(c.work);
    EXPECT_EQ(RunAndWait(question.Get(), core.Core(), c.milliseconds), c.result);
    EXPECT_EQ(question->handedOver, c.handedOver);
  }
  // Lets the work that timed out finish; it would otherwise block its thread for good.
  goOn.count_down();
  EXPECT_EQ(RunAndWait(qon::MakeObject<Question>(cases[0].work).Get(), nullptr, 0),
            qon::eInvalidArgument);
}

}  // namespace
}  // namespace bl
