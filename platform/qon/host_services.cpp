/*
 * Answers the module's questions about the machine, stored secrets, diagnostics and statistics.
 * Some answers come from values that a test sets or the module wrote earlier, while those about
 * sessions and bitness come from Windows itself. Tables that calls may share are guarded by a lock
 * in each object. SecureStorage also logs its writes and stop calls, so that a test can check that
 * they came.
 */
#include "platform/testing/host_services.h"
#include "platform/windows/machine.h"

namespace fake {

SystemInfo::SystemInfo() = default;
SystemInfo::~SystemInfo() = default;

// Both values change under one lock, so ComputeMachineId can't pair a new id with the old flag.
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
    // Sessions in other states, such as disconnected ones, are left out.
    if (session.state == windows::WTSActive) sessions.push_back({session.id, session.logonTime});
  }
  return qon::sOk;
}

// An unknown session sets `active` to false and answers eNotFound; a known one that isn't active
// gives false with sOk.
result_t SystemInfo::IsSessionActive(std::uint64_t sessionId, bool& active) {
  const auto session = windows::FindSession(static_cast<std::uint32_t>(sessionId));
  active = session && session->state == windows::WTSActive;
  return session ? qon::sOk : qon::eNotFound;
}

// The text passed in is ignored: the answer is what SetMachineId stored last.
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

SecureStorage::SecureStorage(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
SecureStorage::~SecureStorage() = default;

// Returns a copy, which stays valid when another thread writes the item. An unknown id and an item
// without bytes both give an empty vector.
std::vector<std::uint8_t> SecureStorage::GetItem(std::uint32_t id) const {
  std::scoped_lock lock(m_lock);
  const auto found = m_items.find(id);
  return found == m_items.end() ? std::vector<std::uint8_t>() : found->second;
}

// The size must match exactly: an item of 16 bytes read into a buffer of 20 gives eInvalidSize and
// leaves the buffer untouched. An item stored without bytes counts as not found.
result_t SecureStorage::ReadItem(std::uint32_t id, std::span<std::uint8_t> buffer) {
  const std::vector<std::uint8_t> item = GetItem(id);
  if (item.empty()) return qon::eNotFound;
  if (item.size() != buffer.size()) return qon::eInvalidSize;
  std::copy(item.begin(), item.end(), buffer.begin());
  return qon::sOk;
}

// The call is logged before its outcome is decided, so refused writes show up too. With a
// `writeResult` other than sOk the earlier item stays as it was.
result_t SecureStorage::WriteItem(std::uint32_t id, std::span<const std::uint8_t> data) {
  m_calls->Add("WriteSecureItem", id);
  std::scoped_lock lock(m_lock);
  if (writeResult == qon::sOk) m_items[id].assign(data.begin(), data.end());
  return writeResult;
}

result_t SecureStorage::OnProductStop() {
  m_calls->Add("SecureStorage OnProductStop");
  return qon::sOk;
}

result_t SecureStorage::Stop() {
  m_calls->Add("SecureStorage Stop");
  return qon::sOk;
}

DiagnosticsSwitches::DiagnosticsSwitches() = default;
DiagnosticsSwitches::~DiagnosticsSwitches() = default;

result_t DiagnosticsSwitches::Report(std::uint32_t feature, std::uint32_t value) {
  std::scoped_lock lock(m_lock);
  m_values[feature] = value;
  return qon::sOk;
}

// Withdrawing a feature that isn't there is no error, but sFalse tells it apart.
result_t DiagnosticsSwitches::Withdraw(std::uint32_t feature) {
  std::scoped_lock lock(m_lock);
  return m_values.erase(feature) ? qon::sOk : qon::sFalse;
}

// An unknown feature still answers sOk, with `enabled` false and value 0. One reported with value
// 0 has `enabled` true, so callers must look at the flag and not at the value.
result_t DiagnosticsSwitches::Query(std::uint32_t feature, std::uint32_t& value, bool& enabled) {
  std::scoped_lock lock(m_lock);
  const auto found = m_values.find(feature);
  enabled = found != m_values.end();
  value = enabled ? found->second : 0;
  return qon::sOk;
}

StatisticsSendPolicy::StatisticsSendPolicy() = default;
StatisticsSendPolicy::~StatisticsSendPolicy() = default;

void StatisticsSendPolicy::Refuse(std::u16string name) {
  std::scoped_lock lock(m_lock);
  m_refused.insert(std::move(name));
}

// Names that were not passed to Refuse may be sent.
result_t StatisticsSendPolicy::IsSendNeeded(const std::u16string& name) {
  std::scoped_lock lock(m_lock);
  return m_refused.contains(name) ? qon::sFalse : qon::sOk;
}

HostListener::HostListener(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
HostListener::~HostListener() = default;

}  // namespace fake
