#include "platform/qon/thread_pool.h"

#include "platform/qon/host_tasks.h"

namespace fake {
namespace {

using qon::ITask;
using qon::objptr_t;
using qon::result_t;

void TraceFailure(Tracer& tracer, std::string_view what) {
  const std::string text = "A task failed: " + std::string(what);
  char* buffer = nullptr;
  if (tracer.GetRecordMemory(300, &buffer, text.size()) != qon::sOk) return;
  std::memcpy(buffer, text.data(), text.size());
  tracer.Commit(buffer, text.size());
}

// Workers start when there is work for them. They share the state with the pool, as a task that
// stops its own pool may outlive it.
struct PoolState {
  std::shared_ptr<HostTasks> tasks;
  std::mutex lock;
  std::condition_variable changed;
  std::deque<objptr_t<ITask>> queue;
  std::size_t running = 0;
  std::size_t idle = 0;
  bool stopped = false;
};

void Work(std::shared_ptr<PoolState> state) {
  std::unique_lock lock(state->lock);
  for (;;) {
    ++state->idle;
    state->changed.wait(lock, [&] { return state->stopped || !state->queue.empty(); });
    --state->idle;
    if (state->queue.empty()) return;
    objptr_t<ITask> task = std::move(state->queue.front());
    state->queue.pop_front();
    ++state->running;
    lock.unlock();
    state->tasks->Run(*task);
    task = nullptr;
    lock.lock();
    --state->running;
    state->tasks->End();
  }
}

class ThreadPool final : public qon::Object<qon::IFrameworkThreadPool> {
 public:
  ThreadPool(std::shared_ptr<HostTasks> tasks, std::size_t workers) : m_maximum(workers) {
    m_state->tasks = std::move(tasks);
  }
  ~ThreadPool() override { Stop(); }

  result_t Submit(ITask* task, std::uint32_t) override {
    if (!task) return qon::eInvalidArgument;
    std::scoped_lock lock(m_state->lock);
    if (m_state->stopped) return qon::eInvalidState;
    // Whoever gets an exception may count on it that the task does not run.
    if (m_state->queue.size() >= m_state->idle && m_workers.size() < m_maximum) {
      m_workers.emplace_back(Work, m_state);
    }
    m_state->queue.emplace_back(task);
    m_state->tasks->Begin();
    m_state->changed.notify_one();
    return qon::sOk;
  }

  result_t Stop() override {
    std::vector<std::thread> workers;
    {
      std::scoped_lock lock(m_state->lock);
      m_state->stopped = true;
      workers.swap(m_workers);
    }
    m_state->changed.notify_all();
    for (std::thread& worker : workers) m_state->tasks->EndThread(std::move(worker));
    return qon::sOk;
  }

  result_t GetPending() override {
    std::scoped_lock lock(m_state->lock);
    return static_cast<result_t>(m_state->queue.size() + m_state->running);
  }

 private:
  const std::size_t m_maximum;
  const std::shared_ptr<PoolState> m_state = std::make_shared<PoolState>();
  std::vector<std::thread> m_workers;  // guarded by the state's lock
};

class ThreadPoolFactory final : public qon::Object<qon::IThreadPoolFactory> {
 public:
  explicit ThreadPoolFactory(std::shared_ptr<HostTasks> tasks) : m_tasks(std::move(tasks)) {}

  result_t Create(const qon::ThreadPoolOptions& options, const char*,
                  qon::IFrameworkThreadPool** out) override {
    if (options.workers == 0) return qon::eInvalidArgument;
    *out = qon::MakeObject<ThreadPool>(m_tasks, options.workers).Detach();
    return qon::sOk;
  }

 private:
  const std::shared_ptr<HostTasks> m_tasks;
};

}  // namespace

// The last thread may be what holds this.
HostTasks::~HostTasks() {
  for (std::thread& thread : m_ending) thread.detach();
}

void HostTasks::Run(ITask& task) {
  try {
    task.Run();
  } catch (const std::exception& e) {
    TraceFailure(*m_tracer, e.what());
  } catch (...) {
    TraceFailure(*m_tracer, "unknown exception");
  }
}

void HostTasks::Begin() {
  std::scoped_lock lock(m_lock);
  ++m_pending;
}

void HostTasks::End() {
  std::scoped_lock lock(m_lock);
  --m_pending;
  if (AreAllOver()) m_idle.notify_all();
}

void HostTasks::EndThread(std::thread thread) {
  if (thread.get_id() != std::this_thread::get_id()) return thread.join();
  std::scoped_lock lock(m_lock);
  m_ending.push_back(std::move(thread));
}

void HostTasks::WaitForAll() {
  std::vector<std::thread> ending;
  {
    std::unique_lock lock(m_lock);
    m_idle.wait(lock, [this] { return AreAllOver(); });
    ending.swap(m_ending);
  }
  for (std::thread& thread : ending) thread.join();
}

bool HostTasks::AreAllOver() const {
  return m_pending == static_cast<std::size_t>(std::ranges::count_if(m_hanging, [](const auto& h) {
           return h.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
         }));
}

void HostTasks::Hang(const std::shared_future<void>& until) {
  std::unique_lock lock(m_lock);
  const auto self = m_hanging.insert(m_hanging.end(), until);
  if (AreAllOver()) m_idle.notify_all();
  lock.unlock();
  until.wait();
  lock.lock();
  m_hanging.erase(self);
}

objptr_t<qon::IThreadPoolFactory> CreateThreadPoolFactory(std::shared_ptr<HostTasks> tasks) {
  return qon::MakeObject<ThreadPoolFactory>(std::move(tasks));
}

}  // namespace fake
