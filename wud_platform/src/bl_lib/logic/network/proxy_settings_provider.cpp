#include "proxy_settings_provider.h"

#include "common/address_credentials.h"
#include "platform/qon/settings_manager.h"
#include "platform/tessel/messages.h"
#include "qon/number_text.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\proxy_settings_provider";
constexpr const char16_t* kOwnSettings = u"bl.ProxySettingsProvider";
constexpr const char16_t* kServiceSettings = u"network_services.ProxySettingsProvider";
constexpr std::uint32_t kAskCredentialsAction = 0x8EE7A4AF;
constexpr std::uint32_t kConfiguredProxy = 1;
constexpr std::uint32_t kResolveTimeout = 30'000;  // milliseconds

const char* YesNo(bool value) { return value ? "yes" : "no"; }

qon::ProxyMode GetMode(const ProxySettings& settings) {
  if (!settings.useProxy) return qon::ProxyMode::kDirect;
  return settings.useIEProxySettings ? qon::ProxyMode::kSystem : qon::ProxyMode::kManual;
}

bool IsSameProxy(const ProxySettings& a, const ProxySettings& b) {
  return GetMode(a) == GetMode(b) && windows::EqualNoCase(a.host, b.host) && a.port == b.port;
}

bool HasSameCredentials(const ProxySettings& a, const ProxySettings& b) {
  return a.useAuthentication == b.useAuthentication && a.userName == b.userName &&
         a.password == b.password;
}

qon::objptr_t<IThreadPool> FindThreadLauncher(const std::shared_ptr<BlCore>& core) {
  return core ? core->QueryService<IThreadPool>() : nullptr;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ProxySettingsProvider, IAskActionService, IPersistentStorage>(
        0xF54C7DA0,
        Inside<IProxyProvider, qon::IProxyCredentialsProvider, qon::IAsyncProxyCredentialsProvider,
               qon::IProxyAuthStore, IProxyPromptControl, IProxyInfoSetter, IProxySettings,
               ISettingsUpgrade, qon::ITask>());

ProxySettingsProvider::ProxySettingsProvider(LogicEnvironment& environment,
                                             qon::objptr_t<IAskActionService> askActionService,
                                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ProxyProvider"),
      m_prompt(environment, Tracer(), std::move(askActionService)),
      m_needAdjustUseDirectConnection(storage, "", "NeedAdjustUseDirectConnection"),
      m_threadLauncher(FindThreadLauncher(environment.Core())),
      m_proxyDispatcherQueue(std::make_shared<ProxyDispatcherQueue>(GetServiceLocator())),
      m_answeredRequests(std::make_shared<ProxyDispatcherQueue>(GetServiceLocator())) {
  Connect(Signals().AlertCustomization, &ProxySettingsProvider::OnAlertCustomization);
  Connect(Signals().OnAnnounceStop, &ProxySettingsProvider::OnAnnounceStop);
  Connect(Signals().AutomaticAnswer, &ProxySettingsProvider::AnswersAction);
  for (const std::uint32_t message : {tessel::kProxyChanged2, tessel::kProxyChanged1}) {
    SubscribeMessage(tessel::kNetDetectClass, message,
                     &ProxySettingsProvider::OnInvalidateDetectorCache);
  }
  SubscribeEvents<qon::ISessionEventsSource>(this, &m_sessionEvents);
}

// An answer from the settings may still be on its way to a request.
ProxySettingsProvider::~ProxySettingsProvider() { CancelAllRequests(); }

// From here on every request is refused, so that nobody waits for a user whom nobody asks. An open
// question is taken back while the user interfaces can still be found.
void ProxySettingsProvider::OnAnnounceStop() {
  m_prompt.Stop();
  if (m_sessionEvents != -1) UnsubscribeEvents(m_sessionEvents);
  { std::scoped_lock barrier(m_queueLock); }  // nobody joins the queue after it
  QON_TRACE(Tracer(), 700) << "Going to stop: cancel auth queue";
  CancelAllRequests();
}

void ProxySettingsProvider::CancelAllRequests() {
  for (const auto& queue : {m_proxyDispatcherQueue, m_answeredRequests}) {
    queue->CompleteError(queue->Take([](const auto&) { return true; }), qon::eCancelled);
  }
}

bool ProxySettingsProvider::AnswersAction(std::uint32_t action, qon::RecordRef) {
  return action == kAskCredentialsAction && !m_prompt.IsStopping();
}

void ProxySettingsProvider::OnAlertCustomization(qon::RecordRef, std::uint32_t action,
                                                 std::uint64_t*, bool* waitForUserInterface) {
  if (action != kAskCredentialsAction || !waitForUserInterface || m_prompt.IsStopping()) return;
  *waitForUserInterface = true;
}

result_t ProxySettingsProvider::GetProxySettings(ProxySettings* settings) {
  if (!settings) return qon::sOk;
  std::scoped_lock lock(m_settingsLock);
  *settings = m_settings;
  return qon::sOk;
}

result_t ProxySettingsProvider::SetProxySettings(const ProxySettings* settings) {
  if (!settings) return qon::sOk;
  std::scoped_lock lock(m_settingsLock);
  if (*settings == m_settings) return qon::sOk;
  SetProxyInfo(*settings);
  QON_TRACE(Tracer(), 700) << "Proxy settings has been changed";
  return qon::sOk;
}

result_t ProxySettingsProvider::SetProxyInfo(const ProxySettings* settings) {
  if (!settings) return qon::sOk;
  std::scoped_lock lock(m_settingsLock);
  ProxySettings adjusted = *settings;
  Guard([&] { ApplyDirectConnectionAdjustment(adjusted); });
  SetProxyInfo(adjusted);
  return qon::sOk;
}

// The settings hold even if the host has not taken them yet.
void ProxySettingsProvider::SetProxyInfo(const ProxySettings& settings) {
  Guard([&] {
    QON_TRACE(Tracer(), 700) << "SetProxyInfo, useProxy: " << YesNo(settings.useProxy)
                             << ", useIEProxySettings: " << YesNo(settings.useIEProxySettings)
                             << ", user name " << DescribeSecret(settings.userName) << ", password "
                             << DescribeSecret(settings.password) << ", host "
                             << DescribeSecret(settings.host) << ", bypass local addresses: "
                             << YesNo(settings.bypassLocalAddresses);
    // What the user has entered for one server is no other server's business.
    if (!IsSameProxy(settings, m_settings)) {
      m_activeProxy.credentials = {};
      m_prompt.ForgetAnswers();
    }
    m_activeProxy.address = settings.host;
    m_activeProxy.port = static_cast<std::uint16_t>(settings.port);
    m_activeProxy.kind = kConfiguredProxy;
    if (settings.useAuthentication) {
      // His latest word counts.
      if (!HasSameCredentials(settings, m_settings)) {
        m_activeProxy.credentials = {};
        m_answers.clear();
      }
      if (m_activeProxy.credentials.userName.empty()) {
        m_activeProxy.credentials = {settings.userName, settings.password};
      }
    }
    m_settings = settings;
    m_publish.Take();
    ResetPromptTimeout();
  });
}

// Once after an installation that needs it, whatever the settings say.
void ProxySettingsProvider::ApplyDirectConnectionAdjustment(ProxySettings& settings) {
  if (!m_needAdjustUseDirectConnection.Get()) return;
  settings.useProxy = false;
  settings.useIEProxySettings = false;
  SetServiceSettings(kOwnSettings, qon::anyptr_t(settings));
  m_needAdjustUseDirectConnection.Set(false);
  QON_TRACE(Tracer(), 700) << "Proxy info adjusted - use direct connection";
}

void ProxySettingsProvider::PublishServiceSettings() {
  std::scoped_lock lock(m_settingsLock);
  qon::ProxyServiceSettings settings{
      .mode = GetMode(m_settings),
      .proxy = m_activeProxy,
      .useSystemSettings = m_settings.useIEProxySettings,
      .proxyForLocalAddresses = !m_settings.bypassLocalAddresses,
  };
  DecryptOrReset(settings.proxy);
  SetServiceSettings(kServiceSettings, qon::anyptr_t(settings));
}

void ProxySettingsProvider::SetServiceSettings(const std::u16string& service,
                                               const qon::anyptr_t& settings) {
  const auto manager = qon::GetInterface<qon::ISettingsManager>(GetServiceLocator());
  const result_t result = manager->SetServiceSettings(service, settings);
  if (qon::QON_SUCCEEDED(result)) return;
  throw qon::ResultCodeException(kSource, 0, result, u"Can't set service settings " + service);
}

result_t ProxySettingsProvider::Crypt(CryptMode mode, std::u16string& password) {
  return CryptPassword(GetServiceLocator(), Tracer(), mode, password);
}

// Makes a copy of the active proxy ready for others. Credentials whose password cannot be read any
// more are dropped, here and there; false then.
bool ProxySettingsProvider::DecryptOrReset(Proxy& proxy) {
  std::u16string& password = proxy.credentials.password;
  if (password.empty() || qon::QON_SUCCEEDED(Crypt(CryptMode::kDecrypt, password))) return true;
  proxy.credentials = m_activeProxy.credentials = {};
  QON_TRACE(Tracer(), 300) << "Failed to decrypt password, resetting authentication";
  return false;
}

Proxy ProxySettingsProvider::GetActiveProxy() {
  Proxy proxy;
  bool isWhole;
  {
    std::scoped_lock lock(m_settingsLock);
    proxy = m_activeProxy;
    isWhole = DecryptOrReset(proxy);
  }
  if (!isWhole) m_publish.Take();
  return proxy;
}

bool ProxySettingsProvider::IsNamedBySettings(const ProxyServer& server) const {
  return GetMode(m_settings) == qon::ProxyMode::kManual && !server.address.empty() &&
         server == ProxyServer{m_activeProxy.address, m_activeProxy.port};
}

ProxyServer ProxySettingsProvider::ServerOf(const Proxy& request) {
  if (!request.address.empty()) return {request.address, request.port};
  std::scoped_lock lock(m_settingsLock);
  if (GetMode(m_settings) != qon::ProxyMode::kManual) return {};
  return {m_activeProxy.address, m_activeProxy.port};
}

// In the settings the user may also have entered what the system's proxies want, whichever they
// are. Requests of the product itself name none of them.
ProxyCredentials ProxySettingsProvider::GetCredentials(const ProxyServer& server) {
  {
    std::scoped_lock lock(m_settingsLock);
    if (!IsNamedBySettings(server)) {
      if (const auto answer = FindAnswer(server)) return *answer;
      if (GetMode(m_settings) != qon::ProxyMode::kSystem) return {};
    }
  }
  return GetActiveProxy().credentials;
}

// One whose password cannot be read any more is dropped.
std::optional<ProxyCredentials> ProxySettingsProvider::FindAnswer(const ProxyServer& server) {
  const auto answer = m_answers.find(server);
  if (answer == m_answers.end()) return {};
  ProxyCredentials credentials = answer->second;
  if (qon::QON_SUCCEEDED(Crypt(CryptMode::kDecrypt, credentials.password))) return credentials;
  m_answers.erase(answer);
  return {};
}

// The user may have chosen another server while he was asked. Nobody knows whose an answer is for
// which no server was named.
void ProxySettingsProvider::StoreCredentials(const ProxyServer& server,
                                             const ProxyCredentials& credentials) {
  std::scoped_lock lock(m_settingsLock);
  if (IsNamedBySettings(server)) m_activeProxy.credentials = credentials;
  if (!server.address.empty()) m_answers[server] = credentials;
}

bool ProxySettingsProvider::IsProxyUsed() {
  std::scoped_lock lock(m_settingsLock);
  return m_settings.useProxy;
}

result_t ProxySettingsProvider::GetProxies(const Proxy& target, std::uint32_t,
                                           std::vector<Proxy>& proxies) {
  return Guard([&] {
    proxies.clear();
    if (!IsProxyUsed()) return;
    QON_TRACE(Tracer(), 700) << "Resolving proxy for \""
                             << AddressWithoutCredentials(target.address) << "\"";
    std::u16string server = target.address + u":";
    qon::AppendNumber(server, target.port);
    std::vector<Proxy> found;
    qon::CheckResult(GetProxyDetector()->ResolveProxy(server, 1, kResolveTimeout, found), kSource,
                     0);
    proxies = std::move(found);
    QON_TRACE(Tracer(), 700) << "Found proxies: " << proxies.size();
  });
}

result_t ProxySettingsProvider::StoreSucceedProxyAuth(const Proxy& server,
                                                      const Proxy& credentials) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "StoreSucceedProxyAuth to host: "
                             << AddressWithoutCredentials(server.address) << ":" << server.port
                             << ", user name " << DescribeSecret(credentials.credentials.userName)
                             << ", password " << DescribeSecret(credentials.credentials.password);
    m_prompt.ForgetAnswers();
    return GetProxyDetector()->StoreSucceedAuth(credentials, credentials);
  });
}

// One that could not be had is looked for again the next time.
qon::objptr_t<qon::IProxyDetector> ProxySettingsProvider::GetProxyDetector() {
  std::scoped_lock lock(m_detectorLock);
  if (!m_detector) m_detector = qon::GetInterface<qon::IProxyDetector>(GetServiceLocator());
  return m_detector;
}

void ProxySettingsProvider::OnInvalidateDetectorCache() {
  if (m_prompt.IsStopping()) return;
  Guard([this] {
    QON_TRACE(Tracer(), 700) << "ProxyDetector: invalidate cache";
    qon::query_interface_cast<qon::IProxyDetectorCache>(GetProxyDetector())->InvalidateCache();
  });
}

// Another user may have other proxies.
result_t ProxySettingsProvider::OnSessionChange(qon::SessionChange change) {
  if (change == qon::SessionChange::kLogon) OnInvalidateDetectorCache();
  return qon::sOk;
}

}  // namespace bl
