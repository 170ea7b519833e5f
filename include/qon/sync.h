// Locks and events as the framework knows them.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <utility>

#include "platform/windows/wait.h"
#include "qon/exception.h"

namespace qon {

// What a lock guards, for whoever goes on without the lock.
template <class Lock, class T>
T CopyUnder(Lock& lock, const T& value) {
  std::scoped_lock guard(lock);
  return value;
}
// The same, and leaves nothing behind.
template <class Lock, class T>
T TakeUnder(Lock& lock, T& value) {
  std::scoped_lock guard(lock);
  return std::exchange(value, {});
}

// Writers go first: a new reader waits as soon as a writer waits, and a free lock goes to a waiting
// writer before the waiting readers. These are then let in all at once. std::shared_mutex promises
// none of this.
class ReaderWriterLock {
 public:
  result_t LockShared();
  result_t LockExclusive();
  result_t Unlock();

  struct Counts {
    std::int32_t state;  // the number of readers that hold the lock; -1: a writer does
    std::int32_t waitingReaders;
    std::int32_t waitingWriters;
    friend bool operator==(const Counts&, const Counts&) = default;
  };
  Counts GetCounts() const;

 private:
  // Where threads wait to be let in. A pass that is given before its thread waits is not lost.
  struct Gate {
    std::condition_variable opened;
    std::int32_t waiting = 0;
    std::int32_t passes = 0;
  };
  static void Wait(Gate& gate, std::unique_lock<std::mutex>& guard);

  mutable std::mutex m_guard;
  Gate m_readers;
  Gate m_writers;
  std::int32_t m_state = 0;
};

// Turns the failures of a lock into exceptions.
struct lock_traits {
  static constexpr const char* kSource = "include\\qon\\system\\sync\\../sync/lock_traits";

  template <class Lock>
  static void LockShared(Lock& lock) {
    CheckResult(lock.LockShared(), kSource, 58);
  }
  template <class Lock>
  static void LockExclusive(Lock& lock) {
    CheckResult(lock.LockExclusive(), kSource, 58);
  }
  template <class Lock>
  static void Unlock(Lock& lock) {
    CheckResult(lock.Unlock(), kSource, 63);
  }
};

class SharedGuard {
 public:
  explicit SharedGuard(ReaderWriterLock& lock) : m_lock(lock) { lock_traits::LockShared(lock); }
  ~SharedGuard() { m_lock.Unlock(); }
  SharedGuard(const SharedGuard&) = delete;

 private:
  ReaderWriterLock& m_lock;
};

class ExclusiveGuard {
 public:
  explicit ExclusiveGuard(ReaderWriterLock& lock) : m_lock(lock) {
    lock_traits::LockExclusive(lock);
  }
  ~ExclusiveGuard() { m_lock.Unlock(); }
  ExclusiveGuard(const ExclusiveGuard&) = delete;

 private:
  ReaderWriterLock& m_lock;
};

// Holds a critical section and knows whether it does: misuse throws LockError and changes nothing.
class unique_lock {
 public:
  explicit unique_lock(std::recursive_mutex& section) : m_section(section) { lock(); }
  ~unique_lock() {
    if (m_owns) m_section.unlock();
  }
  unique_lock(const unique_lock&) = delete;

  void lock() {
    Require(!m_owns);
    m_section.lock();
    m_owns = true;
  }
  bool try_lock() {
    Require(!m_owns);
    return m_owns = m_section.try_lock();
  }
  void unlock() {
    Require(m_owns);
    m_section.unlock();
    m_owns = false;
  }

 private:
  static void Require(bool condition) {
    if (!condition) throw LockError();
  }

  std::recursive_mutex& m_section;
  bool m_owns = false;
};

class Event final : public windows::Waitable {
 public:
  // Not set at first. An automatic event lets one waiting thread go each time it is set, a manual
  // one lets all go until it is reset.
  result_t Create(bool autoReset);
  result_t Set() { return Change(true); }
  result_t Reset() { return Change(false); }
  windows::WaitResult Wait(std::uint32_t milliseconds) override;

 private:
  enum class Kind { kNone, kManual, kAutomatic };
  result_t Change(bool set);

  std::mutex m_lock;
  std::condition_variable m_changed;
  Kind m_kind = Kind::kNone;
  bool m_set = false;
};

// 0 when the object is signalled, 1 when the time is over, else why the wait failed.
result_t WaitForHandle(windows::Waitable& object, std::uint32_t milliseconds);
inline result_t WaitForObject(windows::Waitable& object) {
  return WaitForHandle(object, windows::Waitable::kForever);
}

}  // namespace qon
