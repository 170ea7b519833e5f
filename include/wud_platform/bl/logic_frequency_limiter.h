// Lets an action run at most once in an interval. The first notification runs it at once; those
// that come too early are made up for by one run at the end of the interval.
//
//   m_limiter = CreateLimiter([this] { Publish(); }, 1000, u"threats");
//   …
//   m_limiter->Notify();
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"
#include "wud_platform/bl/delayed_call.h"

namespace bl {

struct ILogicFrequencyLimiter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xE78A0677;
  virtual qon::result_t GetName(std::u16string& name) { return qon::eNotImplemented; }
  virtual qon::result_t Notify() { return qon::eNotImplemented; }
  // Drops a run that is still to come, and waits for one that is under way.
  virtual qon::result_t Stop() { return qon::eNotImplemented; }
};

class LogicFrequencyLimiter final : public qon::Object<ILogicFrequencyLimiter> {
 public:
  // The interval is in milliseconds. What the action throws is traced.
  static qon::objptr_t<ILogicFrequencyLimiter> Create(qon::IServiceLocator* locator,
                                                      std::function<void()> action,
                                                      std::uint32_t interval,
                                                      const std::u16string& name);

  LogicFrequencyLimiter(qon::IServiceLocator* locator, std::function<void()> action,
                        std::uint32_t interval, const std::u16string& name);

  qon::result_t GetName(std::u16string& name) override;
  qon::result_t Notify() override;
  qon::result_t Stop() override;

 private:
  void MakeUp();
  void Run();

  const qon::objptr_t<qon::ITracer> m_tracer;
  const std::u16string m_name;
  const std::uint32_t m_interval;
  const qon::objptr_t<qon::ITask> m_action;

  std::mutex m_lock;        // guards the next two
  bool m_isRunDue = false;  // at the end of the interval
  std::int64_t m_lastRun = -1;
  DelayedCall m_makeUp;  // ends first
};

}  // namespace bl
