// The host's network services and the proxies between them and the internet. The services learn
// from the product which proxy to take, and ask it for the credentials that a proxy wants.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"

namespace qon {

struct ProxyCredentials {
  static constexpr SerialId serid = 0x9B81245D;
  std::u16string userName;
  std::u16string password;
  std::uint32_t kind = 0;
  QON_FIELDS(ProxyCredentials, userName, password, kind)
};

struct Proxy {
  static constexpr SerialId serid = 0x9B81245C;
  std::u16string address;
  std::uint16_t port = 0;
  ProxyCredentials credentials;
  std::uint32_t kind = 0;
  QON_FIELDS(Proxy, address, port, credentials, kind)
};

enum class ProxyMode : std::uint32_t { kDirect = 0, kManual = 1, kSystem = 2 };

// The settings of "network_services.ProxySettingsProvider". They hold the password as the proxy
// wants it, so they never leave the memory. Times are in milliseconds.
struct ProxyServiceSettings {
  static constexpr SerialId serid = 0x9B81245B;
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

// Finds the proxies on the way to a server ("host:port"), by those settings, and remembers them.
struct IProxyDetector : IObject {
  static constexpr InterfaceId iid = 0x7EEC5F72;
  virtual result_t ResolveProxy(const std::u16string& target, std::uint32_t flag,
                                std::uint32_t timeout, std::vector<Proxy>& proxies) {
    return eNotImplemented;
  }
  virtual result_t StoreSucceedAuth(const Proxy& server, const Proxy& credentials) {
    return eNotImplemented;
  }
};
// Detectors answer it.
struct IProxyDetectorCache : IObject {
  static constexpr InterfaceId iid = 0x8A7079F3;
  virtual result_t InvalidateCache() { return eNotImplemented; }
};

// What the product offers to the network services. A request names the credentials that the proxy
// has refused, and may wait for the user. It answers "false" when no proxy is in use and
// "cancelled" when the user gives none, or was asked a short time ago.
struct IProxyCredentialsProvider : IObject {
  static constexpr InterfaceId iid = 0x4081CB4F;
  virtual result_t RequestProxyCredentials(std::uint32_t reserved, Proxy& proxy) {
    return eNotImplemented;
  }
};

// One of the two is called for each request, never from within it.
struct IProxyCredentialsCallback : IObject {
  static constexpr InterfaceId iid = 0xF9C64829;
  virtual result_t Success(const Proxy& proxy) { return eNotImplemented; }
  virtual result_t Error(result_t code) { return eNotImplemented; }
};
struct IProxyRequestCanceler : IObject {
  static constexpr InterfaceId iid = 0xAA5E7C67;
  virtual result_t Cancel() { return eNotImplemented; }
};
struct IAsyncProxyCredentialsProvider : IObject {
  static constexpr InterfaceId iid = 0xC5BF34AF;
  virtual result_t RequestProxyCredentialsAsync(std::uint32_t reserved, const Proxy& proxy,
                                                IProxyCredentialsCallback* callback,
                                                IProxyRequestCanceler** canceler = nullptr) {
    return eNotImplemented;
  }
};

struct IProxyAuthStore : IObject {
  static constexpr InterfaceId iid = 0x219BD025;
  virtual result_t StoreSucceedProxyAuth(const Proxy& server, const Proxy& credentials) {
    return eNotImplemented;
  }
};

}  // namespace qon
