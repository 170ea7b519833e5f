// Calls run in the thread that moves the clock, or in one thread of the timer's own while the clock
// runs by itself.
#include "platform/qon/host_tasks.h"
#include "platform/windows/clock.h"

namespace fake {
namespace {

using qon::ITask;
using qon::objptr_t;
using qon::result_t;

// The thread shares it with the timer: a task may outlive the host and end the timer with itself.
class Schedule : public std::enable_shared_from_this<Schedule> {
 public:
  explicit Schedule(std::shared_ptr<HostTasks> tasks) : m_tasks(std::move(tasks)) {
    m_clockUser = windows::AddClockUser({[this] { return GetNext(); }, [this] { RunDue(); }});
  }

  void End() {
    windows::RemoveClockUser(m_clockUser);
    std::vector<Entry> forgotten;
    {
      std::scoped_lock lock(m_lock);
      m_ending = true;
      forgotten.swap(m_entries);
    }
    m_changed.notify_all();
    if (m_thread.joinable()) m_tasks->EndThread(std::move(m_thread));
  }

  result_t Start(ITask* task, std::uint32_t delay, std::uint32_t period) {
    if (!task) return qon::eInvalidArgument;
    const std::uint64_t due = windows::GetTickCount64() + delay;
    const bool byItself = !windows::IsClockStopped();
    objptr_t<ITask> replaced;
    std::scoped_lock lock(m_lock);
    replaced = Forget(task);
    m_entries.push_back({task, due, period});
    if (byItself && !m_thread.joinable()) {
      m_thread = std::thread([self = shared_from_this()] { self->RunByItself(); });
    }
    m_changed.notify_all();
    return qon::sOk;
  }

  result_t Cancel(ITask* task) {
    objptr_t<ITask> forgotten;
    std::scoped_lock lock(m_lock);
    forgotten = Forget(task);
    return forgotten ? qon::sOk : qon::sFalse;
  }

  result_t Stop(ITask* task) {
    objptr_t<ITask> forgotten;
    std::unique_lock lock(m_lock);
    forgotten = Forget(task);
    m_changed.wait(lock, [&] { return !RunsElsewhere(task); });
    return forgotten ? qon::sOk : qon::sFalse;
  }

 private:
  struct Entry {
    objptr_t<ITask> task;
    std::uint64_t due;
    std::uint32_t period;  // 0: once
  };
  struct Call {
    ITask* task;
    std::thread::id thread;
  };

  // The caller lets the task go after it has left the lock: that may end objects that call back.
  objptr_t<ITask> Forget(ITask* task) {
    const auto found = std::find_if(m_entries.begin(), m_entries.end(), [task](const Entry& entry) {
      return entry.task.Get() == task;
    });
    if (found == m_entries.end()) return {};
    objptr_t<ITask> forgotten = std::move(found->task);
    m_entries.erase(found);
    return forgotten;
  }

  bool RunsElsewhere(ITask* task) const {
    return std::any_of(m_calls.begin(), m_calls.end(), [task](const Call& call) {
      return call.task == task && call.thread != std::this_thread::get_id();
    });
  }

  std::vector<Entry>::iterator First() {
    return std::min_element(m_entries.begin(), m_entries.end(),
                            [](const Entry& a, const Entry& b) { return a.due < b.due; });
  }

  std::uint64_t GetNext() {
    std::scoped_lock lock(m_lock);
    return m_entries.empty() ? ~std::uint64_t{0} : First()->due;
  }

  void RunDue() {
    while (objptr_t<ITask> task = TakeDue()) {
      m_tasks->Run(*task);
      std::scoped_lock lock(m_lock);
      const auto call = std::find_if(m_calls.begin(), m_calls.end(), [&](const Call& c) {
        return c.task == task.Get() && c.thread == std::this_thread::get_id();
      });
      m_calls.erase(call);
      m_changed.notify_all();
    }
  }

  objptr_t<ITask> TakeDue() {
    const std::uint64_t now = windows::GetTickCount64();
    std::scoped_lock lock(m_lock);
    const auto first = First();
    if (first == m_entries.end() || first->due > now) return {};
    objptr_t<ITask> task = first->task;
    if (first->period) {
      first->due = now + first->period;
    } else {
      m_entries.erase(first);
    }
    m_calls.push_back({task.Get(), std::this_thread::get_id()});
    return task;
  }

  void RunByItself() {
    std::unique_lock lock(m_lock);
    while (!m_ending) {
      const std::uint64_t now = windows::GetTickCount64();
      if (windows::IsClockStopped()) {
        // Nobody says when the clock goes on.
        m_changed.wait_for(lock, std::chrono::milliseconds(100));
      } else if (m_entries.empty()) {
        m_changed.wait(lock);
      } else if (const std::uint64_t due = First()->due; due > now) {
        m_changed.wait_for(lock, std::chrono::milliseconds(due - now));
      } else {
        lock.unlock();
        RunDue();
        lock.lock();
      }
    }
  }

  const std::shared_ptr<HostTasks> m_tasks;
  int m_clockUser;
  std::mutex m_lock;
  std::condition_variable m_changed;
  std::vector<Entry> m_entries;
  std::vector<Call> m_calls;
  bool m_ending = false;
  std::thread m_thread;
};

class Timer final : public qon::Object<qon::ITimer> {
 public:
  explicit Timer(std::shared_ptr<HostTasks> tasks)
      : m_schedule(std::make_shared<Schedule>(std::move(tasks))) {}
  ~Timer() override { m_schedule->End(); }

  result_t RunOnce(ITask* task, std::uint32_t milliseconds) override {
    return m_schedule->Start(task, milliseconds, 0);
  }
  result_t RunPeriodic(ITask* task, std::uint32_t milliseconds) override {
    return milliseconds ? m_schedule->Start(task, milliseconds, milliseconds)
                        : qon::eInvalidArgument;
  }
  result_t Cancel(ITask* task) override { return m_schedule->Cancel(task); }
  result_t Stop(ITask* task) override { return m_schedule->Stop(task); }

 private:
  const std::shared_ptr<Schedule> m_schedule;
};

}  // namespace

objptr_t<qon::ITimer> CreateTimer(std::shared_ptr<HostTasks> tasks) {
  return qon::MakeObject<Timer>(std::move(tasks));
}

}  // namespace fake
