/*
 * Sends the logic the host's signals and reads from the trace and the recorded calls what it made
 * of the files on a fake drive. Look runs the initialisation checks once and sums up their output,
 * so a test can add files step by step and look again. The startup listing is tested by its own
 * signal.
 */
#include "trace_data_directory_contents.h"

#include <gmock/gmock.h>

#include "platform/testing/diagnostics_switches.h"
#include "platform/testing/drive_root.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

class TraceDataDirectoryContentsTest : public ::testing::Test {
 protected:
  TraceDataDirectoryContentsTest() {
    drives.MakeFolder(u"C:\\Data\\Bases");
    // The logic has been made by now, which does no harm as it reads the variables only when a
    // signal comes. The empty Bases switches the check of the databases off until a test sets it.
    for (const auto& [name, value] : {std::pair{u"Bases", u""},
                                      {u"DataFolder", u"C:\\Data"},
                                      {u"NyqHlpPackedFileName", u"hlp.pck"},
                                      {u"NyqHlpFileName", u"hlp.dat"},
                                      {u"NyqClntPackedConfigName", u"clnt.pck"},
                                      {u"NyqClntConfigName", u"clnt.xml"}}) {
      core.environment->Set(name, value);
    }
    // Turns on feature 2, one of the two that allow a listing.
    core.Get<fake::DiagnosticsSwitches>().Report(2, 1);
  }

  // What is said of files that are missing, and whether the folder is listed.
  std::vector<std::string> Look() {
    core.tracer->Clear();
    core.Signals().OnObjectInitDone();
    // The listing is written by a task and would be missing from the trace without this.
    core.WaitForTasks();
    std::vector<std::string> lines;
    for (const auto& [level, text] : core.tracer->Lines()) {
      // Keeps the findings, which are traced at 300 and 500, and cuts off what stands before the
      // last tab.
      if (level <= 500) lines.push_back(text.substr(text.rfind('\t') + 1));
      if (text.find(" content is") != text.npos) lines.push_back("listed");
    }
    // Expectations therefore name the lines in alphabetical order, not in that of the trace.
    std::sort(lines.begin(), lines.end());
    return lines;
  }

  fake::DriveRoot drives;
  TestCore core;
  const qon::objptr_t<TraceDataDirectoryContents> logic =
      MakeLogic<TraceDataDirectoryContents>(core.Environment());
};

TEST_F(TraceDataDirectoryContentsTest, NamesTheFilesThatAreMissing) {
  EXPECT_THAT(Look(), ElementsAre("clnt.pck not exist", "hlp.pck not exist", "listed",
                                  "settings.kvdb not exist"));
  // One file in its packed form and one in the other: either will do, and an empty file counts as
  // there.
  drives.Write(u"C:\\Data\\hlp.pck", "");
  drives.Write(u"C:\\Data\\clnt.xml", "");
  EXPECT_THAT(Look(), ElementsAre("listed", "settings.kvdb not exist"));
  core.Get<fake::DiagnosticsSwitches>().Withdraw(2);
  EXPECT_THAT(Look(), ElementsAre("settings.kvdb not exist"));
  drives.Write(u"C:\\Data\\settings.kvdb", "");
  EXPECT_THAT(Look(), IsEmpty());
  core.calls->Take();
}

TEST_F(TraceDataDirectoryContentsTest, TellsTheHostOfMissingDatabases) {
  // Without this variable the check of the data folder ends early and adds no lines of its own.
  core.environment->Remove(u"DataFolder");
  core.environment->Set(u"Bases", u"C:\\Data\\Bases");
  EXPECT_THAT(Look(), ElementsAre("AV bases directory \"C:\\Data\\Bases\" is empty",
                                  "C:\\Data\\Bases has no *.xml files"));
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetDiagnosticsFlag 0"));
  // The folder is no longer empty but still has no *.xml file, so only the second line remains.
  drives.Write(u"C:\\Data\\Bases\\a.dat", "");
  EXPECT_THAT(Look(), ElementsAre("C:\\Data\\Bases has no *.xml files"));
  drives.Write(u"C:\\Data\\Bases\\index.xml", "");
  // Throws away the call that the previous look has caused; otherwise the last expectation would
  // find it.
  core.calls->Take();
  EXPECT_THAT(Look(), IsEmpty());
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(TraceDataDirectoryContentsTest, ListsTheDataFolderOnceTheProtectionRuns) {
  // The file lies two levels down, the last that the listing reaches.
  drives.Write(u"C:\\Data\\a\\b", "");
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  EXPECT_THAT(core.tracer->Text(), ::testing::HasSubstr("C:\\Data\\a\\b"));
}

}  // namespace
}  // namespace bl
