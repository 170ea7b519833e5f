#include "qon/url.h"

#include <algorithm>

namespace qon::network {
namespace {

constexpr std::size_t kEnd = std::u16string_view::npos;

char16_t ToLower(char16_t c) { return c >= u'A' && c <= u'Z' ? c + (u'a' - u'A') : c; }
bool IsDigit(char16_t c) { return c >= u'0' && c <= u'9'; }
bool IsLetter(char16_t c) { return ToLower(c) >= u'a' && ToLower(c) <= u'z'; }

// `lower` is in lower case.
bool StartsWithNoCase(std::u16string_view text, std::u16string_view lower) {
  return text.size() >= lower.size() &&
         std::equal(lower.begin(), lower.end(), text.begin(),
                    [](char16_t a, char16_t b) { return a == ToLower(b); });
}
bool EqualsNoCase(std::u16string_view text, std::u16string_view lower) {
  return text.size() == lower.size() && StartsWithNoCase(text, lower);
}

bool IsValidScheme(std::u16string_view text) {
  return !text.empty() && IsLetter(text[0]) &&
         std::all_of(text.begin(), text.end(), [](char16_t c) {
           return IsLetter(c) || IsDigit(c) || c == u'-' || c == u'+' || c == u'.';
         });
}

// Whether the colon belongs to a host or a user: "host:80/path", "user:password@host".
bool IsColonOfAuthority(std::u16string_view behindColon) {
  const std::size_t next = behindColon.find_first_of(u":?/@#");
  if (next != kEnd && behindColon[next] == u'@') return true;
  const std::u16string_view between = behindColon.substr(0, next);
  return (next == kEnd || behindColon[next] == u'/') &&
         std::all_of(between.begin(), between.end(), IsDigit);
}

// Takes the text up to a position, which may be the end, away from the rest.
std::u16string_view TakeUpTo(std::u16string_view& text, std::size_t position) {
  const std::u16string_view taken = text.substr(0, position);
  text.remove_prefix(taken.size());
  return taken;
}

bool IsPresent(std::u16string_view component, bool emptyFlag, const char* contradiction) {
  if (!component.empty() && emptyFlag) throw UrlSyntaxError(contradiction);
  return !component.empty() || emptyFlag;
}

}  // namespace

Url::Url(std::u16string_view text) {
  if (StartsWithNoCase(text, u"url:")) text.remove_prefix(4);
  if (!text.empty()) Parse(text);
}

void Url::Parse(std::u16string_view text) {
  *this = Url();
  if (StartsWithNoCase(text, u"mailto:")) {
    scheme = text.substr(0, 6);
    return ParseTail(text.substr(7));
  }
  const std::size_t first = text.find_first_of(u":?/@#");
  if (first != kEnd && text[first] == u':') {
    const std::u16string_view rest = text.substr(first + 1);
    if (rest.starts_with(u"//")) {
      scheme = text.substr(0, first);
      return ParseAuthority(rest.substr(2));
    }
    if (!IsColonOfAuthority(rest) && IsValidScheme(text.substr(0, first))) {
      scheme = text.substr(0, first);
      return ParseTail(rest);
    }
  }
  ParseAuthority(text);
}

void Url::ParseAuthority(std::u16string_view text) {
  if (text.empty()) {
    throw UrlSyntaxError("No authority information or path present after URL scheme");
  }
  std::u16string_view authority = TakeUpTo(text, text.find_first_of(u"/?#"));
  for (std::size_t at; (at = authority.find(u'@')) != kEnd; authority.remove_prefix(at + 1)) {
    ParseUserInformation(authority.substr(0, at));
  }
  if (!authority.empty()) ParseHostAndPort(authority);
  if (host.empty() && !login.empty()) {
    throw UrlSyntaxError(
        "URL string con not contain user information without a host name or address");
  }
  if (text.starts_with(u'/')) text.remove_prefix(1);
  ParseTail(text);
}

// The last user information counts.
void Url::ParseUserInformation(std::u16string_view text) {
  login = TakeUpTo(text, text.find(u':'));
  emptyLogin = login.empty();
  password = text.substr(text.empty() ? 0 : 1);
  emptyPassword = !text.empty() && password.empty();
  if (login.empty() && !password.empty()) {
    throw UrlSyntaxError("URL string can not contain password without a user name");
  }
}

void Url::ParseHostAndPort(std::u16string_view text) {
  if (text[0] == u'[') {
    const std::size_t close = text.find(u']');
    if (close == kEnd) {
      throw UrlSyntaxError("Host name is specified the IPv6 address, which is not closed by ']'");
    }
    host = text.substr(1, close - 1);
    text.remove_prefix(close + 1);
  } else {
    host = TakeUpTo(text, text.find(u':'));
  }
  if (!text.starts_with(u':')) return;
  port = text.substr(1);
  if (port.empty() && scheme.empty()) {
    throw UrlSyntaxError(
        "If URL without scheme contains a colon after host it must contain a port after colon");
  }
  if (host.empty() && !port.empty()) {
    throw UrlSyntaxError("URL string can not contain port without a host name or address");
  }
}

void Url::ParseTail(std::u16string_view text) {
  path = TakeUpTo(text, text.find_first_of(u"?#"));
  if (text.starts_with(u'?')) {
    query = TakeUpTo(text, text.find(u'#')).substr(1);
    emptyQuery = query.empty();
  }
  if (text.starts_with(u'#')) {
    fragment = text.substr(1);
    emptyFragment = fragment.empty();
  }
}

bool Url::HasAuthority() const {
  if (login.empty() && !password.empty()) {
    throw UrlSyntaxError("URL string can not contain password without a user name");
  }
  if (!host.empty()) return true;
  if (!port.empty()) {
    throw UrlSyntaxError("URL string can not contain port without a host name or address");
  }
  if (!login.empty()) {
    throw UrlSyntaxError("URL string can not contain user information without host information");
  }
  return false;
}

bool Url::HasLogin() const {
  return IsPresent(login, emptyLogin,
                   "URL login information is not consistent, "
                   "empty login flag is set with non-empty login");
}
bool Url::HasPassword() const {
  return IsPresent(password, emptyPassword,
                   "URL password information is not consistent, "
                   "empty password flag is set with non-empty password");
}
bool Url::HasQuery() const {
  return IsPresent(query, emptyQuery,
                   "URL query information is not consistent, "
                   "empty query flag is set with non-empty query");
}
bool Url::HasFragment() const {
  return IsPresent(fragment, emptyFragment,
                   "URL fragment information is not consistent, "
                   "empty fragment flag is set with non-empty fragment");
}

std::u16string Url::ToString() const {
  std::u16string text;
  const auto append = [&text](auto... parts) { ((text += parts), ...); };
  const bool hasTail = !path.empty() || HasQuery() || HasFragment();

  if (!scheme.empty()) append(scheme, u':');
  if (HasAuthority()) {
    if (!scheme.empty()) append(u"//");
    if (HasLogin()) {
      append(login);
      if (!login.empty() && HasPassword()) append(u':', password);
      append(u'@');
    }
    const bool isIpV6 = host.find(u':') != kEnd;
    append(isIpV6 ? u"[" : u"", host, isIpV6 ? u"]" : u"");
    if (!port.empty()) append(u':', port);
  } else if (!hasTail) {
    throw UrlSyntaxError("URL scheme must be followed by authority or path, witch are both absent");
  } else if (EqualsNoCase(scheme, u"file")) {
    append(u"//");
  }

  if (hasTail && !EqualsNoCase(scheme, u"mailto")) append(u'/');
  append(path);
  if (HasQuery()) append(u'?', query);
  if (HasFragment()) append(u'#', fragment);
  return text;
}

}  // namespace qon::network
