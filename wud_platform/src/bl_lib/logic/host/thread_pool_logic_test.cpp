#include "thread_pool_logic.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace bl
