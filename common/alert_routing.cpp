#include "alert_routing.h"

#include <algorithm>

#include "platform/windows/machine.h"
#include "platform/windows/security.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using product::IProcess;
using qon::result_t;

// Ids of processes are given again, so that a chain of parents may be a circle.
constexpr int kMaxAncestors = 100;
constexpr std::uint32_t kSystemProcess = 4;

struct PidText {
  std::uint32_t id;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, PidText pid) {
  return stream << std::dec << pid.id << " (0x" << std::noshowbase << std::hex << pid.id << ")"
                << std::dec;
}

bool IsAlive(IProcess& process) {
  std::uint32_t exitCode = 0;
  return process.IsTerminated(exitCode) == qon::sFalse;
}

result_t FindAliveAncestor(qon::objptr_t<IProcess> process, qon::objptr_t<IProcess>& ancestor) {
  for (int step = 0; step < kMaxAncestors; ++step) {
    qon::objptr_t<IProcess> parent;
    const result_t result = process->GetParent(parent.Ref());
    if (!qon::QON_SUCCEEDED(result)) return result;
    if (!parent) return qon::eNotFound;
    process = std::move(parent);
    if (!IsAlive(*process)) continue;
    ancestor = std::move(process);
    return qon::sOk;
  }
  return qon::eNotFound;
}

// LocalSystem, LocalService and NetworkService.
bool IsServiceAccount(const std::vector<std::uint8_t>& user) {
  constexpr std::uint8_t kStart[] = {1, 1, 0, 0, 0, 0, 0, 5};
  return user.size() == 12 && std::equal(std::begin(kStart), std::end(kStart), user.begin()) &&
         user[8] >= 18 && user[8] <= 20 && user[9] == 0 && user[10] == 0 && user[11] == 0;
}

std::u16string AccountName(const std::vector<std::uint8_t>& user) {
  std::u16string name, domain;
  windows::LookupAccountSid(user, name, domain);
  return domain + u'\\' + name;
}

// From Windows Vista on no user works in session 0.
bool IsSessionZeroForServicesOnly() {
  std::uint32_t major = 0;
  return qon::QON_SUCCEEDED(qon::GetOsVersionMajor(major)) && major >= 6;
}

}  // namespace

result_t AlertRouting::GetRoutingParams(std::uint32_t& processId, std::uint64_t& routing) const {
  routing = kDefault;
  if (processId == kNoProcess) {
    QON_TRACE(m_tracer, 700) << "Process was not specified: go to the default routing";
    return qon::sOk;
  }
  QON_TRACE(m_tracer, 700) << "Get routing params for pid " << PidText{processId};
  qon::objptr_t<product::IProcessMonitor> monitor;
  result_t result = qon::GetInterface(m_locator, monitor);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Process monitor is not available, error " << qon::Hex(result);
    return qon::eNotReady;
  }
  Process process;
  result = TryThreeTimes([&] { return monitor->GetProcessByPid(processId, process.Ref()); });
  if (!qon::QON_SUCCEEDED(result) || !process) {
    QON_TRACE(m_tracer, 300) << "Invalid process id: go to the default routing: "
                             << qon::Hex(result);
    return qon::sOk;
  }
  if (!IsAlive(*process)) {
    result = ReplaceByAncestor(process, processId);
    if (!qon::QON_SUCCEEDED(result)) return result;
  }
  routing = FindSession(*monitor, process, processId);
  return qon::sOk;
}

std::uint64_t AlertRouting::FindSession(product::IProcessMonitor& monitor, const Process& process,
                                        std::uint32_t processId) const {
  std::uint32_t session = 0;
  if (!windows::ProcessIdToSessionId(processId, session)) {
    QON_TRACE(m_tracer, 300) << "Failed to get session of the process: go to the default routing";
    return kDefault;
  }
  if (session == 0 && (IsSessionZeroForServicesOnly() || IsServiceProcess(monitor, process))) {
    QON_TRACE(m_tracer, 700) << "Process " << PidText{processId}
                             << " is a service. It will be routed by default.";
    return kDefault;
  }
  QON_TRACE(m_tracer, 700) << "Process " << PidText{processId} << " will be routed to gui 0x"
                           << std::hex << session;
  return session;
}

result_t AlertRouting::ReplaceByAncestor(Process& process, std::uint32_t& processId) const {
  Process ancestor;
  result_t result = FindAliveAncestor(process, ancestor);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Failed to find alive ancestor of process " << PidText{processId}
                             << ", error " << qon::Hex(result);
    return qon::eInvalidArgument;
  }
  std::uint32_t ancestorId = 0;
  result = ancestor->GetPid(ancestorId);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "Invalid ancestor of process " << PidText{processId} << ", error "
                             << qon::Hex(result);
    return qon::eInvalidArgument;
  }
  QON_TRACE(m_tracer, 700) << "Pid " << PidText{processId} << " is substituted with ancestor pid  "
                           << PidText{ancestorId};
  process = std::move(ancestor);
  processId = ancestorId;
  return qon::sOk;
}

bool AlertRouting::IsServiceProcess(product::IProcessMonitor& monitor,
                                    const Process& process) const {
  std::uint32_t processId = 0;
  if (!qon::QON_SUCCEEDED(process->GetPid(processId))) {
    QON_TRACE(m_tracer, 700) << "Failed to get process id";
    return false;
  }
  const result_t sandboxed = process->IsSandboxed();
  if (sandboxed == qon::sOk) {
    QON_TRACE(m_tracer, 700) << "Process " << PidText{processId}
                             << " is from sandbox (NOT a service)";
    return false;
  }
  const std::uint32_t serviceManager = FindServiceManager(monitor);
  Process current = process;
  for (int step = 0; qon::QON_SUCCEEDED(sandboxed) && step <= kMaxAncestors; ++step) {
    std::vector<std::uint8_t> user;
    Process parent;
    std::uint32_t parentId = 0;
    if (!qon::QON_SUCCEEDED(current->GetUserSid(user)) ||
        !qon::QON_SUCCEEDED(current->GetParent(parent.Ref())) || !parent ||
        !qon::QON_SUCCEEDED(parent->GetPid(parentId))) {
      break;
    }
    if ((parentId != 0 && parentId == serviceManager) || IsServiceAccount(user)) {
      QON_TRACE(m_tracer, 700) << "Process " << PidText{processId}
                               << " is a service: m_ParentNativePid (" << PidText{parentId}
                               << "), m_sUserName(" << AccountName(user) << ")";
      return true;
    }
    if (parentId == 0 || parentId == kSystemProcess) break;
    current = std::move(parent);
  }
  QON_TRACE(m_tracer, 700) << "Process " << PidText{processId} << " is NOT a service";
  return false;
}

// It has started the service in which this module runs.
std::uint32_t AlertRouting::FindServiceManager(product::IProcessMonitor& monitor) const {
  Process self, parent;
  std::uint32_t id = 0;
  if (qon::QON_SUCCEEDED(monitor.GetProcessByPid(windows::GetCurrentProcessId(), self.Ref())) &&
      self && qon::QON_SUCCEEDED(self->GetParent(parent.Ref())) && parent) {
    parent->GetPid(id);
  }
  QON_TRACE(m_tracer, 700) << "PID of services.exe is " << PidText{id};
  return id;
}

}  // namespace bl
