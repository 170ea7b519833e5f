// Who a thread acts for, and the lists of who may do what. Security identifiers have their Windows
// form.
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
inline constexpr std::u16string_view kCreatorOwner = u"S-1-3-0";  // whoever makes the next entry
inline constexpr std::u16string_view kInteractive = u"S-1-5-4";
inline constexpr std::u16string_view kAdministrators = u"S-1-5-32-544";
inline constexpr std::u16string_view kUsers = u"S-1-5-32-545";
// The system's installer, whose files not even administrators change.
inline constexpr std::u16string_view kTrustedInstaller =
    u"S-1-5-80-956008885-3418522649-1831038044-1853292631-2271478464";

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

// Of files and keys alike: to read their access list, and to write it.
inline constexpr std::uint32_t READ_CONTROL = 0x20000;
inline constexpr std::uint32_t WRITE_DAC = 0x40000;
inline constexpr std::uint32_t WRITE_OWNER = 0x80000;
inline constexpr std::uint32_t GENERIC_ALL = 0x10000000;
inline constexpr std::uint8_t OBJECT_INHERIT_ACE = 1;
inline constexpr std::uint8_t CONTAINER_INHERIT_ACE = 2;
inline constexpr std::uint8_t INHERIT_ONLY_ACE = 8;  // it says nothing of the folder itself

struct AccessEntry {
  Sid user;
  std::uint32_t mask = 0;
  std::uint8_t flags = 0;

  friend bool operator==(const AccessEntry&, const AccessEntry&) = default;
};
// The explicit entries of an object, each of which allows something.
using AccessList = std::vector<AccessEntry>;

}  // namespace windows
