#include "varn_file_monitor_starter.h"

#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

void Require(result_t result, const char16_t* failure) {
  if (qon::QON_SUCCEEDED(result)) return;
  throw qon::ResultCodeException("logic\\varn_file_monitor_starter", 0, result, failure);
}

}  // namespace

const LogicConstructor kConstructor = Constructs<VarnFileMonitorStarter>(0x3D5E3AD0);

VarnFileMonitorStarter::VarnFileMonitorStarter(LogicEnvironment& environment)
    : Logic(environment, "VarnFileMonitorStarter") {
  if (!IsVarnAvailable()) return;
  Connect(Signals().OnStartup, &VarnFileMonitorStarter::OnStartup);
  Connect(Signals().OnStartupDelayed, &VarnFileMonitorStarter::OnStartupDelayed);
}

VarnFileMonitorStarter::~VarnFileMonitorStarter() {
  if (!m_fileMonitor) return;
  const result_t stopped =
      TryThreeTimes([this] { return m_fileMonitor->SetState(product::IFileMonitor::kStopped); });
  QON_TRACE(Tracer(), 700) << "FileMonitor was stopped, result = " << qon::Hex(stopped);
}

void VarnFileMonitorStarter::Start() {
  std::scoped_lock lock(m_startLock);
  if (m_isRunning) return;
  qon::IServiceLocator* locator = GetServiceLocator();
  Require(qon::GetInterface(locator, m_logicHolder),
          u"Failed to get antimalware::facade::ILogicHolder");
  Require(qon::GetInterface(locator, m_fileMonitor), u"Failed to get varn::IFileMonitor088");
  Require(qon::GetInterface(locator, m_processMonitor), u"Failed to get IProcessMonitor");

  Require(m_fileMonitor->SetState(product::IFileMonitor::kRunning),
          u"Failed to set running state to the FileMonitor");
  m_isRunning = true;
  QON_TRACE(Tracer(), 700) << "FileMonitor was set to running state";
  std::uint32_t state = 0;
  Require(m_fileMonitor->GetState(state), u"Failed to get FileMonitor state");
  QON_TRACE(Tracer(), 700) << "FileMonitor state now is " << qon::Hex(state);
}

}  // namespace bl
