#include "platform/testing/secure_storage.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<SecureStorage, qon::ISecureStorage> kService;
}  // namespace

SecureStorage::SecureStorage(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
SecureStorage::~SecureStorage() = default;

std::vector<std::uint8_t> SecureStorage::GetItem(std::uint32_t id) const {
  std::scoped_lock lock(m_lock);
  const auto found = m_items.find(id);
  return found == m_items.end() ? std::vector<std::uint8_t>() : found->second;
}

std::map<std::uint32_t, std::vector<std::uint8_t>> SecureStorage::All() const {
  std::scoped_lock lock(m_lock);
  return m_items;
}

result_t SecureStorage::ReadItem(std::uint32_t id, std::span<std::uint8_t> buffer) {
  const std::vector<std::uint8_t> item = GetItem(id);
  if (item.empty()) return qon::eNotFound;
  if (item.size() != buffer.size()) return qon::eInvalidSize;
  std::copy(item.begin(), item.end(), buffer.begin());
  return qon::sOk;
}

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

}  // namespace fake
