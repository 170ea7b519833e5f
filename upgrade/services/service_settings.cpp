#include "service_settings.h"

#include <algorithm>
#include <optional>
#include <span>

#include "platform/qon/persistent_data.h"
#include "platform/qon/storage.h"
#include "platform/qon/thread_pool.h"
#include "qon/exception.h"
#include "qon/query_interface_cast.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/utf.h"
#include "upgrade/migrations/old_settings.h"
#include "upgrade/upgrade_exception.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using qon::result_t;

constexpr const char* kHelpers = "include\\wud_platform/common/qon_settings_holder_helpers";
constexpr const char* kSource = "upgrade\\core\\settings_upgrader_base";
constexpr result_t eNoMetaInfo = qon::Code(0x80000076);

result_t Traced(std::uint32_t line, const char* call, result_t result) {
  return qon::TraceFailedResult(ModuleTracer().Get(), kHelpers, line, call, result);
}

class SettingsReader {
 public:
  result_t Open() {
    const result_t result = Traced(41, "qon::GetInterface(ts_qon::GetSL(), serializer.Ref())",
                                   qon::GetInterface(ts_qon::GetSL(), m_serializer));
    if (!qon::QON_SUCCEEDED(result)) return result;
    return Traced(44, "qon::GetInterface(ts_qon::GetSL(), xmlStorageFactory.Ref())",
                  qon::GetInterface(ts_qon::GetSL(), m_storages));
  }

  // The settings stay empty when nobody knows their type any more.
  result_t Read(const cQonServiceSettings& entry, qon::anyptr_t& settings) const {
    std::u16string xml = entry.settings;
    qon::objptr_t<qon::IStorage> storage;
    result_t result = Traced(
        53, "xmlStorageFactory->CreateXmlStorageFromString(settingsXml, true , storage.Ref())",
        m_storages->CreateXmlStorageFromString(xml, /*readOnly=*/true, storage.Ref()));
    if (!qon::QON_SUCCEEDED(result)) return result;
    result = m_serializer->DeserializeAny(storage.Get(), settings);
    if (result != eNoMetaInfo) {
      return Traced(63, "serializer->Deserialize(storage, settings)", result);
    }
    TraceFormatted(nullptr, 500, "UPGR\tMetainfo not found for %S", entry.name.c_str());
    settings = {};
    return qon::sOk;
  }

 private:
  qon::objptr_t<qon::IStorageSerializer> m_serializer;
  qon::objptr_t<qon::IXmlStorageFactory> m_storages;
};

// 1 without such a profile.
result_t GetQonSettingsFromProfile(tessel::cProfileTree& product,
                                   std::vector<ServiceSettings>& services,
                                   std::u16string_view profileName) {
  services.clear();
  const tessel::cProfileTree* const profile = FindProfile(product, profileName);
  if (!profile) return qon::sFalse;
  const qon::anyptr_t& settings = profile->m_cfg.m_settings;
  if (!settings) return qon::eNotFound;
  const auto* const holder = settings.As<cQonSettingsHolder>();
  if (!holder) return qon::eInvalidType;

  SettingsReader reader;
  const result_t result = reader.Open();
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (const cQonServiceSettings& entry : holder->entries) {
    qon::anyptr_t record;
    // One that is damaged costs nobody else his settings.
    const result_t read = TryThreeTimes([&] { return reader.Read(entry, record); });
    if (!qon::QON_SUCCEEDED(read) || !record) continue;
    TraceFormatted(nullptr, 700, "UPGR\tNeed upgrade %S via the old mechanism of upgrading",
                   entry.name.c_str());
    services.push_back({entry.name, std::move(record)});
  }
  return qon::sOk;
}

void ReadSelected(tessel::cProfileTree& product, std::vector<ServiceSettings>& services,
                  std::u16string_view profile, std::optional<std::u16string_view> selected,
                  const char* kind) {
  const result_t result = GetQonSettingsFromProfile(product, services, profile);
  if (!qon::QON_SUCCEEDED(result)) {
    throw UpgradeException(kSource, 212, ts_qon::QonResultToTesselError(result));
  }
  std::erase_if(services, [&](const ServiceSettings& entry) {
    const bool isSelected = selected == entry.service;
    TraceFormatted(nullptr, 0, "UPGR\t%s settings %s: %S", kind, isSelected ? "added" : "ignored",
                   entry.service.c_str());
    return !isSelected;
  });
}

std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

qon::objptr_t<qon::IPersistentDataStorage> OpenPersistentData() {
  auto* const locator = ts_qon::GetSL();
  const auto factory =
      qon::GetInterface<qon::IPersistentDataFactory>(locator, qon::IPersistentDataFactory::clsid);
  const auto folder = qon::query_interface_cast<qon::IPersistentDataFolder>(factory);
  std::u16string path;
  qon::CheckResult(qon::GetInterface<qon::IEnvironment>(locator)->Expand(u"%Data%", path), kHelpers,
                   97);
  qon::CheckResult(folder->SetRootFolder(path), kHelpers, 98);
  qon::objptr_t<qon::IPersistentDataStorage> storage;
  qon::CheckResult(factory->OpenStorage(u"data", storage.Ref()), kHelpers, 101);
  return storage;
}

// 1 for data of a kind that cannot be stored.
result_t Store(qon::IPersistentDataStorage& storage, const ServiceSettings& data) {
  const auto* const bytes = data.settings.As<PersistentBytes>();
  if (!bytes) return qon::sFalse;
  const std::string key = qon::ToUtf8(data.service);
  const result_t result = storage.CreateValue(Bytes(key), bytes->data);
  return result == qon::eAlreadyExists ? storage.ReplaceValue(Bytes(key), bytes->data) : result;
}

}  // namespace

void ReadProductServiceSettings(tessel::cProfileTree& product,
                                std::vector<ServiceSettings>& services,
                                std::vector<ServiceSettings>& persistentData, bool dropPortalData) {
  ReadSelected(product, services, kServicesProfile, u"plugins.virtual_keyboard_facade", "Service");
  std::optional<std::u16string_view> portalAgent;
  if (!dropPortalData) portalAgent = u"QPX-agent";
  ReadSelected(product, persistentData, kPersistentDataProfile, portalAgent, "Persistent");
}

result_t SetQonPersistentSettings(const std::vector<ServiceSettings>& persistentData,
                                  const std::vector<std::u16string>& leaveOut) {
  try {
    const auto storage = OpenPersistentData();
    for (const ServiceSettings& data : persistentData) {
      if (std::find(leaveOut.begin(), leaveOut.end(), data.service) != leaveOut.end()) continue;
      const result_t result = TryThreeTimes([&] { return Store(*storage, data); });
      if (result == qon::sOk) {
        TraceFormatted(nullptr, 700, "UPGR\tApplied persistent settings to %S",
                       data.service.c_str());
      } else {
        TraceFormatted(nullptr, 300, "UPGR\tFailed to set persistent settings for %S, %terr",
                       data.service.c_str(), result);
      }
    }
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(ModuleTracer().Get(), "UPGR\tSetQonPersistentSettings error: ");
  }
}

}  // namespace bl::upgrade
