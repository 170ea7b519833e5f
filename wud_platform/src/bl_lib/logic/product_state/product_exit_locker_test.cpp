#include "product_exit_locker.h"

#include <gtest/gtest.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

qon::objptr_t<IProductExitLockGuard> Lock(ProductExitLocker& locker) {
  qon::objptr_t<IProductExitLockGuard> guard;
  EXPECT_EQ(locker.LockProductExit(guard.Ref()), qon::sOk);
  return guard;
}

bool IsLocked(ProductExitLocker& locker) {
  bool locked = false;
  EXPECT_EQ(locker.IsProductExitLocked(locked), qon::sOk);
  return locked;
}

TEST(ProductExitLocker, IsLockedAsLongAsAGuardHoldsItsLock) {
  TestEnvironment host;
  auto locker = MakeLogic<ProductExitLocker>(host.Environment());
  EXPECT_FALSE(IsLocked(*locker));
  auto first = Lock(*locker);
  auto second = Lock(*locker);
  first->Unlock();
  first->Unlock();
  first = nullptr;
  EXPECT_TRUE(IsLocked(*locker));
  second = nullptr;
  EXPECT_FALSE(IsLocked(*locker));

  host.tracer->Clear();
  auto survivor = Lock(*locker);
  locker = nullptr;
  survivor = nullptr;
  EXPECT_EQ(host.tracer->Text(),
            "700 ProductExitLockGuard. Lock product exit. Lock count: 1\n"
            "700 ProductExitLockGuard. Unlock product exit. Lock count: 0\n");
}

TEST(ProductExitLockerThreads, ReleasesALockOnce) {
  TestEnvironment host;
  const auto locker = MakeLogic<ProductExitLocker>(host.Environment());
  const auto held = Lock(*locker);
  for (int i = 0; i < 50; ++i) {
    const auto guard = Lock(*locker);
    std::jthread other([&guard] { guard->Unlock(); });
    guard->Unlock();
  }
  EXPECT_TRUE(IsLocked(*locker));
  held->Unlock();
  EXPECT_FALSE(IsLocked(*locker));
}

}  // namespace
}  // namespace bl
