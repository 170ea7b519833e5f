/*
 * Checks the hashing, the image check and the opening of files. The first two run on Content, an
 * object in memory that can fail from a chosen offset and records how much each successful read
 * returned. The last goes through a fake drive and the class that OpenFileObject asks for.
 */
#include "object_content.h"

#include <gmock/gmock.h>

#include "common/hex_digits.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

// Fails from an offset on.
struct Content final : tessel::IoObject {
  std::string data;
  // The greatest offset stands for no failure.
  std::uint64_t errorFrom = ~0ull;
  std::vector<std::uint32_t> reads;

  // The comma operator stores the size first and then returns 0.
  qon::result_t GetSize(std::uint64_t& size) override { return size = data.size(), 0; }
  qon::result_t ReadAt(std::uint64_t offset, void* buffer, std::uint32_t size,
                       std::uint32_t& read) override {
    // Neither `read` nor `reads` is touched on failure.
    if (offset >= errorFrom) return qon::eAccessDenied;
    // The test of the offset matters because string::copy throws when the offset lies behind the
    // end. The end shows as a read of 0 bytes with result 0, so ReadAll has to ask once more.
    read = static_cast<std::uint32_t>(
        offset < data.size() ? data.copy(static_cast<char*>(buffer), size, offset) : 0);
    reads.push_back(read);
    return 0;
  }
};

class ObjectContentTest : public ::testing::Test {
 protected:
  fake::Host host;
  // Takes the locator of `host`, which therefore has to be declared first.
  fake::Tessel tessel{host.Locator()};
  Content content;
};

TEST_F(ObjectContentTest, IsReadOnceForBothDigests) {
  ContentDigests digests;
  EXPECT_EQ(ComputeDigests(&content, digests), qon::sOk);
  EXPECT_EQ(HexDigits(digests.md5), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(HexDigits(digests.sha256),
            "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
  EXPECT_EQ(digests.readSize, 0u);

  // One byte more than a chunk, which makes the second read return 1 and the third 0.
  content.data.assign(0x20001, 'a');
  content.reads.clear();
  EXPECT_EQ(ComputeDigests(&content, digests), qon::sOk);
  EXPECT_EQ(digests.readSize, 0x20001u);
  EXPECT_EQ(digests.claimedSize, 0x20001u);
  EXPECT_THAT(content.reads, ::testing::ElementsAre(0x20000, 1, 0));

  // The first chunk is hashed before the second read fails, so half-made digests would show if
  // they were handed out.
  content.errorFrom = 0x20000;
  const ContentDigests before = digests;
  EXPECT_EQ(ComputeDigests(&content, digests), qon::eAccessDenied);
  EXPECT_EQ(digests.md5, before.md5);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 stat\tFailed to calculate MD5 hash: "));
  EXPECT_EQ(ComputeDigests(nullptr, digests), qon::eInvalidArgument);
}

TEST_F(ObjectContentTest, IsAnImageOnlyWhenItsHeaderIsThere) {
  const auto isImage = [this](std::uint32_t newHeader, std::size_t size, std::size_t signature) {
    content.data.assign(size, '\0');
    content.data.replace(0, 2, "MZ");
    std::memcpy(&content.data[60], &newHeader, sizeof newHeader);
    // Writes two letters; the two zero bytes of the signature come from the fill.
    if (signature + 4 <= size) content.data.replace(signature, 2, "PE");
    // Starts as true, so that a false answer must have been written by the call.
    bool answer = true;
    EXPECT_EQ(IsExecutableImage(&content, answer), qon::sOk);
    return answer;
  };
  EXPECT_TRUE(isImage(64, 248, 64));
  EXPECT_FALSE(isImage(64, 247, 64));
  EXPECT_FALSE(isImage(68, 300, 64));
  EXPECT_TRUE(isImage(0x1FF00, 0x20000, 0x1FF00));
  // Behind the end of what was read there may be anything, such as the block before.
  EXPECT_FALSE(isImage(0x10100, 0x10100, 0x100));
  // The signature would begin at 0xFFFE of its block and end at 0x10002, behind the 0x10000 bytes
  // read.
  EXPECT_FALSE(isImage(0x1FFFE, 0x20100, 0x1FFFE));
  EXPECT_FALSE(isImage(0x80000000, 300, 64));

  bool answer = true;
  content.errorFrom = 0;
  EXPECT_EQ(IsExecutableImage(&content, answer), qon::eAccessDenied);
  EXPECT_FALSE(answer);
}

TEST_F(ObjectContentTest, ComesFromAFileByItsPath) {
  fake::DriveRoot drive;
  OpenedObject io;
  EXPECT_EQ(OpenFileObject(u"C:\\a.bin", io), qon::eFileNotFound);
  EXPECT_FALSE(io);
  drive.Write(u"C:\\a.bin", "abc");
  ASSERT_EQ(OpenFileObject(u"C:\\a.bin", io), qon::sOk);
  ContentDigests digests;
  EXPECT_EQ(ComputeDigests(io.get(), digests), qon::sOk);
  EXPECT_EQ(HexDigits(digests.md5), "900150983cd24fb0d6963f7d28e17f72");
  EXPECT_EQ(digests.readSize, 3u);
}

}  // namespace
}  // namespace bl
