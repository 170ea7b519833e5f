#include "wud_platform/bl/logic_frequency_limiter.h"

#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic_frequency_limiter";
constexpr std::int64_t kMillisecond = qon::in_file_time::kMillisecond;

std::int64_t Now() { return static_cast<std::int64_t>(windows::GetSystemTimeAsFileTime()); }

}  // namespace

qon::objptr_t<ILogicFrequencyLimiter> LogicFrequencyLimiter::Create(qon::IServiceLocator* locator,
                                                                    std::function<void()> action,
                                                                    std::uint32_t interval,
                                                                    const std::u16string& name) {
  return qon::MakeObject<LogicFrequencyLimiter>(locator, std::move(action), interval, name);
}

LogicFrequencyLimiter::LogicFrequencyLimiter(qon::IServiceLocator* locator,
                                             std::function<void()> action, std::uint32_t interval,
                                             const std::u16string& name)
    : m_locator(locator),
      m_tracer(qon::GetInterface<qon::ITracer>(locator)),
      m_name(name.empty() ? u"empty" : name),
      m_interval(interval),
      m_action(MakeTask(std::move(action))),
      m_timerCallback(MakeTask([this] { OnTimer(); })) {}

LogicFrequencyLimiter::~LogicFrequencyLimiter() { Stop(); }

qon::result_t LogicFrequencyLimiter::GetName(std::u16string& name) {
  name = m_name;
  return qon::sOk;
}

qon::result_t LogicFrequencyLimiter::Notify() {
  try {
    std::uint32_t wait = 0;
    switch (Decide(wait)) {
      case Decision::kRunNow:
        Run();
        break;
      case Decision::kWait:
        StartTimer(wait);
        QON_TRACE(m_tracer, 700) << "Limiter [" << m_name << "] notified. Duration is " << wait
                                 << " milliseconds";
        break;
      case Decision::kCovered:
        QON_TRACE(m_tracer, 700) << "Timer is already started";
        break;
    }
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), "");
  }
}

LogicFrequencyLimiter::Decision LogicFrequencyLimiter::Decide(std::uint32_t& wait) {
  std::scoped_lock lock(m_lock);
  if (m_timerStarted) return Decision::kCovered;
  const std::int64_t now = Now();
  const std::int64_t elapsed = (now - m_lastRun) / kMillisecond;
  if (elapsed > m_interval) {
    m_lastRun = now;
    return Decision::kRunNow;
  }
  m_timerStarted = true;
  // After somebody has set the clock back, nobody can tell how much of the interval is over.
  wait = elapsed < 0 ? m_interval : m_interval - static_cast<std::uint32_t>(elapsed);
  return Decision::kWait;
}

void LogicFrequencyLimiter::StartTimer(std::uint32_t milliseconds) {
  QON_TRACE(m_tracer, 700) << "Starting limiter timer [" << m_name << "].";
  std::scoped_lock lock(m_lock);
  try {
    if (!m_timer) qon::CheckResult(qon::GetInterface(m_locator.Get(), m_timer), kSource, 118);
    qon::CheckResult(m_timer->RunOnce(m_timerCallback.Get(), milliseconds), kSource, 119);
  } catch (...) {
    // Nothing else would let a later notification try again.
    m_timerStarted = false;
    throw;
  }
}

void LogicFrequencyLimiter::OnTimer() {
  QON_TRACE(ModuleTracer(), 700) << "Timer [" << m_name
                                 << "] task finished and has unprocessed changes.";
  {
    // Before the run: what is notified while it runs may come too late for it.
    std::scoped_lock lock(m_lock);
    m_timerStarted = false;
    m_lastRun = Now();
  }
  Run();
}

void LogicFrequencyLimiter::Run() {
  QON_TRACE(m_tracer, 700) << "Processing notification [" << m_name << "].";
  // The action may let go of the limiter.
  const qon::objptr_t<qon::ITask> action = m_action;
  action->Run();
}

qon::result_t LogicFrequencyLimiter::Stop() {
  const auto timer = qon::CopyUnder(m_lock, m_timer);
  if (!timer) return qon::sOk;
  return timer->Stop(m_timerCallback.Get());
}

}  // namespace bl
