#include "common/product_event_log.h"

#include "common/product_version_info.h"
#include "qon/exception.h"
#include "qon/sync.h"
#include "qon/system.h"

namespace bl {

void ProductEventLog::Open(qon::IServiceLocator* locator, qon::ITracer* tracer, const char* source,
                           std::uint32_t line) {
  static const char addressInCurrentModule = 0;
  std::u16string module;
  const bool isFound = qon::TraceFailedCheck(
      tracer, source, line,
      "QON_SUCCEEDED(qon::GetModulePath(&AddressInCurrentModule, modulePath))",
      qon::QON_SUCCEEDED(qon::GetModulePath(&addressInCurrentModule, module)));
  if (!isFound) return;
  auto log = std::make_shared<SystemEventLog>(locator, LoadProductVersionInfo().record.productType,
                                              module);
  std::scoped_lock lock(m_lock);
  m_log = std::move(log);
}

void ProductEventLog::Write(std::uint32_t eventId, const std::u16string& text) {
  const auto log = qon::CopyUnder(m_lock, m_log);
  if (log) log->Write(SystemEventLog::EventKind::kInformation, eventId, text);
}

}  // namespace bl
