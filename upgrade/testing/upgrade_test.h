// A machine with a host and the older framework, and trees of settings from a few lines:
//
//   const auto settings = Load({u"Product\\profiles\\Updater"});
#pragma once

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "upgrade/freg_context.h"
#include "upgrade/testing/old_settings.h"

namespace bl::upgrade {

struct UpgradeTest : testing::Test {
  static constexpr const char16_t* kFile = u"C:\\install.cfg";

  static SettingsValue Text(std::u16string_view text) { return SettingsValue::Text(text); }
  static SettingsValue Number(std::uint32_t number) { return SettingsValue::Number(number); }

  // The settings of a version, as they come out of a file.
  static std::shared_ptr<FregContext> Load(const tessel::RegistryKey& top) {
    WriteTesselSettings(kFile, top);
    std::shared_ptr<FregContext> settings;
    EXPECT_EQ(LoadConfiguration(kFile, settings), qon::sOk);
    return settings;
  }
  // Of version 16, with these keys.
  static std::shared_ptr<FregContext> Load(std::initializer_list<std::u16string_view> keys) {
    tessel::RegistryKey top;
    top.Create(u"Product\\settings").SetValue(u"SettingsVersion", Text(u"16"));
    for (const auto key : keys) top.Create(key);
    return Load(top);
  }

  static std::u16string GetText(IUpgradeContext& settings, std::u16string_view path,
                                std::u16string_view value) {
    SettingsValue found;
    std::u16string text;
    if (settings.SelectPath(path) < 0) return u"no key";
    if (settings.GetValue(value, found) < 0) return u"no value";
    if (found.GetText(text) == 0) return text;
    std::uint32_t number = 0;
    found.GetNumber(number);
    const std::string digits = std::to_string(number);
    return {digits.begin(), digits.end()};
  }
  static bool Has(IUpgradeContext& settings, std::u16string_view path) {
    return settings.SelectPath(path) == 0 && settings.CurrentPath() == path;
  }

  fake::DriveRoot drives;
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
};

}  // namespace bl::upgrade
