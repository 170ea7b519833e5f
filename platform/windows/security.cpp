/*
 * Converts security identifiers between text and bytes, and keeps the identity that a thread has
 * taken on. That identity is one thread-local token: impersonation sets it, reverting clears it,
 * and queries about the thread read it. Accounts, processes and the error that impersonation is to
 * meet come from the locked machine state.
 */
#include "platform/windows/security.h"

#include <charconv>

#include "platform/windows/last_error.h"
#include "platform/windows/machine_state.h"

namespace windows {
namespace {

// The head is the revision, the count of sub-authorities and six bytes of authority. Each
// sub-authority adds four bytes, so the longest has 8 + 15 * 4 = 68.
constexpr std::size_t kSidHead = 8, kMostSubAuthorities = 15;

// Empty while the thread acts as its process.
thread_local std::optional<Token> t_token;

// Takes "-" and a decimal number.
std::optional<std::uint64_t> TakeNumber(std::string_view& text) {
  std::uint64_t number = 0;
  if (!text.starts_with('-')) return {};
  const char* end = text.data() + text.size();
  // An unsigned number takes no sign of its own, so "--5" fails. On failure the text stays as it
  // was.
  const auto [stop, error] = std::from_chars(text.data() + 1, end, number);
  if (error != std::errc()) return {};
  text.remove_prefix(stop - text.data());
  return number;
}

}  // namespace

std::optional<Sid> ConvertStringSidToSid(std::u16string_view text) {
  std::string rest(text.begin(), text.end());
  const bool isPlain = std::all_of(text.begin(), text.end(), [](char16_t c) { return c < 0x80; });
  std::string_view at = rest;
  Sid sid(kSidHead);
  if (isPlain && at.starts_with("S-1")) {
    at.remove_prefix(3);
    if (const auto authority = TakeNumber(at); authority && *authority >> 48 == 0) {
      sid[0] = 1;
      // The authority is stored with its highest byte first: the 5 of "S-1-5-18" lands in sid[7].
      for (int i = 0; i < 6; ++i) sid[7 - i] = static_cast<std::uint8_t>(*authority >> 8 * i);
      while (const auto part = TakeNumber(at)) {
        if (*part >> 32 || sid[1] == kMostSubAuthorities) break;
        // Sub-authorities have their lowest byte first: 18 becomes 12 00 00 00 in hexadecimal.
        for (int i = 0; i < 4; ++i) sid.push_back(static_cast<std::uint8_t>(*part >> 8 * i));
        // Success needs the text to end right after a sub-authority, so "S-1-5" and "S-1-5-18x"
        // are both refused.
        if (++sid[1]; at.empty()) return sid;
      }
    }
  }
  return Fail(ERROR_INVALID_SID, std::nullopt);
}

std::u16string ConvertSidToStringSid(const Sid& sid) {
  if (!IsValidSid(sid)) return Fail(ERROR_INVALID_SID, u"");
  std::uint64_t authority = 0;
  for (int i = 2; i < 8; ++i) authority = authority << 8 | sid[i];
  std::string text = "S-1-" + std::to_string(authority);
  for (std::size_t at = kSidHead; at < sid.size(); at += 4) {
    // Without the cast, a top byte from 0x80 up would be shifted into the sign bit of an int.
    const std::uint32_t part = sid[at] | sid[at + 1] << 8 | sid[at + 2] << 16 |
                               static_cast<std::uint32_t>(sid[at + 3]) << 24;
    text += "-" + std::to_string(part);
  }
  return std::u16string(text.begin(), text.end());
}

bool IsValidSid(const Sid& sid) {
  // The size is tested first, as the bytes after it may not exist.
  return sid.size() >= kSidHead && sid[0] == 1 && sid[1] <= kMostSubAuthorities &&
         sid.size() == kSidHead + 4u * sid[1];
}

bool LookupAccountSid(const Sid& sid, std::u16string& name, std::u16string& domain) {
  LockedMachine machine;
  const auto account = machine->accounts.find(sid);
  if (account == machine->accounts.end()) return Fail(ERROR_NONE_MAPPED);
  name = account->second.name;
  domain = account->second.domain;
  return true;
}

std::optional<Token> OpenThreadToken() {
  if (!t_token) SetLastError(ERROR_NO_TOKEN);
  return t_token;
}

std::optional<Token> OpenProcessToken(std::uint32_t processId) {
  const auto process = FindProcess(processId);
  if (!process || process->terminated) return Fail(ERROR_INVALID_PARAMETER, std::nullopt);
  return Token{process->user, process->sessionId};
}

bool ImpersonateLoggedOnUser(const Token& token) {
  if (!IsValidSid(token.user)) return Fail(ERROR_INVALID_HANDLE);
  RecordCall("ImpersonateLoggedOnUser", ConvertSidToStringSid(token.user));
  // A refusal leaves an earlier token in force.
  if (const std::uint32_t error = LockedMachine()->impersonationError) return Fail(error);
  t_token = token;
  return true;
}

bool ImpersonateAnonymousToken() {
  RecordCall("ImpersonateAnonymousToken");
  t_token = Token{*ConvertStringSidToSid(kAnonymous)};
  return true;
}

bool RevertToSelf() {
  RecordCall("RevertToSelf");
  t_token.reset();
  return true;
}

Sid GetThreadUser() { return t_token ? t_token->user : LockedMachine()->processes.at(0).user; }

}  // namespace windows
