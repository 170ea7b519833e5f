/*
 * Runs lines of calls on real pool threads, with one call that blocks on a shared future until the
 * fixture lets it go. The tests check that such a call holds up its own line alone, which calls
 * are dropped, and what is left after a stop. Most of them count calls after the future is set and
 * the host's tasks are done.
 */
#include "wud_platform/bl/outside_calls.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "platform/testing/host.h"
#include "qon/exception.h"

namespace bl {
namespace {

using Clock = OutsideCalls::Clock;

// Workers of their own, and one who hangs in a call until he is let go.
class OutsideCallsThreads : public ::testing::Test {
 protected:
  OutsideCallsThreads() {
    qon::objptr_t<qon::IFrameworkThreadPool> pool;
    qon::GetInterface<qon::IThreadPoolFactory>(host.Locator())
        ->Create({.workers = 100}, nullptr, pool.Ref());
    workers.emplace(std::move(pool));
  }
  ~OutsideCallsThreads() override {
    // Whoever hangs has to be let go first, or the wait for the tasks below would not end.
    LetGo();
    workers.reset();
    host.WaitForTasks();
  }
  void Hang(OutsideCalls& calls) {
    std::promise<void> begun;
    calls.Add([&begun, until = thaw] {
      begun.set_value();
      until.wait();
    });
    // Returns only once the call is being made, so that whatever the test adds next is sure to
    // queue behind it.
    begun.get_future().wait();
  }
  void LetGo() {
    // A promise can be set only once, and the destructor comes here again after a test that has
    // already let go.
    if (!std::exchange(isLetGo, true)) frost.set_value();
  }

  fake::Host host;
  std::optional<OutsideWorkers> workers;
  std::promise<void> frost;
  const std::shared_future<void> thaw = frost.get_future().share();
  bool isLetGo = false;
};

TEST_F(OutsideCallsThreads, OneWhoHangsSilencesHimselfAlone) {
  OutsideCalls frozen, healthy;
  Hang(frozen);
  std::atomic<int> told{0};
  // Far beyond kPatience, so that it is the hanging call and not this limit that ends the wait.
  const auto patienceEnds = Clock::now() + std::chrono::hours(1);
  EXPECT_FALSE(frozen.Wait(frozen.Add([&] { ++told; }), patienceEnds));
  EXPECT_FALSE(frozen.Wait(frozen.Add([&] { ++told; }), patienceEnds));
  EXPECT_EQ(told, 0);
  EXPECT_TRUE(healthy.Wait(healthy.Add([&] { ++told; }), patienceEnds));
  EXPECT_EQ(told, 1);
  LetGo();
  host.WaitForTasks();
  // The two calls that nobody waited for any longer were still queued, not dropped: 1 + 2.
  EXPECT_EQ(told, 3);
}

TEST_F(OutsideCallsThreads, TheOldestOfTooManyGo) {
  OutsideCalls frozen;
  Hang(frozen);
  // What goes with a call may have an end of its own to tell.
  const auto tell = [&frozen](void*) { frozen.Add([] {}); };
  // Its deleter runs even for a null pointer and adds a call to the same line, which would lock up
  // if the dropped call ended under the line's lock.
  frozen.Add([told = std::shared_ptr<void>(nullptr, tell)] {});
  std::vector<std::size_t> made;
  for (std::size_t i = 0; i < OutsideCalls::kMostWaiting + 5; ++i) {
    frozen.Add([&made, i] { made.push_back(i); });
  }
  LetGo();
  host.WaitForTasks();
  // Adding 999 drops the telling call, whose end adds an empty one and so drops 0. The calls 1000
  // to 1004 push out 1 to 5. Of the 1000 left, one is the empty call, so 999 numbers remain, from
  // 6 to 1004.
  ASSERT_EQ(made.size(), OutsideCalls::kMostWaiting - 1);
  EXPECT_EQ(made.front(), 6u);
  EXPECT_EQ(made.back(), OutsideCalls::kMostWaiting + 4);
}

TEST_F(OutsideCallsThreads, OneWhoIsCalledMayCauseTheNextCallToHimself) {
  OutsideCalls calls;
  bool isOver = true;
  std::string order;
  calls.Wait(calls.Add([&] {
    // Waits on the line's own worker, which can only get to the second call after this one
    // returns. Wait therefore gives false at once instead of using up the hour.
    isOver =
        calls.Wait(calls.Add([&] { order += " second"; }), Clock::now() + std::chrono::hours(1));
    order += "first";
  }),
             Clock::now() + std::chrono::hours(1));
  host.WaitForTasks();
  EXPECT_FALSE(isOver);
  EXPECT_EQ(order, "first second");
}

TEST_F(OutsideCallsThreads, WhoHangsAtTheStopKeepsTheModuleInMemoryUntilHeReturns) {
  std::atomic<int> told{0};
  OutsideCalls other;
  {
    OutsideCalls frozen;
    Hang(frozen);
    frozen.Add([&] { ++told; });
  }
  const int whileItHangs = qon::g_objectCount;
  workers->Stop({});
  // Added after the stop, so its line is closed as soon as it asks for a worker, and the call is
  // never made.
  other.Add([&] { ++told; });
  EXPECT_EQ(qon::g_objectCount, whileItHangs);
  LetGo();
  host.WaitForTasks();
  EXPECT_LT(qon::g_objectCount, whileItHangs);
  EXPECT_EQ(told, 0);
}

struct Frozen final : qon::Object<qon::IObject> {
  explicit Frozen(std::shared_future<void> until) : thaw(std::move(until)) {}
  // Makes the last Release hang, as a frozen outsider would.
  ~Frozen() override { thaw.wait(); }
  const std::shared_future<void> thaw;
};

TEST_F(OutsideCallsThreads, WhoHangsWhenHeIsGivenBackHoldsNobody) {
  // The first round gives the object back and then stops the workers; the second gives one back
  // after that stop. The first release still hangs, so the stop leaves the pool running, and it
  // can take the second. This thread must get through both.
  for (const bool isStopped : {false, true}) {
    qon::objptr_t<qon::IObject> object = qon::MakeObject<Frozen>(thaw);
    std::shared_ptr<void> hold = HoldOutside(*object);
    object = nullptr;
    hold = nullptr;
    if (!isStopped) workers->Stop({});
  }
}

}  // namespace
}  // namespace bl
