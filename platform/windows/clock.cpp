/*
 * Answers the time of day and the tick count from the system's clocks or, while a StoppedClock
 * exists, from two numbers kept in one shared Clock. Its lock guards every access to these numbers
 * and to the registered users. Advance moves the stopped clock from one due tick to the next and
 * lets the users do their work on the way.
 */
#include "platform/windows/clock.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

#include "platform/testing/clock.h"

namespace windows {
namespace {

constexpr std::uint64_t kUnixEpoch = 116444736000000000;

struct Clock {
  std::recursive_mutex lock;
  bool stopped = false;
  std::uint64_t ticks = 0;
  std::uint64_t fileTime = 0;
  int lastUser = 0;
  std::map<int, ClockUser> users;
};

Clock& TheClock() {
  // Never freed, so the clock still answers while static objects are being destroyed.
  static auto* clock = new Clock;
  return *clock;
}

std::uint64_t RealTicks() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

std::uint64_t GetSystemTimeAsFileTime() {
  Clock& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  if (clock.stopped) return clock.fileTime;
  using namespace std::chrono;
  // One second after the start of 1970 gives 116444736010000000.
  return kUnixEpoch +
         duration_cast<nanoseconds>(system_clock::now().time_since_epoch()).count() / 100;
}

std::uint64_t GetTickCount64() {
  Clock& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  return clock.stopped ? clock.ticks : RealTicks();
}

int AddClockUser(ClockUser user) {
  Clock& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  // Ids count up from 1 and are not given out again, so a late removal cannot hit another user.
  clock.users.emplace(++clock.lastUser, std::move(user));
  return clock.lastUser;
}

void RemoveClockUser(int id) {
  Clock& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  clock.users.erase(id);
}

bool IsClockStopped() {
  Clock& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  return clock.stopped;
}

}  // namespace windows

namespace fake {

using windows::TheClock;

StoppedClock::StoppedClock(std::uint64_t fileTime) : StoppedClock(fileTime, windows::RealTicks()) {}

StoppedClock::StoppedClock(std::uint64_t fileTime, std::uint64_t uptime) {
  auto& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  clock.ticks = uptime;
  clock.fileTime = fileTime;
  clock.stopped = true;
}

StoppedClock::~StoppedClock() {
  auto& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  clock.stopped = false;
}

void StoppedClock::SetTime(std::uint64_t fileTime) {
  auto& clock = TheClock();
  std::scoped_lock lock(clock.lock);
  clock.fileTime = fileTime;
}

// The callbacks run without the lock, on a copy of the users made anew in each round, so they may
// read the clock or add and remove users. From tick 1000, Advance(50) with a user due at 1020
// moves 20 ms (200000 file time units), runs it, then goes on to 1050. A user that stays due after
// `run` keeps the loop going for ever.
void StoppedClock::Advance(std::uint64_t milliseconds) {
  auto& clock = TheClock();
  const std::uint64_t end = windows::GetTickCount64() + milliseconds;
  for (;;) {
    std::map<int, windows::ClockUser> users;
    {
      std::scoped_lock lock(clock.lock);
      users = clock.users;
    }
    // One past the end, so that a user due exactly at `end` still runs.
    std::uint64_t next = end + 1;
    const windows::ClockUser* due = nullptr;
    for (const auto& [id, user] : users) {
      const std::uint64_t tick = user.next();
      if (tick < next) next = tick, due = &user;
    }
    {
      std::scoped_lock lock(clock.lock);
      const std::uint64_t target = std::min(next, end);
      if (target > clock.ticks) {
        clock.fileTime += (target - clock.ticks) * 10000;
        clock.ticks = target;
      }
    }
    if (!due) return;
    due->run();
  }
}

}  // namespace fake
