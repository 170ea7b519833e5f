#include "flush_msi_critical_settings.h"

#include <gtest/gtest.h>

#include "persistent_storage.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

struct FlushMsiCriticalSettingsTest : testing::Test {
  void Restart() {
    flush = nullptr;
    storage = nullptr;
    storage = Open();
    flush = MakeLogic<FlushMsiCriticalSettings>(core.Environment(), storage);
  }
  qon::objptr_t<IPersistentStorage> Open() {
    return MakeLogic<PersistentStorage>(core.Environment());
  }
  // What the installer finds.
  std::u16string Password() {
    return GetPersistentValue<std::u16string>(OpenPersistentValue<std::u16string>(
        Open(), "FlushedMsiCriticalSettings", "OPEP", u"", kSecret));
  }
  void SetPassword(std::u16string password) {
    const tessel::cProductSettings before = settings;
    settings.m_PrtctPassword = std::move(password);
    core.Signals().OnSettingsChanged(before, settings);
  }

  fake::StoppedClock clock;
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  tessel::cProductSettings settings;
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<FlushMsiCriticalSettings> flush;
};

TEST_F(FlushMsiCriticalSettingsTest, TheInstallerGetsAPasswordThatTheDiskHadNoRoomFor) {
  Restart();
  {
    const fake::FullDisk disk;
    SetPassword(u"first");
  }
  EXPECT_EQ(Password(), u"");
  clock.Advance(1000);
  EXPECT_EQ(Password(), u"first");

  {
    const fake::FullDisk disk;
    SetPassword(u"second");
    Restart();
  }
  core.Signals().OnSettingsApplied(settings);
  EXPECT_EQ(Password(), u"first") << "an installation may still need it";
  core.Signals().OnStartup(false);
  EXPECT_EQ(Password(), u"second");

  core.lifeCycle->isInstallMode = true;
  SetPassword(u"third");
  EXPECT_EQ(Password(), u"second") << "old settings are taken over";
  core.Signals().OnStartup(true);
  EXPECT_EQ(Password(), u"third");
}

}  // namespace
}  // namespace bl
