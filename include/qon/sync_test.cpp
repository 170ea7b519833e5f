/*
 * Tests the lock, its guards and the events, in part with real threads. Where the order of threads
 * matters, a test doesn't sleep but watches the lock's counts until the others have arrived, and
 * then makes its next move. The threads are joined by their destructors, so what they use is
 * declared before them.
 */
#include "qon/sync.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/testing/clock.h"

namespace qon {
namespace {

using Counts = ReaderWriterLock::Counts;
using windows::WaitResult;

// Returns once the counts match exactly; if they never do, the test hangs rather than fails.
void WaitFor(const ReaderWriterLock& lock, Counts counts) {
  while (lock.GetCounts() != counts) std::this_thread::yield();
}

// The state starts at 2 for the two shares taken here. The first Unlock leaves 1 and lets nobody
// in, the second leaves 0 and passes the lock to the writer, whose own release lets the reader in.
// `order` needs no other lock, as the two appends can't overlap.
TEST(ReaderWriterLockThreads, WritersGoFirst) {
  ReaderWriterLock lock;
  std::string order;
  lock.LockShared();
  lock.LockShared();
  {
    std::jthread writer([&] {
      const ExclusiveGuard guard(lock);
      order += 'w';
    });
    WaitFor(lock, {2, 0, 1});
    std::jthread reader([&] {
      const SharedGuard guard(lock);
      order += 'r';
    });
    WaitFor(lock, {2, 1, 1});  // behind the writer, although only readers hold the lock
    lock.Unlock();
    EXPECT_EQ(lock.GetCounts(), (Counts{1, 1, 1}));
    lock.Unlock();
  }
  EXPECT_EQ(order, "wr");
  EXPECT_EQ(lock.GetCounts(), (Counts{0, 0, 0}));
}

TEST(ReaderWriterLockThreads, WaitingReadersEnterAtOnce) {
  ReaderWriterLock lock;
  // Keeps the readers inside until their number has been checked. It is a manual event because one
  // Set has to release all three.
  Event leave;
  leave.Create(false);
  lock.LockExclusive();
  std::vector<std::jthread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      const SharedGuard guard(lock);
      WaitForObject(leave);
    });
  }
  WaitFor(lock, {-1, 3, 0});
  lock.Unlock();
  // Holds even if no reader has woken yet, since Unlock itself changes the state from -1 to 3.
  EXPECT_EQ(lock.GetCounts(), (Counts{3, 0, 0}));
  leave.Set();
}

TEST(ReaderWriterLockThreads, GuardsItsData) {
  ReaderWriterLock lock;
  int first = 0, second = 0;
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&, t] {
        for (int i = 0; i < 2000; ++i) {
          // Adding `t` makes the threads write in different rounds. Each writes in 500 of its
          // 2000, which makes 2000 for the four.
          if ((i + t) % 4 == 0) {
            const ExclusiveGuard guard(lock);
            ++first, ++second;
          } else {
            const SharedGuard guard(lock);
            if (first != second) ADD_FAILURE();
          }
        }
      });
    }
  }
  EXPECT_EQ(first, 2000);
}

TEST(LockTraits, TurnFailuresIntoExceptions) {
  // Needs no LockExclusive: the traits are templates, and only the calls made here are compiled.
  struct BrokenLock {
    result_t LockShared() { return eUnspecified; }
    result_t Unlock() { return eUnspecified; }
  } lock;
  EXPECT_THROW(lock_traits::LockShared(lock), CheckResultFailedException);
  try {
    lock_traits::Unlock(lock);
    ADD_FAILURE();
  } catch (const CheckResultFailedException& e) {
    EXPECT_EQ(DisplayText(e),
              u"CheckResultFailedException - 0x8000004b (Unspecified error). At "
              u"include\\qon\\system\\sync\\../sync/lock_traits(63) ");
  }
}

TEST(UniqueLock, RefusesMisuse) {
  std::recursive_mutex section;
  unique_lock lock(section);
  // The section is recursive and would let the same thread in again, so the refusal comes from the
  // guard's own flag.
  EXPECT_THROW(lock.lock(), LockError);
  EXPECT_THROW(lock.try_lock(), LockError);
  lock.unlock();
  EXPECT_THROW(lock.unlock(), LockError);
  EXPECT_TRUE(lock.try_lock());
}

TEST(Event, StaysSetUntilSomebodyPassesOrResetsIt) {
  Event automatic, manual, none;
  automatic.Create(true);
  manual.Create(false);
  for (Event* event : {&automatic, &manual}) {
    EXPECT_EQ(event->Wait(0), WaitResult::kTimeout);
    EXPECT_EQ(event->Set(), sOk);
    EXPECT_EQ(WaitForObject(*event), sOk);
  }
  // The successful wait in the loop used up the automatic event but left the manual one set.
  EXPECT_EQ(automatic.Wait(0), WaitResult::kTimeout);
  EXPECT_EQ(manual.Wait(0), WaitResult::kSignalled);
  manual.Reset();
  EXPECT_EQ(WaitForHandle(manual, 0), sFalse);
  EXPECT_EQ(none.Set(), eInvalidHandle);
  EXPECT_EQ(WaitForObject(none), eInvalidHandle);
}

TEST(EventThreads, WaitsByTheClockOfTheProcess) {
  fake::StoppedClock clock;
  Event event;
  event.Create(false);
  // A value that the wait doesn't return here, so it stands for "not finished yet".
  std::atomic<result_t> result = eUnexpected;
  std::jthread waiter([&] { result = WaitForHandle(event, 300000); });
  // The waiter may look at the clock for the first time after it was moved.
  while (result == eUnexpected) clock.Advance(300000);
  EXPECT_EQ(result, sFalse);
}

TEST(WaitForObject, ReportsAnAbandonedWait) {
  struct Abandoned : windows::Waitable {
    WaitResult Wait(std::uint32_t) override { return WaitResult::kAbandoned; }
  } object;
  EXPECT_EQ(WaitForObject(object), eWaitAbandoned);
}

}  // namespace
}  // namespace qon
