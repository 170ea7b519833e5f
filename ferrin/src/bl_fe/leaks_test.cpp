// A service host may load, start and stop the product for months without being restarted itself.
#include <gtest/gtest.h>
#include <malloc.h>

#include <filesystem>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/testing/clock.h"

namespace bl {
namespace {

struct Held {
  std::ptrdiff_t threads, files, bytes;
};

std::ptrdiff_t CountEntries(const char* folder) {
  return std::distance(std::filesystem::directory_iterator(folder), {});
}

Held Measure() {
  return {CountEntries("/proc/self/task"), CountEntries("/proc/self/fd"),
          static_cast<std::ptrdiff_t>(mallinfo2().uordblks)};
}

TEST(Leaks, NothingIsLeftOfAThousandStarts) {
  const int rounds = std::getenv("SLOW_TESTS") ? 1000 : 100;
  fake::StoppedClock clock;
  TestProduct product;
  product.tracer->SetLevel(0);
  product.tessel.Remember(false);
  const auto live = [&] {
    ASSERT_EQ(product.Load(), qon::sOk);
    ASSERT_EQ(product.tasks.Start(), qon::sOk);
    clock.Advance(60'000);
    product.WaitForTasks();
    product.SendPrepareToStop();
    product.Unload();
    product.calls->Take();
    product.machine.calls->Take();
  };
  // What is made once, such as the caches of the machine's libraries, is there after some rounds.
  for (int i = 0; i < 20; ++i) live();
  const Held before = Measure();
  for (int i = 0; i < rounds; ++i) live();
  const Held after = Measure();
  EXPECT_EQ(after.threads, before.threads);
  EXPECT_EQ(after.files, before.files);
  EXPECT_LT(after.bytes, before.bytes + 20'000);  // what is replaced varies in size
}

}  // namespace
}  // namespace bl
