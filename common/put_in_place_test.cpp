#include "common/put_in_place.h"

#include <gtest/gtest.h>

#include "platform/testing/disk_cache.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"

namespace bl {
namespace {

constexpr const char16_t *kWritten = u"C:\\Data\\a.new", *kPlace = u"C:\\Data\\a";

TEST(PutInPlace, LeavesTheOldFileUntilTheNewOneIsOnTheDisk) {
  fake::DriveRoot drives;
  drives.Write(kPlace, "old");
  int flushes = 0;
  const fake::DiskCache disk(windows::NativePath(u"C:\\Data"), [&] {
    ++flushes;
    EXPECT_EQ(windows::ReadWholeFile(kPlace), "old");
  });
  drives.Write(kWritten, "new");
  EXPECT_TRUE(PutInPlace(kWritten, kPlace));
  EXPECT_EQ(flushes, 1);
  EXPECT_EQ(windows::ReadWholeFile(kPlace), "new");
  EXPECT_TRUE(disk.IsOnDisk(windows::NativePath(kPlace)));

  EXPECT_FALSE(PutInPlace(kWritten, kPlace));
  drives.Link(kWritten, kPlace);
  EXPECT_FALSE(PutInPlace(kWritten, kPlace));
  EXPECT_EQ(windows::ReadWholeFile(kPlace), "new");
}

}  // namespace
}  // namespace bl
