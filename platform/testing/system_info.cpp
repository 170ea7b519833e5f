/*
 * Answers questions about the machine from two sources. Sessions and the 64-bit question come from
 * the windows layer, so they follow what the test gave its machine; the version and the machine id
 * come from this object. The id and its flag are set and read under one lock, so a reader gets a
 * matching pair.
 */
#include "platform/testing/system_info.h"

#include "platform/testing/host_service.h"
#include "platform/windows/machine.h"

namespace fake {
namespace {
const HostService<SystemInfo, qon::ISystemInfo> kService;
}  // namespace

SystemInfo::SystemInfo() = default;
SystemInfo::~SystemInfo() = default;

void SystemInfo::SetMachineId(std::u16string id, bool replacesStored) {
  std::scoped_lock lock(m_lock);
  m_machineId = std::move(id);
  m_replacesStoredId = replacesStored;
}

result_t SystemInfo::Is64BitSystem(std::uint32_t& unused, bool& is64Bit) {
  unused = 0;
  is64Bit = windows::Is64BitMachine();
  return qon::sOk;
}

result_t SystemInfo::GetOsVersion(std::uint32_t& version, bool& is64Bit) {
  version = osVersionId;
  is64Bit = windows::Is64BitMachine();
  return qon::sOk;
}

result_t SystemInfo::GetActiveSessions(std::vector<qon::SessionRecord>& sessions) {
  sessions.clear();
  for (const windows::Session& session : windows::GetSessions()) {
    // Disconnected sessions and others that are not active are skipped.
    if (session.state == windows::WTSActive) sessions.push_back({session.id, session.logonTime});
  }
  return qon::sOk;
}

result_t SystemInfo::IsSessionActive(std::uint64_t sessionId, bool& active) {
  const auto session = windows::FindSession(static_cast<std::uint32_t>(sessionId));
  // Written for an unknown session too: it gets false together with eNotFound.
  active = session && session->state == windows::WTSActive;
  return session ? qon::sOk : qon::eNotFound;
}

// The system drive is ignored; the answer is what SetMachineId stored last, or the default id.
result_t SystemInfo::ComputeMachineId(const std::u16string&, std::u16string& id, bool& replace) {
  std::scoped_lock lock(m_lock);
  id = m_machineId;
  replace = m_replacesStoredId;
  return qon::sOk;
}

result_t SystemInfo::CheckStoredMachineId(const std::u16string&, bool& replace) {
  std::scoped_lock lock(m_lock);
  replace = m_replacesStoredId;
  return qon::sOk;
}

}  // namespace fake
