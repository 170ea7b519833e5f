#include "import_postponed_configurations_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/product/configuration_installer.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::UnorderedElementsAre;

struct FakeInstaller final : qon::Object<product::IConfigurationInstaller> {
  result_t Install(const std::u16string& folder, std::uint32_t mode) override {
    EXPECT_EQ(mode, 1u);
    const std::u16string name = folder.substr(folder.rfind(u'\\') + 1);
    installed.push_back(name);
    return name == u"rejected" ? eRejected : name == u"failed" ? qon::eNoInterface : qon::sOk;
  }
  std::vector<std::u16string> installed;
};

struct Listener final : qon::Object<IPostponedConfigurationsEvents> {
  result_t OnImportFinished() override { return ++finished, qon::sOk; }
  int finished = 0;
};

struct PostponedConfigurations : testing::Test {
  PostponedConfigurations() {
    core.environment->Set(u"DataRoot", u"C:\\Data");
    core.Register<product::IConfigurationInstaller>(installer);
    importer->Subscribe(listener.Get());
  }
  bool Exists(const std::u16string& name) {
    return qon::filesystem::CheckExists(kFolder + name) == qon::sOk;
  }

  const std::u16string kFolder = u"C:\\Data\\PostponedAddConfiguration\\";
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<FakeInstaller> installer = qon::MakeObject<FakeInstaller>();
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<ImportPostponedConfigurationsLogic> importer =
      MakeLogic<ImportPostponedConfigurationsLogic>(core.Environment());
};

TEST_F(PostponedConfigurations, StayOnlyWhileTheyMayStillBeInstalled) {
  for (const char16_t* name : {u"good\\a.xml", u"rejected\\a.xml", u"failed\\a.xml", u"file"}) {
    drives.Write(kFolder + name, "content");
  }
  drives.Write(u"C:\\Elsewhere\\a.xml", "content");
  drives.Link(kFolder + u"link", u"C:\\Elsewhere");
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  EXPECT_THAT(installer->installed, UnorderedElementsAre(u"good", u"rejected", u"failed"));
  EXPECT_FALSE(Exists(u"good"));
  EXPECT_FALSE(Exists(u"rejected"));
  EXPECT_TRUE(Exists(u"failed"));
  EXPECT_TRUE(Exists(u"file"));
  EXPECT_TRUE(Exists(u"link"));
  EXPECT_EQ(listener->finished, 1);

  EXPECT_EQ(importer->StartImport(), qon::sOk);
  core.WaitForTasks();
  EXPECT_EQ(listener->finished, 1);
}

TEST_F(PostponedConfigurations, WithoutAFolderOrAnInstallerTheImportStillEnds) {
  core.Remove<product::IConfigurationInstaller>();
  drives.MakeFolder(kFolder + u"good");
  importer->StartImport();
  core.WaitForTasks();
  EXPECT_TRUE(Exists(u"good"));
  EXPECT_EQ(listener->finished, 1);
}

}  // namespace
}  // namespace bl
