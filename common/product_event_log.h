// What the product writes into the system's event log about itself: "Change of ...: ACCEPTED".
// Nothing is written before the log is open.
#pragma once

#include <memory>
#include <mutex>

#include "common/sys_event_log.h"

namespace bl {

class ProductEventLog {
 public:
  // The place is that of the caller's check for a failure, which is traced.
  void Open(qon::IServiceLocator* locator, qon::ITracer* tracer, const char* source,
            std::uint32_t line);
  void Write(std::uint32_t eventId, const std::u16string& text);

 private:
  std::mutex m_lock;  // guards the pointer
  std::shared_ptr<SystemEventLog> m_log;
};

}  // namespace bl
