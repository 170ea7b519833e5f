/*
 * Packs files from a fake drive and lets the unzip program read the result, so that the archives
 * are judged by something other than the writer. The fixture provides an output folder and two
 * data files, one of 100,000 times "a" and one of a single "b", which makes the unpacked text easy
 * to compare. Trouble is brought in from outside: a full disk, files that are held or can't be
 * read, links, and a thread that interferes while an archive is opened.
 */
#include "common/zip_archive_writer.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/disk_cache.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/machine.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

constexpr std::u16string_view kArchive = u"C:\\Out\\archive.zip";

class ZipArchive : public ::testing::Test {
 protected:
  ZipArchive() {
    drives.MakeFolder(u"C:\\Out");
    drives.Write(u"C:\\Data\\a.log", std::string(100'000, 'a'));
    drives.Write(u"C:\\Data\\b.log", "b");
  }

  // A file that takes no room on the disk.
  void MakeSparseFile(std::u16string_view path, std::uint64_t size) {
    drives.Write(path, "");
    std::filesystem::resize_file(windows::NativePath(path), size);
  }
  // What `unzip` writes; it must have nothing to complain of.
  std::string Unzip(const std::string& options) {
    const std::string command = "unzip " + options + " " + windows::NativePath(kArchive) + " 2>&1";
    FILE* const output = popen(command.c_str(), "r");
    std::string text;
    // An int, so that the byte 0xFF is not taken for the end.
    for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
    EXPECT_EQ(pclose(output), 0) << text;
    return text;
  }

  fake::DriveRoot drives;
  fake::Machine machine;
};

TEST_F(ZipArchive, TakesFilesUnderTheirOwnNames) {
  drives.Write(u"C:\\Data\\Übersicht für Жук.txt", "c");
  ZipArchiveWriter archive;
  // Refused for want of an open archive, which does not spoil the writer for the Open that
  // follows.
  EXPECT_FALSE(archive.AddFile(u"C:\\Data\\b.log"));
  ASSERT_TRUE(archive.Open(kArchive));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log"));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data/Übersicht für Жук.txt"));
  EXPECT_TRUE(archive.Close());
  EXPECT_TRUE(archive.Close());
  // It shows names in Latin-1.
  EXPECT_EQ(Unzip("-Z1"),
            "b.log\n\xDC"
            "bersicht f\xFCr ___.txt\n");
  EXPECT_EQ(Unzip("-p"), "bc");
}

TEST_F(ZipArchive, KeepsTheEntriesOfAnExistingArchive) {
  for (int i = 0; i < 2; ++i) {
    ZipArchiveWriter archive;
    // The first round compresses and the second stores. Both methods in the list below show that
    // the first entry was kept as it was, not packed anew.
    archive.SetLevel(i ? 0 : -1);
    ASSERT_TRUE(archive.Open(kArchive));
    EXPECT_TRUE(archive.AddFile(u"C:\\Data\\a.log"));
  }
  EXPECT_EQ(Unzip("-Z1"), "a.log\na.log\n");
  EXPECT_EQ(Unzip("-p"), std::string(200'000, 'a'));
  const std::string list = Unzip("-Zs");
  EXPECT_THAT(list, HasSubstr(" defN "));
  EXPECT_THAT(list, HasSubstr(" stor "));
}

TEST_F(ZipArchive, ADiskThatIsFullCostsNoEntryOfAnExistingArchive) {
  for (const bool isFull : {false, true}) {
    ZipArchiveWriter archive;
    archive.SetLevel(0);
    ASSERT_TRUE(archive.Open(kArchive));
    {
      // The first round makes the archive with room to spare. In the second, two stored files of
      // 100,000 bytes would not fit into 120,000.
      const fake::FullDisk disk(isFull ? 120'000 : 1'000'000);
      EXPECT_EQ(archive.AddFile(u"C:\\Data\\a.log"), !isFull);
    }
    // The limit is gone by now, but the failed write has marked the archive as damaged: the new
    // file is dropped and the former one stays.
    EXPECT_EQ(archive.Close(), !isFull);
  }
  EXPECT_EQ(Unzip("-p"), std::string(100'000, 'a'));
}

TEST_F(ZipArchive, TakesFilesOfAnyTime) {
  for (const std::uint64_t time :
       {116'444'736'000'000'000, 189'025'920'000'000'000}) {  // 1970, 2200
    const fake::StoppedClock clock(time);
    // Written anew under the stopped clock to get its time. Archives hold the years 1980 to 2107,
    // and a file from outside of them is to be taken all the same.
    windows::WriteFileAtomically(u"C:\\Data\\b.log", "b");
    ZipArchiveWriter archive;
    archive.Open(kArchive);
    EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log"));
  }
}

TEST_F(ZipArchive, DatesEntriesByTheLocalTimeOfTheirFiles) {
  // The bias is in minutes and is added to local time to get UTC: with -120, the 11:05 listed
  // below is 09:05 UTC.
  machine->timeZoneRules = windows::TimeZoneInformation{.bias = -120};
  machine->timeZoneNow = windows::TIME_ZONE_ID_UNKNOWN;
  const fake::StoppedClock clock;
  windows::WriteFileAtomically(u"C:\\Data\\b.log", "b");
  ZipArchiveWriter archive;
  archive.Open(kArchive);
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log"));
  archive.Close();
  EXPECT_THAT(Unzip("-l"), HasSubstr("2015-03-07 11:05   b.log"));
}

TEST_F(ZipArchive, EndsAnEntryWhenItIsToStop) {
  MakeSparseFile(u"C:\\Data\\large", 5ull << 30);
  int questions = 0;
  // Asked once before each buffer of 256 KiB: two are packed, and the third question ends the
  // entry. The counter goes on from there, so the next file is packed whole.
  ZipArchiveWriter archive([&] { return ++questions == 3; });
  archive.Open(kArchive);
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\large"));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log"));
  EXPECT_TRUE(archive.Close());
  std::string expected(2 * (256 << 10), '\0');
  expected += 'b';
  EXPECT_EQ(Unzip("-p"), expected);
}

TEST_F(ZipArchive, TakesNothingMoreAfterAFailure) {
  ZipArchiveWriter archive;
  EXPECT_FALSE(archive.Open(u"C:\\Missing\\a.zip"));
  ASSERT_TRUE(archive.Open(kArchive));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\a.log"));
  EXPECT_FALSE(archive.AddFile(u"C:\\Data\\missing"));
  EXPECT_FALSE(archive.IsGood());
  EXPECT_FALSE(archive.AddFile(u"C:\\Data\\b.log"));
  // A file that fails to open damages nothing written before, so the archive is still put in place
  // with its first entry.
  EXPECT_TRUE(archive.Close());
  EXPECT_EQ(Unzip("-p"), std::string(100'000, 'a'));
}

TEST_F(ZipArchive, WaitsForTheDiskOnlyToReplaceAFormerOne) {
  int flushes = 0;
  const fake::DiskCache disk(drives.Native(), [&flushes] { ++flushes; });
  // The first round moves a new archive into place; the second finds that one and has to flush
  // before it replaces it.
  for (const int expected : {0, 1}) {
    ZipArchiveWriter archive;
    EXPECT_TRUE(archive.Open(kArchive) && archive.AddFile(u"C:\\Data\\b.log") && archive.Close());
    EXPECT_EQ(flushes, expected);
  }
}

// A part may be locked, or its disk damaged.
TEST_F(ZipArchive, GoesOnWithoutFilesThatMayBeMissing) {
  drives.Write(u"C:\\Data\\held.log", "c");
  windows::File held;
  ASSERT_TRUE(held.Open(u"C:\\Data\\held.log", windows::GENERIC_WRITE, 0, windows::OPEN_EXISTING));
  std::string unreadable;
  // The writer asks this once a file is open and before each read. That moment is used to put
  // another descriptor under the number of a.log, so that the read that follows fails.
  ZipArchiveWriter archive([&] {
    for (const auto& open : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::error_code error;
      if (read_symlink(open, error) != unreadable) continue;
      // Open for writing alone, or a read would report the end of the file instead of an error.
      const int closed = ::open("/dev/null", O_WRONLY);
      dup2(closed, std::stoi(open.path().filename()));
      close(closed);
    }
    return false;
  });
  ASSERT_TRUE(archive.Open(kArchive));
  for (const char16_t* missing : {u"C:\\Data\\held.log", u"C:\\Data\\gone", u"C:\\Data\\a.log"}) {
    unreadable = windows::NativePath(u"C:\\Data\\a.log");
    EXPECT_FALSE(archive.AddFile(missing, /*mayBeMissing=*/true));
    EXPECT_TRUE(archive.IsGood());
  }
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log", /*mayBeMissing=*/true));
  EXPECT_TRUE(archive.Close());
  // There is an entry for a.log too, begun before its read failed, but with nothing in it.
  EXPECT_EQ(Unzip("-p"), "b");
}

TEST_F(ZipArchive, NeitherReadsNorWritesThroughLinks) {
  drives.Link(u"C:\\Data\\link.log", u"C:\\Data\\a.log");
  // Lies where the new archive is written. Open deletes the link itself and creates a file of its
  // own, so b.log keeps its text.
  drives.Link(u"C:\\Out\\archive.zip.new", u"C:\\Data\\b.log");
  ZipArchiveWriter archive;
  ASSERT_TRUE(archive.Open(kArchive));
  EXPECT_FALSE(archive.AddFile(u"C:\\Data\\link.log"));
  EXPECT_TRUE(archive.Close());
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Data\\b.log"), "b");
  // From here on the file has two names, and neither is packed unless isOfWindows is set.
  std::filesystem::create_hard_link(windows::NativePath(u"C:\\Data\\b.log"),
                                    windows::NativePath(u"C:\\Data\\c.log"));
  archive.Open(kArchive);
  EXPECT_FALSE(archive.AddFile(u"C:\\Data\\c.log"));
  drives.Link(u"C:\\Out\\link.zip", kArchive);
  EXPECT_FALSE(archive.Open(u"C:\\Out\\link.zip"));
}

using ZipArchiveThreads = ZipArchive;

// A link may appear between the writer's deleting of the old name and its creating of the new
// file. Open may fail then; what counts is that nothing reaches b.log.
TEST_F(ZipArchiveThreads, FollowsNoLinkThatSomebodyPutsThereMeanwhile) {
  const std::string link = windows::NativePath(u"C:\\Out\\archive.zip.new");
  std::atomic<bool> isOver{false};
  std::thread other([&] {
    std::error_code error;
    while (!isOver) {
      std::filesystem::create_symlink(windows::NativePath(u"C:\\Data\\b.log"), link, error);
    }
  });
  for (int i = 0; i < 300; ++i) {
    ZipArchiveWriter archive;
    if (archive.Open(kArchive)) archive.Discard();
  }
  isOver = true;
  other.join();
  EXPECT_EQ(windows::ReadWholeFile(u"C:\\Data\\b.log"), "b");
}

TEST_F(ZipArchive, LeavesNothingOfWhatIsDiscarded) {
  ZipArchiveWriter archive;
  ASSERT_TRUE(archive.Open(kArchive));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\a.log"));
  archive.Discard();
  windows::FileSearch search;
  windows::EntryData found;
  // The pattern covers both the archive and the ".new" file beside it.
  EXPECT_FALSE(search.FindFirst(u"C:\\Out\\archive*", found));
}

TEST_F(ZipArchive, TakesFilesOfMoreThan4GiB) {
  if (!std::getenv("SLOW_TESTS")) GTEST_SKIP() << "takes half a minute: set SLOW_TESTS=1";
  // Two more than the largest 32-bit number, so the entry needs sizes of 64 bits.
  MakeSparseFile(u"C:\\Data\\large", (4ull << 30) + 1);
  ZipArchiveWriter archive;
  archive.SetLevel(1);
  archive.Open(kArchive);
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\large"));
  EXPECT_TRUE(archive.AddFile(u"C:\\Data\\b.log"));
  EXPECT_TRUE(archive.Close());
  EXPECT_THAT(Unzip("-l"), HasSubstr("4294967297"));
  EXPECT_THAT(Unzip("-t"), HasSubstr("No errors detected"));
}

}  // namespace
}  // namespace bl
