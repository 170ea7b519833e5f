// How requests for the credentials of a proxy are answered.
#include "proxy_settings_provider.h"
#include "qon/proxy_question.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\proxy_settings_provider";

}  // namespace

result_t ProxySettingsProvider::RequestCredentials(Proxy& proxy) {
  return RequestProxyCredentials(0, proxy);
}

result_t ProxySettingsProvider::RequestProxyCredentials(std::uint32_t, Proxy& proxy) {
  return Guard([&] {
    QON_TRACE(Tracer(), 600) << "Proxy credentials request, user name "
                             << DescribeSecret(proxy.credentials.userName) << ", password "
                             << DescribeSecret(proxy.credentials.password);
    const auto callback = qon::MakeObject<qon::ProxyCredentialsAnswer>();
    {
      std::scoped_lock lock(m_queueLock);
      if (m_prompt.IsStopping()) return qon::eCancelled;
      if (const auto known = FindOtherCredentials(proxy.credentials)) {
        proxy.credentials.userName = known->userName;
        proxy.credentials.password = known->password;
        return qon::sOk;
      }
      const result_t result = qon::TraceFailedResult(
          Tracer(), kSource, 0,
          "LaunchTaskOnPromptAuthenticationThread(proxy, completionCallback, nullptr)",
          WaitForUser(proxy, callback.Get(), nullptr));
      if (!qon::QON_SUCCEEDED(result)) return result;
    }
    return callback->Wait(proxy);
  });
}

result_t ProxySettingsProvider::RequestProxyCredentialsAsync(
    std::uint32_t, const Proxy& proxy, qon::IProxyCredentialsCallback* callback,
    qon::IProxyRequestCanceler** canceler) {
  return Guard([&] {
    QON_TRACE(Tracer(), 600) << "Async proxy credentials request, user name "
                             << DescribeSecret(proxy.credentials.userName) << ", password "
                             << DescribeSecret(proxy.credentials.password);
    if (!callback) return qon::eInvalidArgument;
    std::scoped_lock lock(m_queueLock);
    if (m_prompt.IsStopping()) return qon::eCancelled;
    const auto known = FindOtherCredentials(proxy.credentials);
    if (!known) return WaitForUser(proxy, callback, canceler);
    const auto id = m_proxyDispatcherQueue->PutInQueue(proxy, callback, canceler);
    FireAsync([this, id, known] { m_proxyDispatcherQueue->CompleteSuccess(id, *known); });
    return qon::sOk;
  });
}

// Credentials that the proxy has not refused yet. While the user is asked there are none: his
// answer counts.
std::optional<ProxyCredentials> ProxySettingsProvider::FindOtherCredentials(
    const ProxyCredentials& refused) {
  if (!m_isThreadIdle) return {};
  const ProxyCredentials known = GetActiveProxy().credentials;
  QON_TRACE(Tracer(), 700) << "Settings user name " << DescribeSecret(known.userName)
                           << ", settings password " << DescribeSecret(known.password);
  const bool wasRefused = known.userName == refused.userName && known.password == refused.password;
  if (known.userName.empty() || wasRefused) return {};
  QON_TRACE(Tracer(), 700) << "Proxy credentials have been already provided";
  return known;
}

result_t ProxySettingsProvider::WaitForUser(const Proxy& request,
                                            qon::IProxyCredentialsCallback* callback,
                                            qon::IProxyRequestCanceler** canceler) {
  const result_t result = m_isThreadIdle ? LaunchTaskOnPromptAuthenticationThread() : qon::sOk;
  if (qon::QON_SUCCEEDED(result)) m_proxyDispatcherQueue->PutInQueue(request, callback, canceler);
  return result;
}

// The thread cannot answer anybody before the caller leaves the queue's lock. It holds the
// component until it is done.
result_t ProxySettingsProvider::LaunchTaskOnPromptAuthenticationThread() {
  QON_TRACE(Tracer(), 700) << "Launch authentication thread";
  if (!m_threadLauncher) return qon::eNotFound;
  const result_t result = m_threadLauncher->RunAsync(this, 0);
  m_isThreadIdle = !qon::QON_SUCCEEDED(result);
  if (!m_isThreadIdle) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Failed to launch thread, res: " << qon::ResultText{result};
  return qon::eCancelled;
}

// Those who wait are taken out in the same step in which the thread counts as idle: whoever asks
// later, even from a callback, finds the new credentials or begins another question.
result_t ProxySettingsProvider::Run() {
  ProxyCredentials credentials;
  const result_t result = Guard([&] {
    const result_t prompted = Guard([&] { return PromptProxyCredentials(credentials); });
    QON_TRACE(Tracer(), 700) << "Notify proxy auth, err = " << qon::ResultText{prompted};
    if (prompted != qon::sOk) return prompted;
    const result_t decrypted = Crypt(CryptMode::kDecrypt, credentials.password);
    if (qon::QON_SUCCEEDED(decrypted)) m_prompt.CountPromptedCredentials(credentials);
    return decrypted;
  });
  ProxyDispatcherQueue::Entries waiting;
  {
    std::scoped_lock lock(m_queueLock);
    waiting = m_proxyDispatcherQueue->TakeAll();
    m_isThreadIdle = true;
  }
  if (result == qon::sOk) {
    m_proxyDispatcherQueue->CompleteSuccess(waiting, credentials);
  } else {
    m_proxyDispatcherQueue->CompleteError(waiting, result);
  }
  return qon::sOk;
}

result_t ProxySettingsProvider::PromptProxyCredentials(ProxyCredentials& credentials) {
  if (!IsProxyUsed()) return qon::sFalse;
  const std::u16string server = GetActiveProxy().address;
  const result_t result = m_prompt.Ask(credentials);
  if (result != qon::sOk) return result;
  StoreCredentials(server, credentials);
  QON_TRACE(Tracer(), 700) << "Proxy credentials are provided, user name "
                           << DescribeSecret(credentials.userName) << ", password "
                           << DescribeSecret(credentials.password);
  return qon::sOk;
}

result_t ProxySettingsProvider::ResetPromptTimeout() { return m_prompt.ResetTimeout(); }

}  // namespace bl
