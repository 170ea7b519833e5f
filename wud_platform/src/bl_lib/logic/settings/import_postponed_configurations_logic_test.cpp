#include "import_postponed_configurations_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/product/configuration_installer.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/file_names.h"
#include "platform/testing/machine.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"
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
  qon::objptr_t<ImportPostponedConfigurationsLogic> MakeImporter() {
    return MakeLogic<ImportPostponedConfigurationsLogic>(core.Environment(), storage);
  }
  // What a new start of the product installs.
  std::vector<std::u16string> ImportAnew() {
    installer->installed.clear();
    const auto next = MakeImporter();
    next->StartImport();
    core.WaitForTasks();
    return installer->installed;
  }
  bool Exists(const std::u16string& name) {
    return qon::filesystem::CheckExists(kFolder + name) == qon::sOk;
  }

  const std::u16string kFolder = u"C:\\Data\\PostponedAddConfiguration\\";
  fake::StoppedClock clock;
  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<FakeInstaller> installer = qon::MakeObject<FakeInstaller>();
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<ImportPostponedConfigurationsLogic> importer = MakeImporter();
};

TEST_F(PostponedConfigurations, StayOnlyWhileTheyMayStillBeInstalled) {
  for (const char16_t* name : {u"good\\a.xml", u"rejected\\a.xml", u"failed\\a.xml", u"file"}) {
    drives.Write(kFolder + name, "content");
  }
  installer->onInstall = [this] {
    drives.Write(kFolder + installer->installed.back() + u"\\installer.log", "done");
  };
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
  const Sid user = machine->sessions[0].user, users = *ConvertStringSidToSid(kUsers),
            administrators = *ConvertStringSidToSid(kAdministrators);
  // As below "C:\\ProgramData": anybody may add files.
  drives.MakeFolder(u"C:\\Data");
  SetFileAccessList(u"C:\\Data", {{users, 0x116, CONTAINER_INHERIT_ACE}});
  const auto own = [&](const char16_t* path) { SetFileOwner(kFolder + path, user); };
  const auto open = [&](const char16_t* path, std::uint8_t flags) {
    SetFileAccessList(kFolder + path, {{user, GENERIC_WRITE, flags}});
  };
  const struct {
    const char16_t* name;
    std::function<void()> change;
    bool isTaken;
  } kCases[] = {
      {u"a system's", [] {}, true},
      {u"administrators'", [&] { SetFileOwner(kFolder + u"administrators'", administrators); },
       true},
      {u"opened by its own list", [&] { open(u"opened by its own list", 0); }, true},
      {u"a user's", [&] { own(u"a user's"); }, false},
      {u"with a user's file", [&] { own(u"with a user's file\\below\\a.xml"); }, false},
      {u"with a user's folder", [&] { own(u"with a user's folder\\below"); }, false},
      {u"with an open file", [&] { open(u"with an open file\\below\\a.xml", 0); }, false},
      {u"with an open folder", [&] { open(u"with an open folder\\below", 0); }, true},
      {u"with files that were open",
       [&] {
         open(u"with files that were open", OBJECT_INHERIT_ACE);
         drives.Write(kFolder + u"with files that were open\\b.xml", "content");
       },
       false},
      {u"with a link", [&] { drives.Link(kFolder + u"with a link\\b.xml", u"C:\\b.xml"); }, false},
  };
  for (const auto& [name, change, isTaken] : kCases) {
    drives.Write(kFolder + name + u"\\below\\a.xml", "content");
    change();
  }
  // What is held back today is not open to be changed until tomorrow.
  installer->onInstall = [&] {
    ImpersonateLoggedOnUser({.user = user});
    File added;
    EXPECT_FALSE(added.Open(kFolder + installer->installed.back() + u"\\b.xml", GENERIC_WRITE, 0,
                            CREATE_NEW));
    RevertToSelf();
  };
  ImportAnew();
  for (const auto& [name, change, isTaken] : kCases) {
    EXPECT_EQ(std::ranges::count(installer->installed, name), isTaken) << qon::ToUtf8(name);
    EXPECT_EQ(Exists(name), !isTaken) << qon::ToUtf8(name);
  }

  drives.MakeFolder(kFolder + u"new");
  SetFileOwner(kFolder, user);
  EXPECT_THAT(ImportAnew(), IsEmpty());
  SetFileOwner(kFolder, administrators);
  EXPECT_THAT(ImportAnew(), ElementsAre(u"new"));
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

  drives.Write(kFolder + u"good.installed", "");  // as older versions have left it
  drives.Write(kFolder + u"good\\a.xml", "content");
  EXPECT_THAT(ImportAnew(), IsEmpty());
  EXPECT_FALSE(Exists(u"good"));
}

TEST_F(PostponedConfigurations, GiveWayToNewerOnesOfTheirName) {
  const std::u16string file = kFolder + u"good\\a.xml";
  for (const bool isInTime : {true, false}) {
    drives.Write(file, "old");
    windows::File reader;
    ASSERT_TRUE(
        reader.Open(file, windows::GENERIC_READ, windows::FILE_SHARE_READ, windows::OPEN_EXISTING));
    const auto former = MakeImporter();
    former->StartImport();
    core.WaitForTasks();
    reader.Close();
    if (isInTime) {
      clock.Advance(1000);
      EXPECT_FALSE(Exists(u"good"));
    }
    drives.MakeFolder(kFolder + u"good");
    windows::File writer;
    ASSERT_TRUE(writer.Open(file, windows::GENERIC_WRITE,
                            windows::FILE_SHARE_READ | windows::FILE_SHARE_DELETE,
                            windows::CREATE_ALWAYS));
    writer.Write("newer", 5);
    clock.Advance(600'000);
    writer.Close();
    EXPECT_THAT(ImportAnew(), ElementsAre(u"good"));
    EXPECT_THAT(fake::FileNames(kFolder + u"*"), IsEmpty());
  }
}

TEST_F(PostponedConfigurations, OutliveAScannerThatHoldsAFile) {
  drives.Write(kFolder + u"good\\below\\a.xml", "content");
  windows::File scanner;
  ASSERT_TRUE(scanner.Open(kFolder + u"good\\below\\a.xml", windows::GENERIC_READ, 0,
                           windows::OPEN_EXISTING));
  EXPECT_THAT(ImportAnew(), IsEmpty());
  importer->StartImport();
  core.WaitForTasks();
  scanner.Close();
  clock.Advance(1000);
  EXPECT_THAT(installer->installed, ElementsAre(u"good"));
  EXPECT_FALSE(Exists(u"good"));
}

// They belong on top of these.
TEST_F(PostponedConfigurations, WaitForTheSettingsOfAnOlderVersion) {
  const auto due = OpenPersistentValue<std::uint64_t>(storage, "", kDueSettings, 0);
  SetPersistentValue(due, std::uint64_t{1});
  drives.Write(kFolder + u"good\\a.xml", "content");
  importer->StartImport();
  core.WaitForTasks();
  EXPECT_THAT(installer->installed, IsEmpty());
  EXPECT_EQ(listener->finished, 1) << "nobody waits for it";
  SetPersistentValue(due, std::uint64_t{0});
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_THAT(installer->installed, ElementsAre(u"good"));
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
