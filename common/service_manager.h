// Reads and writes the settings of the product's services as records:
//
//   const ServiceManager manager(qon::GetInterface<qon::ISettingsManager>(locator));
//   UpdaterFacadeSettings settings;
//   manager.GetServiceSettings(u"UpdaterFacadeProxyFactory", settings);
#pragma once

#include <string>

#include "platform/qon/settings_manager.h"
#include "qon/exception.h"
#include "qon/record.h"

namespace app_core::helpers {

// A failure that has to do with something that has a name.
class NamedObjectError : public qon::ExceptionBase<NamedObjectError, qon::ResultCodeException> {
 public:
  static constexpr const char* kName = "NamedObjectError";
  NamedObjectError(const char* source, std::uint32_t line, std::u16string message,
                   std::u16string objectName, qon::result_t result = qon::eUnspecified)
      : ExceptionBase(source, line, result, std::move(message)),
        m_objectName(std::move(objectName)) {}

  // "message" 'name': and what the result means
  std::u16string Description() const override;

 private:
  std::u16string m_objectName;
};

}  // namespace app_core::helpers

namespace bl {

class ServiceManager {
 public:
  explicit ServiceManager(qon::objptr_t<qon::ISettingsManager> manager)
      : m_manager(std::move(manager)) {}

  // These throw NamedObjectError for what the manager refuses. The record keeps what it has then,
  // and also when the service's settings are of another type, which is an InvalidArgumentException.
  void GetServiceSettings(const std::u16string& service, qon::RecordRef settings) const;
  void SetServiceSettings(const std::u16string& service, qon::RecordRef settings) const;

 private:
  const qon::objptr_t<qon::ISettingsManager> m_manager;
};

}  // namespace bl
