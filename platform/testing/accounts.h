// The machine's users.
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/accounts.h"
#include "platform/testing/event_source.h"

namespace fake {

// Knows the accounts that a test adds.
class UserAccounts final : public qon::Object<qon::IUserAccountInfo> {
 public:
  UserAccounts();
  ~UserAccounts() override;

  void Add(std::u16string name, std::u16string sid);

  qon::result_t GetAccountText(const std::u16string& account, std::uint32_t kind,
                               std::u16string& text) override;
  qon::result_t GetAccounts(std::vector<std::u16string>& accounts) override;

 private:
  std::mutex m_lock;
  std::map<std::u16string, std::u16string> m_sids;  // by name
};

using SessionEvents = EventSource<qon::ISessionEventsSource, qon::ISessionEvents>;

// What an IPasswordCrypt makes of a text, with its own key or that of a container. It fails to
// decrypt anything else.
std::u16string EncryptedPassword(std::u16string_view text, std::u16string_view container = {});

}  // namespace fake
