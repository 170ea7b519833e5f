#include "msp_watcher.h"

#include <gmock/gmock.h>

#include "platform/tessel/crypto_helper.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/msi.h"
#include "qon/utf.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

struct Crypto final : tessel::ICryptoHelper {
  qon::result_t CheckFileSignature(const tessel::FileSignatureCheckRequest& request,
                                   tessel::FileSignatureCheckResult& result) override {
    result.trust = request.target.path == untrusted ? 0x800B0100 : 0;
    return qon::sOk;
  }
  std::u16string untrusted;
};

std::u16string CodeOf(char16_t name) {
  std::u16string code(38, name);
  code.front() = u'{';
  code.back() = u'}';
  return code;
}

class MspWatcherThreads : public ::testing::Test {
 protected:
  MspWatcherThreads() {
    machine->processes.at(0).imagePath = u"C:\\Product\\service.exe";
    drives.MakeFolder(u"C:\\Product");
    core.environment->Set(u"ProductCode", u"{product}");
    core.tasks.AddService("CryptoHelperService", &crypto);
  }

  static std::u16string PathOf(char16_t name) {
    return std::u16string(u"C:\\Product\\") + name + u".msp";
  }
  void AddPatch(char16_t name, const std::string& sequence, const std::string& revision = {}) {
    const std::string code = revision.empty() ? qon::ToUtf8(CodeOf(name)) + "{more}" : revision;
    drives.Write(PathOf(name), "");
    EXPECT_EQ(fake::QueryDatabase(PathOf(name),
                                  "CREATE TABLE SummaryInformation (Id INTEGER, Value TEXT);"
                                  "CREATE TABLE MsiPatchSequence (ProductCode TEXT, Sequence TEXT);"
                                  "INSERT INTO SummaryInformation VALUES (9,'" +
                                      code +
                                      "');"
                                      "INSERT INTO MsiPatchSequence VALUES ('{product}','" +
                                      sequence + "')"),
              "");
  }
  // The names of the installed patches, in their order.
  std::string Install() {
    machine.calls->Take();
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
    std::string names;
    for (const std::string& call : machine.calls->Take()) {
      if (call.starts_with("MsiApplyPatch C:\\Product\\")) names += call[25];
    }
    return names;
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  Crypto crypto;
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  const qon::objptr_t<MspWatcher> watcher = MakeLogic<MspWatcher>(core.Environment(), storage);
};

TEST_F(MspWatcherThreads, InstallsWhatComesAfterTheLastInstalledPatch) {
  EXPECT_EQ(Install(), "");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("No msp files found"));
  AddPatch(u'a', "1.10");
  AddPatch(u'b', "1.2.0");
  AddPatch(u'c', "1.2");
  AddPatch(u'd', "1.1");
  EXPECT_EQ(Install(), "dcba");
  EXPECT_EQ(machine->Part<fake::Msi>().uiLevel, 5u);

  machine->Part<fake::Msi>().installed[CodeOf(u'c')] = u"C:\\Windows\\Installer\\c.msp";
  EXPECT_EQ(Install(), "ba");
  const auto exclude = OpenPersistentValue<std::u16string>(storage, "", "ExcludePatches", u"");
  SetPersistentValue(exclude, CodeOf(u'a') + CodeOf(u'B'));
  EXPECT_EQ(Install(), "b");
  SetPersistentValue(exclude, CodeOf(u'a') + CodeOf(u'b'));
  EXPECT_EQ(Install(), "");
}

TEST_F(MspWatcherThreads, InstallsNothingWithoutASignature) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  AddPatch(u'c', "3");
  const struct {
    char16_t untrusted;
    const char* installed;
  } cases[] = {{u'a', "bc"}, {u'b', "c"}, {u'c', ""}};
  for (const auto& c : cases) {
    crypto.untrusted = PathOf(c.untrusted);
    EXPECT_EQ(Install(), c.installed);
  }
}

TEST_F(MspWatcherThreads, OnePackageThatCannotBeReadEndsTheRun) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2", "{short}");
  EXPECT_EQ(Install(), "");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Invalid RevisionNumber \"{short}\" for "));
  AddPatch(u'b', "");
  EXPECT_EQ(Install(), "");
  drives.Write(PathOf(u'b'), "no package at all");
  EXPECT_EQ(Install(), "");
}

TEST_F(MspWatcherThreads, AFailureLeavesTheRestForLater) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  machine->Part<fake::Msi>().applyError = 1603;
  EXPECT_EQ(Install(), "a");
}

TEST_F(MspWatcherThreads, LooksAgainAfterEachUpdateUntilTheProductStops) {
  AddPatch(u'a', "1");
  machine.calls->Take();
  tessel::cProfileBase task;
  task.name = tessel::profile::kUpdater;
  const auto countAfter = [&](std::uint32_t state) {
    task.state = static_cast<decltype(task.state)>(state);
    core.Signals().OnTaskStateChanged(task);
    core.WaitForTasks();
    return machine.calls->Take().size();
  };
  EXPECT_EQ(countAfter(0x40), 0u);
  EXPECT_EQ(countAfter(tessel::kTaskCompleted), 1u);
  core.Signals().OnStop();
  EXPECT_EQ(countAfter(tessel::kTaskCompleted), 0u);
}

}  // namespace
}  // namespace bl
