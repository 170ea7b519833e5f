/*
 * Builds trees of settings as versions 13 to 16 would leave them and writes them as files of
 * either framework. `MakeOldSettings` and `InstallDefaults` share `AddProfiles` but pass opposite
 * values, so that a user's setting can be told from a default in the result. A tree is turned into
 * the older framework's file format first; `WriteQonSettings` then embeds those bytes in an XML
 * document, next to services and persistent data.
 */
#include "upgrade/testing/old_settings.h"

#include "platform/product/keyboard_settings.h"
#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/accounts.h"
#include "platform/windows/file.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "upgrade/migrations/old_settings.h"

namespace bl::upgrade {
namespace {

using tessel::RegistryKey;
using tessel::SettingsValue;

struct Version {
  const char16_t* text;
  const char16_t* passwordContainer;
};
// Gives the full version text and the container that the version's proxy password is encrypted
// with. Any number other than 13, 14 or 15 is treated as 16.
Version Describe(int version) {
  switch (version) {
    case 13:
      return {u"13.0.1.4190", u"wef6"};
    case 14:
      return {u"14.0.0.4651", u"yqm"};
    case 15:
      return {u"15.0.2.361", u"eke1"};
    default:
      return {u"16.0.1.445", u""};  // the present key
  }
}

RegistryKey& AddProfile(RegistryKey& parent, std::u16string_view name, std::uint32_t enabled,
                        std::uint32_t level) {
  RegistryKey& profile = parent.Create(u"profiles").Create(name);
  profile.SetValue(u"enabled", SettingsValue::Number(enabled));
  profile.SetValue(u"level", SettingsValue::Number(level));
  return profile;
}

// One entry for a service of the newer framework, whose settings are a text.
void AddServiceSettings(RegistryKey& product, std::u16string_view profile,
                        std::u16string_view service, const qon::RecordRef& settings) {
  // The record becomes content, then XML, then UTF-16 text in a single value. The entry is always
  // "0000", so a second call for the same profile would write over the first.
  qon::StorageContent content;
  fake::ToContent(settings, content);
  RegistryKey& entry = AddProfile(product, profile, 1, 0).Create(u"settings\\entries\\0000");
  entry.SetValue(u"name", SettingsValue::Text(service));
  entry.SetValue(u"settings", SettingsValue::Text(qon::FromUtf8(fake::ToXml(content))));
}

// The profiles where the version has them: since 14 the task of the intrusion prevention lies in
// "Protection".
void AddProfiles(RegistryKey& product, int version, std::uint32_t enabled, std::uint32_t level) {
  RegistryKey& protection = AddProfile(product, u"Protection", enabled, level);
  AddProfile(protection, u"File_Monitoring", enabled, level);  // skipped
  AddProfile(protection, u"Orvik", enabled, level);            // its level is skipped
  // The same profile in two places: directly below "Product" for 13, below "Protection" for later
  // versions.
  RegistryKey& hipsTask =
      AddProfile(version == 13 ? product : protection, u"HipsTask", enabled, level);
  hipsTask.Create(u"settings").SetValue(u"version", SettingsValue::Number(version));

  tessel::CHipsSettings hips;
  // Ties the option to the level, so it shows whose settings won: 11 from a user's file with level
  // 1, 10 from the defaults with level 0.
  hips.option12 = level + 10;
  WriteRecord(hips, AddProfile(product, u"Hips", enabled, level).Create(u"settings"));

  // Skipped from 15 on.
  RegistryKey& updater = AddProfile(product, u"Updater", enabled, level).Create(u"settings");
  updater.SetValue(u"UseRetr2", SettingsValue::Number(1));
  updater.SetValue(u"RetrPath", SettingsValue::Text(u"D:\\Retranslation"));

  AddProfile(product, u"WebToolBar", enabled, level);  // skipped
  if (version == 13) {                                 // skipped from 14 on
    AddProfile(product, u"OnlineBanking", enabled, level).Create(u"settings");
    AddProfile(product, u"ProcMon", enabled, level).Create(u"settings");
  }
  if (version >= 15) AddProfile(product, u"AVService", enabled, level).Create(u"settings");
}

}  // namespace

RegistryKey MakeOldSettings(int version) {
  const Version described = Describe(version);
  tessel::cProductSettings settings;
  settings.SettingsVersion = described.text;
  settings.EnableSelfProtection = 0;
  settings.BackupDays = 41;
  settings.EnablePswrdProtect = 1;
  settings.m_PrtctPassword = u"salt and hash";
  settings.m_NotificationSettings.children = {{.eventId = 3, .subId = 7, .m_bTray = 0}};
  settings.ProxySettings.ProxyHost = u"proxy.example";
  // Encrypted with the container of the version described, so that an upgrade has to know the
  // right one for each version to read it.
  settings.ProxySettings.ProxyPassword =
      fake::EncryptedPassword(kOldProxyPassword, described.passwordContainer);

  RegistryKey top;
  RegistryKey& product = top.Create(u"Product");
  product.SetValue(u"enabled", SettingsValue::Number(1));
  product.SetValue(u"level", SettingsValue::Number(1));
  RegistryKey& written = product.Create(u"settings");
  WriteRecord(settings, written);
  // Younger than all of these versions, so that it keeps what the product has.
  written.values.Take(u"HypervisorAllowed");
  // Everything is off with level 1, where the defaults have it on with level 0. A value that was
  // not carried over is thus visible.
  AddProfiles(product, version, 0, 1);
  // What other services have there is skipped: they look after it themselves.
  ::product::KeyboardFacadeSettings keyboards;
  keyboards.keyboards.resize(3);
  AddServiceSettings(product, u"QonServicesSettings", u"plugins.virtual_keyboard_facade",
                     keyboards);
  AddServiceSettings(product, u"QonServicesPersistentSettings", u"QPX-agent",
                     PersistentBytes{{1, 2, 3}});
  return top;
}

void WriteTesselSettings(std::u16string_view path, const RegistryKey& top) {
  windows::WriteFileAtomically(path, tessel::WriteSettingsFile(top));
}

void WriteQonSettings(std::u16string_view path, const RegistryKey& top,
                      std::shared_ptr<qon::StorageContent> services,
                      std::shared_ptr<qon::StorageContent> persistentData) {
  const std::string settings = tessel::WriteSettingsFile(top);
  auto embedded = std::make_shared<qon::StorageContent>();
  // The older framework's whole file goes in as bytes, without being translated into the newer
  // format.
  embedded->members.push_back({"data", qon::Blob(settings.begin(), settings.end()), nullptr});
  qon::StorageContent root;
  root.members.push_back({"tesselSettings", {}, embedded});
  // Null leaves the member out altogether, while empty content still writes it. Readers can tell
  // the two apart.
  if (services) root.members.push_back({"qonSettings", {}, services});
  if (persistentData) root.members.push_back({"persistentData", {}, persistentData});
  windows::WriteFileAtomically(path, fake::ToXml(root));
}

void InstallDefaults(std::u16string_view dataFolder) {
  qon::filesystem::CreateDirectories(dataFolder);
  // Each file is named after the version text, such as "14.0.1.610.cfg", and tests delete it by
  // that name. For 14 this is a later build than the one `Describe` gives to a user's file.
  for (const auto& [version, name] : {std::pair(14, u"14.0.1.610"), std::pair(15, u"15.0.2.361")}) {
    RegistryKey top;
    RegistryKey& product = top.Create(u"Product");
    tessel::cProductSettings settings;
    settings.SettingsVersion = name;
    settings.m_NotificationSettings.children = {{.eventId = 1}, {.eventId = 2}, {.eventId = 3}};
    WriteRecord(settings, product.Create(u"settings"));
    AddProfiles(product, version, 1, 0);
    WriteTesselSettings(qon::filesystem::Join(dataFolder, name) + u".cfg", top);
  }
}

}  // namespace bl::upgrade
