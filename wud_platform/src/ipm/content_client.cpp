#include "content_client.h"

#include "platform/product/content_server.h"
#include "qon/exception.h"
#include "qon/system.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "update_content_task\\client";

}  // namespace

ContentClient::ContentClient(qon::objptr_t<qon::IServiceLocator> locator)
    : m_locator(std::move(locator)), m_tracer(qon::TryGetInterface<qon::ITracer>(m_locator.Get())) {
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
    qon::CheckResult(transport->Exchange(request, response), kSource, 42);
    TraceRecord("IPM response", response);
  });
}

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
