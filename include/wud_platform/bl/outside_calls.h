// Calls that leave the process. A user interface may be frozen and a server may never answer, so
// that each of those who are called has a worker of its own: whoever hangs holds up himself alone.
//
//   const auto number = m_calls.Add([callback] { callback->OnChanged(); });
//   m_calls.Wait(number, patienceEnds);  // if it matters that he has been told
//
// They are called one after the other and in order. Without the "ThreadPool" component, which lends
// the workers, whoever adds a call makes it; after the product's stop nobody does.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "platform/qon/thread_pool.h"
#include "qon/object.h"

namespace bl {

// Keeps an object that somebody outside has handed in. Giving it back is a call, too, which a
// worker makes; but it is never dropped.
std::shared_ptr<void> HoldOutside(qon::IObject& object);

class OutsideCalls {
 public:
  using Clock = std::chrono::steady_clock;
  using Call = std::function<void()>;

  // How long the module waits for somebody outside.
  static constexpr std::chrono::seconds kPatience{1};
  // Of more calls that wait for one who hangs, the oldest go.
  static constexpr std::size_t kMostWaiting = 1000;

  OutsideCalls();
  OutsideCalls(const OutsideCalls&) = delete;

  // Answers the number of the call. What it throws is traced.
  std::uint64_t Add(Call call);
  // Whether the call is over. Waits until then, but not beyond the end of the patience, not for one
  // who hangs in an earlier call, and not within one of these calls.
  bool Wait(std::uint64_t call, Clock::time_point patienceEnds);

  // Drops the calls that wait, and takes no more.
  void Close();
  bool IsClosed() const;

 private:
  friend class OutsideWorkers;
  friend std::shared_ptr<void> HoldOutside(qon::IObject& object);
  class Line;
  class Workers;
  static std::shared_ptr<Workers> CurrentWorkers();

  static std::weak_ptr<Workers> s_workers;
  const std::shared_ptr<Line> m_line;
};

// Waits at its end for the calls that were added to it, for all together as long as for one.
class OutsideCallsInProgress {
 public:
  OutsideCallsInProgress() = default;
  OutsideCallsInProgress(const OutsideCallsInProgress&) = delete;
  ~OutsideCallsInProgress();

  void Add(std::shared_ptr<OutsideCalls> calls, OutsideCalls::Call call);

 private:
  std::vector<std::pair<std::shared_ptr<OutsideCalls>, std::uint64_t>> m_calls;
};

// The workers of all outside calls, as long as the object lives.
class OutsideWorkers {
 public:
  explicit OutsideWorkers(qon::objptr_t<qon::IFrameworkThreadPool> pool);
  ~OutsideWorkers();
  OutsideWorkers(const OutsideWorkers&) = delete;

  // Drops all calls that wait, also later ones, and waits for those that are being made, for all
  // together until the given time is over. One that still hangs counts as an object of the module,
  // which keeps its code in memory.
  void Stop(std::chrono::milliseconds longest);

 private:
  const std::shared_ptr<OutsideCalls::Workers> m_workers;
};

}  // namespace bl
