/*
 * Puts a shell script where the logic expects the tool and checks what SaveSystemInfo makes of its
 * output, its exit code and its refusal to end. The script gets the real command line, so the
 * arguments are tested along with the copying. After success and failure alike, no temporary file
 * may remain.
 */
#include "system_info_saver_logic.h"

#include <gmock/gmock.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/file_names.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/path.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;

constexpr const char16_t* kTarget = u"C:\\info.txt";

class SystemInfoSaver : public ::testing::Test {
 protected:
  SystemInfoSaver() {
    host.environment->Set(u"ProductRoot", u"C:\\Product");
    drives.MakeFolder(windows::GetTempPath());
  }
  // The tool runs where the test does. It gets the native folder, as it is no Windows program.
  void WriteTool(const std::string& commands) {
    // The name is cut out of the fourth argument, so the script depends on the order in which the
    // logic passes them.
    drives.Write(u"C:\\Product\\HostVitals.exe", "#!/bin/sh\nfolder='" +
                                                     windows::NativePath(windows::GetTempPath()) +
                                                     "'\nname=${4#/filename=}\n" + commands);
  }
  result_t Save(std::function<bool()> needToStop = {}) {
    return saver->SaveSystemInfo(kTarget, 2, needToStop);
  }
  std::vector<std::u16string> TemporaryFiles() const {
    return fake::FileNames(windows::GetTempPath() + u"*~sysinfo.txt");
  }

  fake::DriveRoot drives;
  TestEnvironment host;
  const qon::objptr_t<SystemInfoSaverLogic> saver =
      MakeLogic<SystemInfoSaverLogic>(host.Environment());
};

TEST_F(SystemInfoSaver, CopiesWhatTheToolHasWritten) {
  WriteTool("printf '%s|' \"$@\" > \"$folder/$name.txt\"\n");
  ASSERT_EQ(Save(), qon::sOk) << host.tracer->Text();
  // Each argument is followed by a bar. The pattern for /path demands a last character other than
  // a backslash, and /l=2 is the kind that Save passes.
  EXPECT_THAT(windows::ReadWholeFile(kTarget).value_or(""),
              MatchesRegex("/nozip\\|/qn\\|/quiet\\|/filename=\\{[0-9A-F-]{36}\\}_~sysinfo\\|"
                           "/path=[^|]*[^|\\\\]\\|/eula=1\\|/l=2\\|"));
  EXPECT_THAT(TemporaryFiles(), IsEmpty());
  // The target is there from the first call, and it is not overwritten.
  EXPECT_EQ(Save(), qon::eAlreadyExists);
  EXPECT_THAT(TemporaryFiles(), IsEmpty());
}

TEST_F(SystemInfoSaver, SaysHowTheToolFailed) {
  // No tool has been written yet, so the start itself fails.
  EXPECT_EQ(Save(), qon::eFileNotFound);
  WriteTool("exit 3\n");
  EXPECT_EQ(Save(), qon::eUnspecified);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("ZARN exited with code 3"));
}

TEST_F(SystemInfoSaver, EndsAToolThatHangsOrIsNotWantedAnyMore) {
  fake::StoppedClock clock;
  // With exec, tail takes the place of the shell, so terminating the process leaves no child
  // running.
  WriteTool("echo half > \"$folder/$name.txt\"\nexec tail -f /dev/null\n");
  EXPECT_EQ(Save([] { return true; }), qon::eCancelled);
  // The first question moves the clock one millisecond past the half hour and answers no; the next
  // round finds the deadline exceeded.
  EXPECT_EQ(Save([&] { return clock.Advance(1'800'001), false; }), qon::eTimeout);
  EXPECT_THAT(TemporaryFiles(), IsEmpty());
  // The half description that the tool had written was not copied.
  EXPECT_EQ(windows::GetFileAttributes(kTarget), windows::INVALID_FILE_ATTRIBUTES);
}

}  // namespace
}  // namespace bl
