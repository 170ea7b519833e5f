#include "common/service_manager.h"

#include "common/manager_results.h"
#include "qon/anyptr_helpers.h"

namespace app_core::helpers {

std::u16string NamedObjectError::Description() const {
  return u"\"" + Message() + u"\" '" + m_objectName + u"': " + bl::DescribeManagerResult(Result());
}

}  // namespace app_core::helpers

namespace bl {
namespace {

using app_core::helpers::NamedObjectError;

constexpr const char* kSource =
    "include\\application_infrastructure/facade/product/service_manager/wrappers/service_manager";

}  // namespace

void ServiceManager::GetServiceSettings(const std::u16string& service,
                                        qon::RecordRef settings) const {
  qon::anyptr_t stored;
  const qon::result_t result = m_manager->GetServiceSettings(service, stored);
  if (!qon::QON_SUCCEEDED(result) || !stored) {
    // "Service is not alive" comes as a success, too, without any settings.
    constexpr qon::result_t eNotAlive = qon::Code(0x86440017);
    throw NamedObjectError(kSource, 80, u"Can't get service settings", service,
                           qon::QON_SUCCEEDED(result) ? eNotAlive : result);
  }
  qon::AssignRecord(settings, stored);
}

void ServiceManager::SetServiceSettings(const std::u16string& service,
                                        qon::RecordRef settings) const {
  const qon::result_t result = m_manager->SetServiceSettings(service, settings.Copy());
  if (!qon::QON_SUCCEEDED(result)) {
    throw NamedObjectError(kSource, 91, u"Can't set service settings", service, result);
  }
}

}  // namespace bl
