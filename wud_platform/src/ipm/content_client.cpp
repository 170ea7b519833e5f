#include "content_client.h"

#include <condition_variable>
#include <mutex>
#include <optional>

#include "platform/product/content_server.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "update_content_task\\client";

}  // namespace

// The first that comes. The server's may come when nobody waits for it any more.
class ContentClient::Answer {
 public:
  void Set(qon::result_t result, Response response = {}) {
    std::scoped_lock lock(m_lock);
    if (m_result) return;
    m_result = result;
    m_response = std::move(response);
    m_isThere.notify_all();
  }
  qon::result_t Await(Response& response) {
    std::unique_lock lock(m_lock);
    m_isThere.wait(lock, [this] { return m_result.has_value(); });
    response = m_response;
    return *m_result;
  }

 private:
  std::mutex m_lock;
  std::condition_variable m_isThere;
  std::optional<qon::result_t> m_result;
  Response m_response;
};

ContentClient::ContentClient(qon::objptr_t<qon::IServiceLocator> locator)
    : m_locator(std::move(locator)),
      m_tracer(qon::TryGetInterface<qon::ITracer>(m_locator.Get())),
      m_answer(std::make_shared<Answer>()) {
  qon::result_t result = qon::GetInterface(m_locator.Get(), m_storages);
  if (qon::QON_SUCCEEDED(result)) result = qon::GetInterface(m_locator.Get(), m_serializer);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 500) << "bl\tCan not initialize logging for IPM client, err = "
                             << qon::Hex(result);
  }
  qon::CheckResult(qon::GetInterface(m_locator.Get(), m_parameters), kSource, 22);
}

qon::result_t ContentClient::SendRequestAndReceiveResponse(const ContentLocale& locale,
                                                           IUpdateContentTaskObserver& observer,
                                                           Response& response) {
  return qon::Guard(m_tracer.Get(), [&] {
    Request request;
    qon::RequireResult(m_tracer.Get(), kSource, 31,
                       "m_requestParameters->FillRequestParameters(request)",
                       m_parameters->FillRequestParameters(request));
    // The product's own may have changed since the folder for the answer was chosen.
    request.localization = locale.language;
    request.rebrandingCode = locale.country;
    TraceRecord("IPM request", request);
    qon::objptr_t<product::IContentServerTransport> transport;
    qon::CheckResult(qon::GetInterface(m_locator.Get(), transport), kSource, 41);
    qon::CheckResult(observer.CheckNotStopped(), kSource, 42);
    OutsideCalls().Add([=, answer = m_answer, tracer = m_tracer, dropped = MakeDropGuard()] {
      Response received;
      const qon::result_t result =
          qon::Guard(tracer.Get(), [&] { return transport->Exchange(request, received); });
      answer->Set(result, std::move(received));
    });
    qon::CheckResult(m_answer->Await(response), kSource, 42);
    TraceRecord("IPM response", response);
  });
}

// A call that waits when the product stops goes without being made.
std::shared_ptr<void> ContentClient::MakeDropGuard() const {
  return {nullptr, [answer = m_answer](void*) { answer->Set(qon::eCancelled); }};
}

void ContentClient::Cancel() { m_answer->Set(qon::eCancelled); }

void ContentClient::TraceRecord(const char* name, qon::RecordRef record) {
  if (!m_storages || !m_serializer) return;
  std::u16string xml;
  qon::objptr_t<qon::IStorage> storage;
  qon::result_t result =
      m_storages->CreateXmlStorageFromString(xml, /*readOnly=*/false, storage.Ref());
  if (qon::QON_SUCCEEDED(result)) result = m_serializer->Serialize(storage.Get(), record);
  if (qon::QON_SUCCEEDED(result)) result = storage->Flush();
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "bl\tFailed to serialize " << name
                             << ", err = " << qon::Hex(result);
    return;
  }
  QON_TRACE(m_tracer, 700) << "bl\t>>> " << name;
  QON_TRACE(m_tracer, 700) << "bl\t" << xml;
  QON_TRACE(m_tracer, 700) << "bl\t<<< " << name;
}

}  // namespace bl::ipm
