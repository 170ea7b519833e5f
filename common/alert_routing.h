// Finds the user interface that shows an alert: the one in the session of the process that caused
// it. What belongs to no user's session goes where the host decides.
#pragma once

#include <cstdint>

#include "platform/product/process_monitor.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"

namespace bl {

class AlertRouting {
 public:
  using result_t = qon::result_t;
  static constexpr std::uint64_t kDefault = ~std::uint64_t{0};  // else the id of a session
  static constexpr std::uint32_t kNoProcess = 0xFFFFFFFF;

  // Both must live as long.
  AlertRouting(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_locator(locator), m_tracer(tracer) {}

  // The id of a process that has ended is replaced by that of its nearest living ancestor.
  result_t GetRoutingParams(std::uint32_t& processId, std::uint64_t& routing) const;

 private:
  using Process = qon::objptr_t<product::IProcess>;

  result_t ReplaceByAncestor(Process& process, std::uint32_t& processId) const;
  // The default for services, and when nobody can tell.
  std::uint64_t FindSession(product::IProcessMonitor& monitor, const Process& process,
                            std::uint32_t processId) const;
  bool IsServiceProcess(product::IProcessMonitor& monitor, const Process& process) const;
  // 0 when nobody can tell.
  std::uint32_t FindServiceManager(product::IProcessMonitor& monitor) const;

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
};

}  // namespace bl
