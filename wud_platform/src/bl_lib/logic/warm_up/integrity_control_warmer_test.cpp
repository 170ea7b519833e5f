#include "integrity_control_warmer.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/module_info.h"
#include "platform/windows/registry.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

const std::string kProgram =
    "MZ" + std::string(58, ' ') + std::string("\x40\0\0\0PE\0\0 and more", 17);

struct IntegrityControlWarmerTest : ::testing::Test {
  void Start() {
    warmer = MakeLogic<IntegrityControlWarmer>(core.Environment(), storage);
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
  }
  void InstallBrowser(const char16_t* path) {
    windows::RegistryKey key;
    ASSERT_EQ(key.Create(windows::HKEY_CLASSES_ROOT, u"FirefoxHTML\\shell\\open\\command",
                         windows::KEY_ALL_ACCESS),
              0u);
    ASSERT_EQ(key.SetValue(u"", windows::RegistryValue::Text(path)), 0u);
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  fake::ModuleInfo& info = core.Get<fake::ModuleInfo>();
  const qon::objptr_t<IPersistentStorage> storage =
      MakeLogic<PersistentStorage>(core.Environment());
  qon::objptr_t<IntegrityControlWarmer> warmer;
};

TEST_F(IntegrityControlWarmerTest, WarmsUpEachFileOfThePatternsOnce) {
  drives.Write(u"C:\\App\\v1\\bin\\a.exe", kProgram);
  drives.Write(u"C:\\App\\v2\\bin\\a.exe", "MZ");
  drives.Write(u"C:\\App\\other\\bin\\a.exe", kProgram);
  info.SetPatterns({u"C:\\App\\V1\\bin\\a.exe", u"C:\\App\\v?\\bin\\*.exe", u"C:\\missing",
                    u"%Unknown%\\x", u"C:\\none\\*"});
  Start();
  EXPECT_THAT(info.TakeFiles(),
              ElementsAre(u"c:\\app\\v1\\bin\\a.exe", u"c:\\app\\v2\\bin\\a.exe"));
  EXPECT_EQ(info.CountRequests(), 1);

  Start();
  EXPECT_THAT(info.TakeFiles(), IsEmpty());
  core.Signals().OnPostOsUpgrade();
  info.Sign(u"c:\\app\\v1\\bin\\a.exe");
  Start();
  EXPECT_EQ(info.TakeFiles().size(), 2);
  EXPECT_EQ(info.CountRequests(), 1);
}

TEST_F(IntegrityControlWarmerTest, WalksTheDrivesOfBrowsersThroughLinksWithoutEnd) {
  drives.Write(u"D:\\a\\1", "");
  drives.Write(u"D:\\b\\2", "");
  drives.Link(u"D:\\a\\b", u"D:\\b");
  drives.Link(u"D:\\a\\up", u"D:\\");
  drives.Link(u"D:\\b\\a", u"D:\\a");
  drives.Link(u"D:\\b\\self", u"D:\\b");
  InstallBrowser(u"D:\\Firefox\\firefox.exe");
  Start();
  const auto files = info.TakeFiles();
  EXPECT_THAT(files, ::testing::IsSupersetOf({u"d:\\a\\1", u"d:\\b\\2", u"d:\\a\\up"}));
  EXPECT_LT(files.size(), 12);
}

// Another file system is another drive.
TEST_F(IntegrityControlWarmerTest, WarmsUpEachFileOfOtherDrivesOnceHoweverManyLinksLeadThere) {
  std::string other = "/dev/shm/drive.XXXXXX";
  ASSERT_TRUE(mkdtemp(other.data()));
  std::filesystem::create_directories(other + "/a/b/c");
  for (const char* file : {"/1", "/a/2", "/a/b/3", "/a/b/c/4"}) std::ofstream(other + file);
  std::filesystem::create_symlink(other, other + "/a/up");
  drives.LinkNative(u"D:\\d\\inner", other + "/a/b");
  drives.LinkNative(u"D:\\d\\outer", other);
  for (const char16_t* file : {u"D:\\5", u"D:\\d\\6", u"D:\\e\\7", u"D:\\e\\f\\8"})
    drives.Write(file, "");
  InstallBrowser(u"D:\\Firefox\\firefox.exe");
  Start();
  std::filesystem::remove_all(other);
  std::u16string names;
  for (const std::u16string& file : info.TakeFiles()) {
    if (file.back() >= u'1' && file.back() <= u'8') names += file.back();
  }
  std::ranges::sort(names);
  EXPECT_EQ(names, u"12345678");
}

TEST_F(IntegrityControlWarmerTest, BeginsNothingThatItCouldNotComplete) {
  drives.Write(u"D:\\a", "");
  InstallBrowser(u"D:\\Firefox\\firefox.exe");
  core.Remove<product::IWarmupFilePatterns>();
  Start();
  EXPECT_THAT(info.TakeFiles(), IsEmpty());
}

// Another message about the delayed start comes while the list is made.
struct InterruptedPatterns final : qon::Object<product::IWarmupFilePatterns> {
  explicit InterruptedPatterns(SignalHub& signals) : signals(signals) {}
  result_t GetPatterns(std::vector<std::u16string>&) override {
    if (++calls == 1) signals.OnStartupDelayed();
    return qon::eLocked;
  }
  SignalHub& signals;
  std::atomic<int> calls{0};
};

TEST_F(IntegrityControlWarmerTest, RunsOnceAtATime) {
  const auto patterns = qon::MakeObject<InterruptedPatterns>(core.Signals());
  core.Register<product::IWarmupFilePatterns>(patterns);
  Start();
  EXPECT_EQ(patterns->calls, 1);
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  EXPECT_EQ(patterns->calls, 2) << "the first run has failed";
}

// The product is stopped while the first list is made.
struct LastPatterns final : qon::Object<product::IWarmupFilePatterns> {
  explicit LastPatterns(SignalHub& signals) : signals(signals) {}
  result_t GetPatterns(std::vector<std::u16string>& patterns) override {
    if (!std::exchange(isStopped, true)) signals.OnStop();
    patterns = {u"C:\\a"};
    return qon::sOk;
  }
  SignalHub& signals;
  bool isStopped = false;
};

TEST_F(IntegrityControlWarmerTest, BeginsAnewAfterTheProductsStop) {
  drives.Write(u"C:\\a", "");
  core.Register<product::IWarmupFilePatterns>(qon::MakeObject<LastPatterns>(core.Signals()));
  core.lifeCycle->isStopping = true;
  Start();
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Warming up cancelled: Service is stopping"));
  core.lifeCycle->isStopping = false;
  Start();
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Warming up was interrupted."));
  EXPECT_THAT(info.TakeFiles(), IsEmpty());
  Start();
  EXPECT_THAT(info.TakeFiles(), ElementsAre(u"c:\\a"));
}

}  // namespace
}  // namespace bl
