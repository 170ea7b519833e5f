/*
 * Removal and listing run on a fake machine with a stopped clock, so that ages are exact. The
 * tests then look at which files are left and what the tracer was told. Many of them are about
 * what must survive: documents, files behind links, what users keep beside the traces, and dumps
 * that nobody can assign to an owner.
 */
#include "report_cleanup.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/testing/clock.h"
#include "platform/testing/file_names.h"
#include "platform/testing/host.h"
#include "platform/windows/file_security.h"
#include "platform/windows/last_error.h"
#include "platform/windows/path.h"
#include "wud_platform/src/bl_lib/logic/error_report/testing/crashed_machine.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr qon::FileTime kDay = 24 * 60 * CrashedMachine::kMinute;

class ReportCleanup : public CrashedMachine, public ::testing::Test {
 protected:
  std::vector<std::u16string> List(const std::u16string& repairReport = {}) {
    return ListReportFiles(scanner, folders, repairReport);
  }

  fake::StoppedClock clock{kNow};
  fake::Host host;
  ReportFileScanner scanner{host.Locator(), host.tracer.Get()};
};

TEST_F(ReportCleanup, ReadsCrashStatisticsOnce) {
  // The file of more than 1 MiB is cut at 65536 bytes; eight of them are the first line with its
  // line break, so 65528 are left for the module.
  const struct {
    std::string content, process, module;
  } cases[] = {
      {"oxr.exe\r\nengine.dll\r\nmore", "oxr.exe", "engine.dll"},
      {"oxr.exe", "oxr.exe", ""},
      {"\nengine.dll", "", "engine.dll"},
      {"oxr.exe\n" + std::string(1 << 20, 'x'), "oxr.exe", std::string((64 << 10) - 8, 'x')},
      {"\r\n", "", ""},
      {"", "", ""},
  };
  const std::u16string path = Trace(u"a.dmp.stat");
  for (const auto& c : cases) {
    WriteText(path, kNow, c.content);
    const auto statistics = TakeCrashStatistics(path, host.tracer.Get());
    ASSERT_EQ(statistics.has_value(), !c.process.empty() || !c.module.empty());
    if (statistics) {
      EXPECT_EQ(qon::ToUtf8(statistics->process), c.process);
      EXPECT_EQ(qon::ToUtf8(statistics->module), c.module);
    }
    EXPECT_FALSE(IsThere(path));
  }
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("500 Load crash statistics from C:\\Traces\\a.dmp.stat failed"));
  // The last case has deleted the file, so opening it fails with 2, the code of Windows for a file
  // that is not found.
  EXPECT_FALSE(TakeCrashStatistics(path, host.tracer.Get()));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("500 Can't open crash statistics C:\\Traces\\a.dmp.stat, err = 2"));
  // What a link leads to would be told to the maker.
  WriteText(u"C:\\secret", kNow, "secret");
  drives.Link(path, u"C:\\secret");
  EXPECT_FALSE(TakeCrashStatistics(path, host.tracer.Get()));
  // The refused link is still there, as nothing is deleted when the file is not read, and has to
  // make room for the hard link.
  windows::DeleteFile(path);
  std::filesystem::create_hard_link(windows::NativePath(u"C:\\secret"), windows::NativePath(path));
  EXPECT_FALSE(TakeCrashStatistics(path, host.tracer.Get()));
}

TEST_F(ReportCleanup, RemovesWhatIsOlderThanAWeek) {
  for (const std::u16string name : {u"a.dmp", u"b.log", u"c.txt.enc1", u"d.zip", u"e.stat",
                                    u"f.zip.new", u"g.txt_", u"h.txt_.new"}) {
    // The limit is seven days before kNow, so this file is just on it and counts as old; the one
    // of six days stays.
    Write(Trace(name), kNow - 7 * kDay, 0);
    Write(Trace(u"new " + name), kNow - 6 * kDay, 0);
  }
  Write(Trace(u"notes.doc"), kNow - 8 * kDay);
  // Others replace their files here, too, where the traces have no folder of their own.
  Write(Trace(u"settings.kvdb.new"), kNow);
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow - 8 * kDay);
  Write(u"C:\\Windows\\Minidump\\foreign.dmp", kNow - 8 * kDay);
  RemoveOldReportFiles(scanner, folders, host.tracer.Get());
  // These are the eight files of six days. settings.kvdb.new would be a ninth if the ending .new
  // were enough for an unfinished archive.
  EXPECT_EQ(List().size(), 8u);
  EXPECT_TRUE(IsThere(Trace(u"notes.doc")));
  EXPECT_FALSE(IsThere(u"C:\\Windows\\Minidump\\a.dmp"));
  EXPECT_TRUE(IsThere(u"C:\\Windows\\Minidump\\foreign.dmp"));
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("700 Delete old file: C:\\Traces\\a.dmp - 0x00000000 (No error)"));
}

TEST_F(ReportCleanup, RemovesNobodysDocuments) {
  // The dot in a.smith would stop GetReportFileOrigin, which reads the whole path, so the trace
  // has to be known by its file name alone.
  const ReportFolders named{.traceFolder = u"C:\\Users\\a.smith\\Documents"};
  const std::u16string document = named.traceFolder + u"\\thesis.txt";
  const std::u16string trace = named.traceFolder + u"\\QIV.21.3.10.394_03.07_09.05_7.SVC.log";
  for (const std::u16string& path : {document, trace}) Write(path, kNow - 8 * kDay);
  EXPECT_THAT(ListReportFiles(scanner, named, u""), ElementsAre(trace));
  RemoveOldReportFiles(scanner, named, host.tracer.Get());
  EXPECT_TRUE(IsThere(document));
  EXPECT_FALSE(IsThere(trace));

  // Whoever is logged on may make the folder for the traces before the product does.
  windows::RemoveDirectory(folders.traceFolder);
  // Now the folder for the traces leads to the documents, and thesis.txt must survive this way in,
  // too.
  drives.Link(folders.traceFolder, named.traceFolder);
  RemoveOldReportFiles(scanner, folders, host.tracer.Get());
  EXPECT_TRUE(IsThere(document));
}

// An administrator may have named a folder for the traces that others use, too.
TEST_F(ReportCleanup, LeavesUsersWhatTheyKeepBesideTheTraces) {
  const std::u16string trace = Trace(u"QIV.21.3.10.394_03.07_09.05_7.GUI.log");
  const std::u16string letter = Trace(u"letter.txt"), photos = Trace(u"photos.zip");
  for (const std::u16string& path : {trace, letter, photos}) {
    Write(path, kNow - 8 * kDay);
    // The SID has the form of an ordinary account's, so all three files belong to a user; only the
    // trace has a name that follows the product's pattern.
    windows::SetFileOwner(path, *windows::ConvertStringSidToSid(u"S-1-5-21-1-2-3-1001"));
  }
  // This one keeps the owner it was made with, and is removed although its name does not follow
  // the pattern.
  Write(Trace(u"setup.log"), kNow - 8 * kDay);
  EXPECT_EQ(NamesOf(scanner.FindNew(folders, {ReportFileKind::kTrace, ReportFileKind::kArchive}, 0))
                .size(),
            2u);
  RemoveOldReportFiles(scanner, folders, host.tracer.Get());
  EXPECT_THAT(fake::FileNames(Trace(u"*")),
              testing::UnorderedElementsAre(u"letter.txt", u"photos.zip"));
}

TEST_F(ReportCleanup, RemovesTheProductsOwnFilesWhoeverMadeTheOthers) {
  machine->libraries.clear();
  Write(Trace(u"a.log"), kNow - 8 * kDay);
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow - 8 * kDay);
  EXPECT_THROW(RemoveOldReportFiles(scanner, folders, host.tracer.Get()),
               qon::CheckResultFailedException);
  // The pass for the product's kinds comes first and is complete when the second one, for the
  // dumps of Windows, throws.
  EXPECT_FALSE(IsThere(Trace(u"a.log")));
  EXPECT_TRUE(IsThere(u"C:\\Windows\\Minidump\\a.dmp"));
}

TEST_F(ReportCleanup, RemovesAllOnRequest) {
  Write(u"C:\\Windows\\Minidump\\a.dmp", kNow);
  // The dump of Windows is not listed, and the repair report only once it exists.
  EXPECT_THAT(List(u"C:\\repair.txt"), IsEmpty());
  Write(Trace(u"a.dmp"), kNow);
  Write(Trace(u"b.log"), kNow, 0);
  Write(u"C:\\repair.txt", kNow);
  const std::vector<std::u16string> paths = List(u"C:\\repair.txt");
  EXPECT_THAT(paths, ElementsAre(u"C:\\Traces\\a.dmp", u"C:\\Traces\\b.log", u"C:\\repair.txt"));
  windows::DeleteFile(Trace(u"a.dmp"));
  machine->fileErrors[Trace(u"b.log")] = windows::ERROR_ACCESS_DENIED;
  // Only b.log makes this false: a.dmp has gone before, which is no failure, and repair.txt is
  // still deleted after b.log has stayed.
  EXPECT_FALSE(RemoveReportFiles(folders, paths, host.tracer.Get()));
  machine->fileErrors.clear();
  EXPECT_TRUE(RemoveReportFiles(folders, paths, host.tracer.Get()));
  EXPECT_THAT(List(u"C:\\repair.txt"), IsEmpty());
}

}  // namespace
}  // namespace bl
