/*
 * Checks the search for the version block against files written to a fake drive: blocks near the
 * borders of the pieces that are read, and blocks that must be refused.
 */
#include "platform/windows/version_info.h"

#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/windows/last_error.h"

namespace windows {
namespace {

TEST(VersionInfo, IsFoundWhereverItStandsInALargeProgram) {
  const std::u16string key = u"VS_VERSION_INFO";
  const std::string name(reinterpret_cast<const char*>(key.data()), key.size() * 2);
  const std::uint32_t block[] = {0xFEEF04BD, 0x10000, 1, 2, 3, 4};
  const std::string version(reinterpret_cast<const char*>(block), sizeof block);
  fake::DriveRoot drives;
  FixedFileInfo info;
  constexpr std::size_t kPiece = 1 << 20;
  // The second key starts 28 bytes after `at`: with kPiece - 40 it begins 12 bytes before the
  // border and is cut in two.
  for (std::size_t at : {std::size_t{2}, kPiece - 60, kPiece - 40, kPiece - 20, 2 * kPiece - 5}) {
    // Code that looks for the version has its name, too.
    drives.Write(u"C:\\a.exe", name + std::string(at, 'x') + name + std::string(4, '\0') + version);
    // Cleared, so that no round passes with the numbers of the one before.
    info = {};
    EXPECT_TRUE(GetFileVersionInfo(u"C:\\a.exe", info)) << at;
    EXPECT_EQ(info.productVersionLow, 4u);
  }
  // One byte of padding too many, a block that lacks its last byte, and a key alone.
  for (const std::string& none : {name + std::string(6, '\0') + version,
                                  name + std::string(2, '\0') + version.substr(0, 23), name}) {
    drives.Write(u"C:\\a.exe", none);
    EXPECT_FALSE(GetFileVersionInfo(u"C:\\a.exe", info));
    EXPECT_EQ(GetLastError(), ERROR_RESOURCE_NAME_NOT_FOUND);
  }
}

}  // namespace
}  // namespace windows
