#include "localization_shortcut.h"

#include <gmock/gmock.h>

#include "common/product_version_info.h"
#include "platform/testing/clock.h"
#include "platform/testing/disk_cache.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/localization.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"
#include "platform/windows/shell_link.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

class LocalizationShortcutTest : public ::testing::Test {
 protected:
  LocalizationShortcutTest() {
    core.environment->Set(u"ProductRoot", u"C:\\P");
    core.environment->Set(u"ProductType", u"qiv");
    drive.MakeFolder(u"C:\\P");
    names.Create(windows::HKEY_LOCAL_MACHINE,
                 LoadProductVersionInfo().GetRegistryRoot() + u"\\Installer\\Shortcuts");
    AddText(u"Weblink", u"WebLinkAddress", u"https://host/\u00E9");
    AddName(u"StartMenuFolderName", u"Old", u"QIV", u"New");
    AddName(u"HelpShortcutName", u"Help", u"QIV", u"Ajuda");
    AddName(u"LaunchShortcutName", u"Start", u"QIV", u"Iniciar");
    AddName(u"LicenseAgreementShortcutName", u"Licence", u"", u"Contrato");
    AddName(u"UninstallShortcutName", u"Remove", u"QIV", u"Remover");
    AddName(u"WebLinkShortcutName", u"Site", u"", u"Web");
    drive.MakeFolder(Programs(u"Old\\Help"));
    AddShortcut(u"Help.lnk", u"C:\\P\\DOC\\EN-us\\help.chm");
    AddShortcut(u"Licence.LNK", u"C:\\P\\Doc\\en-us\\licence.txt");
    AddShortcut(u"Site.lnk", u"C:\\P\\zt_en-us.url");
    AddShortcut(u"Start.lnk", u"C:\\P\\start.exe");
    AddShortcut(u"Mine.lnk", u"C:\\mine.exe");
    drive.Write(u"C:\\P\\start.exe", "");
    drive.Write(u"C:\\P\\Doc\\pt\\help.chm", "");
  }

  static std::u16string Programs(const std::u16string& entry) {
    return windows::SHGetFolderPath(windows::CSIDL_COMMON_PROGRAMS) + u'\\' + entry;
  }
  void AddText(const std::u16string& section, const std::u16string& key, std::u16string text,
               std::uint32_t language = fake::Localization::kEveryLanguage) {
    core.Get<fake::Localization>().Add(section, key, std::move(text), language);
  }
  void AddName(const std::u16string& value, const std::u16string& now, const std::u16string& suffix,
               std::u16string next) {
    names.SetValue(value, windows::RegistryValue::Text(now));
    AddText(u"shortcuts", value + suffix, std::move(next));
  }
  void AddShortcut(const std::u16string& name, std::u16string target) {
    ASSERT_TRUE(windows::SaveShellLink(Programs(u"Old\\" + name), {.path = std::move(target)}));
  }
  bool IsStored(std::u16string_view value, std::u16string_view name) {
    windows::RegistryValue stored;
    return names.GetValue(value, stored) == 0 && stored == windows::RegistryValue::Text(name);
  }
  std::u16string Target(const std::u16string& name) {
    windows::ShellLink link;
    EXPECT_TRUE(windows::LoadShellLink(Programs(name), link)) << qon::ToUtf8(name);
    return link.path;
  }

  fake::StoppedClock clock;
  fake::DriveRoot drive;
  fake::Machine machine;
  TestCore core;
  windows::RegistryKey names;
  const qon::objptr_t<LocalizationShortcut> shortcuts =
      MakeLogic<LocalizationShortcut>(core.Environment());
};

TEST_F(LocalizationShortcutTest, LetsTheStartMenuFollowTheLanguage) {
  const fake::DiskCache disk(drive.Native());
  core.Signals().OnLocalizationChanged("en-us", "pt-br");
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\P\\zt_pt-br.url"),
            "[InternetShortcut]\r\nURL=https://host/\xC3\xA9");
  EXPECT_EQ(Target(u"New\\Ajuda.lnk"), u"C:\\P\\DOC\\pt\\help.chm");
  EXPECT_TRUE(disk.IsOnDisk(windows::NativePath(Programs(u"New\\Ajuda.lnk"))));
  EXPECT_EQ(Target(u"New\\Web.lnk"), u"C:\\P\\zt_pt-br.url");
  EXPECT_EQ(Target(u"New\\Iniciar.lnk"), u"C:\\P\\start.exe");
  EXPECT_EQ(Target(u"New\\Mine.lnk"), u"C:\\mine.exe");
  // There is none in the new language.
  EXPECT_EQ(Target(u"New\\Contrato.lnk"), u"C:\\P\\Doc\\en-us\\licence.txt");
  EXPECT_EQ(qon::filesystem::CheckIsDirectory(Programs(u"New\\Help")), qon::sOk);
  EXPECT_TRUE(IsStored(u"StartMenuFolderName", u"New"));
  EXPECT_TRUE(IsStored(u"HelpShortcutName", u"Ajuda"));
  EXPECT_TRUE(IsStored(u"UninstallShortcutName", u"Remove"));  // no such entry

  core.Signals().OnLocalizationChanged("pt-br", "pt-br");
  EXPECT_EQ(Target(u"New\\Ajuda.lnk"), u"C:\\P\\DOC\\pt\\help.chm");
}

TEST_F(LocalizationShortcutTest, FindsWhatWasRenamedWithoutANote) {
  core.Signals().OnLocalizationChanged("en-us", "pt-br");
  // As after a power cut that came before the notes.
  names.SetValue(u"StartMenuFolderName", windows::RegistryValue::Text(u"Old"));
  names.SetValue(u"HelpShortcutName", windows::RegistryValue::Text(u"Help"));
  constexpr std::uint32_t kGerman = 13;
  AddText(u"shortcuts", u"StartMenuFolderNameQIV", u"Neu", kGerman);
  AddText(u"shortcuts", u"HelpShortcutNameQIV", u"Hilfe", kGerman);
  core.Signals().OnLocalizationChanged("pt-br", "de");
  EXPECT_EQ(Target(u"Neu\\Hilfe.lnk"), u"C:\\P\\DOC\\pt\\help.chm");
  EXPECT_TRUE(IsStored(u"StartMenuFolderName", u"Neu"));
  EXPECT_TRUE(IsStored(u"HelpShortcutName", u"Hilfe"));
}

TEST_F(LocalizationShortcutTest, ComesBackToAnEntryThatSomebodyHoldsOpen) {
  windows::File held;
  ASSERT_TRUE(
      held.Open(Programs(u"Old\\Help.lnk"), windows::GENERIC_READ, 0, windows::OPEN_EXISTING));
  core.Signals().OnLocalizationChanged("en-us", "pt-br");
  EXPECT_TRUE(IsStored(u"HelpShortcutName", u"Help"));
  held.Close();
  clock.Advance(1000);
  EXPECT_EQ(Target(u"New\\Ajuda.lnk"), u"C:\\P\\DOC\\pt\\help.chm");
  EXPECT_EQ(Target(u"New\\Web.lnk"), u"C:\\P\\zt_pt-br.url");
}

TEST_F(LocalizationShortcutTest, StopsWhereSomethingIsMissing) {
  ASSERT_EQ(qon::filesystem::MoveFile(Programs(u"Old"), Programs(u"Elsewhere")), qon::sOk);
  core.Signals().OnLocalizationChanged("en-us", "pt-br");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("300 bl\t[LocalizationShortcut]\t"));
  EXPECT_TRUE(IsStored(u"StartMenuFolderName", u"Old"));
  EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\P\\zt_pt-br.url"), qon::sOk);

  ASSERT_EQ(qon::filesystem::MoveFile(Programs(u"Elsewhere"), Programs(u"Old")), qon::sOk);
  names.DeleteValue(u"HelpShortcutName");
  core.Signals().OnLocalizationChanged("en-us", "pt-br");
  EXPECT_TRUE(IsStored(u"StartMenuFolderName", u"New"));
  EXPECT_EQ(Target(u"New\\Start.lnk"), u"C:\\P\\start.exe");
}

}  // namespace
}  // namespace bl
