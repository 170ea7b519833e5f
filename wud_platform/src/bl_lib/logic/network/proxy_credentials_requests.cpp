// How requests for the credentials of a proxy are answered.
#include "proxy_settings_provider.h"
#include "qon/proxy_question.h"
#include "qon/sync.h"

namespace bl {
namespace {

// The same source name as in the prompt, so the traces of both halves appear together.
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
      // Held from the search for known credentials to the entry in the queue. Otherwise a question
      // could end in between, and this request would miss its answer.
      std::scoped_lock lock(m_queueLock);
      if (m_prompt.IsStopping()) return qon::eCancelled;
      if (const auto known = FindOtherCredentials(proxy)) {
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
    // Waits after the queue's lock has been left: the thread that answers needs that lock to take
    // the waiting requests out, and would block for ever if it were held here.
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
    const auto known = FindOtherCredentials(proxy);
    if (!known) return WaitForUser(proxy, callback, canceler);
    // Goes through a queue of its own, apart from those who wait for the user, so the end of a
    // question does not touch it. The entry is made before the task starts, which finds it by its
    // id.
    const auto id = m_answeredRequests->PutInQueue(proxy, callback, canceler);
    // The callback runs in a task and not inside this call, which still holds the queue's lock.
    FireAsync([this, id, known] { m_answeredRequests->CompleteSuccess(id, *known); });
    return qon::sOk;
  });
}

// Credentials that the proxy has not refused yet. While the user is asked for it there are none:
// his answer counts.
std::optional<ProxyCredentials> ProxySettingsProvider::FindOtherCredentials(const Proxy& request) {
  const ProxyServer server = ServerOf(request);
  // Both callers hold the queue's lock, which guards this field. Another server being asked is no
  // hindrance: known credentials for this one are still handed out.
  if (m_askedServer == server) return {};
  const ProxyCredentials known = GetCredentials(server);
  QON_TRACE(Tracer(), 700) << "Settings user name " << DescribeSecret(known.userName)
                           << ", settings password " << DescribeSecret(known.password);
  const ProxyCredentials& refused = request.credentials;
  // Example: with "new" known, a request that was refused with "stored" gets "new" at once, but
  // one refused with "new" has to wait for the user.
  const bool wasRefused = known.userName == refused.userName && known.password == refused.password;
  if (known.userName.empty() || wasRefused) return {};
  QON_TRACE(Tracer(), 700) << "Proxy credentials have been already provided";
  return known;
}

result_t ProxySettingsProvider::WaitForUser(const Proxy& request,
                                            qon::IProxyCredentialsCallback* callback,
                                            qon::IProxyRequestCanceler** canceler) {
  // A server in m_askedServer means that a thread is at work. It will come to this request too,
  // even if it is for another server, so a second thread is not needed.
  const result_t result =
      m_askedServer ? qon::sOk : LaunchTaskOnPromptAuthenticationThread(ServerOf(request));
  // Queued only after a successful launch: on failure the caller gets the code directly, and its
  // callback must not be called as well.
  if (qon::QON_SUCCEEDED(result)) m_proxyDispatcherQueue->PutInQueue(request, callback, canceler);
  return result;
}

// The thread cannot answer anybody before the caller leaves the queue's lock. It holds the
// component until it is done.
result_t ProxySettingsProvider::LaunchTaskOnPromptAuthenticationThread(const ProxyServer& server) {
  QON_TRACE(Tracer(), 700) << "Launch authentication thread";
  if (!m_threadLauncher) return qon::eNotFound;
  const result_t result = m_threadLauncher->RunAsync(this, 0);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 700) << "Failed to launch thread, res: " << qon::ResultText{result};
    return qon::eCancelled;
  }
  // Set only when the thread has been launched; set earlier, a failed launch would leave later
  // requests waiting for a thread that does not exist.
  m_askedServer = server;
  return qon::sOk;
}

result_t ProxySettingsProvider::Run() {
  // One thread asks for one server after another until nobody waits. It cannot read the field too
  // early, as the launching caller still holds the lock while setting it.
  std::optional<ProxyServer> server = qon::CopyUnder(m_queueLock, m_askedServer);
  while (server) server = AnswerAllWhoWaitFor(*server);
  return qon::sOk;
}

// Those who wait are taken out in the same step in which the question is over: whoever asks later,
// even from a callback, finds the new credentials or begins another question.
std::optional<ProxyServer> ProxySettingsProvider::AnswerAllWhoWaitFor(const ProxyServer& server) {
  ProxyCredentials credentials;
  const result_t result = Guard([&] {
    // The prompt's result is traced before the decryption, whose own failure then replaces it as
    // the outcome for all who wait.
    const result_t prompted = Guard([&] { return PromptProxyCredentials(server, credentials); });
    QON_TRACE(Tracer(), 700) << "Notify proxy auth, err = " << qon::ResultText{prompted};
    // The answer is kept encrypted, while the callbacks need the password itself. Only sOk is
    // decrypted: sFalse, for a proxy that is not used, goes on as an error.
    return prompted == qon::sOk ? Crypt(CryptMode::kDecrypt, credentials.password) : prompted;
  });
  ProxyDispatcherQueue::Entries waiting;
  std::optional<ProxyServer> nextServer;
  {
    std::scoped_lock lock(m_queueLock);
    // Requests for other servers stay in the queue, as this answer must not go to them.
    waiting = m_proxyDispatcherQueue->Take(
        [&](const auto& entry) { return ServerOf(entry.request) == server; });
    if (const auto next = m_proxyDispatcherQueue->FindFirst()) nextServer = ServerOf(*next);
    // Becomes empty when nobody is left, and the thread then ends. Under the same lock a new
    // request is either found above or sees the empty field and launches another thread.
    m_askedServer = nextServer;
  }
  if (result == qon::sOk) {
    // Counted before the callbacks run, since a callback may ask again at once and has to meet the
    // new count. The requests still carry what was refused.
    m_prompt.CountPromptedCredentials(server, credentials, waiting);
    m_proxyDispatcherQueue->CompleteSuccess(waiting, credentials);
  } else {
    m_proxyDispatcherQueue->CompleteError(waiting, result);
  }
  return nextServer;
}

result_t ProxySettingsProvider::PromptProxyCredentials(const ProxyServer& server,
                                                       ProxyCredentials& credentials) {
  // Checked when the question's turn comes, as the settings may have changed since the request was
  // queued.
  if (!IsProxyUsed()) return qon::sFalse;
  const result_t result = m_prompt.Ask(server, credentials);
  if (result != qon::sOk) return result;
  // Stored while the server still counts as asked. Once the field changes, a new request finds the
  // answer here instead of opening another question.
  StoreCredentials(server, credentials);
  QON_TRACE(Tracer(), 700) << "Proxy credentials are provided, user name "
                           << DescribeSecret(credentials.userName) << ", password "
                           << DescribeSecret(credentials.password);
  return qon::sOk;
}

result_t ProxySettingsProvider::ResetPromptTimeout() { return m_prompt.ResetTimeout(); }

}  // namespace bl
