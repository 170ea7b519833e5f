/*
 * Runs the Windows-style file calls against a scratch tree of drives on the native file system.
 * Each test builds its own fake::DriveRoot first, since the paths it uses are resolved below that
 * root; some add a fake machine or a stopped clock. Results are checked together with the thread's
 * last error, which is read straight after the failing call, before another failure can replace
 * it.
 */
#include "platform/windows/file.h"

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/windows/folders.h"
#include "platform/windows/fs_redirection.h"
#include "platform/windows/last_error.h"
#include "platform/windows/path.h"

namespace windows {
namespace {

TEST(Path, BecomesAbsoluteAndPlain) {
  fake::DriveRoot drives;
  drives.MakeFolder(u"C:\\Work");
  // Rows such as "a\b" and "c:a" are resolved against this folder, so it has to be set before the
  // loop. "d:a" names another drive and starts at that drive's root instead.
  ASSERT_TRUE(SetCurrentDirectory(u"C:\\Work"));
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"c:/a//b/./c/../d. ", u"C:\\a\\b\\d"},
      {u"C:\\..\\..\\a", u"C:\\a"},
      {u"C:\\", u"C:\\"},
      {u"a\\b", u"C:\\Work\\a\\b"},
      {u"..\\a", u"C:\\a"},
      {u"\\a", u"C:\\a"},
      {u"c:a", u"C:\\Work\\a"},
      {u"d:a", u"D:\\a"},
      {u"\\\\server\\share\\..\\a", u"\\\\server\\share\\a"},
      {u"\\\\?\\C:\\a\\..\\b", u"\\\\?\\C:\\a\\..\\b"},
      {u"", u""},
      {u"C:\\a\\b:stream", u""},
  };
  for (const auto& [path, full] : cases) EXPECT_EQ(GetFullPathName(path), full);
}

TEST(Path, LeadsNowhereOutsideTheDrives) {
  fake::DriveRoot drives;
  // Surplus ".." steps stop at the root of the drive, so the result stays below the C folder of
  // the fake tree.
  EXPECT_EQ(NativePath(u"C:\\..\\..\\..\\etc\\passwd"), drives.Native() + "/C/etc/passwd");
  for (const char16_t* path : {u"\\\\?\\C:\\..\\..\\etc", u"\\\\?\\C:\\a/../..", u"\\\\..\\..\\etc",
                               u"\\\\?\\UNC\\..\\..\\etc", u"C:\\a\tb", u"C:\\a*",
                               u"\\\\.\\pipe\\x", u"\\\\?\\etc", u"C:\\a\\...\\b"}) {
    EXPECT_EQ(NativePath(path), "");
    EXPECT_EQ(GetLastError(), ERROR_INVALID_NAME);
  }
  // The way back: a native path regains its drive letter or its server and share, and one outside
  // the tree has no Windows name.
  EXPECT_EQ(WindowsPath(drives.Native() + "/C/Windows/Temp"), u"C:\\Windows\\Temp");
  EXPECT_EQ(WindowsPath(drives.Native() + "/UNC/server/share/a"), u"\\\\server\\share\\a");
  EXPECT_EQ(WindowsPath("/etc/passwd"), u"");
}

// Each file of the machine holds its own path.
TEST(Path, LeadsA32BitProcessToTheSystemFolderOfItsKind) {
  fake::DriveRoot drives;
  fake::Machine machine;
  const std::u16string windowsFolder = u"C:\\Windows\\";
  for (const char16_t* file : {u"System32\\a", u"SysWOW64\\a", u"System32\\drivers\\a",
                               u"SysWOW64\\drivers\\a", u"System32\\drivers\\etc\\hosts"}) {
    drives.Write(windowsFolder + file, qon::ToUtf8(file));
  }
  const auto read = [&](std::u16string_view path) {
    // A failed read becomes "none", so one comparison tells both whether a file was found and in
    // which folder.
    return ReadWholeFile(windowsFolder + std::u16string(path)).value_or("none");
  };
  void* former = nullptr;
  // The machine starts out as a 32-bit one. System32 is then itself, Sysnative does not exist, and
  // there is no redirection to switch off.
  EXPECT_EQ(read(u"System32\\a"), "System32\\a");
  EXPECT_EQ(read(u"Sysnative\\a"), "none");
  EXPECT_FALSE(Wow64DisableWow64FsRedirection(former));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_FUNCTION);

  machine->is64Bit = true;
  // From here System32 leads to SysWOW64, whatever its case and even behind \\?\.
  // System32\drivers\etc is exempt, and Sysnative is the way to the real System32.
  EXPECT_EQ(read(u"SYSTEM32\\a"), "SysWOW64\\a");
  EXPECT_EQ(read(u"System32\\Drivers\\a"), "SysWOW64\\drivers\\a");
  EXPECT_EQ(read(u"System32\\drivers\\etc\\hosts"), "System32\\drivers\\etc\\hosts");
  EXPECT_EQ(read(u"sysnative\\a"), "System32\\a");
  EXPECT_EQ(ReadWholeFile(u"\\\\?\\C:\\Windows\\System32\\a"), "SysWOW64\\a");
  // This removes SysWOW64\a, not the file in the real System32. From now on "none" for System32\a
  // means that the path was redirected.
  ASSERT_TRUE(DeleteFile(u"C:\\Windows\\System32\\a"));
  EXPECT_EQ(read(u"SysWOW64\\a"), "none");

  void* inner = nullptr;
  // The calls nest: the first stores null in `former`, the second stores the mark for "off" in
  // `inner`. Reverting `inner` therefore leaves redirection off, and only reverting `former` turns
  // it on again.
  ASSERT_TRUE(Wow64DisableWow64FsRedirection(former) && Wow64DisableWow64FsRedirection(inner));
  EXPECT_EQ(read(u"System32\\a"), "System32\\a");
  EXPECT_EQ(read(u"Sysnative\\a"), "none");
  // The switch belongs to one thread, so a new thread is still redirected and misses the deleted
  // file.
  std::thread([&] { EXPECT_EQ(read(u"System32\\a"), "none"); }).join();
  ASSERT_TRUE(Wow64RevertWow64FsRedirection(inner));
  EXPECT_EQ(read(u"System32\\a"), "System32\\a");
  ASSERT_TRUE(Wow64RevertWow64FsRedirection(former));
  EXPECT_EQ(read(u"System32\\a"), "none");
  // Once the process itself counts as 64-bit, System32 is the real folder without any switch.
  machine->processes.at(0).is64Bit = true;
  EXPECT_EQ(read(u"System32\\a"), "System32\\a");
}

TEST(Path, FindsEntriesWhateverTheirCase) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\Данные\\Отчёт.TXT", "text");
  EXPECT_EQ(ReadWholeFile(u"c:\\ДАННЫЕ\\отчёт.txt"), "text");
  EXPECT_EQ(ReadWholeFile(u"\\\\?\\C:\\данные\\ОТЧЁТ.txt"), "text");
  // Writing under another spelling has to replace the existing entry and keep its stored name. The
  // search below proves it: it gives the old spelling, and FindNext finds no second file.
  ASSERT_TRUE(WriteFileAtomically(u"C:\\ДАННЫЕ\\отчёт.txt", "new"));
  FileSearch search;
  EntryData data;
  ASSERT_TRUE(search.FindFirst(u"C:\\данные\\*.txt", data));
  EXPECT_EQ(data.name, u"Отчёт.TXT");
  EXPECT_FALSE(search.FindNext(data));
}

TEST(File, SearchGivesEntriesInOrderWithTheirKind) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\a\\b.txt", "12345");
  drives.MakeFolder(u"C:\\a\\A");
  drives.Link(u"C:\\a\\d", u"C:\\Windows");
  drives.Link(u"C:\\a\\c", u"C:\\a\\b.txt");
  FileSearch search;
  EntryData data;
  std::vector<std::pair<std::u16string, std::uint32_t>> found;
  ASSERT_TRUE(search.FindFirst(u"C:\\a\\*", data));
  // FindFirst has already filled `data` with the first entry, so the body runs before FindNext is
  // asked.
  do found.emplace_back(data.name, data.attributes);
  while (search.FindNext(data));
  EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
  // The entries were made in another order than they are found in. The attributes are 0x10 for a
  // folder, 0x80 for a plain file and 0x400 for a link; a link to a folder carries both bits,
  // 0x410.
  const decltype(found) expected = {{u".", 0x10},     {u"..", 0x10}, {u"A", 0x10},
                                    {u"b.txt", 0x80}, {u"c", 0x400}, {u"d", 0x410}};
  EXPECT_EQ(found, expected);

  // Three different failures: the folder is missing, the folder exists but nothing matches, and
  // the thing before the pattern is a file.
  const std::pair<const char16_t*, std::uint32_t> failures[] = {
      {u"C:\\none\\*", ERROR_PATH_NOT_FOUND},
      {u"C:\\a\\*.none", ERROR_FILE_NOT_FOUND},
      {u"C:\\a\\b.txt\\*", ERROR_DIRECTORY}};
  for (const auto& [pattern, error] : failures) {
    EXPECT_FALSE(search.FindFirst(pattern, data));
    EXPECT_EQ(GetLastError(), error);
  }
}

TEST(File, FailuresTellTheirReason) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\a\\file", "x");
  drives.Write(u"C:\\a\\locked", "x");
  ASSERT_TRUE(SetFileAttributes(u"C:\\a\\locked", FILE_ATTRIBUTE_READONLY));
  File file;
  // The calls are wrapped in lambdas so that each runs inside the loop, directly before its error
  // is read. They share one tree, which works because none of them may change it.
  const std::pair<std::function<bool()>, std::uint32_t> cases[] = {
      {[] { return DeleteFile(u"C:\\a\\none"); }, ERROR_FILE_NOT_FOUND},
      {[] { return DeleteFile(u"C:\\none\\none"); }, ERROR_PATH_NOT_FOUND},
      {[] { return DeleteFile(u"C:\\a"); }, ERROR_ACCESS_DENIED},
      {[] { return DeleteFile(u"C:\\a\\locked"); }, ERROR_ACCESS_DENIED},
      {[] { return RemoveDirectory(u"C:\\a"); }, ERROR_DIR_NOT_EMPTY},
      {[] { return RemoveDirectory(u"C:\\a\\file"); }, ERROR_DIRECTORY},
      {[] { return CreateDirectory(u"C:\\a"); }, ERROR_ALREADY_EXISTS},
      {[] { return MoveFile(u"C:\\a\\file", u"C:\\a\\locked"); }, ERROR_ALREADY_EXISTS},
      {[] { return CopyFile(u"C:\\a\\file", u"C:\\a\\locked", true); }, ERROR_FILE_EXISTS},
      {[&] { return file.Open(u"C:\\a\\file", GENERIC_WRITE, 0, CREATE_NEW); }, ERROR_FILE_EXISTS},
      {[&] { return file.Open(u"C:\\a\\locked", GENERIC_WRITE, 0, OPEN_EXISTING); },
       ERROR_ACCESS_DENIED},
      {[&] { return file.Open(u"C:\\a", GENERIC_READ, 0, OPEN_EXISTING); }, ERROR_ACCESS_DENIED},
      {[] { return WriteFileAtomically(u"C:\\none\\a", "x"); }, ERROR_PATH_NOT_FOUND},
      {[] { return ReadWholeFile(u"C:\\a\\file", 0).has_value(); }, ERROR_MORE_DATA},
  };
  // Printed with a failure, since the lambdas themselves do not show which case went wrong.
  int row = 0;
  for (const auto& [call, error] : cases) {
    EXPECT_FALSE(call()) << row;
    EXPECT_EQ(GetLastError(), error) << row;
    ++row;
  }
  // The refused move, copy and CREATE_NEW must have left the source as it was.
  EXPECT_EQ(ReadWholeFile(u"C:\\a\\file"), "x");
}

TEST(File, SharesAsItsOpenersAllow) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\file", "x");
  constexpr std::uint32_t kAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  struct Case {
    std::uint32_t access, share, secondAccess, secondShare;
    bool opens;
  };
  // Both sides have to agree: the second access must be in the first one's share, and the first
  // access in the second one's. In the third row the writer shares everything, yet a reader that
  // shares only reading is refused. An access of 0 conflicts with nothing, so the last row opens
  // despite a share of 0.
  for (const Case& c :
       {Case{GENERIC_READ, FILE_SHARE_READ, GENERIC_READ, FILE_SHARE_READ, true},
        Case{GENERIC_READ, FILE_SHARE_READ, GENERIC_WRITE, kAll, false},
        Case{GENERIC_WRITE, kAll, GENERIC_READ, FILE_SHARE_READ, false},
        Case{GENERIC_WRITE, kAll, GENERIC_READ, kAll, true},
        Case{GENERIC_READ, 0, GENERIC_READ, kAll, false}, Case{GENERIC_READ, 0, 0, 0, true}}) {
    File first, second;
    ASSERT_TRUE(first.Open(u"C:\\file", c.access, c.share, OPEN_EXISTING));
    EXPECT_EQ(second.Open(u"C:\\FILE", c.secondAccess, c.secondShare, OPEN_EXISTING), c.opens);
    // Deleting needs FILE_SHARE_DELETE from everyone who has the file open. A second opener that
    // was refused has no say, so the third row can be deleted.
    EXPECT_EQ(DeleteFile(u"C:\\file"), (c.share & FILE_SHARE_DELETE) != 0 &&
                                           (!c.opens || (c.secondShare & FILE_SHARE_DELETE)));
    // Some rows have just deleted the file, and the next one needs it.
    drives.Write(u"C:\\file", "x");
  }
  EXPECT_TRUE(DeleteFile(u"C:\\file"));
}

// Nobody is at the other end of the pipe, and nobody ever comes.
TEST(File, IsNeverAPipeOrADevice) {
  fake::DriveRoot drives;
  // A plain open of a pipe without a partner would wait for ever, so the calls below must also
  // return, not merely fail.
  ASSERT_EQ(mkfifo(NativePath(u"C:\\pipe").c_str(), 0600), 0);
  ASSERT_EQ(mkfifo(NativePath(u"C:\\file.new").c_str(), 0600), 0);
  drives.LinkNative(u"C:\\device", "/dev/zero");
  for (const char16_t* path : {u"C:\\pipe", u"C:\\device"}) {
    for (const std::uint32_t access : {GENERIC_READ, GENERIC_WRITE, GENERIC_READ | GENERIC_WRITE}) {
      for (const Disposition disposition : {OPEN_EXISTING, OPEN_ALWAYS, CREATE_ALWAYS}) {
        File file;
        EXPECT_FALSE(file.Open(path, access, FILE_SHARE_READ, disposition));
        EXPECT_EQ(GetLastError(), ERROR_CANT_ACCESS_FILE);
      }
    }
  }
  // The writer puts its new content in "file.new" first, and the pipe stands in that place.
  EXPECT_FALSE(WriteFileAtomically(u"C:\\file", "x"));
  EXPECT_EQ(GetLastError(), ERROR_CANT_ACCESS_FILE);
  EXPECT_TRUE(DeleteFile(u"C:\\pipe"));
}

TEST(File, IsReplacedAsAWhole) {
  fake::DriveRoot drives;
  // The two contents differ in length and in letter, so a cut or mixed file equals neither.
  const std::string old(100000, 'o'), fresh(200000, 'n');
  drives.Write(u"C:\\file", old);
  for (int round = 0; round < 20; ++round) {
    const pid_t writer = fork();
    if (writer == 0) {
      // The child never leaves this loop, so it cannot go on to run the rest of the test beside
      // its parent.
      for (;;) WriteFileAtomically(u"C:\\file", fresh), WriteFileAtomically(u"C:\\file", old);
    }
    // The delay grows from 0 to 9.5 milliseconds over the rounds, so the kill falls at different
    // points of the replacement.
    usleep(500 * round);
    kill(writer, SIGKILL);
    // The child has to be gone before the file is read and the next round forks.
    waitpid(writer, nullptr, 0);
    const auto content = ReadWholeFile(u"C:\\file");
    ASSERT_TRUE(content == old || content == fresh);
  }
  // What the killed writer left behind is in nobody's way.
  EXPECT_TRUE(WriteFileAtomically(u"C:\\file", "last"));
  EXPECT_EQ(ReadWholeFile(u"C:\\file"), "last");
  // Nor is another's file written to, to which somebody has given its name.
  drives.Write(u"C:\\other", "other");
  drives.AddName(u"C:\\file.new", u"C:\\other");
  EXPECT_TRUE(WriteFileAtomically(u"C:\\file", "next"));
  EXPECT_EQ(ReadWholeFile(u"C:\\file"), "next");
  EXPECT_EQ(ReadWholeFile(u"C:\\other"), "other");
}

TEST(File, GetsTheTimeOfTheClockThatATestHolds) {
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  ASSERT_TRUE(WriteFileAtomically(u"C:\\file", "x"));
  // The clock moves on between writing and asking, so a time taken at the question would differ
  // from the expected one.
  clock.Advance(1000);
  FileData data;
  ASSERT_TRUE(GetFileData(u"C:\\file", data));
  EXPECT_EQ(data.lastWriteTime, fake::StoppedClock::kDefaultTime);
  EXPECT_EQ(data.creationTime, fake::StoppedClock::kDefaultTime);
}

TEST(File, IsKnownToItsFolderAsItWasLastClosed) {
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  constexpr std::uint32_t kAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
  // `folderKnows` and `seconds` are what the search reports, `size` is what the file itself
  // reports. A second is 10,000,000 units of file time. A failed ASSERT leaves only this lambda,
  // not the test.
  const auto expect = [](std::uint64_t folderKnows, std::uint64_t size, std::uint64_t seconds) {
    EntryData entry;
    FileData file;
    ASSERT_TRUE(FileSearch().FindFirst(u"C:\\a.log", entry) && GetFileData(u"C:\\a.log", file));
    EXPECT_EQ(entry.size, folderKnows);
    EXPECT_EQ(entry.lastWriteTime, fake::StoppedClock::kDefaultTime + seconds * 10'000'000);
    EXPECT_EQ(file.size, size);
  };
  File writer, second, reader;
  ASSERT_TRUE(writer.Open(u"C:\\a.log", GENERIC_WRITE, kAll, CREATE_NEW));
  clock.Advance(1000);
  writer.Write("123", 3);
  expect(0, 3, 0);
  ASSERT_TRUE(second.Open(u"C:\\a.log", GENERIC_WRITE, kAll, OPEN_EXISTING));
  ASSERT_TRUE(reader.Open(u"C:\\a.log", GENERIC_READ, kAll, OPEN_EXISTING));
  // One writer is still open, so the folder keeps its old size of 0 although the file holds 3
  // bytes.
  writer.Close();
  expect(0, 3, 0);
  // The last writer's closing updates the folder, with the time of that moment; the open reader
  // does not hold it back.
  second.Close();
  expect(3, 3, 1);
  clock.Advance(1000);
  // CREATE_ALWAYS empties the file at once, but the folder goes on saying 3 until the close.
  ASSERT_TRUE(writer.Open(u"C:\\a.log", GENERIC_WRITE, kAll, CREATE_ALWAYS));
  expect(3, 0, 1);
  writer.Close();
  expect(0, 0, 2);
}

TEST(File, MovesAndCopies) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\a", "a");
  EXPECT_TRUE(CopyFile(u"C:\\a", u"C:\\b"));
  // The third argument allows the move to replace the existing C:\a.
  EXPECT_TRUE(MoveFile(u"C:\\b", u"C:\\a", true));
  EXPECT_TRUE(MoveFile(u"C:\\a", u"C:\\A"));  // only its spelling changes
  FileSearch search;
  EntryData data;
  ASSERT_TRUE(search.FindFirst(u"C:\\a", data));
  EXPECT_EQ(data.name, u"A");
  const std::u16string temporary = GetTempFileName(GetTempPath(), u"tw");
  EXPECT_TRUE(temporary.starts_with(u"C:\\Windows\\Temp\\tw"));
  // This succeeds only because GetTempFileName creates the file as well as choosing its name.
  EXPECT_TRUE(DeleteFile(temporary));
}

}  // namespace
}  // namespace windows
