// The machine's users: their accounts, sessions and passwords.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"

namespace qon {

struct IUserAccountInfo : IObject {
  static constexpr InterfaceId iid = 0xD7E229B5;
  // The text of kind 1 is the account's SID.
  virtual result_t GetAccountText(const std::u16string& account, std::uint32_t kind,
                                  std::u16string& text) {
    return eNotImplemented;
  }
  // As SIDs.
  virtual result_t GetAccounts(std::vector<std::u16string>& accounts) { return eNotImplemented; }
};

enum class SessionChange : std::uint8_t {
  kConsoleConnect = 1,
  kConsoleDisconnect = 2,
  kRemoteConnect = 3,
  kRemoteDisconnect = 4,
  kLogon = 5,
  kLogoff = 6,
  kLock = 7,
  kUnlock = 8,
};
struct ISessionEvents : IEvents {
  static constexpr InterfaceId iid = 0xC03C267A;
  virtual result_t OnSessionChange(SessionChange change) { return eNotImplemented; }
};
struct ISessionEventsSource : IObject {
  static constexpr InterfaceId iid = 0xC15123BE;
  virtual result_t Subscribe(ISessionEvents* sink) { return eNotImplemented; }
  virtual result_t Unsubscribe(ISessionEvents* sink) { return eNotImplemented; }
};

// Keeps stored passwords unreadable. A failure leaves the text as it was.
struct IPasswordCrypt : IObject {
  static constexpr InterfaceId iid = 0x11FD027E;
  virtual result_t Crypt(std::u16string& text, bool decrypt) { return eNotImplemented; }
  // With the key that an older version of the product kept under this name.
  virtual result_t DecryptWithContainer(std::u16string& text, const std::u16string& container) {
    return eNotImplemented;
  }
};

}  // namespace qon
