// Owns the module's threads: its one pool, and the workers of calls that leave the process. They
// work from the creation of the component until the product stops; what is still submitted
// afterwards is refused.
#pragma once

#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/outside_calls.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class ThreadPool final : public Logic<IThreadPool, IStoppable> {
 public:
  explicit ThreadPool(LogicEnvironment& environment);
  ~ThreadPool() override;

  result_t RunAsync(qon::ITask* task, std::uint32_t argument) override;
  result_t Stop() override;

 private:
  qon::objptr_t<qon::IFrameworkThreadPool> m_pool;  // guarded by the component's lock
  std::optional<OutsideWorkers> m_outsideWorkers;
};

}  // namespace bl
