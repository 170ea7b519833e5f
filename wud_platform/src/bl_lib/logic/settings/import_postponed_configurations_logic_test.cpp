#include "import_postponed_configurations_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/product/configuration_installer.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/file_names.h"
#include "platform/testing/machine.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

struct FakeInstaller final : qon::Object<product::IConfigurationInstaller> {
  result_t Install(const std::u16string& folder, std::uint32_t mode) override {
    EXPECT_EQ(mode, 1u);
    const std::u16string name = folder.substr(folder.rfind(u'\\') + 1);
    installed.push_back(name);
    if (onInstall) onInstall();
    return name == u"rejected" ? eRejected : name == u"failed" ? qon::eNoInterface : qon::sOk;
  }
  std::vector<std::u16string> installed;
  std::function<void()> onInstall;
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
  // What a new start of the product installs.
  std::vector<std::u16string> ImportAnew() {
    installer->installed.clear();
    const auto next = MakeLogic<ImportPostponedConfigurationsLogic>(core.Environment());
    next->StartImport();
    core.WaitForTasks();
    return installer->installed;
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

TEST_F(PostponedConfigurations, AreTakenFromNobodyButTheSystem) {
  using namespace windows;
  const Sid user = machine->sessions[0].user,
            administrators = *ConvertStringSidToSid(kAdministrators);
  for (const char16_t* name : {u"users", u"open", u"opened from above", u"administrators"}) {
    drives.Write(kFolder + name + u"\\a.xml", "content");
  }
  const AccessEntry readable{user, GENERIC_READ}, writable{*ConvertStringSidToSid(kUsers), 0x4, 8};
  SetFileOwner(kFolder + u"users", user);
  SetFileOwner(kFolder + u"administrators", administrators);
  SetFileAccessList(kFolder + u"open", {{administrators, GENERIC_ALL}, writable});
  SetFileAccessList(kFolder + u"administrators", {{administrators, GENERIC_ALL}, readable}, true);
  SetFileAccessList(kFolder, {{user, GENERIC_ALL, CONTAINER_INHERIT_ACE}});
  EXPECT_THAT(ImportAnew(), ElementsAre(u"administrators"));
  EXPECT_TRUE(Exists(u"users\\a.xml") && Exists(u"open\\a.xml"));

  SetFileAccessList(kFolder, {});
  SetFileOwner(kFolder, user);
  EXPECT_THAT(ImportAnew(), IsEmpty());
  SetFileOwner(kFolder, administrators);
  EXPECT_THAT(ImportAnew(), ElementsAre(u"opened from above"));
}

// Their folder would lead to others, which would be installed and removed.
TEST_F(PostponedConfigurations, AreNotFoundThroughALink) {
  drives.MakeFolder(u"C:\\Windows\\System32");
  drives.Link(u"C:\\Data\\PostponedAddConfiguration", u"C:\\Windows");
  EXPECT_THAT(ImportAnew(), IsEmpty());
}

TEST_F(PostponedConfigurations, AreInstalledOnceThoughTheirFolderStays) {
  drives.Write(kFolder + u"good\\a.xml", "content");
  {
    windows::File reader;
    ASSERT_TRUE(reader.Open(kFolder + u"good\\a.xml", windows::GENERIC_READ,
                            windows::FILE_SHARE_READ, windows::OPEN_EXISTING));
    EXPECT_THAT(ImportAnew(), ElementsAre(u"good"));
    EXPECT_THAT(ImportAnew(), IsEmpty());
    EXPECT_TRUE(Exists(u"good\\a.xml"));
  }
  EXPECT_THAT(ImportAnew(), IsEmpty());
  EXPECT_THAT(fake::FileNames(kFolder + u"*"), IsEmpty());

  drives.Write(kFolder + u"good.installed", "");
  ImportAnew();  // whoever removed the folder has left the mark
  drives.Write(kFolder + u"good\\a.xml", "content");
  EXPECT_THAT(ImportAnew(), ElementsAre(u"good"));
}

TEST_F(PostponedConfigurations, DoNotHoldUpTheStop) {
  for (const char16_t* name : {u"1", u"2", u"3"}) drives.MakeFolder(kFolder + name);
  installer->onInstall = [&] { core.lifeCycle->isStopping = true; };
  importer->StartImport();
  core.WaitForTasks();
  EXPECT_EQ(installer->installed.size(), 1u);
  EXPECT_EQ(listener->finished, 1);
  core.lifeCycle->isStopping = false;
  installer->onInstall = nullptr;
  EXPECT_EQ(ImportAnew().size(), 2u);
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
