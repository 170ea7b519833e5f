#include "wud_platform/src/orvik/browser_path.h"

#include <gmock/gmock.h>

#include "common/auto_switch_user.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/windows/registry.h"
#include "platform/windows/security.h"

namespace bl::orvik {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using windows::RegistryValue;

constexpr std::uint32_t kOwn = AutoSwitchUser::kNobody;

struct Entry {
  std::u16string key;  // begins with the root
  std::u16string name;
  RegistryValue value;
};
Entry Text(std::u16string key, const char16_t* text, std::u16string name = u"") {
  return {std::move(key), std::move(name), RegistryValue::Text(text)};
}

void Write(const Entry& entry, std::uint32_t view = 0) {
  const std::size_t slash = entry.key.find(u'\\');
  const std::u16string root = entry.key.substr(0, slash);
  windows::RegistryKey key;
  ASSERT_EQ(key.Create(root == u"HKCR"   ? windows::RegistryKey(windows::HKEY_CLASSES_ROOT)
                       : root == u"HKLM" ? windows::RegistryKey(windows::HKEY_LOCAL_MACHINE)
                                         : windows::RegOpenCurrentUser(),
                       entry.key.substr(slash + 1), windows::KEY_ALL_ACCESS | view),
            0u);
  ASSERT_EQ(key.SetValue(entry.name, entry.value), 0u);
}

// The browsers as a machine may have them registered. Later places count only without earlier ones.
TEST(BrowserPath, IsFoundWhereverItIsRegistered) {
  const std::u16string firefox = u"HKLM\\SOFTWARE\\Mozilla\\Mozilla Firefox";
  const std::u16string windowsKey = u"HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\";
  const struct {
    const char* what;
    std::uint32_t browser;
    std::vector<Entry> entries;
    std::vector<std::u16string> files;
    std::u16string path;
    std::uint32_t view = 0;
  } cases[] = {
      {"IE: nowhere", kInternetExplorer, {}, {}, u"iexplore.exe"},
      {"IE: quoted, with arguments",
       kInternetExplorer,
       {Text(u"HKCR\\Applications\\iexplore.exe\\shell\\open\\command", u"\"C:\\a b\\ie.exe\" %1")},
       {},
       u"C:\\a b\\ie.exe"},
      {"IE: unquoted, with arguments",
       kInternetExplorer,
       {Text(u"HKCR\\Applications\\iexplore.exe\\shell\\open\\command", u"C:\\a b\\ie.exe %1")},
       {},
       u"C:\\a b\\ie.exe %1"},
      {"IE: of the user",
       kInternetExplorer,
       {Text(u"HKCR\\Applications\\iexplore.exe\\shell\\open\\command", u""),
        Text(u"HKCU\\Software\\Classes\\Applications\\iexplore.exe\\shell\\open\\command",
             u"C:\\u.exe")},
       {},
       u"C:\\u.exe"},
      {"IE: 64 bits",
       kInternetExplorer,
       {Text(u"HKCR\\Applications\\iexplore.exe\\shell\\open\\command", u"C:\\ie.exe")},
       {u"C:\\Program Files\\Internet Explorer\\iexplore.exe"},
       u"C:\\Program Files\\Internet Explorer\\iexplore.exe",
       1},
      {"IE: no 64 bits", kInternetExplorer, {}, {}, u"iexplore.exe", 1},
      {"Firefox: nowhere", kFirefox, {}, {}, u""},
      {"Firefox: class",
       kFirefox,
       {Text(u"HKCR\\FirefoxHTML\\shell\\open\\command", u"\"C:\\ff\\ff.exe\" -url \"%1\""),
        Text(u"HKCR\\Applications\\firefox.exe\\shell\\open\\command", u"C:\\other.exe")},
       {},
       u"C:\\ff\\ff.exe"},
      {"Firefox: empty class",
       kFirefox,
       {Text(u"HKCU\\Software\\Classes\\FirefoxHTML\\shell\\open\\command", u""),
        Text(u"HKCR\\Applications\\firefox.exe\\shell\\open\\command", u"C:\\other.exe")},
       {},
       u""},
      {"Firefox: version",
       kFirefox,
       {Text(firefox, u"47.0 (x86 en-US)", u"CurrentVersion"),
        Text(firefox + u"\\47.0 (x86 en-US)\\Main", u"C:\\\u0416 ff\\ff.exe", u"PathToExe")},
       {},
       u"C:\\\u0416 ff\\ff.exe"},
      {"Firefox: version of ESR",
       kFirefox,
       {Text(firefox + u" ESR", u"45", u"CurrentVersion"),
        Text(firefox + u"\\45\\Main", u"C:\\esr.exe", u"PathToExe")},
       {},
       u"C:\\esr.exe"},
      {"Firefox: version without a path",
       kFirefox,
       {Text(firefox, u"47", u"CurrentVersion")},
       {},
       u""},
      {"Chrome: nowhere", kChrome, {}, {}, u""},
      {"Chrome: application",
       kChrome,
       {Text(u"HKCR\\Applications\\chrome.exe\\shell\\open\\command", u"C:\\c.exe")},
       {},
       u"C:\\c.exe"},
      {"Chrome: installer, after an empty entry",
       kChrome,
       {Text(u"HKCU\\SOFTWARE\\Google\\Update", u"", u"LastInstallerSuccessLaunchCmdLine"),
        Text(u"HKCU\\SOFTWARE\\Chromium", u"\"C:\\c 2.exe\" -x", u"InstallerSuccessLaunchCmdLine")},
       {},
       u"C:\\c 2.exe"},
      {"Chrome: application path",
       kChrome,
       {Text(windowsKey + u"App Paths\\chrome.exe", u"C:\\path\\chrome.exe")},
       {},
       u"C:\\path\\chrome.exe"},
      {"Chrome: install location",
       kChrome,
       {Text(windowsKey + u"Uninstall\\Google Chrome", u"C:\\my chrome", u"InstallLocation")},
       {},
       u"C:\\my chrome\\chrome.exe"},
      {"Chrome: usual folder",
       kChrome,
       {},
       {u"C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe"},
       u"C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe"},
      {"Chrome: a number in place of a text",
       kChrome,
       {{u"HKCR\\ChromeHTML\\shell\\open\\command", u"", RegistryValue::Dword(7)}},
       {},
       u""},
      {"Chrome: a text without an end",
       kChrome,
       {{u"HKCR\\ChromeHTML\\shell\\open\\command", u"", {windows::REG_SZ, {'c', 0, 'd', 0}}}},
       {},
       u""},
      {"no browser", 5, {Text(u"HKCR\\ChromeHTML\\shell\\open\\command", u"C:\\c.exe")}, {}, u""},
  };
  for (const auto& c : cases) {
    fake::DriveRoot drives;
    fake::Machine machine;
    fake::Host host;
    for (const Entry& entry : c.entries) Write(entry);
    for (const std::u16string& file : c.files) drives.Write(file, "");
    EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), kOwn, c.browser, c.view), c.path) << c.what;
  }
}

TEST(BrowserPath, OfFirefoxMayHaveItsVersionInTheOtherView) {
  fake::DriveRoot drives;
  fake::Machine machine;
  fake::Host host;
  machine->is64Bit = true;
  const std::u16string firefox = u"HKLM\\SOFTWARE\\Mozilla\\Mozilla Firefox";
  Write(Text(firefox, u"47", u"CurrentVersion"), windows::KEY_WOW64_64KEY);
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), kOwn, kFirefox), u"");
  Write(Text(firefox + u"\\47\\Main", u"C:\\ff.exe", u"PathToExe"));
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), kOwn, kFirefox), u"C:\\ff.exe");
}

TEST(BrowserPath, Of64BitsIsLookedForAsTheMachineHasIt) {
  fake::DriveRoot drives;
  fake::Machine machine;
  fake::Host host;
  machine->is64Bit = true;
  host.environment->Set(u"ProgramW6432", u"C:\\Windows\\System32");
  const std::u16string browser = u"C:\\Windows\\System32\\Internet Explorer\\iexplore.exe";
  drives.Write(browser, "");
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), kOwn, kInternetExplorer, 1), browser);
}

TEST(BrowserPath, BelongsToTheUserOfTheProcess) {
  fake::DriveRoot drives;
  fake::Machine machine;
  fake::Host host;
  const windows::Sid user = machine->sessions.at(0).user;
  machine->processes.push_back({.id = 88, .user = user});
  ASSERT_TRUE(windows::ImpersonateLoggedOnUser({.user = user}));
  Write(Text(u"HKCU\\SOFTWARE\\Chromium", u"C:\\his.exe", u"InstallerSuccessLaunchCmdLine"));
  windows::RevertToSelf();
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), 88, kChrome), u"C:\\his.exe");
  EXPECT_FALSE(windows::OpenThreadToken());
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), kOwn, kChrome), u"");
  EXPECT_EQ(GetBrowserExecutablePath(host.Locator(), 89, kChrome), u"");
  EXPECT_FALSE(windows::OpenThreadToken());
}

}  // namespace
}  // namespace bl::orvik
