/*
 * Registers a source in the registry on construction and then writes entries under its name,
 * opening the log anew for each. Failures of both steps are turned into trace lines, so a caller
 * learns of them only there.
 */
#include "common/sys_event_log.h"

#include "platform/windows/event_log.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/exception.h"

namespace bl {
namespace {

constexpr const char* kSource = "sys_event_log";

// The default takes kAudit, and also numbers that are no enumerator, such as a cast 77.
windows::EventType ToEventType(SystemEventLog::EventKind kind) {
  switch (kind) {
    case SystemEventLog::EventKind::kError:
      return windows::EVENTLOG_ERROR_TYPE;
    case SystemEventLog::EventKind::kWarning:
      return windows::EVENTLOG_WARNING_TYPE;
    case SystemEventLog::EventKind::kInformation:
      return windows::EVENTLOG_INFORMATION_TYPE;
    default:
      return windows::EVENTLOG_AUDIT_SUCCESS;
  }
}

}  // namespace

// Registering comes last, since it needs both the tracer of the base and the name of the source.
SystemEventLog::SystemEventLog(qon::IServiceLocator* locator, std::u16string sourceName,
                               const std::u16string& messageMapModule)
    : TracedComponentBase(locator, qon::GetInterface<qon::ITracer>(locator), nullptr),
      m_sourceName(std::move(sourceName)) {
  RegisterSource(messageMapModule);
}

// Without it entries are written all the same: they go where Windows puts those of unknown sources.
void SystemEventLog::RegisterSource(const std::u16string& messageMapModule) {
  // Declared outside the try block, so that the handler can trace the code of the last registry
  // call.
  std::uint32_t error = windows::ERROR_SUCCESS;
  try {
    windows::RegistryKey key;
    // Opens the key when it exists already, so registering again replaces the module's path.
    error = key.Create(
        windows::HKEY_LOCAL_MACHINE,
        u"SYSTEM\\CurrentControlSet\\Services\\EventLog\\Morvath Event Log\\" + m_sourceName,
        windows::KEY_WRITE);
    qon::Check(error == windows::ERROR_SUCCESS, kSource, 51);
    // The expandable type allows variables such as %SystemRoot% in the path.
    error = key.SetValue(u"EventMessageFile",
                         windows::RegistryValue::Text(messageMapModule, windows::REG_EXPAND_SZ));
    qon::Check(error == windows::ERROR_SUCCESS, kSource, 59);
  } catch (...) {
    QON_TRACE(Tracer(), 300) << "SystemEventLog creation failed, winErr: " << error
                             << ", sourceName = " << m_sourceName
                             << ", messageMapModule = " << messageMapModule;
    // Must be called inside the handler, while the exception is still the current one.
    qon::ManageException(Tracer(), 300, nullptr);
  }
}

void SystemEventLog::Write(EventKind kind, std::uint32_t eventId, const std::u16string& message) {
  windows::EventLog log(m_sourceName);
  if (!qon::TraceFailedCheck(Tracer(), kSource, 76, "logHandle.IsValid()", bool(log),
                             "Failed to open system event log!")) {
    return;
  }
  if (!log.Report(ToEventType(kind), eventId, message)) {
    // Fetched before anything is traced, as other calls could change the last error.
    const std::uint32_t error = windows::GetLastError();
    QON_TRACE(Tracer(), 300) << "Failed to write message '" << message
                             << "' to system log: " << error;
  }
}

}  // namespace bl
