// Counts who holds off the exit of the product.
#pragma once

#include <atomic>
#include <memory>

#include "wud_platform/bl/interfaces/product_exit_locker.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProductExitLocker final : public Logic<IProductExitLocker> {
 public:
  explicit ProductExitLocker(LogicEnvironment& environment)
      : Logic(environment, "ProductExitLocker") {}

  result_t LockProductExit(IProductExitLockGuard** guard) override;
  result_t IsProductExitLocked(bool& locked) override;

 private:
  // Shared with the guards, which may outlive the component.
  const std::shared_ptr<std::atomic<int>> m_lockCount = std::make_shared<std::atomic<int>>(0);
};

}  // namespace bl
