#include "updatable_settings_service.h"

#include "platform/qon/storage.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/ipm/filtering/ipm_content_filter.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\updatable_settings_service";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<UpdatableSettingsService, IProductStatesReader>(0xB2285FCA);

UpdatableSettingsService::UpdatableSettingsService(
    LogicEnvironment& environment, qon::objptr_t<IProductStatesReader> productStates)
    : Logic(environment, ""), m_productStates(std::move(productStates)) {}

result_t UpdatableSettingsService::LoadFromXmlFile(const std::u16string& path,
                                                   qon::anyptr_t& settings) {
  return Guard([&] {
    qon::objptr_t<qon::IXmlStorageFactory> factory;
    qon::RequireResult(Tracer(), kSource, 41,
                       "qon::GetInterface(GetServiceLocator(), xmlStorageFactory.Ref())",
                       qon::GetInterface(GetServiceLocator(), factory));
    qon::objptr_t<qon::IStorage> file;
    qon::RequireResult(
        Tracer(), kSource, 44,
        "xmlStorageFactory->CreateXmlStorageFromFile(filePath, true, xmlStorage.Ref())",
        factory->CreateXmlStorageFromFile(path, /*readOnly=*/true, file.Ref()));
    qon::objptr_t<qon::IStorageSerializer> serializer;
    qon::RequireResult(Tracer(), kSource, 47,
                       "qon::GetInterface(GetServiceLocator(), storageSerializer.Ref())",
                       qon::GetInterface(GetServiceLocator(), serializer));
    qon::RequireResult(Tracer(), kSource, 49,
                       "storageSerializer->Deserialize(updatableSettings->Ref(), xmlStorage)",
                       serializer->DeserializeAny(file.Get(), settings));
  });
}

result_t UpdatableSettingsService::FilterContent(const qon::anyptr_t& content, qon::SerialId type,
                                                 const std::u16string& locale,
                                                 std::vector<qon::anyptr_t>& items,
                                                 std::uint32_t maximum) {
  return ipm::FilterContent({Environment(), m_productStates, locale}, content, type, items,
                            maximum);
}

}  // namespace bl
