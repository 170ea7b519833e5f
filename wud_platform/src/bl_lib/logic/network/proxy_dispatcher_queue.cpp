#include "proxy_dispatcher_queue.h"

#include <algorithm>

#include "qon/trace.h"

namespace bl {
namespace {

using qon::Hex;

class ProxyRequestCanceler final : public qon::Object<qon::IProxyRequestCanceler> {
 public:
  ProxyRequestCanceler(std::shared_ptr<ProxyDispatcherQueue> queue,
                       ProxyDispatcherQueue::EntryId id)
      : m_queue(std::move(queue)), m_id(id) {}

  qon::result_t Cancel() override {
    m_queue->CompleteError(m_id, qon::eCancelled);
    return qon::sOk;
  }

 private:
  const std::shared_ptr<ProxyDispatcherQueue> m_queue;
  const ProxyDispatcherQueue::EntryId m_id;
};

auto HasId(ProxyDispatcherQueue::EntryId id) {
  return [id](const ProxyDispatcherQueue::Entry& entry) { return entry.id == id; };
}

constexpr const char* kErrorCallbackFailed =
    "Exception is thrown in complete error callback, index=";

auto Succeed(const qon::ProxyCredentials& credentials) {
  return [&credentials](const ProxyDispatcherQueue::Entry& entry) {
    qon::Proxy answer = entry.request;
    answer.credentials.userName = credentials.userName;
    answer.credentials.password = credentials.password;
    entry.callback->Success(answer);
  };
}

}  // namespace

ProxyDispatcherQueue::ProxyDispatcherQueue(qon::IServiceLocator* locator)
    : m_tracer(qon::CreatePrefixedTracer(locator, "[ProxyProvider]")) {}

ProxyDispatcherQueue::EntryId ProxyDispatcherQueue::PutInQueue(
    const qon::Proxy& request, qon::IProxyCredentialsCallback* callback,
    qon::IProxyRequestCanceler** canceler) {
  std::scoped_lock lock(m_lock);
  const EntryId id = ++m_lastId;
  qon::objptr_t<qon::IProxyRequestCanceler> handle;
  if (canceler) handle = qon::MakeObject<ProxyRequestCanceler>(shared_from_this(), id);
  QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Add callback: " << Hex(id);
  m_entries.push_back({id, request, callback});
  if (canceler) *canceler = handle.Detach();
  return id;
}

ProxyDispatcherQueue::Entries ProxyDispatcherQueue::Take(
    const std::function<bool(const Entry&)>& isMeant) {
  std::scoped_lock lock(m_lock);
  const auto meant =
      std::stable_partition(m_entries.begin(), m_entries.end(), std::not_fn(isMeant));
  Entries taken(std::make_move_iterator(meant), std::make_move_iterator(m_entries.end()));
  m_entries.erase(meant, m_entries.end());
  return taken;
}

std::optional<qon::Proxy> ProxyDispatcherQueue::FindFirst() {
  std::scoped_lock lock(m_lock);
  if (m_entries.empty()) return {};
  return m_entries.front().request;
}

void ProxyDispatcherQueue::CompleteSuccess(EntryId id, const qon::ProxyCredentials& credentials) {
  QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Complete success for callback: " << Hex(id);
  CallBack(Take(HasId(id)),
           "Exception is thrown in complete success callback, index=", Succeed(credentials));
}

void ProxyDispatcherQueue::CompleteSuccess(const Entries& entries,
                                           const qon::ProxyCredentials& credentials) {
  QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Complete success";
  CallBack(entries,
           "Exception is thrown in complete success callback, index = ", Succeed(credentials));
}

void ProxyDispatcherQueue::CompleteError(EntryId id, qon::result_t code) {
  QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Complete error for callback: " << Hex(id)
                           << ", code = " << Hex(code);
  CallBack(Take(HasId(id)), kErrorCallbackFailed,
           [&](const Entry& entry) { entry.callback->Error(code); });
}

void ProxyDispatcherQueue::CompleteError(const Entries& entries, qon::result_t code) {
  QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Complete error, code = " << Hex(code);
  CallBack(entries, kErrorCallbackFailed, [&](const Entry& entry) {
    QON_TRACE(m_tracer, 700) << "ProxyDispatcherQueue Complete error for callback id "
                             << Hex(entry.id);
    entry.callback->Error(code);
  });
}

// One that throws keeps no other from its answer.
template <class Call>
void ProxyDispatcherQueue::CallBack(const Entries& entries, const char* failure, Call call) {
  for (const Entry& entry : entries) {
    try {
      call(entry);
    } catch (...) {
      QON_TRACE(m_tracer, 300) << "ProxyDispatcherQueue " << failure << Hex(entry.id);
    }
  }
}

}  // namespace bl
