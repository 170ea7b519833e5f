// The machine's way to the internet, and the proxies on it.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/qon/network_information.h"
#include "platform/qon/proxy.h"
#include "platform/testing/event_source.h"

namespace fake {

using NetworkStateEvents = EventSource<qon::INetworkStateEventsSource, qon::INetworkStateEvents>;

class NetworkInformation final : public qon::Object<qon::INetworkInformationProvider> {
 public:
  NetworkInformation();
  ~NetworkInformation() override;

  std::atomic<std::uint32_t> state{qon::NetworkStateInternet};

  qon::result_t GetNetworkState(std::uint32_t& out) override { return out = state, qon::sOk; }
};

// Answers by the settings that the product has published. The machine's own proxies are looked up
// once, until the cache is invalidated.
class ProxyDetector final : public qon::Object<qon::IProxyDetector, qon::IProxyDetectorCache> {
 public:
  explicit ProxyDetector(qon::IServiceLocator* locator);
  ~ProxyDetector() override;

  void SetSystemProxies(std::vector<qon::Proxy> proxies);
  // Nothing can be resolved with anything but 0.
  std::atomic<qon::result_t> resolveResult{qon::sOk};
  // The target of the last question.
  std::u16string LastTarget();

  qon::result_t ResolveProxy(const std::u16string& target, std::uint32_t flag,
                             std::uint32_t timeout, std::vector<qon::Proxy>& proxies) override;
  // The credentials come with the proxy from now on.
  qon::result_t StoreSucceedAuth(const qon::Proxy& server, const qon::Proxy& credentials) override;
  qon::result_t InvalidateCache() override;

 private:
  using Server = std::pair<std::u16string, std::uint16_t>;

  std::vector<qon::Proxy> FindProxies();

  qon::IServiceLocator* const m_locator;
  std::mutex m_lock;
  std::vector<qon::Proxy> m_systemProxies;
  std::optional<std::vector<qon::Proxy>> m_cache;
  std::map<Server, qon::ProxyCredentials> m_credentials;
  std::u16string m_lastTarget;
};

}  // namespace fake
