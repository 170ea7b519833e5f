// Keeps the component object model ready on a thread for as long as it lives.
#pragma once

#include "platform/windows/com.h"

namespace bl {

class ComInitializeGuard {
 public:
  // Throws when it cannot be had. A thread that runs by the other model is as good.
  explicit ComInitializeGuard(windows::CoInit model);
  ~ComInitializeGuard() {
    if (m_result >= 0) windows::CoUninitialize();
  }
  ComInitializeGuard(const ComInitializeGuard&) = delete;

 private:
  const windows::HResult m_result;
};

}  // namespace bl
