#include "upgrade/old_settings_dump.h"

#include <gmock/gmock.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "qon/utf.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using tessel::SettingsValue;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(OldSettingsDump, ShowsNoSecrets) {
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  tessel::RegistryKey top;
  top.SetValue(u"folder", SettingsValue::Text(u"C:\\Data"));
  top.SetValue(u"ProxyPassword", SettingsValue::Text(u"hunter2"));
  for (const std::u16string before : {u"", u"\uFEFF", u"\r\n ", u"ï»¿", u"settings: "}) {
    top.Create(u"service")
        .SetValue(u"settings" + before, SettingsValue::Text(before + u"<a password='hunter2'/>"));
  }
  WriteTesselSettings(u"C:\\install.cfg", top);
  const std::string dump = qon::ToUtf8(DumpOldSettings(u"C:\\install.cfg"));
  EXPECT_THAT(dump, HasSubstr("*folder = C:\\Data\r\n"));
  EXPECT_THAT(dump, Not(HasSubstr("hunter2")));
}

}  // namespace
}  // namespace bl::upgrade
