#include "caller_service_locator.h"

#include "wud_platform/bl/interfaces/caller_service.h"

namespace bl {

qon::result_t CallerServiceLocator::GetService(qon::InterfaceId id, qon::ClassId clsid,
                                               void** out) {
  *out = nullptr;
  // The host's own locator would give its services to anybody.
  if (id == qon::IServiceLocator::iid) return QueryInterface(id, out);
  qon::objptr_t<qon::IObject> service;
  const qon::result_t found = m_locator->GetService(id, clsid, service.RefVoid());
  if (!qon::QON_SUCCEEDED(found) || !service) return found;
  qon::objptr_t<ICallerService> ofCaller;
  if (qon::QON_SUCCEEDED(service->QueryInterface(ICallerService::iid, ofCaller.RefVoid()))) {
    return ofCaller->GetForCaller(m_processId, id, out);
  }
  *out = service.Detach();
  return found;
}

qon::result_t CallerServiceLocator::QueryInterface(qon::InterfaceId id, void** out) {
  const qon::result_t result = Object::QueryInterface(id, out);
  return qon::QON_SUCCEEDED(result) ? result : m_locator->QueryInterface(id, out);
}

}  // namespace bl
