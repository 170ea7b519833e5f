// The proxy by which the product reaches the network, and the question for its credentials.
// Passwords in the settings, the question and its answer are encrypted; those of a Proxy are not.
#pragma once

#include <string>
#include <vector>

#include "platform/qon/proxy.h"

namespace bl {

using qon::Proxy;
using qon::ProxyCredentials;

// What the user chooses.
struct ProxySettings {
  static constexpr qon::SerialId serid = 0x9136C512;
  bool useProxy = true;
  bool useIEProxySettings = true;  // the system's proxy instead of the one below
  bool bypassLocalAddresses = true;
  std::u16string host;
  std::uint32_t port = 80;
  std::u16string userName;
  std::u16string password;
  bool useAuthentication = false;
  friend bool operator==(const ProxySettings&, const ProxySettings&) = default;
  QON_FIELDS(ProxySettings, useProxy, useIEProxySettings, bypassLocalAddresses, host, port,
             userName, password, useAuthentication)
};

struct IProxyProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDD4C14C3;
  // In the order in which to try them; none for a direct connection.
  virtual qon::result_t GetProxies(const Proxy& target, std::uint32_t flag,
                                   std::vector<Proxy>& proxies) {
    return qon::eNotImplemented;
  }
  // As IProxyCredentialsProvider does.
  virtual qon::result_t RequestCredentials(Proxy& proxy) { return qon::eNotImplemented; }
};

struct IProxyPromptControl : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7104A65B;
  // The user may be asked again at once. "False" while a question is open: nothing changes then.
  virtual qon::result_t ResetPromptTimeout() { return qon::eNotImplemented; }
};

// Missing settings are no failure: nothing happens.
struct IProxyInfoSetter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xD5F50393;
  virtual qon::result_t SetProxyInfo(const ProxySettings* settings) { return qon::eNotImplemented; }
};
struct IProxySettings : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x80822119;
  virtual qon::result_t SetProxySettings(const ProxySettings* settings) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetProxySettings(ProxySettings* settings) { return qon::eNotImplemented; }
};

// The question as a user interface answers it.
struct ProxyQuestion {
  std::u16string userName;
  std::u16string password;
};
struct CredentialsAnswer {
  static constexpr qon::SerialId serid = 0x44EAE85A;
  std::u16string userName;
  std::u16string password;
  QON_FIELDS(CredentialsAnswer, userName, password)
};
struct IAskProxyCredentials : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0B170E1D;
  // A CredentialsAnswer, or nothing.
  virtual qon::result_t Ask(const ProxyQuestion& question, qon::anyptr_t& answer) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Cancel() { return qon::eNotImplemented; }
};

}  // namespace bl
