// The proxy by which the product reaches the network, and the question for its credentials.
// Passwords in the settings, the question and its answer are encrypted; those of a Proxy are not.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"

namespace bl {

struct ProxyCredentials {
  static constexpr qon::SerialId serid = 0x9B81245D;
  std::u16string userName;
  std::u16string password;
  std::uint32_t kind = 0;
  QON_FIELDS(ProxyCredentials, userName, password, kind)
};

struct Proxy {
  static constexpr qon::SerialId serid = 0x9B81245C;
  std::u16string address;
  std::uint16_t port = 0;
  ProxyCredentials credentials;
  std::uint32_t kind = 0;
  QON_FIELDS(Proxy, address, port, credentials, kind)
};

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

enum class ProxyMode : std::uint32_t { kDirect = 0, kManual = 1, kSystem = 2 };

// The same as the host's network services take it. Times are in milliseconds.
struct ProxyServiceSettings {
  static constexpr qon::SerialId serid = 0x9B81245B;
  ProxyMode mode = ProxyMode::kDirect;
  Proxy proxy;
  bool useSystemSettings = false;
  bool proxyForLocalAddresses = false;
  std::uint32_t time1 = 600'000;
  std::uint32_t time2 = 600'000;
  std::uint32_t time3 = 3'000;
  QON_FIELDS(ProxyServiceSettings, mode, proxy, useSystemSettings, proxyForLocalAddresses, time1,
             time2, time3)
};

// Requests for credentials may wait for the user. They answer "false" when no proxy is in use and
// "cancelled" when the user gives none, or was asked a short time ago.
struct IProxyProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDD4C14C3;
  // In the order in which to try them; none for a direct connection.
  virtual qon::result_t GetProxies(const Proxy& target, std::uint32_t flag,
                                   std::vector<Proxy>& proxies) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t RequestCredentials(Proxy& proxy) { return qon::eNotImplemented; }
};

struct IProxyCredentialsProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x4081CB4F;
  virtual qon::result_t RequestProxyCredentials(std::uint32_t reserved, Proxy& proxy) {
    return qon::eNotImplemented;
  }
};

// One of the two is called for each request, never before the request has returned.
struct IProxyCredentialsCallback : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF9C64829;
  virtual qon::result_t Success(const Proxy& proxy) { return qon::eNotImplemented; }
  virtual qon::result_t Error(qon::result_t code) { return qon::eNotImplemented; }
};
struct IProxyRequestCanceler : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xAA5E7C67;
  virtual qon::result_t Cancel() { return qon::eNotImplemented; }
};
struct IAsyncProxyCredentialsProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC5BF34AF;
  virtual qon::result_t RequestProxyCredentialsAsync(std::uint32_t reserved, const Proxy& proxy,
                                                     IProxyCredentialsCallback* callback,
                                                     IProxyRequestCanceler** canceler = nullptr) {
    return qon::eNotImplemented;
  }
};

struct IProxyAuthStore : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x219BD025;
  virtual qon::result_t StoreSucceedProxyAuth(const Proxy& server, const Proxy& credentials) {
    return qon::eNotImplemented;
  }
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
