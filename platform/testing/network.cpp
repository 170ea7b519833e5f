/*
 * Decides which proxies lead to a target: by the settings that the product has published or,
 * without them, by the machine's own proxies that a test has set. ResolveProxy first finds the
 * proxies and then adds the credentials stored for their address and port. The machine's list is
 * kept from its first use, so a new one from SetSystemProxies counts only after InvalidateCache.
 */
#include "platform/testing/network.h"

#include "platform/qon/settings_manager.h"
#include "platform/testing/host_service.h"
#include "qon/exception.h"

namespace fake {
namespace {

const HostService<NetworkInformation, qon::INetworkInformationProvider> kInformation;
const HostService<NetworkStateEvents, qon::INetworkStateEventsSource> kEvents;
const HostService<ProxyDetector, qon::IProxyDetector> kDetector;

// A machine's own settings hold as long as the product has published none.
qon::ProxyServiceSettings GetPublishedSettings(qon::IServiceLocator* locator) {
  qon::anyptr_t settings;
  const auto manager = qon::TryGetInterface<qon::ISettingsManager>(locator);
  // The result is not looked at: if no settings come out, the fallback below applies.
  if (manager) manager->GetServiceSettings(u"network_services.ProxySettingsProvider", settings);
  const auto* published = settings.As<qon::ProxyServiceSettings>();
  return published ? *published : qon::ProxyServiceSettings{.mode = qon::ProxyMode::kSystem};
}

}  // namespace

NetworkInformation::NetworkInformation() = default;
NetworkInformation::~NetworkInformation() = default;

ProxyDetector::ProxyDetector(qon::IServiceLocator* locator) : m_locator(locator) {}
ProxyDetector::~ProxyDetector() = default;

void ProxyDetector::SetSystemProxies(std::vector<qon::Proxy> proxies) {
  std::scoped_lock lock(m_lock);
  m_systemProxies = std::move(proxies);
}

std::u16string ProxyDetector::LastTarget() {
  std::scoped_lock lock(m_lock);
  return m_lastTarget;
}

qon::result_t ProxyDetector::ResolveProxy(const std::u16string& target, std::uint32_t,
                                          std::uint32_t, std::vector<qon::Proxy>& proxies) {
  // A failure set by the test leaves both the proxies and the last target untouched.
  if (resolveResult != qon::sOk) return resolveResult;
  // Must come before the lock, because FindProxies takes the same mutex, which one thread cannot
  // lock twice.
  std::vector<qon::Proxy> found = FindProxies();
  std::scoped_lock lock(m_lock);
  m_lastTarget = target;
  for (qon::Proxy& proxy : found) {
    const auto known = m_credentials.find({proxy.address, proxy.port});
    if (known != m_credentials.end()) proxy.credentials = known->second;
  }
  proxies = std::move(found);
  return qon::sOk;
}

std::vector<qon::Proxy> ProxyDetector::FindProxies() {
  const qon::ProxyServiceSettings settings = GetPublishedSettings(m_locator);
  // Direct and manual modes do not touch the cache, so newly published settings count at once.
  if (settings.mode == qon::ProxyMode::kDirect) return {};
  if (settings.mode == qon::ProxyMode::kManual) return {settings.proxy};
  std::scoped_lock lock(m_lock);
  // An empty optional means not looked up yet; a cached empty list means that there are no
  // proxies.
  if (!m_cache) m_cache = m_systemProxies;
  return *m_cache;
}

qon::result_t ProxyDetector::StoreSucceedAuth(const qon::Proxy& server,
                                              const qon::Proxy& credentials) {
  std::scoped_lock lock(m_lock);
  // The key comes from the server and only the credentials from the other argument. A later
  // success replaces the earlier one.
  m_credentials[{server.address, server.port}] = credentials.credentials;
  return qon::sOk;
}

qon::result_t ProxyDetector::InvalidateCache() {
  std::scoped_lock lock(m_lock);
  m_cache.reset();
  return qon::sOk;
}

}  // namespace fake
