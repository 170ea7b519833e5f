// Who a thread acts for, and who may do what. Security identifiers have their Windows form; access
// lists are kept as data and stop nobody.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace windows {

using Sid = std::vector<std::uint8_t>;

// "S-1-5-18" and its like.
std::optional<Sid> ConvertStringSidToSid(std::u16string_view text);
std::u16string ConvertSidToStringSid(const Sid& sid);
bool IsValidSid(const Sid& sid);
// False, with ERROR_NONE_MAPPED, for a user that the machine does not know.
bool LookupAccountSid(const Sid& sid, std::u16string& name, std::u16string& domain);

inline constexpr std::u16string_view kLocalSystem = u"S-1-5-18";
inline constexpr std::u16string_view kAnonymous = u"S-1-5-7";
inline constexpr std::u16string_view kEveryone = u"S-1-1-0";
inline constexpr std::u16string_view kInteractive = u"S-1-5-4";

// The identity of a process, or the one that a thread has taken on.
struct Token {
  Sid user;
  std::uint32_t sessionId = 0;
};

// Nothing, with ERROR_NO_TOKEN, for a thread that acts as its process.
std::optional<Token> OpenThreadToken();
std::optional<Token> OpenProcessToken(std::uint32_t processId);
// These concern the calling thread alone.
bool ImpersonateLoggedOnUser(const Token& token);
bool ImpersonateAnonymousToken();
bool RevertToSelf();
// The user that the calling thread acts for.
Sid GetThreadUser();

inline constexpr std::uint32_t GENERIC_ALL = 0x10000000;
inline constexpr std::uint8_t OBJECT_INHERIT_ACE = 1;
inline constexpr std::uint8_t CONTAINER_INHERIT_ACE = 2;

struct AccessEntry {
  Sid user;
  std::uint32_t mask = 0;
  std::uint8_t flags = 0;

  friend bool operator==(const AccessEntry&, const AccessEntry&) = default;
};
// The explicit entries of an object, each of which allows something.
using AccessList = std::vector<AccessEntry>;

// Of files and folders. The list that is read ends with what the folders above hand down, unless it
// was set as a protected one.
bool GetFileAccessList(std::u16string_view path, AccessList& list);
bool SetFileAccessList(std::u16string_view path, AccessList list, bool isProtected = false);

}  // namespace windows
