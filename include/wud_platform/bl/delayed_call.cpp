#include "wud_platform/bl/delayed_call.h"

#include <algorithm>
#include <list>
#include <mutex>

#include "platform/qon/thread_pool.h"
#include "platform/windows/clock.h"
#include "qon/exception.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {

// The timer holds it while it runs, so that the action may end its owner.
class DelayedCall::Call final : public qon::Object<qon::ITask> {
 public:
  Call(qon::IServiceLocator* locator, std::function<void()> action)
      : m_locator(locator), m_action(std::move(action)) {}

  qon::result_t Run() override {
    {
      std::scoped_lock lock(m_lock);
      if (!m_isAwaited) return qon::sFalse;
      m_isAwaited = false;
    }
    return qon::Guard(ModuleTracer().Get(), m_action);
  }

  bool Start(std::uint32_t milliseconds) {
    const std::uint64_t due = windows::GetTickCount64() + milliseconds;
    {
      std::scoped_lock lock(m_lock);
      if (m_isStopped) return false;
      if (m_isAwaited && !m_isRefused && m_due <= due) return true;
      m_due = m_isAwaited ? std::min(m_due, due) : due;
      m_isAwaited = true;
      if (!SetTimer()) return false;
    }
    // The host sets timers again.
    while (const auto refused = TakeRefused()) {
      if (!refused->TryAgain()) break;
    }
    return true;
  }

  // Under the lock, so that a later request is not cancelled with it.
  void Cancel() {
    std::scoped_lock lock(m_lock);
    if (!std::exchange(m_isAwaited, false)) return;
    if (m_timer) qon::Guard(ModuleTracer().Get(), [this] { return m_timer->Cancel(this); });
  }

  void Stop() {
    qon::objptr_t<qon::ITimer> timer;
    {
      std::scoped_lock lock(m_lock);
      m_isStopped = true;
      m_isAwaited = false;
      std::swap(timer, m_timer);
    }
    {
      std::scoped_lock lock(s_lock);
      s_refused.remove(this);
    }
    if (timer) qon::Guard(ModuleTracer().Get(), [&] { return timer->Stop(this); });
  }

 private:
  // Under the lock.
  bool SetTimer() {
    const std::uint64_t now = windows::GetTickCount64();
    const auto wait = static_cast<std::uint32_t>(m_due > now ? m_due - now : 0);
    if (!m_timer) m_timer = qon::TryGetInterface<qon::ITimer>(m_locator.Get());
    const auto set = [&] { return m_timer ? m_timer->RunOnce(this, wait) : qon::eNotFound; };
    m_isRefused = !qon::QON_SUCCEEDED(qon::Guard(ModuleTracer().Get(), set));
    if (!m_isRefused) return true;
    std::scoped_lock lock(s_lock);
    s_refused.splice(s_refused.end(), m_place);
    return false;
  }

  bool TryAgain() {
    std::scoped_lock lock(m_lock);
    return !m_isAwaited || !m_isRefused || SetTimer();
  }

  static qon::objptr_t<Call> TakeRefused() {
    std::scoped_lock lock(s_lock);
    if (s_refused.empty()) return {};
    Call* const first = s_refused.front();
    first->m_place.splice(first->m_place.end(), s_refused, s_refused.begin());
    return first;
  }

  // The calls for which the host has refused a timer. Each brings its own place along, as there may
  // be no memory then.
  static inline std::mutex s_lock;  // guards the next two
  static inline std::list<Call*> s_refused;
  std::list<Call*> m_place{this};

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const std::function<void()> m_action;

  std::mutex m_lock;  // guards the members below
  qon::objptr_t<qon::ITimer> m_timer;
  bool m_isAwaited = false;
  bool m_isRefused = false;  // the host has set no timer for it
  std::uint64_t m_due = 0;   // in ticks, of the call that is awaited
  bool m_isStopped = false;
};

DelayedCall::DelayedCall(qon::IServiceLocator* locator, std::function<void()> action)
    : m_call(qon::MakeObject<Call>(locator, std::move(action))) {}
DelayedCall::~DelayedCall() { Stop(); }

bool DelayedCall::Start(std::uint32_t milliseconds) { return m_call->Start(milliseconds); }
void DelayedCall::Cancel() { m_call->Cancel(); }
void DelayedCall::Stop() { m_call->Stop(); }

}  // namespace bl
