/*
 * Drives the watcher by signals against a fake machine, drive and installer, and judges it by
 * which patches reached MsiApplyPatch and in what order. A test writes packages with AddPatch,
 * sets what the installer answers, and calls Install, which fires the delayed startup, waits for
 * the tasks and returns one letter for each patch that was applied. The fake does not mark a patch
 * as installed by itself, so the same one comes up again in the next run until the test adds it to
 * the installed ones.
 */
#include "msp_watcher.h"

#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "platform/tessel/crypto_helper.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/msi.h"
#include "platform/windows/file.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/reboot_manager.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

struct Crypto final : tessel::ICryptoHelper {
  qon::result_t CheckFileSignature(const tessel::FileSignatureCheckRequest& request,
                                   tessel::FileSignatureCheckResult& result) override {
    // Succeeds without touching the result, so the verdict is whatever the caller has put there
    // before.
    if (!hasVerdict) return qon::sFalse;
    result.trust = request.target.path == untrusted ? 0x800B0100 : 0;
    return qon::sOk;
  }
  bool hasVerdict = true;
  std::u16string untrusted;
};

struct Restarts final : qon::Object<IRebootManager> {
  qon::result_t SetOsRebootTime(std::uint64_t) override { return ++requests, qon::sOk; }
  std::atomic<int> requests{0};
};

// 'a' gives a brace, 36 letters and a brace: the 38 characters that the watcher takes for a code.
std::u16string CodeOf(char16_t name) {
  std::u16string code(38, name);
  code.front() = u'{';
  code.back() = u'}';
  return code;
}

class MspWatcherThreads : public ::testing::Test {
 protected:
  MspWatcherThreads() {
    // The watcher searches the folder of this program, so the packages of PathOf must lie in the
    // same one.
    machine->processes.at(0).imagePath = u"C:\\Product\\service.exe";
    drives.MakeFolder(u"C:\\Product");
    core.environment->Set(u"ProductCode", u"{product}");
    core.tasks.AddService("CryptoHelperService", &crypto);
  }

  static std::u16string PathOf(char16_t name) {
    return std::u16string(u"C:\\Product\\") + name + u".msp";
  }
  void AddPatch(char16_t name, const std::string& sequence, const std::string& revision = {}) {
    // The text behind the code shows that only the first 38 characters count; the exclusions and
    // installed patches below are given without it.
    const std::string code = revision.empty() ? qon::ToUtf8(CodeOf(name)) + "{more}" : revision;
    fake::WritePatch(drives, PathOf(name), {code, "{product}", sequence});
  }
  // The names of the installed patches, in their order.
  std::string Install() {
    // Forgets the calls of earlier runs, which would otherwise show up in the names.
    machine.calls->Take();
    core.Signals().OnStartupDelayed();
    return TakeInstalled();
  }
  std::string TakeInstalled() {
    core.WaitForTasks();
    std::string names;
    for (const std::string& call : machine.calls->Take()) {
      // The prefix has 25 characters, so index 25 is the letter that PathOf has put into the file
      // name.
      if (call.starts_with("MsiApplyPatch C:\\Product\\")) names += call[25];
    }
    return names;
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  TestCore core;
  Crypto crypto;
  qon::objptr_t<IPersistentStorage> storage = MakeLogic<PersistentStorage>(core.Environment());
  // Declared last, so it is made after the core and the storage it uses, and destroyed before
  // them.
  qon::objptr_t<MspWatcher> watcher = MakeLogic<MspWatcher>(core.Environment(), storage);
};

TEST_F(MspWatcherThreads, InstallsWhatComesAfterTheLastInstalledPatch) {
  EXPECT_EQ(Install(), "");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("No msp files found"));
  AddPatch(u'a', "1.10");
  AddPatch(u'b', "1.2.0");
  AddPatch(u'c', "1.2");
  AddPatch(u'd', "1.1");
  // 1.1, 1.2, 1.2.0, 1.10: numbers and not text decide, and 1.2 comes before its longer form.
  EXPECT_EQ(Install(), "dcba");
  // The level was lowered for the installation and must be back at its former value.
  EXPECT_EQ(machine->Part<fake::Msi>().uiLevel, 5u);

  machine->Part<fake::Msi>().installed[CodeOf(u'c')] = u"C:\\Windows\\Installer\\c.msp";
  // c is installed, so d goes with it although d itself is not: it comes earlier in the order.
  EXPECT_EQ(Install(), "ba");
  const auto exclude = OpenPersistentValue<std::u16string>(storage, "", "ExcludePatches", u"");
  // The code with the capital B excludes nothing, because codes are compared exactly; b is still
  // installed.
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
  // A refused patch takes those before it along, which is why a is missing when only b is refused.
  for (const auto& c : cases) {
    crypto.untrusted = PathOf(c.untrusted);
    EXPECT_EQ(Install(), c.installed);
  }
  crypto.hasVerdict = false;
  EXPECT_EQ(Install(), "");
}

// All packages are read before the first is installed, so a fault in b keeps a from being
// installed too. The three faults are a code that is too short, an empty sequence and a file that
// is no database.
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

TEST_F(MspWatcherThreads, LeavesThePatchesOfTheFormerVersionAlone) {
  AddPatch(u'a', "2");
  AddPatch(u'b', "1");
  AddPatch(u'c', "3");
  core.environment->Set(u"ProductCode", u"{new product}");
  EXPECT_EQ(Install(), "");
  fake::WritePatch(drives, PathOf(u'b'), {qon::ToUtf8(CodeOf(u'b')), "{new product}", "1"});
  // a is installed and has the higher sequence, 2 against 1. If it counted although it belongs to
  // the other product, b would be dropped.
  machine->Part<fake::Msi>().installed[CodeOf(u'a')] = u"C:\\Windows\\Installer\\a.msp";
  EXPECT_EQ(Install(), "b");
}

TEST_F(MspWatcherThreads, MakesWayForANewVersion) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  std::atomic<bool> wasInstalling{false};
  // Runs while the installer has a in hand: the hold comes too late for a, but in time for b.
  machine->Part<fake::Msi>().whileApplying = [&] {
    wasInstalling = watcher->IsInstalling();
    watcher->HoldPatches(true);
  };
  EXPECT_EQ(Install(), "a") << "the new version waits for this one only";
  EXPECT_TRUE(wasInstalling);
  EXPECT_EQ(Install(), "");
  // The refused run has also set an end time, which must be cleared again when its job ends.
  EXPECT_FALSE(watcher->IsInstalling());
  watcher->HoldPatches(false);
  machine->Part<fake::Msi>().whileApplying = nullptr;
  EXPECT_EQ(Install(), "ab");
}

TEST_F(MspWatcherThreads, AFailureLeavesTheRestForLaterAndIsTriedDailyInTheEnd) {
  constexpr std::uint64_t kDay = 24 * 60 * 60 * 1000;
  fake::StoppedClock clock;
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  machine->Part<fake::Msi>().applyError = 1603;
  // b does not appear, as a fails before it. After three attempts the fourth and fifth run find
  // the limit reached within the same day.
  for (const char* installed : {"a", "a", "a", "", ""}) EXPECT_EQ(Install(), installed);
  // Exactly one day is enough, as only less than a day is refused; it allows one attempt and not
  // three.
  clock.Advance(kDay);
  for (const char* installed : {"a", ""}) EXPECT_EQ(Install(), installed);
  // The last attempt now lies in the future, and the unsigned difference is huge, so one attempt
  // is allowed at once.
  clock.SetTime(fake::StoppedClock::kDefaultTime);  // it was ahead
  for (const char* installed : {"a", ""}) EXPECT_EQ(Install(), installed);

  machine->Part<fake::Msi>().installed[CodeOf(u'a')] = u"C:\\Windows\\Installer\\a.msp";
  // Another patch starts with a count of its own, although a had used up its attempts.
  EXPECT_EQ(Install(), "b");
  machine->Part<fake::Msi>().applyError = 0;
  // Five runs are more than the three attempts allowed: success must have cleared the count.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(Install(), "b");
}

TEST_F(MspWatcherThreads, AsksForTheRestartThatAPatchNeeds) {
  const auto restarts = core.Provide<IRebootManager>(qon::MakeObject<Restarts>());
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  machine.calls->Take();
  EXPECT_EQ(Install(), "ab");
  EXPECT_EQ(restarts->requests, 0);
  // Both answers count as success, so b follows a, and the restart is asked for after each of the
  // two.
  for (const std::uint32_t answer : {3010, 1641}) {
    machine->Part<fake::Msi>().applyError = answer;
    restarts->requests = 0;
    EXPECT_EQ(Install(), "ab");
    EXPECT_EQ(restarts->requests, 2);
  }
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  EXPECT_THAT(
      machine.calls->Take(),
      ::testing::Contains("MsiApplyPatch C:\\Product\\a.msp EXTERNAL_UI=1 REBOOT=ReallySuppress"));
}

TEST_F(MspWatcherThreads, ABusyInstallerIsNoFaultOfThePatch) {
  AddPatch(u'a', "1");
  machine->Part<fake::Msi>().applyError = 1618;
  // More runs than failures allowed: a busy installer must not use up attempts.
  for (int i = 0; i < 5; ++i) EXPECT_EQ(Install(), "a");
  machine->Part<fake::Msi>().applyError = 1603;
  // All three attempts are still there, so the five busy runs have left the count at 0.
  for (const char* installed : {"a", "a", "a", ""}) EXPECT_EQ(Install(), installed);
}

TEST_F(MspWatcherThreads, NobodyExchangesAPackageThatWasChecked) {
  AddPatch(u'a', "1");
  bool isWritten = true, isDeleted = true;
  machine->Part<fake::Msi>().whileApplying = [&] {
    // The watcher's handle shares reading only, so a second one for writing is refused, as is the
    // deletion below.
    isWritten = windows::File().Open(PathOf(u'a'), windows::GENERIC_WRITE, windows::FILE_SHARE_READ,
                                     windows::OPEN_EXISTING);
    isDeleted = windows::DeleteFile(PathOf(u'a'));
  };
  EXPECT_EQ(Install(), "a");
  EXPECT_FALSE(isWritten);
  EXPECT_FALSE(isDeleted);
  // The link leads to a package that could be read, yet it ends the whole run, a included.
  drives.Link(PathOf(u'b'), PathOf(u'a'));  // it could lead elsewhere a moment later
  EXPECT_EQ(Install(), "");
}

TEST_F(MspWatcherThreads, BeginsNoPatchOnceTheProductStops) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  // Set while a is being applied: a runs to its end, and the check before b stops the loop.
  machine->Part<fake::Msi>().whileApplying = [this] { core.lifeCycle->isStopping = true; };
  EXPECT_EQ(Install(), "a");
}

// The installer stops the service, and goes on when it has stopped.
TEST_F(MspWatcherThreads, TheStopDoesNotWaitForTheInstaller) {
  AddPatch(u'a', "1");
  AddPatch(u'b', "2");
  std::latch isApplying(1), hasStopped(1);
  machine->Part<fake::Msi>().whileApplying = [&] {
    isApplying.count_down();
    hasStopped.wait();
  };
  core.Signals().OnStartupDelayed();
  isApplying.wait();
  core.lifeCycle->isStopping = true;
  core.Signals().OnStop();
  // The installer is still waiting for hasStopped here. If the stop waited for the installer,
  // neither would go on and the test would hang.
  qon::query_interface_cast<IStoppable>(core.Core()->GetService<IThreadPool>())->Stop();
  hasStopped.count_down();
  EXPECT_EQ(TakeInstalled(), "a");
}

// The installer stops the service and starts it anew; it may answer before that or long after.
TEST_F(MspWatcherThreads, TheNextServiceAsksForTheRestartThatAFormerPatchNeeds) {
  const auto restarts = core.Provide<IRebootManager>(qon::MakeObject<Restarts>());
  AddPatch(u'a', "1");
  machine->Part<fake::Msi>().applyError = 3010;
  // The former installer answers before the new service starts, after it has started, or before a
  // restart of the machine, which leaves nothing to ask for.
  const struct {
    bool answersBeforeTheStart, isMachineRestarted;
    int requests;
  } cases[] = {{true, false, 1}, {false, false, 1}, {true, true, 0}};
  for (const auto& c : cases) {
    fake::StoppedClock clock;
    std::promise<void> answers;
    machine->Part<fake::Msi>().whileApplying = [&] { core.Hang(answers.get_future().share()); };
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();  // until only the installer holds anything up
    // The component is gone while its task still waits for the installer; the task must store the
    // wish without it.
    watcher = nullptr;
    const auto answer = [&] {
      answers.set_value();
      core.WaitForTasks();
    };
    if (c.answersBeforeTheStart) answer();
    storage = MakeLogic<PersistentStorage>(core.Environment());
    watcher = MakeLogic<MspWatcher>(core.Environment(), storage);
    core.Signals().OnStartup(c.isMachineRestarted);
    if (!c.answersBeforeTheStart) answer();
    // Time is moved in steps, with a wait after each, so that the retries of the new service come
    // due one after the other.
    for (int minute = 0; minute < 60; ++minute) {
      clock.Advance(60'000);
      core.WaitForTasks();
    }
    // Reads the count and clears it for the next case in one step.
    EXPECT_EQ(restarts->requests.exchange(0), c.requests);
  }
}

TEST_F(MspWatcherThreads, LooksAgainAfterEachUpdateUntilTheProductStops) {
  AddPatch(u'a', "1");
  tessel::cProfileBase task;
  task.name = tessel::profile::kUpdater;
  const auto installedAfter = [&](std::uint32_t state) {
    task.state = static_cast<decltype(task.state)>(state);
    core.Signals().OnTaskStateChanged(task);
    return TakeInstalled();
  };
  // A state other than completed must not start a job.
  EXPECT_EQ(installedAfter(0x40), "");
  EXPECT_EQ(installedAfter(tessel::kTaskCompleted), "a");
  core.lifeCycle->isStopping = true;
  core.Signals().OnStop();
  EXPECT_EQ(installedAfter(tessel::kTaskCompleted), "");
}

}  // namespace
}  // namespace bl
