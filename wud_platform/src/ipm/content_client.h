// Asks the content server once what content the product shall hold. The server may never answer:
// another thread can end the wait for it.
#pragma once

#include <memory>

#include "content_updates.h"
#include "platform/qon/storage.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/content_records.h"

namespace bl::ipm {

class ContentClient {
 public:
  // Throws when nobody knows what the server must be told.
  explicit ContentClient(qon::objptr_t<qon::IServiceLocator> locator);

  // Asks for the content of the locale, unless the observer says that nothing may be sent any more.
  qon::result_t SendRequestAndReceiveResponse(const ContentLocale& locale,
                                              IUpdateContentTaskObserver& observer,
                                              Response& response);
  // For good; from any thread.
  void Cancel();

 private:
  class Answer;

  std::shared_ptr<void> MakeDropGuard() const;
  void TraceRecord(const char* name, qon::RecordRef record);

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  qon::objptr_t<qon::ITracer> m_tracer;
  // For the trace; there may be none.
  qon::objptr_t<qon::IXmlStorageFactory> m_storages;
  qon::objptr_t<qon::IStorageSerializer> m_serializer;
  qon::objptr_t<IRequestParameters> m_parameters;
  const std::shared_ptr<Answer> m_answer;
};

}  // namespace bl::ipm
