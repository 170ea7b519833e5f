// Owns the product's proxy: the settings that the user makes, the active proxy that follows from
// them, and its credentials. When a proxy refuses those, the user is asked, in one question for all
// who need them. No other proxy gets what he answers.
#pragma once

#include "platform/qon/accounts.h"
#include "proxy_credentials_prompt.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/settings_upgrade.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class ProxySettingsProvider final
    : public Logic<IProxyProvider, qon::IProxyCredentialsProvider,
                   qon::IAsyncProxyCredentialsProvider, qon::IProxyAuthStore, IProxyPromptControl,
                   IProxyInfoSetter, IProxySettings, ISettingsUpgrade, qon::ITask,
                   qon::ISessionEvents> {
 public:
  ProxySettingsProvider(LogicEnvironment& environment,
                        qon::objptr_t<IAskActionService> askActionService,
                        const qon::objptr_t<IPersistentStorage>& storage);
  ~ProxySettingsProvider() override;

  result_t SetProxyInfo(const ProxySettings* settings) override;
  result_t SetProxySettings(const ProxySettings* settings) override;
  result_t GetProxySettings(ProxySettings* settings) override;
  result_t Upgrade(qon::IObject* context, IUpgradeSource* oldSettings, IUpgradeSource* newSettings,
                   IUpgradeWriter* writer) override;

  result_t GetProxies(const Proxy& target, std::uint32_t flag,
                      std::vector<Proxy>& proxies) override;
  result_t StoreSucceedProxyAuth(const Proxy& server, const Proxy& credentials) override;

  result_t RequestCredentials(Proxy& proxy) override;
  result_t RequestProxyCredentials(std::uint32_t reserved, Proxy& proxy) override;
  result_t RequestProxyCredentialsAsync(std::uint32_t reserved, const Proxy& proxy,
                                        qon::IProxyCredentialsCallback* callback,
                                        qon::IProxyRequestCanceler** canceler) override;
  result_t ResetPromptTimeout() override;
  // The authentication thread: asks the user for one proxy after the other, until nobody waits.
  result_t Run() override;

  result_t OnSessionChange(qon::SessionChange change) override;

 private:
  void OnAnnounceStop();
  void CancelAllRequests();
  void OnInvalidateDetectorCache();
  bool AnswersAction(std::uint32_t action, qon::RecordRef info);
  void OnAlertCustomization(qon::RecordRef info, std::uint32_t action, std::uint64_t* userInterface,
                            bool* waitForUserInterface);

  bool IsProxyUsed();
  // With the settings as they are. The operation of this name adjusts them before.
  void SetProxyInfo(const ProxySettings& settings);
  void ApplyDirectConnectionAdjustment(ProxySettings& settings);
  void PublishServiceSettings();
  void SetServiceSettings(const std::u16string& service, const qon::anyptr_t& settings);
  result_t Crypt(CryptMode mode, std::u16string& password);
  bool DecryptOrReset(Proxy& proxy);
  Proxy GetActiveProxy();
  // With the settings' lock held.
  bool IsNamedBySettings(const ProxyServer& server) const;
  std::optional<ProxyCredentials> FindAnswer(const ProxyServer& server);
  // A request that names no server, as the setup program's, means the one of the settings. It means
  // an unknown one when these name none either.
  ProxyServer ServerOf(const Proxy& request);
  ProxyCredentials GetCredentials(const ProxyServer& server);
  void StoreCredentials(const ProxyServer& server, const ProxyCredentials& credentials);
  qon::objptr_t<qon::IProxyDetector> GetProxyDetector();

  std::optional<ProxyCredentials> FindOtherCredentials(const Proxy& request);
  result_t WaitForUser(const Proxy& request, qon::IProxyCredentialsCallback* callback,
                       qon::IProxyRequestCanceler** canceler);
  result_t LaunchTaskOnPromptAuthenticationThread(const ProxyServer& server);
  // Answers the server for which somebody else waits, if there is one.
  std::optional<ProxyServer> AnswerAllWhoWaitFor(const ProxyServer& server);
  result_t PromptProxyCredentials(const ProxyServer& server, ProxyCredentials& credentials);

  ProxyCredentialsPrompt m_prompt;
  const StoredValue<bool> m_needAdjustUseDirectConnection;
  const qon::objptr_t<IThreadPool> m_threadLauncher;  // may be missing
  int m_sessionEvents = -1;

  // Held while the settings are published, so that the host hears of them in their order.
  std::recursive_mutex m_settingsLock;
  ProxySettings m_settings;
  Proxy m_activeProxy;  // with the password encrypted
  // What the user has answered, for when the settings do not name the proxy; encrypted, too.
  std::map<ProxyServer, ProxyCredentials> m_answers;

  std::mutex m_detectorLock;
  qon::objptr_t<qon::IProxyDetector> m_detector;

  // Makes one step of the decision whether a request joins those that wait or begins a question.
  // The settings' lock may be taken under it.
  std::mutex m_queueLock;
  std::optional<ProxyServer> m_askedServer;  // for which the user is asked; the thread runs then
  const std::shared_ptr<ProxyDispatcherQueue> m_proxyDispatcherQueue;
  const std::shared_ptr<ProxyDispatcherQueue> m_answeredRequests;  // they will hear at once

  RetriedStep m_publish =
      MakeRetriedStep([this] { return PublishServiceSettings(), qon::sOk; });  // ends first
};

}  // namespace bl
