#include "qon/filesystem.h"

#include "platform/testing/drive_root.h"

namespace qon::filesystem {
namespace {

TEST(FileSystem, TakesPathsApart) {
  struct Case {
    const char16_t* path;
    const char16_t* parent;
    std::size_t nameStart;
  };
  for (const Case& c :
       {Case{u"C:\\a\\b.txt", u"C:\\a", 5}, Case{u"C:\\a", u"C:\\", 3}, Case{u"C:\\", u"C:\\", 3},
        Case{u"C:a", u"C:", 2}, Case{u"a/b", u"a", 2}, Case{u"a", u"", 0}, Case{u"", u"", 0},
        Case{u"\\\\?\\C:\\x.exe", u"\\\\?\\C:\\", 7},
        Case{u"\\\\?\\C:\\a\\x.exe", u"\\\\?\\C:\\a", 9},
        Case{u"\\\\?\\Volume{1}\\x", u"\\\\?\\Volume{1}\\", 14},
        Case{u"\\\\server\\share\\x", u"\\\\server\\share", 15}, Case{u"\\x", u"\\", 1}}) {
    EXPECT_EQ(GetParentPath(c.path), c.parent);
    EXPECT_EQ(FindFolderPartEnd(c.path), c.nameStart);
  }
  EXPECT_TRUE(IsAbsolutePath(u"\\\\server") && IsAbsolutePath(u"c:/x"));
  EXPECT_FALSE(IsAbsolutePath(u"C:") || IsAbsolutePath(u"\\a") || IsAbsolutePath(u"1:\\"));
  EXPECT_EQ(Join(u"C:\\", u"a"), u"C:\\a");
  EXPECT_EQ(Join(u"a", u"b"), u"a\\b");
  EXPECT_EQ(Join(u"", u"b"), u"b");
  EXPECT_EQ(Join(u"a", u""), u"a");
}

TEST(FileSystem, NormalisesPathsByTheirText) {
  struct Case {
    const char16_t* path;
    const char16_t* normal;
  };
  for (const Case& c : {
           Case{u"", u""},
           Case{u"C:", u"C:"},
           Case{u"C:/", u"C:\\"},
           Case{u"C:\\a\\.\\b\\..\\c\\\\", u"C:\\a\\c"},
           Case{u"C:\\a\\..\\..\\b", u"C:\\..\\b"},
           Case{u"a/b/", u"a\\b"},
           Case{u"..\\x\\", u"..\\x"},
           Case{u"a\\..\\..", u"..\\"},
           Case{u"//a", u"\\a"},
           Case{u"\\\\server\\share\\x\\..\\", u"\\\\server\\share\\"},
           Case{u"\\\\server\\share", u"\\\\server\\share"},
           Case{u"\\\\server", u"\\\\server"},
           Case{u"\\\\?\\C:\\a\\..\\..", u"\\\\?\\C:\\..\\"},
           Case{u"\\\\?\\unc\\server\\share/x\\.", u"\\\\?\\unc\\server\\share\\x"},
       }) {
    std::u16string path = c.path;
    RemoveTrailingPathSeparators(path);
    EXPECT_EQ(path, c.normal);
  }
}

TEST(FileSystem, EndsPathsWithTheirOwnSeparator) {
  struct Case {
    const char16_t* without;
    const char16_t* with;
  };
  for (const Case& c :
       {Case{u"a/b", u"a/b/"}, Case{u"a/b\\c", u"a/b\\c\\"}, Case{u"a", u"a\\"}, Case{u"", u""}}) {
    for (std::u16string path : {c.without, c.with}) {
      SetTrailingPathSeparator(path, true);
      EXPECT_EQ(path, c.with);
      SetTrailingPathSeparator(path, false);
      EXPECT_EQ(path, c.without);
    }
  }
}

TEST(FileSystem, ComparesPathsAsTheyAreWritten) {
  EXPECT_TRUE(PathsEqual(u"\\\\?\\X:\\a", u"x:/A"));
  EXPECT_TRUE(PathsEqual(u"\\\\.\\pipe", u"PIPE"));
  EXPECT_TRUE(PathsEqual(u"\u0416", u"\u0436"));
  EXPECT_FALSE(PathsEqual(u"x:\\a\\", u"x:\\a"));
  std::u16string path = u"C:/Program Files\\\u0416";
  ToLowerInPlace(path);
  EXPECT_EQ(path, u"c:\\program files\\\u0436");
}

TEST(FileSystem, CreatesMissingFolders) {
  fake::DriveRoot drives;
  EXPECT_EQ(CreateDirectories(u"C:\\a\\b\\c"), sOk);
  EXPECT_EQ(CreateDirectories(u"C:\\a\\b\\c"), sOk);
  EXPECT_EQ(CheckIsDirectory(u"C:\\a\\b\\c"), sOk);
  drives.Write(u"C:\\a\\file", "x");
  EXPECT_EQ(CreateDirectories(u"C:\\a\\file"), eInvalidPathName);
  EXPECT_EQ(CreateDirectories(u"Q:\\a"), ePathNotFound);
  EXPECT_EQ(CheckIsDirectory(u"C:\\a\\file"), sFalse);
  drives.Link(u"C:\\a\\link", u"C:\\a\\b");
  EXPECT_EQ(CreateDirectories(u"C:\\a\\link"), sOk);
  EXPECT_EQ(CheckIsDirectoryJunction(u"C:\\a\\link"), sOk);
}

TEST(FileSystem, RemovesATreeButNothingBehindItsLinks) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\kept\\file", "x");
  drives.Write(u"C:\\tree\\a\\b\\file", "x");
  drives.Link(u"C:\\tree\\a\\link", u"C:\\kept");
  EXPECT_EQ(RemoveAll(u"C:\\tree"), sOk);
  EXPECT_EQ(CheckExists(u"C:\\tree"), sFalse);
  drives.Link(u"C:\\link", u"C:\\kept");
  EXPECT_EQ(RemoveAll(u"C:\\link"), sOk);
  EXPECT_EQ(CheckExists(u"C:\\kept\\file"), sOk);
  EXPECT_EQ(RemoveAll(u"C:\\kept\\file"), ePathNotFound);
  EXPECT_EQ(CheckExists(u"C:\\kept\\file"), sOk);
}

TEST(FileSystem, KeepsAFolderWhoseFileIsInUse) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\tree\\used", "x");
  drives.Write(u"C:\\tree\\free", "x");
  File file;
  ASSERT_EQ(file.Open(u"C:\\tree\\used", File::kRead | File::kShareRead, 6), sOk);
  EXPECT_FALSE(QON_SUCCEEDED(RemoveAll(u"C:\\tree")));
  EXPECT_EQ(CheckExists(u"C:\\tree\\used"), sOk);
  EXPECT_EQ(CheckExists(u"C:\\tree\\free"), sFalse);
  std::uint64_t size = 0;
  EXPECT_EQ(GetFileSize(u"C:\\tree\\used", size), sOk);
  EXPECT_EQ(size, 1u);
}

}  // namespace
}  // namespace qon::filesystem
