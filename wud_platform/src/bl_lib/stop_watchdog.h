// Watches a stop of the product. One that takes too long is reported, and ends in a crash that
// leaves a dump where the product's settings ask for it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/qon/service_locator.h"

namespace bl {

class StopWatchdog {
 public:
  StopWatchdog(std::chrono::milliseconds timeout, qon::IServiceLocator* locator);
  // Returns when the watching thread has ended.
  ~StopWatchdog();
  StopWatchdog(const StopWatchdog&) = delete;

 private:
  void Watch(std::chrono::milliseconds timeout);
  void ReportHungStop();

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  std::mutex m_lock;
  std::condition_variable m_changed;
  bool m_done = false;
  std::thread m_thread;
};

}  // namespace bl
