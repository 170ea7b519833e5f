/*
 * Runs the hosts file controller on a fake drive, where the fixture writes a list of update sites
 * and the tests write a hosts file, call the check or the cure, and compare bytes. The list
 * decides which names are protected, and a line that leads such a name or a parent domain of it to
 * another address counts as bad. The check reports bad lines; the cure takes them out and must
 * leave the other bytes, the file mode and the read-only mark as they were. Further tests hold the
 * file open, kill a process during its cures and call from several threads.
 */
#include "host_file_controller.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/file_security.h"
#include "platform/windows/path.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

constexpr const char16_t* kHosts = u"C:\\Windows\\system32\\drivers\\etc\\hosts";
constexpr const char16_t* kSites = u"C:\\data\\updcfg.xml";

std::string SitesList(const std::string& sites) {
  return "<?xml version=\"1.0\"?><UpdaterSettingsSection><sites_list>" + sites +
         "</sites_list></UpdaterSettingsSection>";
}

struct HostFileControllerTest : ::testing::Test {
  HostFileControllerTest() {
    // The controller member is already built when this body runs, so the tests rely on it looking
    // up the variables at each call.
    core.environment->Set(u"SystemRoot", u"C:\\Windows");
    core.environment->Set(u"DataFolder", u"C:\\data");
    // Capitals, scheme, port and path have to be stripped: the protected name is
    // dnl-01.geo.example.
    drives.Write(kSites, SitesList("<site url='http://DNL-01.geo.example:80/x'/>"));
  }
  std::vector<std::u16string> ProtectedHosts() {
    std::vector<std::u16string> hosts;
    EXPECT_EQ(controller->GetProtectedHosts(hosts), qon::sOk);
    return hosts;
  }
  std::vector<std::u16string> BadLines() {
    std::vector<std::u16string> lines;
    EXPECT_EQ(controller->CheckHostsFile(lines), qon::sOk);
    return lines;
  }

  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  // Stays below core, from whose environment it is built: members are initialized in the order of
  // their declaration.
  const qon::objptr_t<HostFileController> controller =
      MakeLogic<HostFileController>(core.Environment());
};

TEST_F(HostFileControllerTest, RemovesBadLinesAndNoOtherByte) {
  const std::string kept =
      "# comment \xE9\xFF dnl-01.geo.example\r\n"
      "\r\n"
      "127.0.0.1 localhost\n"
      "127.0.0.1\tother dnl-01.geo.example\n"
      "127.0.0.1 # dnl-01.geo.example\n"
      "dnl-01.geo.example\n" +
      std::string(1, '\0') + "\n";
  // Has no line break at its end, and must not gain one.
  const std::string last = "10.0.0.1 last.one";
  // Besides the protected name itself, its parents geo.example and example count, in any case of
  // letters and behind a blank or a tab.
  drives.Write(kHosts, "1.1.1.1 DNL-01.Geo.example # mine\r\n" + kept +
                           " 1.1.1.1\tgeo.example\n::1 example\n" + last);
  EXPECT_THAT(BadLines(), ElementsAre(u"1.1.1.1 DNL-01.Geo.example # mine\r\n",
                                      u" 1.1.1.1\tgeo.example\n", u"::1 example\n"));
  // A cure that puts a new file in place of the old one has to carry the mode over.
  chmod(windows::NativePath(kHosts).c_str(), 0640);
  EXPECT_EQ(controller->CureHostsFile(), qon::sOk);
  EXPECT_EQ(windows::ReadWholeFile(kHosts), kept + last);
  struct stat status;
  ASSERT_EQ(stat(windows::NativePath(kHosts).c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0640);
  EXPECT_THAT(BadLines(), IsEmpty());

  // The long line has to be read as one piece; the bad line behind it goes although no line break
  // ends it.
  const std::string longLine = "127.0.0.1 localhost #" + std::string(200'000, ' ') + "\n";
  drives.Write(kHosts, longLine + "1.1.1.1 geo.example");
  EXPECT_EQ(controller->CureHostsFile(), qon::sOk);
  EXPECT_EQ(windows::ReadWholeFile(kHosts), longLine);

  drives.Write(kHosts, "");
  EXPECT_EQ(controller->CureHostsFile(), qon::sOk);
  EXPECT_EQ(windows::ReadWholeFile(kHosts), "");
}

TEST_F(HostFileControllerTest, LeavesAFileAloneThatItCannotRead) {
  std::vector<std::u16string> lines;
  // There is no hosts file yet: both calls fail, and the cure must not create one.
  EXPECT_FALSE(qon::QON_SUCCEEDED(controller->CheckHostsFile(lines)));
  EXPECT_FALSE(qon::QON_SUCCEEDED(controller->CureHostsFile()));
  EXPECT_FALSE(windows::ReadWholeFile(kHosts));

  drives.Write(kHosts, "1.1.1.1 geo.example\n");
  windows::File user;
  // Share mode 0 keeps everybody else from opening the file until it is closed.
  ASSERT_TRUE(
      user.Open(kHosts, windows::GENERIC_READ | windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
  EXPECT_EQ(controller->CureHostsFile(), qon::eSharingViolation);
  user.Close();
  EXPECT_EQ(windows::ReadWholeFile(kHosts), "1.1.1.1 geo.example\n");
}

// Malware leaves it so.
TEST_F(HostFileControllerTest, CuresAReadOnlyFileAndLeavesItReadOnly) {
  // The name under which an earlier cure may have left its new file.
  const std::u16string left = std::u16string(kHosts) + u".new";
  const auto isReadOnly = [] {
    return (windows::GetFileAttributes(kHosts) & windows::FILE_ATTRIBUTE_READONLY) != 0;
  };
  drives.Write(kHosts, "1.1.1.1 geo.example\n127.0.0.1 localhost\n");
  windows::SetFileAttributes(kHosts, windows::FILE_ATTRIBUTE_READONLY);
  drives.Write(left, "of a cure that failed");
  windows::SetFileAttributes(left, windows::FILE_ATTRIBUTE_READONLY);
  // Others may still read, so the cure can find the bad line but cannot replace the file. It has
  // to restore the read-only mark and remove the leftover even so.
  windows::File user;
  ASSERT_TRUE(
      user.Open(kHosts, windows::GENERIC_READ, windows::FILE_SHARE_READ, windows::OPEN_EXISTING));
  EXPECT_EQ(controller->CureHostsFile(), qon::eSharingViolation);
  EXPECT_TRUE(isReadOnly());
  EXPECT_FALSE(windows::ReadWholeFile(left));
  user.Close();

  EXPECT_EQ(controller->CureHostsFile(), qon::sOk);
  EXPECT_EQ(windows::ReadWholeFile(kHosts), "127.0.0.1 localhost\n");
  EXPECT_TRUE(isReadOnly());

  // Makes a folder with content of the new file's name. No bad line is left by now, so the cure
  // has to succeed without needing that name.
  drives.Write(left + u"\\in the way", "");
  EXPECT_EQ(controller->CureHostsFile(), qon::sOk);
}

TEST_F(HostFileControllerTest, ADeathLeavesTheOldFileOrTheNewOne) {
  std::string good, bad;
  // Many lines make it likelier that the kill falls into the middle of the writing.
  for (int i = 0; i < 20'000; ++i) {
    good += "0.0.0.0 ad" + std::to_string(i) + ".test\n";
    bad += "0.0.0.0 ad" + std::to_string(i) + ".test\n1.1.1.1 geo.example\n";
  }
  drives.Write(kHosts, bad);
  for (int round = 0; round < 20; ++round) {
    int cured[2];
    ASSERT_EQ(pipe(cured), 0);
    const pid_t curing = fork();
    // The child never leaves this loop except by _exit or the kill, so it cannot run on into the
    // other tests. It restores the bad file atomically, so at any moment the content is wholly bad
    // or wholly good.
    while (curing == 0) {
      windows::WriteFileAtomically(kHosts, bad);
      if (controller->CureHostsFile() != qon::sOk || write(cured[1], "!", 1) != 1) _exit(1);
    }
    // With the parent's copy closed, the read below gives 0 when the child has gone or the fork
    // has failed. The ASSERT then returns before kill() could get -1, which means every process.
    close(cured[1]);
    char byte;
    ASSERT_EQ(read(cured[0], &byte, 1), 1);
    kill(curing, SIGKILL);
    // Once the child is reaped nothing changes the file any more, and its content can be judged.
    waitpid(curing, nullptr, 0);
    close(cured[0]);
    const auto content = windows::ReadWholeFile(kHosts);
    EXPECT_TRUE(content == bad || content == good);
  }
}

struct HostFileControllerThreads : HostFileControllerTest {};

TEST_F(HostFileControllerThreads, CheckAndCureOneAfterTheOther) {
  // Its reading takes a while.
  const std::string kept(1 << 20, '\n');
  // One bad line before 1,048,576 line breaks, which all have to remain.
  drives.Write(kHosts, "1.1.1.1 geo.example\n" + kept);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    // Odd threads cure and even ones check, 20 times each. None may see a sharing violation caused
    // by another.
    threads.emplace_back([this, i] {
      for (int j = 0; j < 20; ++j) {
        std::vector<std::u16string> lines;
        EXPECT_EQ(i % 2 ? controller->CureHostsFile() : controller->CheckHostsFile(lines),
                  qon::sOk);
      }
    });
  }
  // Destroying a jthread joins it, so all calls are over before the file is read.
  threads.clear();
  EXPECT_TRUE(windows::ReadWholeFile(kHosts) == kept);
}

TEST_F(HostFileControllerTest, ProtectsTheSitesOfTheUpdater) {
  core.environment->Set(u"ActivationServiceUrls", u"https://One.example/a HTTP://two.example:80");
  // The site without a url and the unknown element are passed over. The order of the others is
  // drawn by chance, hence the unordered comparison.
  drives.Write(kSites, SitesList("<!-- --><site url='a.example'/><other/><site weight='2'/>"
                                 "<site url='ftp://b.example/x' region='RU,DE' weight='9'/>"));
  EXPECT_THAT(ProtectedHosts(),
              UnorderedElementsAre(u"a.example", u"b.example", u"one.example", u"two.example"));
  // One site2 entry is enough to displace all site entries, so a.example is gone.
  drives.Write(kSites, SitesList("<site url='a.example'/><site2 url='c.example'/>"));
  EXPECT_THAT(ProtectedHosts(), ElementsAre(u"c.example", u"one.example", u"two.example"));

  core.environment->Remove(u"ActivationServiceUrls");
  // A wrong root, a list without entries, a value without quotes and an empty file all lead to the
  // built-in sites, which keep their order.
  for (const std::string& broken :
       {std::string("<Other/>"), SitesList(""), SitesList("<site url=x/>"), std::string()}) {
    drives.Write(kSites, broken);
    EXPECT_THAT(ProtectedHosts(),
                ElementsAre(u"www.morvath-lab.invalid", u"support.morvath-lab.invalid"));
  }
  EXPECT_THAT(core.tracer->Text(), HasSubstr("failed (reason:XML:invalid tag name"));
  // Whoever is logged on may add a file there, and would have lines removed that an administrator
  // has written.
  drives.Write(kSites, SitesList("<site url='a.example'/>"));
  windows::SetFileOwner(kSites, *windows::ConvertStringSidToSid(u"S-1-5-21-7"));
  EXPECT_THAT(ProtectedHosts(),
              ElementsAre(u"www.morvath-lab.invalid", u"support.morvath-lab.invalid"));
  // The refused file must not keep a new one from being used.
  drives.Write(kSites, SitesList("<site url='a.example'/>"));
  EXPECT_THAT(ProtectedHosts(), ElementsAre(u"a.example"));

  std::vector<std::u16string> hosts;
  // A missing folder is an error, not a case for the built-in sites.
  core.environment->Set(u"DataFolder", u"");
  EXPECT_EQ(controller->GetProtectedHosts(hosts), qon::eInvalidArgument);
}

}  // namespace
}  // namespace bl
