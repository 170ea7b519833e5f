/*
 * Lets threads wait for one another, by a lock for readers and writers and by events. Whoever
 * can't enter the lock is counted at a gate and sleeps there; the Unlock that frees the lock
 * writes the next holders into the state and hands out their passes, all under one mutex. An event
 * is a flag under its own mutex, and a waiting thread looks at it again after each wake-up.
 */
#include "qon/sync.h"

#include <algorithm>
#include <chrono>

#include "platform/windows/clock.h"
#include "platform/windows/last_error.h"

namespace qon {

void ReaderWriterLock::Wait(Gate& gate, std::unique_lock<std::mutex>& guard) {
  // The caller holds the mutex. Unlock takes `waiting` down again, not this thread, and the test
  // of `passes` sends a thread back to sleep that woke without cause.
  ++gate.waiting;
  gate.opened.wait(guard, [&] { return gate.passes > 0; });
  --gate.passes;
}

result_t ReaderWriterLock::LockShared() {
  std::unique_lock guard(m_guard);
  if (m_writers.waiting == 0 && m_state >= 0) {
    ++m_state;
  } else {
    Wait(m_readers, guard);
  }
  return sOk;
}

result_t ReaderWriterLock::LockExclusive() {
  std::unique_lock guard(m_guard);
  // Unlock hands the lock on at once, so a state of 0 also means that nobody waits.
  if (m_state == 0) {
    m_state = -1;
  } else {
    Wait(m_writers, guard);
  }
  return sOk;
}

// The lock changes hands here, not when those who waited wake up.
result_t ReaderWriterLock::Unlock() {
  std::scoped_lock guard(m_guard);
  // Two readers become one; the last reader (1) and a writer (-1) both end at 0.
  m_state = std::max(m_state - 1, 0);
  if (m_state != 0) return sOk;
  if (m_writers.waiting > 0) {
    m_state = -1;
    --m_writers.waiting;
    ++m_writers.passes;
    m_writers.opened.notify_one();
  } else if (m_readers.waiting > 0) {
    m_state = m_readers.waiting;
    m_readers.passes += std::exchange(m_readers.waiting, 0);
    m_readers.opened.notify_all();
  }
  return sOk;
}

ReaderWriterLock::Counts ReaderWriterLock::GetCounts() const {
  std::scoped_lock guard(m_guard);
  return {m_state, m_readers.waiting, m_writers.waiting};
}

result_t Event::Create(bool autoReset) {
  std::scoped_lock lock(m_lock);
  m_kind = autoReset ? Kind::kAutomatic : Kind::kManual;
  m_set = false;
  return sOk;
}

result_t Event::Change(bool set) {
  std::scoped_lock lock(m_lock);
  if (m_kind == Kind::kNone) return eInvalidHandle;
  m_set = set;
  m_changed.notify_all();
  return sOk;
}

windows::WaitResult Event::Wait(std::uint32_t milliseconds) {
  constexpr std::uint64_t kLookInterval = 10;
  const std::uint64_t deadline = windows::GetTickCount64() + milliseconds;
  std::unique_lock lock(m_lock);
  if (m_kind == Kind::kNone) {
    windows::SetLastError(6);  // ERROR_INVALID_HANDLE
    return windows::WaitResult::kFailed;
  }
  // The flag comes before the time, so a wait of 0 still succeeds on an event that is set.
  while (!m_set) {
    const std::uint64_t now = windows::GetTickCount64();
    if (milliseconds == kForever) {
      m_changed.wait(lock);
    } else if (now >= deadline) {
      return windows::WaitResult::kTimeout;
    } else {
      // A clock that is moved by hand wakes nobody.
      const std::uint64_t rest = windows::IsClockStopped() ? kLookInterval : deadline - now;
      m_changed.wait_for(lock, std::chrono::milliseconds(rest));
    }
  }
  // Still under the lock: one thread takes the signal, and others woken with it find the flag down
  // and wait on.
  if (m_kind == Kind::kAutomatic) m_set = false;
  return windows::WaitResult::kSignalled;
}

result_t WaitForHandle(windows::Waitable& object, std::uint32_t milliseconds) {
  switch (object.Wait(milliseconds)) {
    case windows::WaitResult::kSignalled:
      return sOk;
    case windows::WaitResult::kTimeout:
      return sFalse;
    case windows::WaitResult::kAbandoned:
      return eWaitAbandoned;
    default:
      // Counts on Wait having left the last error, as Event does when it was not created.
      return Win32ErrorToResult(windows::GetLastError());
  }
}

}  // namespace qon
