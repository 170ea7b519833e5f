// Watches a stop of the product. One that takes too long is reported, and ends in a crash that
// leaves a dump where the product's settings ask for it.
#pragma once

#include <chrono>
#include <thread>

#include "platform/qon/service_locator.h"

namespace bl {

class StopWatchdog {
 public:
  // Until it goes.
  StopWatchdog(std::chrono::milliseconds timeout, qon::IServiceLocator* locator);
  StopWatchdog(const StopWatchdog&) = delete;

 private:
  void Watch(const std::stop_token& end, std::chrono::milliseconds timeout);
  void ReportHungStop();

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  std::jthread m_thread;
};

}  // namespace bl
