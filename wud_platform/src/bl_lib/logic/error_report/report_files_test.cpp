/*
 * Checks the search for report files against a made-up machine: which names and sizes belong to a
 * kind, where new ends and old begins, and what is left out. Files are written with a chosen time
 * and size, and the scanner of the fixture looks for them, mostly through a helper that returns
 * bare names. Further cases cover a log that is still open, links, dumps of Windows and folders
 * that are missing.
 */
#include "report_files.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/testing/clock.h"
#include "platform/testing/host.h"
#include "platform/windows/path.h"
#include "qon/exception.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using enum ReportFileKind;

class ReportFilesTest : public CrashedMachine, public ::testing::Test {
 protected:
  // Asks for a single kind; with the time at 0 each file counts as new.
  std::vector<std::string> FindNew(ReportFileKind kind, qon::FileTime since = 0) {
    return NamesOf(scanner.FindNew(folders, {kind}, since));
  }

  fake::Host host;
  ReportFileScanner scanner{host.Locator(), host.tracer.Get()};
};

TEST_F(ReportFilesTest, KnowsEachKindByItsExtensionAndSize) {
  // The sizes lie at the limits of each kind and just below them, and the letters vary in case.
  // The last name lacks the dot, so it has no extension at all.
  const struct {
    ReportFileKind kind;
    std::u16string name;
    std::uint64_t size;
    bool isFound;
  } cases[] = {
      {kDump, u"a.DMP", 1024, true},
      {kDump, u"a.dmp.enc1", 1024, true},
      {kDump, u"a.dmp", 1023, false},
      {kDump, u"a.dmp.bak", 1024, false},
      {kTrace, u"a.log.Enc1", 1, true},
      {kTrace, u"a.log", 0, false},
      {kSystemInformation, u"a.txt", 0, true},
      {kArchive, u"a.zip", 1024, true},
      {kArchive, u"a.zip.new", 1024, false},
      {kCrashStatistics, u"a.dmp.stat", 0, true},
      {kDump, u"dmp", 1024, false},
  };
  for (const auto& c : cases) {
    Write(Trace(c.name), kNow, c.size);
    // One file lies in the folder at a time, so the count is 1 or 0 and can be compared with the
    // flag.
    EXPECT_EQ(FindNew(c.kind).size(), c.isFound) << qon::ToUtf8(c.name);
    // Without this the files of earlier rows would be counted too, as several rows share a kind.
    windows::DeleteFile(Trace(c.name));
  }
  EXPECT_THAT(
      host.tracer->Text(),
      HasSubstr("500 Skip C:\\Traces\\a.dmp - size = 1023 - error = 0x00000000 (No error)"));
}

TEST_F(ReportFilesTest, DescribesWhatItFinds) {
  Write(Trace(u"a.log"), kNow, 8000);
  const ReportFiles files = scanner.FindNew(folders, {kTrace}, 0);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_EQ(files[0].path, u"C:\\Traces\\a.log");
  EXPECT_EQ(files[0].size, 8000u);
  // A trace is expected to shrink to an eighth: 8000 >> 3 = 1000.
  EXPECT_EQ(files[0].packedSize, 1000u);
  EXPECT_EQ(files[0].creationTime, kNow);
  EXPECT_TRUE(files[0].isSelected);
}

TEST_F(ReportFilesTest, TellsNewFilesFromOldOnes) {
  Write(Trace(u"a.dmp"), kNow);
  // Empty, so no search for new files would take it, but the clean-up has to find it.
  Write(Trace(u"b.log"), kNow, 0);
  // One tick before the writing the dump is new; at the very time of writing it is old.
  EXPECT_THAT(FindNew(kDump, kNow - 1), ElementsAre("a.dmp"));
  EXPECT_THAT(FindNew(kDump, kNow), IsEmpty());
  // The order follows the kinds as they were asked for, not the names.
  EXPECT_THAT(NamesOf(scanner.FindOld(folders, {kTrace, kDump}, kNow)),
              ElementsAre("b.log", "a.dmp"));
  EXPECT_THAT(scanner.FindOld(folders, {kTrace, kDump}, kNow - 1), IsEmpty());
}

// The service's own log is as old as its start to all who only look into the folder, and empty.
TEST_F(ReportFilesTest, KnowsWhatIsBeingWritten) {
  // The clock stands still while the file is created, so its creation bears exactly kNow, which
  // would not count as new.
  fake::StoppedClock clock(kNow);
  windows::File log;
  ASSERT_TRUE(log.Open(Trace(u"a.log"), windows::GENERIC_WRITE,
                       windows::FILE_SHARE_READ | windows::FILE_SHARE_DELETE, windows::CREATE_NEW));
  // The writing has to come later than kNow, and the file stays open during both searches. Only
  // the data of the file itself, not the entry in its folder, is sure to show the new time and the
  // 4 bytes.
  clock.Advance(60'000);
  log.Write("text", 4);
  const ReportFiles files = scanner.FindNew(folders, {kTrace}, kNow);
  ASSERT_EQ(files.size(), 1u);
  EXPECT_EQ(files[0].size, 4u);
  EXPECT_THAT(scanner.FindOld(folders, {kTrace}, kNow), IsEmpty());
}

TEST_F(ReportFilesTest, LeavesLinksAndFoldersOut) {
  Write(u"C:\\Secrets\\passwords.txt", kNow);
  drives.Link(Trace(u"a.dmp"), u"C:\\Secrets\\passwords.txt");
  drives.Link(Trace(u"b.dmp"), u"C:\\Secrets");
  drives.MakeFolder(Trace(u"c.dmp"));
  // The second name has no attribute of a link; only the count of names, now 2, gives it away.
  std::filesystem::create_hard_link(windows::NativePath(u"C:\\Secrets\\passwords.txt"),
                                    windows::NativePath(Trace(u"d.dmp")));
  EXPECT_THAT(FindNew(kDump), IsEmpty());
  // The clean-up removes the link itself.
  EXPECT_THAT(NamesOf(scanner.FindOld(folders, {kDump}, ~0ull)), ElementsAre("a.dmp", "d.dmp"));
}

TEST_F(ReportFilesTest, TakesDumpsOfWindowsThatHaveTheProductInThem) {
  Write(u"C:\\Windows\\Minidump\\030715-01.dmp", kNow);
  Write(u"C:\\Windows\\Minidump\\foreign.dmp", kNow);
  EXPECT_THAT(FindNew(kBlueScreen), ElementsAre("030715-01.dmp"));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("Skip C:\\Windows\\Minidump\\foreign.dmp - there are no ZT modules"));
  Write(folders.fullDumpFile, kNow);
  // The full dump comes behind those of the minidump folder.
  EXPECT_THAT(FindNew(kBlueScreen), ElementsAre("030715-01.dmp", "MEMORY.DMP"));
  Write(u"C:\\memory.full", kNow);
  // The path that Windows is set to use counts whatever its extension. Here no other folder is
  // named, so nothing else can be found.
  EXPECT_THAT(
      NamesOf(scanner.FindNew(ReportFolders{.fullDumpFile = u"C:\\memory.full"}, {kBlueScreen}, 0)),
      ElementsAre("memory.full"));

  // The scanner has loaded the libraries that read dumps and keeps them, so their loss doesn't
  // touch it. A new scanner has to load them first, and its failure comes out as an exception
  // instead of an empty list.
  machine->libraries.clear();
  EXPECT_THAT(FindNew(kBlueScreen), ElementsAre("030715-01.dmp", "MEMORY.DMP"));  // still loaded
  ReportFileScanner another(host.Locator(), host.tracer.Get());
  EXPECT_THROW(another.FindNew(folders, {kBlueScreen}, 0), qon::CheckResultFailedException);
}

TEST_F(ReportFilesTest, AFolderThatIsMissingCostsNothingElse) {
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow);
  // The trace folder is missing and there is no full dump, but the minidump folder is still
  // searched.
  const ReportFolders lost{u"C:\\Lost", folders.minidumpFolder, u""};
  EXPECT_THAT(NamesOf(scanner.FindNew(lost, {kDump, kBlueScreen}, 0)), ElementsAre("a.dmp"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("Can't open folder C:\\Lost"));
  EXPECT_THAT(scanner.FindNew({}, {kDump, kBlueScreen}, 0), IsEmpty());
  // This kind has no rule, so it is looked for nowhere.
  EXPECT_THAT(scanner.FindNew(folders, {kClrLibrary}, 0), IsEmpty());
}

}  // namespace
}  // namespace bl
