// URLs as views into the text that they were parsed from. Nothing is decoded or checked further.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace qon::network {

// Of a text or a record that is no URL.
struct UrlSyntaxError : std::logic_error {
  using std::logic_error::logic_error;
};

struct Url {
  std::u16string_view scheme;
  std::u16string_view login;
  std::u16string_view password;
  std::u16string_view host;  // an IPv6 address without its brackets
  std::u16string_view port;
  std::u16string_view path;  // without the slash behind the host
  std::u16string_view query;
  std::u16string_view fragment;
  // These tell a component that is there but empty from one that isn't there.
  bool emptyLogin = false;
  bool emptyPassword = false;
  bool emptyQuery = false;
  bool emptyFragment = false;

  Url() = default;
  // An empty text gives an empty URL. A leading "URL:" is dropped.
  explicit Url(std::u16string_view text);

  // With a scheme, as "https://user@host:8080/path", without it, or without a host, as
  // "mailto:somebody" or "file:name". What stood in the record before is gone.
  void Parse(std::u16string_view text);

  // These refuse a record whose components contradict one another.
  bool HasAuthority() const;
  bool HasLogin() const;
  bool HasPassword() const;
  bool HasQuery() const;
  bool HasFragment() const;
  std::u16string ToString() const;

 private:
  void ParseAuthority(std::u16string_view text);
  void ParseUserInformation(std::u16string_view text);
  void ParseHostAndPort(std::u16string_view text);
  void ParseTail(std::u16string_view text);
};

}  // namespace qon::network
