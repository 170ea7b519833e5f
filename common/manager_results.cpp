#include "common/manager_results.h"

#include <span>

#include "qon/number_text.h"

namespace bl {
namespace {

using qon::result_t;

constexpr const char16_t* kNotAlive =
    u"Service is not alive (but may be under construction or destruction)";

// The failures of a manager, from its first code on. Some numbers are not given.
constexpr const char16_t* kTaskManager[] = {
    u"Pending removal", u"Task already exists",      u"Task is disabled",     u"Wrong task kind",
    u"Unknown task",    u"Unknown task type",        u"Unknown task session", u"Invalid task state",
    u"Storage error",   u"Task configuration error",
};
constexpr const char16_t* kTaskScheduler[] = {
    u"Schedule not set",
    u"Unknown schedule time",
};
constexpr const char16_t* kSettingsManager[] = {
    u"Settings not found",
    u"Settings serialization failed",
    u"Settings deserialization failed",
};
constexpr const char16_t* kServiceManager[] = {
    u"There are more then one service that provide the interface requested",
    u"Service is trying to request it's own interface",
    u"Can't find service specified",
    u"Can't find component specified",
    u"Settings management is disabled, QSM does not provide services, that requires the settings",
    u"Settings in storage have different type then type specified in component's configuration "
    u"(attribute settings_type_id)",
    u"Service has no settings",
    u"Service does not support interface requested",
    u"Service does not support IXxxConstruct interface",
    u"Service does not support IXxxSettings interface",
    u"Service does not support IObjectState interface",
    u"Service does not support IStorageObjectState interface",
    u"Service does not support IUpdateDelegate interface",
    u"Service does not support IStorageUpdateDelegate interface",
    u"Can't find factory for the service class object",
    u"Service object factory returned an error (IObjectFactory::CreateInstance)",
    u"Can't obtain updater::IUpdateableCategoriesProvider interface",
    u"Can't obtain storage::IDataStorageFactory interface",
    u"Update is already in progress",
    u"Service Manager is not available in service-locator provided",
    u"Service Manager's configuration contains an error(s), or it is not an xml-file",
    u"Configuration contains a service or a component, which is already registered",
    kNotAlive,
    u"Service returned an error in IStorageObjectState::SetStorage",
    u"Service returned an error in IXxxConstruct::Construct or in IXxxSettings::SetSettings",
    u"Service returned an error in IUpdateDelegate::VerifyUpdate or in "
    u"IStorageUpdateDelegate::VerifyUpdate",
    u"Service returned an error in IObjectState::Verify",
    u"External service creator returned an error (IServiceHandler::CreateService)",
    u"External service configurator returned an error (IServiceHandler::ConfigureService)",
    u"The service is not locked. See IServiceManager::UnlockService for details",
    u"Can't find category specified",
};
constexpr const char16_t* kServiceManagerUpdate[] = {
    // 0x86440050
    u"Update files were rejected by service",
    u"Can't copy module to cache",
    nullptr,
    u"Module does not export 'qonGetObjectFactory' symbol",
};

const char16_t* Find(std::span<const char16_t* const> texts, result_t first, result_t code,
                     const char16_t* unknown) {
  const std::uint32_t place = static_cast<std::uint32_t>(code) - static_cast<std::uint32_t>(first);
  return place < texts.size() && texts[place] ? texts[place] : unknown;
}

}  // namespace

const char16_t* ManagerResultToText(result_t code) {
  const std::uint32_t facility = static_cast<std::uint32_t>(code) >> 16 & 0x7FFF;
  switch (facility) {
    case 0x641:
      if (code == 0x06410001) return u"Request accepted";
      return Find(kTaskManager, qon::Code(0x86410001), code, u"Unknown TaskManager result code");
    case 0x642:
      return Find(kTaskScheduler, qon::Code(0x86420001), code,
                  u"Unknown TaskScheduler result code");
    case 0x643:
      return Find(kSettingsManager, qon::Code(0x86430001), code,
                  u"Unknown SettingsManager result code");
    case 0x644:
      if (code == 0x06440001) return kNotAlive;
      return Find(kServiceManager, qon::Code(0x86440001), code,
                  Find(kServiceManagerUpdate, qon::Code(0x86440050), code,
                       u"Unknown Service Manager's result code"));
    default:
      return qon::ResultCodeToText(code);
  }
}

std::u16string DescribeManagerResult(result_t code) {
  return std::u16string(qon::QON_SUCCEEDED(code) ? u"succeeded" : u"failed") + u", " +
         ManagerResultToText(code) + u" (" + qon::HexText16(code) + u")";
}

}  // namespace bl
