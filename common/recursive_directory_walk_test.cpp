#include "common/recursive_directory_walk.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"

namespace bl {
namespace {

class DirectoryDump : public ::testing::Test {
 protected:
  std::string Dump(std::uint32_t maxDepth = RecursiveDirectoryWalk::kNoLimit) {
    tracer->Clear();
    DumpDirectoryContent(tracer.Get(), u"C:\\Data", maxDepth);
    return tracer->Text();
  }

  fake::DriveRoot drives;
  const qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
};

TEST_F(DirectoryDump, ListsWhatIsInAFolderInPlaceOfTheFolder) {
  drives.Write(u"C:\\Data\\f", "");
  drives.MakeFolder(u"C:\\Data\\s");
  EXPECT_EQ(Dump(),
            "700 Directory C:\\Data content is\n"
            "700 C:\\Data\\.\n700 C:\\Data\\..\n700 C:\\Data\\f\n"
            "700 C:\\Data\\s\\.\n700 C:\\Data\\s\\..\n"
            "700 Total 5 items in C:\\Data\n");
  EXPECT_EQ(Dump(1),
            "700 Directory C:\\Data content is\n"
            "700 C:\\Data\\.\n700 C:\\Data\\..\n700 C:\\Data\\f\n700 C:\\Data\\s\n"
            "700 Total 4 items in C:\\Data\n");
}

TEST_F(DirectoryDump, FollowsNoLinks) {
  drives.Write(u"C:\\Secret\\f", "");
  drives.MakeFolder(u"C:\\Data");
  drives.Link(u"C:\\Data\\out", u"C:\\Secret");
  drives.Link(u"C:\\Data\\round", u"C:\\Data");
  EXPECT_EQ(Dump(),
            "700 Directory C:\\Data content is\n"
            "700 C:\\Data\\.\n700 C:\\Data\\..\n700 C:\\Data\\out\n700 C:\\Data\\round\n"
            "700 Total 4 items in C:\\Data\n");
}

TEST_F(DirectoryDump, TellsWhyAFolderCannotBeListed) {
  EXPECT_EQ(Dump(),
            "700 Directory C:\\Data content is\n"
            "300 Enumeration failed, res = 0x80010103\n");
}

TEST(RecursiveDirectoryWalk, GoesOnWhenFoldersVanish) {
  fake::DriveRoot drives;
  drives.Write(u"C:\\Data\\a\\f", "");
  drives.Write(u"C:\\Data\\b\\f", "");
  RecursiveDirectoryWalk walk;
  std::vector<std::u16string> paths;
  for (auto more = walk.Open(u"C:\\Data"); more == qon::sOk; more = walk.Increment()) {
    if (paths.empty()) {
      windows::DeleteFile(u"C:\\Data\\b\\f");
      windows::RemoveDirectory(u"C:\\Data\\b");
    }
    paths.push_back(walk.CurrentDirectory() + u"\\" + walk.Current().name);
  }
  EXPECT_THAT(paths, ::testing::ElementsAre(u"C:\\Data\\.", u"C:\\Data\\..", u"C:\\Data\\a\\.",
                                            u"C:\\Data\\a\\..", u"C:\\Data\\a\\f"));
  EXPECT_EQ(walk.CurrentDirectory(), u"");
}

}  // namespace
}  // namespace bl
