#include "wud_platform/src/product_update/force_update_settings_exporter.h"

#include <gmock/gmock.h>

#include "platform/qon/host_control.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::product_update {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr const char16_t* kExported = u"C:\\Data\\settings_exported.cfg";
const windows::Sid kUser = *windows::ConvertStringSidToSid(u"S-1-5-21-7");

struct Settings final : qon::Object<qon::ISettingsTransfer> {
  Settings(fake::DriveRoot& root, std::shared_ptr<fake::CallLog> log)
      : drives(root), calls(std::move(log)) {}
  result_t Export(const std::u16string& path, const std::string&) override {
    calls->Add("Export", path);
    windows::ImpersonateLoggedOnUser({kUser});
    isInUsersFile = windows::WriteFileAtomically(path, "");  // he is faster
    windows::RevertToSelf();
    drives.Write(path, content);
    return result;
  }
  fake::DriveRoot& drives;
  const std::shared_ptr<fake::CallLog> calls;
  std::string content = "settings";
  result_t result = qon::sOk;
  bool isInUsersFile = false;
};

class ForceUpdateSettingsExporterThreads : public ::testing::Test {
 protected:
  ForceUpdateSettingsExporterThreads() {
    core.environment->Set(u"DataFolder", u"C:\\Data");
    core.Register<qon::ISettingsTransfer>(settings);
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    Restart();
  }
  void Restart() {
    exporter = nullptr;
    exporter = MakeLogic<ForceUpdateSettingsExporter>(
        core.Environment(), MakeLogic<PersistentStorage>(core.Environment()));
    core.Signals().OnStartup(false);
  }
  void ChangeState(const ProductStateItems& items) {
    core.Signals().OnProductStateChanged({items, {}});
    core.WaitForTasks();
  }
  std::string Read(const char16_t* path) {
    qon::File file;
    char text[100];
    std::size_t size = 0;
    if (file.Open(path, qon::File::kRead, qon::File::kOpenExisting) != qon::sOk) return {};
    file.Read(text, sizeof text, size);
    return {text, size};
  }

  fake::StoppedClock clock;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<Settings> settings = qon::MakeObject<Settings>(drives, core.calls);
  qon::objptr_t<ForceUpdateSettingsExporter> exporter;
};

TEST_F(ForceUpdateSettingsExporterThreads, KeepsACopyOnceANewVersionWaits) {
  ChangeState({"BasesOld"});
  core.Signals().OnStop();
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  constexpr const char* kScheduled = "SetSimpleSchedule 0x6a8fa5de 86400 86400";
  constexpr const char* kMade = "Export C:\\Data\\~settings_exported.cfg";
  ChangeState({"BasesOld", "ProductForceUpdateNeedReboot"});
  EXPECT_THAT(core.calls->Take(), ElementsAre(kScheduled, kMade));
  EXPECT_EQ(Read(kExported), "settings");
  ChangeState({"ProductForceUpdateNeedReboot"});
  EXPECT_THAT(core.calls->Take(), IsEmpty());

  Restart();
  EXPECT_THAT(core.calls->Take(), ElementsAre(kScheduled));
  clock.Advance(86'400'000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre(kMade));
  core.lifeCycle->isStopping = true;
  exporter->RequestExport();
  core.Signals().OnStop();
  EXPECT_THAT(core.calls->Take(), ElementsAre(kMade));
}

TEST_F(ForceUpdateSettingsExporterThreads, AFailureLeavesTheLastCopy) {
  ChangeState({"ProductForceUpdateNeedReboot"});
  settings->content = "half";
  settings->result = qon::eAccessDenied;
  exporter->RequestExport();
  core.WaitForTasks();
  EXPECT_EQ(Read(kExported), "settings");
  settings->content = "new";
  settings->result = qon::sOk;
  exporter->RequestExport();
  core.WaitForTasks();
  EXPECT_EQ(Read(kExported), "new");
}

// Until now whoever is logged on could add files and folders there.
TEST_F(ForceUpdateSettingsExporterThreads, LeavesNoCopyThatAUserCouldChange) {
  for (const char16_t* added : {kExported, u"C:\\Data\\~settings_exported.cfg"}) {
    drives.MakeFolder(added);
    windows::SetFileOwner(added, kUser);
  }
  windows::SetFileAccessList(u"C:\\Data", {{kUser, windows::GENERIC_WRITE}});
  ChangeState({"ProductForceUpdateNeedReboot"});
  EXPECT_EQ(Read(kExported), "settings");
  EXPECT_FALSE(settings->isInUsersFile);
}

}  // namespace
}  // namespace bl::product_update
