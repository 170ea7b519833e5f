// Asks the content server once what content the product shall hold.
#pragma once

#include "content_updates.h"
#include "platform/qon/storage.h"
#include "qon/trace.h"

namespace bl::ipm {

class ContentClient {
 public:
  // Throws when nobody knows what the server must be told.
  explicit ContentClient(qon::objptr_t<qon::IServiceLocator> locator);

  qon::result_t SendRequestAndReceiveResponse(Response& response);

 private:
  void TraceRecord(const char* name, qon::RecordRef record);

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  qon::objptr_t<qon::ITracer> m_tracer;
  // For the trace; there may be none.
  qon::objptr_t<qon::IXmlStorageFactory> m_storages;
  qon::objptr_t<qon::IStorageSerializer> m_serializer;
  qon::objptr_t<IRequestParameters> m_parameters;
};

}  // namespace bl::ipm
