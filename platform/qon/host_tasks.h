// Runs the tasks that the module hands to the host's pools and timer, and knows when none is left.
#pragma once

#include <condition_variable>
#include <future>
#include <list>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/qon/thread_pool.h"
#include "platform/testing/tracer.h"

namespace fake {

class HostTasks {
 public:
  explicit HostTasks(qon::objptr_t<Tracer> tracer) : m_tracer(std::move(tracer)) {}
  ~HostTasks();

  // Nothing that a task throws leaves its call: it is traced.
  void Run(qon::ITask& task);

  void Begin();
  void End();
  // Of a pool or a timer that is ended: waits until the thread is gone. One that ends itself is
  // waited for with the tasks, as the module's code must stay in memory until then.
  void EndThread(std::thread thread);
  void WaitForAll();
  // Within a task.
  void Hang(const std::shared_future<void>& until);

 private:
  // But for those that still hang.
  bool AreAllOver() const;

  const qon::objptr_t<Tracer> m_tracer;
  std::mutex m_lock;
  std::condition_variable m_idle;
  std::size_t m_pending = 0;
  std::list<std::shared_future<void>> m_hanging;
  std::vector<std::thread> m_ending;  // themselves
};

qon::objptr_t<qon::IThreadPoolFactory> CreateThreadPoolFactory(std::shared_ptr<HostTasks> tasks);
qon::objptr_t<qon::ITimer> CreateTimer(std::shared_ptr<HostTasks> tasks);

}  // namespace fake
