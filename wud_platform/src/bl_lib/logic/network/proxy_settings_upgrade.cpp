// Carries over the proxy settings of older versions.
#include <algorithm>

#include "platform/tessel/records/product_settings.h"
#include "platform/windows/text_case.h"
#include "proxy_settings_provider.h"
#include "qon/anyptr_helpers.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\proxy_settings_provider";
constexpr const char16_t* kSettings = u"bl.ProxySettingsProvider";

qon::objptr_t<IProfileUpgradeSource> GetProfiles(qon::IObject* source) {
  auto profiles = qon::query_interface_cast<IProfileUpgradeSource>(source);
  if (!profiles) throw qon::BadQueryInterfaceException(IProfileUpgradeSource::iid, kSource, 0);
  return profiles;
}

// The name as the source writes it; empty when it has none such.
std::u16string FindName(IUpgradeSource& source, std::u16string_view name) {
  std::vector<std::u16string> names;
  qon::CheckResult(source.GetNames(names), kSource, 0);
  const auto found = std::find_if(names.begin(), names.end(), [name](const auto& listed) {
    return windows::EqualNoCase(listed, name);
  });
  return found == names.end() ? std::u16string() : *found;
}

template <class Record>
Record Read(IUpgradeSource& source, const std::u16string& name) {
  qon::anyptr_t settings;
  qon::CheckResult(source.Read(name, settings), kSource, 0);
  qon::Check(settings && settings.Type()->serid == Record::serid, kSource, 0);
  return *static_cast<const Record*>(settings.Value());
}

// The upper half of the port stays that of the new settings.
void Convert(const tessel::cProxySettings& old, ProxySettings& settings) {
  settings.useProxy = old.UseProxy != 0;
  settings.useIEProxySettings = old.UseSystemProxy != 0;
  settings.bypassLocalAddresses = old.BypassProxyForLocal != 0;
  settings.host = old.ProxyHost;
  settings.port = (settings.port & 0xFFFF0000) | (old.ProxyPort & 0xFFFF);
  settings.userName = old.ProxyUser;
  settings.password = old.ProxyPassword;
  settings.useAuthentication = old.UseProxyAuthentication != 0;
}

}  // namespace

result_t ProxySettingsProvider::Upgrade(qon::IObject* context, IUpgradeSource* oldSettings,
                                        IUpgradeSource* newSettings, IUpgradeWriter* writer) {
  try {
    qon::Check(newSettings && writer, kSource, 0);
    GetProfiles(context);
    const auto profiles = GetProfiles(oldSettings);
    const std::u16string oldName = FindName(*oldSettings, kSettings);
    const std::u16string profile = FindName(*profiles, u"Product");
    const std::u16string newName = FindName(*newSettings, kSettings);
    qon::Check(!newName.empty(), kSource, 0);

    ProxySettings settings;
    if (!oldName.empty()) {
      QON_TRACE(Tracer(), 700) << "Upgrade from previous QON version";
      settings = Read<ProxySettings>(*oldSettings, oldName);
    } else if (!profile.empty()) {
      QON_TRACE(Tracer(), 700) << "Upgrade from Tessel to QON";
      const auto product = Read<tessel::cProductSettings>(*profiles, profile);
      settings = Read<ProxySettings>(*newSettings, newName);
      Convert(product.ProxySettings, settings);
    } else {
      return qon::sOk;
    }
    qon::CheckResult(writer->Write(kSettings, qon::anyptr_t(settings)), kSource, 0);
    return SetProxySettings(&settings);
  } catch (...) {
    return qon::ManageException(Tracer(), 300, "bl::ProxySettingsProvider::Upgrade failed: ");
  }
}

}  // namespace bl
