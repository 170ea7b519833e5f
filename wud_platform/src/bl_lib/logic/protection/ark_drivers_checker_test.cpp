#include "ark_drivers_checker.h"

#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/object_directory.h"
#include "platform/windows/fs_redirection.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

class ArkDriversCheckerTest : public ::testing::Test {
 protected:
  ArkDriversCheckerTest() {
    core.Register<IBasesInfoEventsSubscription>(bases);
    checker = MakeLogic<ArkDriversChecker>(core.Environment(),
                                           MakeLogic<PersistentStorage>(core.Environment()));
  }
  bool IsTivgarSupported() {
    bases->Load({});
    core.WaitForTasks();
    bool isSupported = false;
    EXPECT_EQ(checker->IsTivgarSupported(isSupported), qon::sOk);
    return isSupported;
  }
  bool IsDeviceGuardSupported() {
    core.Signals().OnStartupDelayed();
    bool isSupported = false;
    EXPECT_EQ(checker->IsDeviceGuardSupported(isSupported), qon::sOk);
    return isSupported;
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<FakeBasesLoadHandler> bases = qon::MakeObject<FakeBasesLoadHandler>();
  qon::objptr_t<ArkDriversChecker> checker;
};

TEST_F(ArkDriversCheckerTest, LooksForARecentMonitorOfItsDrivers) {
  const struct {
    std::vector<std::u16string> devices;
    bool isSupported;
  } cases[] = {
      {{u"tivgar_010800_varn"}, true},
      {{u"Tcp", u"TIVGAR_020000_ZT1_5", u"tivgar_010700_varn"}, true},
      {{u"tivgar_010700_varn"}, false},
      {{u"tivgar_0x0900_varn"}, false},
      {{u"tivgar_010800_other"}, false},
      {{u"tivgar_varn"}, false},
      {{u"tivgar_010800"}, false},
      {{}, false},
  };
  for (const auto& [devices, isSupported] : cases) {
    machine->Part<fake::ObjectDirectories>().names[u"\\Device"] = devices;
    EXPECT_EQ(IsTivgarSupported(), isSupported) << &devices - &cases[0].devices;
  }
  machine->Part<fake::ObjectDirectories>().names[u"\\Device"] = {u"tivgar_010800_varnfe"};
  EXPECT_TRUE(IsTivgarSupported());
  checker->SetDriverNames(u"varnother", u"zt1fe");
  EXPECT_FALSE(IsTivgarSupported());
  checker->SetDriverNames(u"varnfe", u"zt1fe");
  EXPECT_TRUE(IsTivgarSupported());
  machine->Part<fake::ObjectDirectories>().names.clear();
  EXPECT_FALSE(IsTivgarSupported());
}

TEST_F(ArkDriversCheckerTest, LooksForDriversThatCanBeUpdated) {
  EXPECT_FALSE(IsDeviceGuardSupported());
  drives.Write(u"C:\\Windows\\System32\\drivers\\ztupd_zt1_1.sys", "");
  EXPECT_FALSE(IsDeviceGuardSupported());
  drives.Write(u"C:\\Windows\\System32\\drivers\\ztupd_varn_1.sys", "");
  EXPECT_TRUE(IsDeviceGuardSupported());
  machine->is64Bit = true;
  EXPECT_TRUE(IsDeviceGuardSupported()) << "the drivers are never in the folder for 32 bits";
  EXPECT_TRUE(windows::IsFsRedirected());
  machine->libraries[u"kernel32.dll"].erase("Wow64DisableWow64FsRedirection");
  EXPECT_FALSE(IsDeviceGuardSupported());
  drives.Write(u"C:\\Windows\\SysWOW64\\drivers\\ztupd_varn_1.sys", "");
  EXPECT_TRUE(IsDeviceGuardSupported());
  machine->folders[0x25] = u"";
  EXPECT_FALSE(IsDeviceGuardSupported());
}

}  // namespace
}  // namespace bl
