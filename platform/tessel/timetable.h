// Runs things at times of day, on the machine's one clock.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "qon/record.h"

namespace tessel {

// Times are in 100-nanosecond units since 1601.
struct Timetable {
  static constexpr std::uint64_t kNever = ~std::uint64_t{0};
  std::uint64_t first = kNever;
  std::uint64_t period = 0;  // 0: only once
  // Before this nothing runs, whatever becomes of the clock.
  std::uint64_t start = first;
};

// What a cTaskSchedule or a cSimpleSchedule that is set now asks for. The first run of a task
// schedule is a local time when it belongs to a profile. Runs that are past are left out unless the
// schedule wants them made up for.
Timetable MakeTimetable(qon::RecordRef schedule, std::uint64_t now, bool isLocalTime);

// While the clock is stopped, things run in the thread that moves it; else in one of its own.
class Alarms {
 public:
  using Action = std::function<void()>;

  Alarms();
  ~Alarms();
  Alarms(const Alarms&) = delete;

  // Replaces what stood under the key. Does not wait for an action that is running.
  void Set(const std::string& key, Timetable times, Action action) {
    Resume(key, times, times.first, std::move(action));
  }
  // The same for one that was set before, and is due next at `due`.
  void Resume(const std::string& key, Timetable times, std::uint64_t due, Action action);
  void Remove(const std::string& key);
  // When it runs next; kNever for what isn't there.
  std::uint64_t GetDue(const std::string& key) const;

  // While switched off nothing runs; afterwards, what became due meanwhile runs once.
  void Enable(bool on);
  bool IsEnabled() const;
  // How often it looks at the time of day, in milliseconds; 0: as often as at first.
  void SetInterval(std::uint32_t interval);
  std::uint32_t Interval() const;

 private:
  struct Alarm {
    Timetable times;
    std::uint64_t due;
    Action action;
  };

  static constexpr std::uint32_t kDefaultInterval = 1000;

  // The one that is due next.
  std::map<std::string, Alarm>::iterator First(std::uint64_t now);
  std::uint64_t GetNextTick();
  Action TakeDue();
  void RunDue();
  void RunByItself();

  int m_clockUser;
  mutable std::mutex m_lock;
  std::condition_variable m_changed;
  std::map<std::string, Alarm> m_alarms;
  bool m_enabled = true;
  bool m_ending = false;
  std::uint32_t m_interval = kDefaultInterval;
  std::thread m_thread;
};

}  // namespace tessel
