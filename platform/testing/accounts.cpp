/*
 * Answers questions about user accounts from a map of names to SIDs, which a test fills through
 * Add. The mutex guards the map, so accounts may be added while other threads ask.
 */
#include "platform/testing/accounts.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

const HostService<UserAccounts, qon::IUserAccountInfo> kAccounts;
const HostService<SessionEvents, qon::ISessionEventsSource> kSessionEvents;

}  // namespace

UserAccounts::UserAccounts() = default;
UserAccounts::~UserAccounts() = default;

void UserAccounts::Add(std::u16string name, std::u16string sid) {
  std::scoped_lock lock(m_lock);
  m_sids[std::move(name)] = std::move(sid);
}

// Ignores the kind of text asked for and gives the SID. For an unknown name, text stays as it was.
qon::result_t UserAccounts::GetAccountText(const std::u16string& account, std::uint32_t,
                                           std::u16string& text) {
  std::scoped_lock lock(m_lock);
  const auto found = m_sids.find(account);
  if (found == m_sids.end()) return qon::eNotFound;
  text = found->second;
  return qon::sOk;
}

// Gives the SIDs, not the names, but in the order of the names.
qon::result_t UserAccounts::GetAccounts(std::vector<std::u16string>& accounts) {
  std::scoped_lock lock(m_lock);
  accounts.clear();
  for (const auto& [name, sid] : m_sids) accounts.push_back(sid);
  return qon::sOk;
}

}  // namespace fake
