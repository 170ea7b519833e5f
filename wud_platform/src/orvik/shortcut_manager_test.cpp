/*
 * Runs the shortcut manager against a fake machine, fake drives and fake services, and judges it
 * by the .lnk files that then lie on the desktops. A test sets the banks and the product folder,
 * adds users and calls Start, which raises the startup signal and waits for the tasks. Later
 * passes come from OnUiHostStarted, which respects what was given before, or from
 * RecreateShortcuts, which does not.
 */
#include "wud_platform/src/orvik/shortcut_manager.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/com_state.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/environment.h"
#include "platform/testing/machine.h"
#include "platform/testing/secure_banking.h"
#include "platform/windows/file.h"
#include "platform/windows/shell_link.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

class ShortcutManagerTest : public ::testing::Test {
 protected:
  // Another user with a process of the user interface, and a desktop.
  std::u16string AddUser(std::uint32_t processId, const char16_t* sid, const char16_t* name) {
    const windows::Sid user = *windows::ConvertStringSidToSid(sid);
    machine->accounts[user] = {u"PC", name};
    machine->processes.push_back({.id = processId, .user = user});
    // The list grows with the users and is handed over whole: after Ann and Ben it is {70, 80}.
    m_processIds.push_back(processId);
    host.Get<fake::UiHosts>().Set(m_processIds);
    const std::u16string desktop = std::u16string(u"C:\\Users\\") + name + u"\\Desktop";
    drives.MakeFolder(desktop);
    // The closing backslash lets a test append a file name directly.
    return desktop + u"\\";
  }
  void Start() {
    host.Signals().OnStartup(false);
    // The work is done on another thread, so checking a desktop before the tasks have ended would
    // be a race.
    host.WaitForTasks();
  }
  static bool Exists(const std::u16string& path) {
    return windows::GetFileAttributes(path) != windows::INVALID_FILE_ATTRIBUTES;
  }

  fake::StoppedClock clock;
  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore host;
  // Declared after the host, so it is released before the host whose environment it was made with.
  const qon::objptr_t<FerrinShortcutsManager> manager =
      MakeLogic<FerrinShortcutsManager>(host.Environment());

 private:
  std::vector<std::uint32_t> m_processIds;
};

TEST_F(ShortcutManagerTest, GivesEachUserTheShortcutsOnce) {
  const std::u16string ann = AddUser(70, u"S-1-5-21-1-2-3-1001", u"Ann");
  const std::u16string ben = AddUser(80, u"S-1-5-21-1-2-3-1002", u"Ben");
  product::ConfigurationInfo::Id id{0xAB, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  // Only the third bank may get a shortcut. The first does not want one, and the name of the
  // second would lead out of the desktop, to C:\Users\Ann\Evil.lnk.
  host.Get<fake::BankConfigurations>().Set(
      {{.name = u"Quiet", .wantsShortcut = false, .localizationId = u"en-1"},
       {.name = u"..\\Evil", .wantsShortcut = true, .localizationId = u"en-2"},
       {.id = id,
        .name = u"Bank",
        .wantsShortcut = true,
        .localizationId = u"en-3",
        .icon = u"i"}});
  host.environment->Set(u"ProductRoot", u"C:\\Product");
  Start();

  windows::ShellLink link;
  ASSERT_TRUE(windows::LoadShellLink(ann + u"Bank.lnk", link));
  // The id is written byte by byte in the order of the array: AB 01 02 03 becomes AB010203, with
  // no swapping within the groups.
  EXPECT_EQ(link, (windows::ShellLink{.path = u"C:\\Product\\oxrui.exe",
                                      .arguments = u"-orvik AB010203-0405-0607-0809-0A0B0C0D0E0F",
                                      .workingFolder = u"C:\\Product",
                                      .icon = u"i"}));
  EXPECT_TRUE(Exists(ben + u"Bank.lnk"));
  EXPECT_FALSE(Exists(ann + u"Quiet.lnk"));
  EXPECT_FALSE(Exists(ann + u"..\\Evil.lnk"));

  // The event for process 70 must leave the deleted shortcut away, while the explicit request must
  // bring it back.
  windows::DeleteFile(ann + u"Bank.lnk");
  host.Get<fake::UiHostEvents>().Fire(&product::IUiHostEvents::OnUiHostStarted, 70u);
  EXPECT_FALSE(Exists(ann + u"Bank.lnk"));
  EXPECT_EQ(manager->RecreateShortcuts(70), qon::sOk);
  EXPECT_TRUE(Exists(ann + u"Bank.lnk"));
}

TEST_F(ShortcutManagerTest, GivesThemToWhoCameBeforeItHeardOfUsers) {
  host.Get<fake::BankConfigurations>().Set(
      {{.name = u"Bank", .wantsShortcut = true, .localizationId = u"en"}});
  host.environment->Set(u"ProductRoot", u"C:\\Product");
  host.Get<fake::UiHostEvents>().Refuse(qon::eLocked);
  // Listening for user interface processes is refused during the start. Ann comes afterwards and
  // no event is fired for her, so her shortcut depends on a later attempt that also looks at the
  // processes already there.
  Start();
  const std::u16string ann = AddUser(70, u"S-1-5-21-1-2-3-1001", u"Ann");
  host.Get<fake::UiHostEvents>().Refuse(qon::sOk);
  clock.Advance(1'000);
  EXPECT_TRUE(Exists(ann + u"Bank.lnk"));
}

// A desktop may lie on a server that is away.
TEST_F(ShortcutManagerTest, HoldsUpNeitherTheStartNorTheStop) {
  struct Banks final : qon::Object<product::IConfigurationInfoProvider> {
    result_t GetInfoForAll(std::vector<product::ConfigurationInfo>& infos) override {
      EXPECT_NE(std::this_thread::get_id(), start);
      infos = {{.name = u"Bank", .wantsShortcut = true, .localizationId = u"en"}};
      // Sets the stopping flag in the middle of the work, then returns success. The bank just
      // handed over must not reach a desktop any more.
      return lifeCycle->isStopping = true, qon::sOk;
    }
    // Taken when the object is made, which is on the test's own thread.
    const std::thread::id start = std::this_thread::get_id();
    qon::objptr_t<TestLifeCycle> lifeCycle;
  };
  const auto banks = qon::MakeObject<Banks>();
  banks->lifeCycle = host.lifeCycle;
  host.Register<product::IConfigurationInfoProvider>(banks);
  host.environment->Set(u"ProductRoot", u"C:\\Product");
  const std::u16string ann = AddUser(70, u"S-1-5-21-1-2-3-1001", u"Ann");
  Start();
  EXPECT_FALSE(Exists(ann + u"Bank.lnk"));
}

// A user may put a link wherever he may write.
TEST_F(ShortcutManagerTest, WritesNothingThatTheUserCouldNot) {
  host.environment->Set(u"ProductRoot", u"C:\\Product");
  host.Get<fake::BankConfigurations>().Set(
      {{.name = u"Bank", .wantsShortcut = true, .localizationId = u"en"}});
  const std::u16string ann = AddUser(70, u"S-1-5-21-1-2-3-1001", u"Ann");
  const std::u16string ben = AddUser(80, u"S-1-5-21-1-2-3-1002", u"Ben");
  // The folder has to go first, because the link takes its place.
  ASSERT_TRUE(windows::RemoveDirectory(ann));
  drives.Link(u"C:\\Users\\Ann\\Desktop", u"C:\\Windows\\System32");
  Start();
  EXPECT_FALSE(Exists(u"C:\\Windows\\System32\\Bank.lnk"));
  // Ann's failure must not keep Ben from getting his.
  EXPECT_TRUE(Exists(ben + u"Bank.lnk"));
  EXPECT_FALSE(windows::OpenThreadToken());

  // If acting as the user fails, the manager must give up rather than write with its own rights.
  // The request is a forced one, so no earlier registration can be the reason for the missing
  // file.
  machine->impersonationError = 5;
  manager->RecreateShortcuts(70);
  EXPECT_FALSE(Exists(u"C:\\Windows\\System32\\Bank.lnk"));
}

TEST_F(ShortcutManagerTest, TriesAgainWhatFailed) {
  const std::u16string ann = AddUser(70, u"S-1-5-21-1-2-3-1001", u"Ann");
  host.Get<fake::BankConfigurations>().Set(
      {{.name = u"Bank", .wantsShortcut = true, .localizationId = u"en"}});
  host.environment->Set(u"ProductRoot", u"");
  Start();
  EXPECT_FALSE(Exists(ann + u"Bank.lnk"));
  host.environment->Set(u"ProductRoot", u"C:\\Product");
  auto& com = machine->Part<fake::ComState>();
  com.initializeResult = -1;
  // This event does not force anything. It can succeed further down only if the failed passes have
  // not registered the bank as given.
  manager->OnUiHostStarted(70);
  EXPECT_FALSE(Exists(ann + u"Bank.lnk"));
  com.initializeResult = 0;
  manager->OnUiHostStarted(71);  // nobody's
  manager->OnUiHostStarted(70);
  EXPECT_TRUE(Exists(ann + u"Bank.lnk"));
  // Initializations of COM have to be balanced, also after the failed one.
  EXPECT_EQ(com.initialized, 0);
}

}  // namespace
}  // namespace bl
