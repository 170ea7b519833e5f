/*
 * Makes calls to outsiders on threads lent by a pool, so that whoever adds a call need not wait
 * for its end. A line numbers and queues the calls of one OutsideCalls object; adding to an idle
 * line hands it to the current workers, and one thread then empties it in order. The workers keep
 * account of busy lines and of objects being released, so that their stop can close the lines and
 * wait for what still runs. Where no thread can be had, the work is done on the caller's own.
 */
#include "wud_platform/bl/outside_calls.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <set>
#include <thread>

#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

// Lends threads to the lines of calls. Each worker holds it, as one may hang for longer than the
// product lives.
class OutsideCalls::Workers : public std::enable_shared_from_this<Workers> {
 public:
  using Lines = std::multiset<std::shared_ptr<Line>>;

  explicit Workers(qon::objptr_t<qon::IFrameworkThreadPool> pool) : m_pool(std::move(pool)) {}

  void Run(std::shared_ptr<Line> line);
  void Release(qon::IObject& object);
  void Stop(std::chrono::milliseconds longest);

 private:
  // False when the task cannot be made or the pool refuses it; Run and Release then do the work on
  // the calling thread, so that it is not lost.
  bool Submit(const auto& work) {
    const auto submit = [&] { return m_pool->Submit(MakeTask(work).Get(), 0); };
    return qon::QON_SUCCEEDED(qon::Guard(ModuleTracer().Get(), submit));
  }
  void Leave(const std::shared_ptr<Line>& line);

  const qon::objptr_t<qon::IFrameworkThreadPool> m_pool;
  std::mutex m_lock;  // guards the members below
  std::condition_variable m_workerLeft;
  // A multiset, as one line can be in it twice: MakeCalls has marked the line idle, and a new call
  // hands it over again before the first worker gets to Leave.
  Lines m_busy;
  std::size_t m_releases = 0;  // under way
  bool m_isStopped = false;
};

namespace {

std::mutex g_lock;  // guards the next

}  // namespace

// Weak, so that the workers live only as long as their owner, the tasks under way and whoever is
// just using them.
std::weak_ptr<OutsideCalls::Workers> OutsideCalls::s_workers;

class OutsideCalls::Line : public std::enable_shared_from_this<Line> {
 public:
  std::uint64_t Add(Call call) {
    Call dropped;  // outside the lock, as that may end objects
    std::unique_lock lock(m_lock);
    // A closed line gives no new number. Waiting for the last one then lasts no longer than the
    // call that is still being made.
    if (m_isClosed) return m_last;
    m_waiting.push_back({++m_last, std::move(call)});
    const std::uint64_t number = m_last;
    // The call being made is no longer in the list and does not count. Those who wait for the
    // dropped call are woken, as it is now over.
    if (m_waiting.size() > kMostWaiting) {
      dropped = std::move(m_waiting.front().call);
      m_waiting.pop_front();
      m_changed.notify_all();
    }
    if (m_isWorking) return number;
    m_isWorking = true;
    // Set before a worker has started, so that Wait measures the patience from now and not from an
    // earlier call.
    m_begun = Clock::now();
    lock.unlock();
    const auto workers = CurrentWorkers();
    const auto run = [&] { workers->Run(shared_from_this()); };
    const bool isRun = workers && qon::QON_SUCCEEDED(qon::Guard(ModuleTracer().Get(), run));
    if (!isRun) MakeCalls();
    return number;
  }

  bool Wait(std::uint64_t number, Clock::time_point patienceEnds) {
    std::unique_lock lock(m_lock);
    while (!IsOver(number)) {
      // Worked out anew in each round, as m_begun moves on with every call. A long queue that
      // makes progress is not taken for one that hangs.
      const auto hangsFrom = m_begun + kPatience;
      if (m_worker == std::this_thread::get_id() || Clock::now() >= hangsFrom) return false;
      const auto end = std::min(patienceEnds, hangsFrom);
      if (m_changed.wait_until(lock, end) == std::cv_status::timeout) return IsOver(number);
    }
    return true;
  }

  void Close() {
    std::list<Numbered> dropped;  // outside the lock, too
    std::scoped_lock lock(m_lock);
    m_isClosed = true;
    dropped.swap(m_waiting);
    m_changed.notify_all();
  }

  bool IsClosed() {
    std::scoped_lock lock(m_lock);
    return m_isClosed;
  }

  void MakeCalls() {
    std::unique_lock lock(m_lock);
    m_worker = std::this_thread::get_id();
    while (!m_waiting.empty()) {
      Numbered next = std::move(m_waiting.front());
      m_waiting.pop_front();
      m_current = next.number;
      m_begun = Clock::now();
      lock.unlock();
      qon::Guard(ModuleTracer().Get(), next.call);
      // Ends what the call holds outside the lock, as that may add a call to this very line, and
      // before the call counts as over.
      next.call = nullptr;
      lock.lock();
      m_current = 0;
      m_changed.notify_all();
    }
    m_worker = {};
    // Set under the same lock that found the list empty. A call added later sees an idle line and
    // starts a worker, so none is left lying.
    m_isWorking = false;
  }

 private:
  struct Numbered {
    std::uint64_t number;
    Call call;
  };

  // Numbers grow along the list, so its front is enough. While 5 is being made and 6 and 7 wait, 4
  // is over, but 5 and 6 are not. A dropped call counts as over, too.
  bool IsOver(std::uint64_t number) const {
    return m_current != number && (m_waiting.empty() || m_waiting.front().number > number);
  }

  std::mutex m_lock;  // guards the members below
  std::condition_variable m_changed;
  std::list<Numbered> m_waiting;  // which needs no memory while it is empty
  std::uint64_t m_last = 0;
  std::uint64_t m_current = 0;  // the call that is being made
  Clock::time_point m_begun;
  std::thread::id m_worker;
  bool m_isWorking = false;
  bool m_isClosed = false;
};

void OutsideCalls::Workers::Run(std::shared_ptr<Line> line) {
  {
    std::scoped_lock lock(m_lock);
    if (m_isStopped) return line->Close();
    m_busy.insert(line);
  }
  const auto makeCalls = [self = shared_from_this(), line] {
    line->MakeCalls();
    self->Leave(line);
  };
  if (!Submit(makeCalls)) makeCalls();
}

void OutsideCalls::Workers::Leave(const std::shared_ptr<Line>& line) {
  std::scoped_lock lock(m_lock);
  // Takes out one entry by its iterator; erasing by value would also remove the entry of a worker
  // that has just taken the line again.
  m_busy.erase(m_busy.find(line));
  m_workerLeft.notify_all();
}

// Does not ask whether the workers are stopped, as the object must be given back in any case. The
// count goes up before the task is handed over, so that Stop cannot miss it.
void OutsideCalls::Workers::Release(qon::IObject& object) {
  {
    std::scoped_lock lock(m_lock);
    ++m_releases;
  }
  const auto release = [self = shared_from_this(), &object] {
    object.Release();
    std::scoped_lock lock(self->m_lock);
    --self->m_releases;
    self->m_workerLeft.notify_all();
  };
  if (!Submit(release)) release();
}

void OutsideCalls::Workers::Stop(std::chrono::milliseconds longest) {
  std::unique_lock lock(m_lock);
  m_isStopped = true;
  // One by one, as a copy of them all would need memory.
  std::shared_ptr<Line> line;
  for (auto next = m_busy.begin(); next != m_busy.end(); next = m_busy.upper_bound(line)) {
    line = *next;
    // Closing drops calls, and what they held may come back through Release, which needs this
    // lock. The line is kept in hand meanwhile, so upper_bound finds the next one even if this
    // entry has gone.
    lock.unlock();
    line->Close();
    lock.lock();
  }
  const bool isIdle =
      m_workerLeft.wait_for(lock, longest, [this] { return m_busy.empty() && m_releases == 0; });
  lock.unlock();
  // The host waits for every worker of a pool that it stops. One that hangs ends the pool itself,
  // as its last owner.
  if (isIdle) m_pool->Stop();
}

std::shared_ptr<OutsideCalls::Workers> OutsideCalls::CurrentWorkers() {
  std::scoped_lock lock(g_lock);
  return s_workers.lock();
}

OutsideCalls::OutsideCalls() : m_line(std::make_shared<Line>()) {}
std::uint64_t OutsideCalls::Add(Call call) { return m_line->Add(std::move(call)); }
bool OutsideCalls::Wait(std::uint64_t call, Clock::time_point patienceEnds) {
  return m_line->Wait(call, patienceEnds);
}
void OutsideCalls::Close() { m_line->Close(); }
bool OutsideCalls::IsClosed() const { return m_line->IsClosed(); }

std::shared_ptr<void> HoldOutside(qon::IObject& object) {
  object.AddRef();
  // The workers are looked up when the last holder lets go, not now. If they have gone by then,
  // that thread releases the object itself.
  return {&object, [&object](void*) {
            const auto workers = OutsideCalls::CurrentWorkers();
            workers ? workers->Release(object) : void(object.Release());
          }};
}

OutsideCallsInProgress::~OutsideCallsInProgress() {
  if (m_calls.empty()) return;
  // One end for all: five calls that hang cost one second together, not five.
  const auto patienceEnds = OutsideCalls::Clock::now() + OutsideCalls::kPatience;
  for (const auto& [calls, number] : m_calls) calls->Wait(number, patienceEnds);
}

void OutsideCallsInProgress::Add(std::shared_ptr<OutsideCalls> calls, OutsideCalls::Call call) {
  m_calls.reserve(m_calls.size() + 1);  // may fail, but not once the call is under way
  const std::uint64_t number = calls->Add(std::move(call));
  m_calls.emplace_back(std::move(calls), number);
}

OutsideWorkers::OutsideWorkers(qon::objptr_t<qon::IFrameworkThreadPool> pool)
    : m_workers(std::make_shared<OutsideCalls::Workers>(std::move(pool))) {
  std::scoped_lock lock(g_lock);
  OutsideCalls::s_workers = m_workers;
}

// Closes the lines without waiting for calls that are still being made.
OutsideWorkers::~OutsideWorkers() { Stop({}); }
void OutsideWorkers::Stop(std::chrono::milliseconds longest) { m_workers->Stop(longest); }

}  // namespace bl
