#include "wud_platform/src/orvik/safe_browser_profiles_controller.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/hips_settings.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/machine.h"
#include "platform/testing/secure_banking.h"
#include "platform/windows/file.h"
#include "platform/windows/file_security.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/orvik/browser_path.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr const char16_t* kSid = u"S-1-5-21-1-2-3-1001";
constexpr const char16_t* kFolder = u"C:\\Trace\\SafeBrowser\\qiv";

// Accounts have a profile of Chrome, processes one of the browser that they are.
struct ProfilesInfo final : qon::Object<product::ISafeBrowserProfilesInfo> {
  result_t GetBrowserType(std::uint32_t, std::uint32_t& type) override {
    return type = orvik::kFirefox, qon::sOk;
  }
  result_t GetProfile(std::uint32_t process, std::uint32_t type, std::u16string& path) override {
    path = type == orvik::kFirefox && process ? u"C:\\ff" + std::u16string(process, u'+') : u"";
    return qon::sOk;
  }
  result_t GetAccountProfile(const std::u16string& account, std::uint32_t type,
                             std::u16string& path) override {
    if (onAccount) onAccount();
    path = type == orvik::kChrome ? u"C:\\Chrome\\" + account : u"";
    return qon::sOk;
  }
  std::function<void()> onAccount;
};

class SafeBrowserProfilesControllerTest : public ::testing::Test {
 protected:
  SafeBrowserProfilesControllerTest() {
    core.environment->Set(u"TraceRoot", u"C:\\Trace");
    core.environment->Set(u"ProductType", u"qiv");
    core.Register<product::ISafeBrowserProfilesInfo>(profiles);
    tessel::cPluginActivatorSettings settings;
    settings.entries = {{.browser = 1}, {.browser = 2}, {.browser = 3}, {.browser = 4}};
    core.tasks.SetProfileInfo("PluginActivator", settings);
  }
  void Start() {
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
  }
  std::vector<std::u16string> PathsOf(std::size_t entry) {
    tessel::cPluginActivatorSettings settings;
    core.tasks.GetProfileInfo("PluginActivator", settings);
    return settings.entries.at(entry).profilePaths;
  }
  void TellOfBrowser(std::uint32_t process, bool flag, bool ignored = false) {
    core.Get<fake::SafeBrowsersEvents>().Fire(&product::ISafeBrowsersEvents::OnSafeBrowserEvent,
                                              product::SafeBrowserEvent{ignored}, process, flag);
  }
  static bool IsOpenTo(const std::u16string& folder, const char16_t* sid) {
    windows::AccessList list;
    windows::GetFileAccessList(folder, list);
    const windows::AccessEntry entry{*windows::ConvertStringSidToSid(sid), windows::GENERIC_ALL, 3};
    return std::find(list.begin(), list.end(), entry) != list.end();
  }

  fake::StoppedClock clock;
  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<ProfilesInfo> profiles = qon::MakeObject<ProfilesInfo>();
  const qon::objptr_t<SafeBrowserProfilesController> controller =
      MakeLogic<SafeBrowserProfilesController>(core.Environment(),
                                               MakeLogic<PersistentStorage>(core.Environment()));
};

TEST_F(SafeBrowserProfilesControllerTest, HasPlugInsInstalledIntoEachProfileOnce) {
  core.Get<fake::UserAccounts>().Add(u"Ann", u"ann");
  core.Get<fake::UserAccounts>().Add(u"Ben", u"ben");
  drives.MakeFolder(u"C:\\Chrome\\ann");
  core.Get<fake::UiHosts>().Set({1});
  Start();
  Start();
  EXPECT_THAT(PathsOf(0), ElementsAre(u"C:\\Chrome\\ann"));
  EXPECT_THAT(PathsOf(1), ElementsAre(u"C:\\ff+"));
  machine->processes.push_back({.id = 2, .user = *windows::ConvertStringSidToSid(kSid)});
  TellOfBrowser(2, false);
  TellOfBrowser(2, true, true);
  EXPECT_THAT(PathsOf(1), ElementsAre(u"C:\\ff+"));
  TellOfBrowser(2, true);
  TellOfBrowser(2, true);
  EXPECT_THAT(PathsOf(1), ElementsAre(u"C:\\ff+", u"C:\\ff++"));
  EXPECT_THAT(PathsOf(2), IsEmpty());
  EXPECT_THAT(PathsOf(3), IsEmpty());
  EXPECT_TRUE(IsOpenTo(std::u16string(kFolder) + u"\\" + kSid, kSid));
}

// Each account takes seconds while a company's server is away.
TEST_F(SafeBrowserProfilesControllerTest, HoldsUpNeitherTheStartNorTheStop) {
  core.Get<fake::UserAccounts>().Add(u"Ann", u"ann");
  core.Get<fake::UserAccounts>().Add(u"Ben", u"ben");
  int accounts = 0;
  profiles->onAccount = [&, start = std::this_thread::get_id()] {
    ++accounts;
    EXPECT_NE(std::this_thread::get_id(), start);
    core.lifeCycle->isStopping = true;
  };
  Start();
  EXPECT_EQ(accounts, 1);
}

TEST_F(SafeBrowserProfilesControllerTest, KnowsWhoCameBeforeItHeardOfUsers) {
  core.Get<fake::UiHostEvents>().Refuse(qon::eLocked);
  Start();
  core.Get<fake::UiHosts>().Set({1});
  core.Get<fake::UiHostEvents>().Refuse(qon::sOk);
  clock.Advance(1'000);
  EXPECT_THAT(PathsOf(1), ElementsAre(u"C:\\ff+"));
}

TEST_F(SafeBrowserProfilesControllerTest, HearsOfABrowserWhileItStoresSettings) {
  Start();
  for (const std::uint32_t process : {2u, 3u}) {
    machine->processes.push_back({.id = process, .user = *windows::ConvertStringSidToSid(kSid)});
  }
  core.Signals().OnTaskChanged.Connect([this, isFirst = true](const auto&) mutable {
    if (std::exchange(isFirst, false)) TellOfBrowser(3, true);
  });
  TellOfBrowser(2, true);
  EXPECT_THAT(PathsOf(1), ElementsAre(u"C:\\ff++", u"C:\\ff+++"));
}

TEST_F(SafeBrowserProfilesControllerTest, OpensTheFoldersOfTheirUsersOnce) {
  const std::u16string folder = std::u16string(kFolder) + u"\\" + kSid;
  drives.MakeFolder(std::u16string(kFolder) + u"\\nobody");
  drives.MakeFolder(folder);
  Start();
  EXPECT_TRUE(IsOpenTo(folder, kSid));
  windows::SetFileAccessList(folder, {});
  Start();
  EXPECT_FALSE(IsOpenTo(folder, kSid));

  // An older version has left it to the system.
  windows::SetFileOwner(folder, *windows::ConvertStringSidToSid(windows::kLocalSystem));
  Start();
  windows::Sid owner;
  EXPECT_TRUE(windows::GetFileOwner(folder, owner));
  EXPECT_EQ(windows::ConvertSidToStringSid(owner), kSid);
}

// Whoever has made a folder can open it, whatever it allows.
TEST_F(SafeBrowserProfilesControllerTest, LeavesNoUserAFolderThatAnotherOneHasMade) {
  const std::u16string folder = std::u16string(kFolder) + u"\\" + kSid;
  const windows::Sid other = *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1002");
  machine->processes.push_back({.id = 2, .user = *windows::ConvertStringSidToSid(kSid)});
  drives.Write(u"C:\\Other\\file", "");
  drives.MakeFolder(folder);
  windows::SetFileOwner(folder, other);
  Start();
  EXPECT_FALSE(IsOpenTo(folder, kSid));
  for (const bool isLink : {false, true}) {
    if (isLink) {
      ASSERT_TRUE(windows::RemoveDirectory(folder));
      drives.Link(folder, u"C:\\Other");
    }
    TellOfBrowser(2, true);
    windows::Sid owner;
    EXPECT_TRUE(windows::GetFileOwner(folder, owner) && owner != other);
    EXPECT_TRUE(IsOpenTo(folder, kSid));
    EXPECT_FALSE(IsOpenTo(u"C:\\Other", kSid));
  }
  EXPECT_TRUE(windows::ReadWholeFile(u"C:\\Other\\file"));

  // Nor does it remove what lies elsewhere.
  ASSERT_TRUE(windows::RemoveDirectory(folder) && windows::RemoveDirectory(kFolder));
  drives.Link(kFolder, u"C:\\Other");
  const std::u16string elsewhere = std::u16string(u"C:\\Other\\") + kSid;
  drives.MakeFolder(elsewhere);
  windows::SetFileOwner(elsewhere, other);
  TellOfBrowser(2, true);
  EXPECT_NE(windows::GetFileAttributes(elsewhere), windows::INVALID_FILE_ATTRIBUTES);

  for (const char16_t* above : {kFolder, u"C:\\Trace\\SafeBrowser"}) {
    windows::RemoveDirectory(folder);
    windows::SetFileOwner(above, other);
    TellOfBrowser(2, true);
    EXPECT_TRUE(IsOpenTo(folder, kSid)) << qon::ToUtf8(above);
  }
}

TEST_F(SafeBrowserProfilesControllerTest, HasTheFilesGuardedOnce) {
  const auto customize = [this](const char* task, qon::RecordRef settings) {
    core.Signals().OnCustomizeSettings(task, settings, 0, 3, nullptr);
  };
  tessel::CHipsSettings settings;
  customize("Hips", settings);
  EXPECT_THAT(settings.resources.children, IsEmpty());  // no group for them
  settings.resources.children = {{.id = 9, .parentId = 1, .name = u"ZTSafeBrowserProfiles"}};
  customize("Updater", settings);
  EXPECT_THAT(settings.resources.children[0].children, IsEmpty());
  tessel::cCfg wrapped;
  wrapped.m_settings = qon::anyptr_t(settings);
  customize("Hips", wrapped);
  customize("Hips", wrapped);
  const auto& group = wrapped.m_settings.As<tessel::CHipsSettings>()->resources.children[0];
  ASSERT_EQ(group.children.size(), 1u);
  EXPECT_EQ(group.flags & 34, 34u);  // of what is below
  const auto& profile = group.children[0];
  EXPECT_EQ(profile.name, u"SafeBrowserProfile");
  EXPECT_EQ(profile.id, 0x4000000Au);
  EXPECT_EQ(profile.parentId, 9u);
  ASSERT_EQ(profile.children.size(), 1u);
  EXPECT_EQ(profile.children[0].id, 0x4000000Bu);
  EXPECT_EQ(profile.children[0].data.As<tessel::HipsFilePath>()->path,
            std::u16string(kFolder) + u"\\*");
  core.environment->Set(u"ProductType", u"other");
  customize("Hips", wrapped);
  ASSERT_EQ(profile.children.size(), 1u);
  EXPECT_EQ(profile.children[0].data.As<tessel::HipsFilePath>()->path,
            u"C:\\Trace\\SafeBrowser\\other\\*");
  tessel::cTaskSettings foreign;
  customize("Hips", foreign);
}

}  // namespace
}  // namespace bl
