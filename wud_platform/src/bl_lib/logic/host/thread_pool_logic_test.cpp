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
  std::atomic<int> runs{0};
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(RunAsync(pool.Get(), [&runs] { ++runs; }), qon::sOk);
  }
  EXPECT_EQ(pool->Stop(), qon::sOk);
  EXPECT_EQ(runs, 100);
  EXPECT_EQ(RunAsync(pool.Get(), [&runs] { ++runs; }), qon::eInvalidState);
  EXPECT_EQ(pool->Stop(), qon::sOk);
  EXPECT_EQ(runs, 100);
}

TEST(ThreadPool, IsNotCreatedWithoutTheHostsFactory) {
  TestEnvironment host;
  host.Remove<qon::IThreadPoolFactory>();
  EXPECT_THROW(MakeLogic<ThreadPool>(host.Environment()), qon::CheckResultFailedException);
  EXPECT_EQ(RunAsync(static_cast<IThreadPool*>(nullptr), [] {}), qon::eInvalidArgument);
}

struct Question final : qon::Object<IWaitableTask> {
  explicit Question(qon::result_t answer) : m_answer(answer) {}
  qon::result_t Run() override {
    m_done.count_down();
    return qon::sOk;
  }
  qon::result_t Wait(std::uint32_t milliseconds) override {
    if (milliseconds == 0) return qon::eTimeout;
    m_done.wait();
    return qon::sOk;
  }
  qon::result_t GetResult() override { return m_answer; }
  void HandOverOutput() override { handedOver = true; }

  bool handedOver = false;

 private:
  const qon::result_t m_answer;
  std::latch m_done{1};
};

TEST(ThreadPoolThreads, AnswersCallersWhoWait) {
  const struct {
    qon::result_t answer;
    std::uint32_t milliseconds;
    qon::result_t result;
    bool handedOver;
  } cases[] = {{1, 1000, 1, true},
               {qon::eNotFound, 1000, qon::eNotFound, false},
               {0, 0, qon::eTimeout, false}};
  TestCore core;
  for (const auto& c : cases) {
    const auto question = qon::MakeObject<Question>(c.answer);
    EXPECT_EQ(RunAndWait(question.Get(), core.Core(), c.milliseconds), c.result);
    EXPECT_EQ(question->handedOver, c.handedOver);
  }
  EXPECT_EQ(RunAndWait(qon::MakeObject<Question>(0).Get(), nullptr, 0), qon::eInvalidArgument);
}

}  // namespace
}  // namespace bl
