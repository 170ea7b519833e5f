// Runs jobs one after another on a thread of its own.
#pragma once

#include <functional>

#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"

namespace bl::product_update {

class Worker {
 public:
  Worker(qon::IServiceLocator* locator, const char* name);
  // Waits for the jobs, unless one of them is the caller.
  ~Worker();
  Worker(const Worker&) = delete;

  // What a job throws is traced.
  qon::result_t Submit(std::function<void()> job) const;
  void Stop() const;

 private:
  qon::objptr_t<qon::IFrameworkThreadPool> m_thread;
};

}  // namespace bl::product_update
