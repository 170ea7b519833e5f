#include "product_exit_locker.h"

#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

class ProductExitLockGuard final : public qon::Object<IProductExitLockGuard> {
 public:
  explicit ProductExitLockGuard(std::shared_ptr<std::atomic<int>> lockCount)
      : m_lockCount(std::move(lockCount)) {
    const int count = ++*m_lockCount;
    QON_TRACE(ModuleTracer(), 700)
        << "ProductExitLockGuard. Lock product exit. Lock count: " << count;
  }
  ~ProductExitLockGuard() override { Unlock(); }

  result_t Unlock() override {
    if (!m_isLocked.exchange(false)) return qon::sOk;
    const int count = --*m_lockCount;
    QON_TRACE(ModuleTracer(), 700)
        << "ProductExitLockGuard. Unlock product exit. Lock count: " << count;
    return qon::sOk;
  }

 private:
  const std::shared_ptr<std::atomic<int>> m_lockCount;
  std::atomic<bool> m_isLocked{true};
};

}  // namespace

const LogicConstructor kConstructor = Constructs<ProductExitLocker>(0x4EC8BA8B);

result_t ProductExitLocker::LockProductExit(IProductExitLockGuard** guard) {
  return Guard([&] { *guard = qon::MakeObject<ProductExitLockGuard>(m_lockCount).Detach(); });
}

result_t ProductExitLocker::IsProductExitLocked(bool& locked) {
  locked = *m_lockCount != 0;
  return qon::sOk;
}

}  // namespace bl
