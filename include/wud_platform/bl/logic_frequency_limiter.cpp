#include "wud_platform/bl/logic_frequency_limiter.h"

#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {
namespace {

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
    : m_tracer(qon::GetInterface<qon::ITracer>(locator)),
      m_name(name.empty() ? u"empty" : name),
      m_interval(interval),
      m_action(MakeTask(std::move(action))),
      m_makeUp(locator, [this] { MakeUp(); }) {}

qon::result_t LogicFrequencyLimiter::GetName(std::u16string& name) {
  name = m_name;
  return qon::sOk;
}

qon::result_t LogicFrequencyLimiter::Notify() {
  std::unique_lock lock(m_lock);
  if (m_isRunDue) {
    QON_TRACE(m_tracer, 700) << "Timer is already started";
    return qon::sOk;
  }
  const std::int64_t now = Now();
  const std::int64_t elapsed = (now - m_lastRun) / kMillisecond;
  if (elapsed > m_interval) {
    m_lastRun = now;
    lock.unlock();
    Run();
    return qon::sOk;
  }
  // After somebody has set the clock back, nobody can tell how much of the interval is over.
  const std::uint32_t wait =
      elapsed < 0 ? m_interval : m_interval - static_cast<std::uint32_t>(elapsed);
  QON_TRACE(m_tracer, 700) << "Starting limiter timer [" << m_name << "].";
  m_isRunDue = m_makeUp.Start(wait);
  if (!m_isRunDue) return qon::eNoInterface;
  QON_TRACE(m_tracer, 700) << "Limiter [" << m_name << "] notified. Duration is " << wait
                           << " milliseconds";
  return qon::sOk;
}

void LogicFrequencyLimiter::MakeUp() {
  QON_TRACE(ModuleTracer(), 700) << "Timer [" << m_name
                                 << "] task finished and has unprocessed changes.";
  {
    // Before the run: what is notified while it runs may come too late for it.
    std::scoped_lock lock(m_lock);
    m_isRunDue = false;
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
  m_makeUp.Stop();
  return qon::sOk;
}

}  // namespace bl
