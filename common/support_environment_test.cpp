/*
 * Tries SupportEnvironment on a fake machine whose registry, folders and file errors each test
 * sets up. The fake drives are real directories underneath, which lets the tests look at the same
 * files through native calls. The clock stands still, so the times in file names can be written
 * out in full.
 */
#include "common/support_environment.h"

#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"
#include "qon/number_text.h"

namespace bl {
namespace {

using windows::RegistryValue;

class SupportEnvironmentTest : public ::testing::Test {
 protected:
  // Trace file names carry local time; with UTC it doesn't depend on where the test runs.
  SupportEnvironmentTest() { machine->timeZone = "UTC"; }

  void Set(const std::u16string& key, const std::u16string& name, const RegistryValue& value) {
    windows::RegistryKey opened;
    opened.Create(windows::HKEY_LOCAL_MACHINE, u"Software\\Product\\" + key);
    opened.SetValue(name, value);
  }
  void Set(const std::u16string& key, const std::u16string& name, const std::u16string& text) {
    Set(key, name, RegistryValue::Text(text));
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  fake::StoppedClock clock;
  // Both read the same root and differ only in the default, which shows when the registry decides
  // and when the default does.
  const SupportEnvironment environment{u"Software\\Product", false};
  const SupportEnvironment plain{u"Software\\Product", true};
};

TEST_F(SupportEnvironmentTest, KnowsWhetherToEncrypt) {
  EXPECT_TRUE(environment.IsSupportInfoEncrypted());
  EXPECT_FALSE(plain.IsSupportInfoEncrypted());
  // Now the key exists but the value doesn't, and the default must still decide.
  Set(u"environment", u"Other", u"");
  EXPECT_FALSE(plain.IsSupportInfoEncrypted());
  Set(u"environment", u"EncryptSupportInfo", u"1");
  EXPECT_TRUE(plain.IsSupportInfoEncrypted());
  Set(u"environment", u"EncryptSupportInfo", u"0");
  EXPECT_FALSE(environment.IsSupportInfoEncrypted());
  // A number is not the text "0", so even a zero counts as yes.
  Set(u"environment", u"EncryptSupportInfo", RegistryValue::Dword(0));
  EXPECT_TRUE(plain.IsSupportInfoEncrypted());
}

TEST_F(SupportEnvironmentTest, TakesTheFirstTraceFolderThatCanBeWrittenTo) {
  // An empty path takes this candidate out, and with nothing in the registry the temporary folder
  // is next.
  machine->folders[windows::CSIDL_COMMON_APPDATA] = u"";
  drives.MakeFolder(u"C:\\Windows\\Temp");
  EXPECT_EQ(environment.GetTraceRoot(), u"C:\\Windows\\Temp");
  // Without the entry the machine names C:\ProgramData again, which comes before the temporary
  // folder.
  machine->folders.clear();
  drives.MakeFolder(u"C:\\ProgramData\\Morvath Lab");
  EXPECT_EQ(environment.GetTraceRoot(), u"C:\\ProgramData\\Morvath Lab");
  drives.MakeFolder(u"D:\\Data");
  Set(u"environment", u"DataRoot", u"D:\\Data");
  EXPECT_EQ(environment.GetTraceRoot(), u"D:\\Data");
  Set(u"environment", u"TraceRoot", u"D:\\Missing");  // nobody asks for the other one then
  EXPECT_EQ(environment.GetTraceRoot(), u"C:\\ProgramData\\Morvath Lab");

  // The errors hold for what lies below these folders too, so only C:\Temp is left.
  machine->fileErrors[u"C:\\ProgramData"] = windows::ERROR_ACCESS_DENIED;
  machine->fileErrors[u"C:\\Windows"] = windows::ERROR_DISK_FULL;
  EXPECT_EQ(environment.GetTraceRoot(), u"C:\\Temp");
  // The probe file must be gone after the trial.
  EXPECT_TRUE(std::filesystem::is_empty(windows::NativePath(u"C:\\Temp")));
  machine->fileErrors[u"C:\\Temp"] = windows::ERROR_ACCESS_DENIED;
  EXPECT_EQ(environment.GetTraceRoot(), u"");
  EXPECT_EQ(environment.MakeTraceFileName(u"comp", u"log"), u"");
}

using SupportEnvironmentThreads = SupportEnvironmentTest;

// Whoever may change the folder puts a link in the place of each file that he sees there.
TEST_F(SupportEnvironmentThreads, WritesThroughNoLinkToTryAFolder) {
  drives.MakeFolder(u"C:\\Traces");
  drives.Write(u"C:\\Windows\\foreign", "foreign");
  Set(u"environment", u"TraceRoot", u"C:\\Traces");
  const std::string folder = windows::NativePath(u"C:\\Traces") + '/';
  // Reading must not block: after the last event the thread would wait for ever, and the join
  // below with it.
  const int watch = inotify_init1(IN_NONBLOCK);
  inotify_add_watch(watch, folder.c_str(), IN_CREATE);
  std::atomic<bool> isOver{false};
  std::thread other([&] {
    // The bytes are read as an inotify_event, so the buffer needs its alignment.
    alignas(inotify_event) char event[4096];
    while (!isOver) {
      if (read(watch, event, sizeof event) <= 0) continue;
      const std::string file = folder + reinterpret_cast<inotify_event*>(event)->name;
      // The probe may be deleted before the thread gets to it. An exception here would end the
      // whole process, so errors go into a code that nobody reads.
      std::error_code error;
      std::filesystem::remove(file, error);
      std::filesystem::create_symlink(windows::NativePath(u"C:\\Windows\\foreign"), file, error);
    }
  });
  // Whether the link is in place in time is a matter of chance, hence many rounds. What they
  // return doesn't matter.
  for (int i = 0; i < 1000; ++i) environment.GetTraceRoot();
  isOver = true;
  // The thread must have ended before the descriptor that it reads from is closed.
  other.join();
  close(watch);
  // Reopening the probe by its path for writing could have emptied this file through the link.
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Windows\\foreign"), "foreign");
}

TEST_F(SupportEnvironmentTest, NamesTraceFilesByProductAndTime) {
  // The number differs from run to run, so the expected text is built from it.
  std::u16string process;
  qon::AppendNumber(process, windows::GetCurrentProcessId(), {.width = 3, .fill = u'0'});
  const auto nameFor = [&](const std::u16string& type, bool withoutTime = true) {
    Set(u"environment", u"ProductType", type);
    return environment.MakeTraceFileName(u"comp", u"log", withoutTime);
  };
  drives.MakeFolder(u"D:\\Data");
  // The backslash at the end must not appear twice in the names below.
  Set(u"environment", u"TraceRoot", u"D:\\Data\\");
  // "Mire" is one of the editions, and without a version the numbers are zeros.
  EXPECT_EQ(nameFor(u"Mire"), u"D:\\Data\\QIV.0.0.0.0_" + process + u".comp.log");
  Set(u"environment", u"ProductVersion", u"15.0.2.361");
  EXPECT_EQ(nameFor(u"abc"), u"D:\\Data\\ABC.15.0.2.361_" + process + u".comp.log");
  Set(u"Data", u"ProductHotfix", u"acb");
  // An empty type also gives "QIV", and "c" is the greatest letter of "acb".
  EXPECT_EQ(nameFor(u"", false),
            u"D:\\Data\\QIV.15.0.2.361c_03.07_09.05_" + process + u".comp.log");

  SupportEnvironment::ProductVersion version;
  EXPECT_FALSE(SupportEnvironment(u"Software\\Other", false).GetProductVersion(version));
  for (const char16_t* text : {u"16.beta", u"16..2"}) {
    Set(u"environment", u"ProductVersion", text);
    EXPECT_TRUE(environment.GetProductVersion(version));
    EXPECT_EQ(version.numbers, (std::array{16, 0, 0, 0}));
  }
}

}  // namespace
}  // namespace bl
