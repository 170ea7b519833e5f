/*
 * Exercises a stream laid over a container that the caller owns, a byte vector or a string, and
 * checks results both through the stream and in that container.
 */
#include "qon/memory_stream.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

TEST(MemoryStream, GrowsAndFillsGapsWithZeros) {
  std::vector<std::uint8_t> bytes;
  objptr_t<IStream> stream;
  ASSERT_EQ(CreateMemoryStream(bytes, stream.Ref()), sOk);
  std::uint32_t done = 0;
  EXPECT_EQ(stream->Write("ab", 2, &done), sOk);
  EXPECT_EQ(done, 2u);
  EXPECT_EQ(stream->Seek(IStream::kEnd, 2, nullptr), sOk);
  stream->Write("c", 1, nullptr);
  EXPECT_EQ(bytes, (std::vector<std::uint8_t>{'a', 'b', 0, 0, 'c'}));

  char buffer[8] = {};
  EXPECT_EQ(stream->Read(buffer, 8, &done), sOk);
  EXPECT_EQ(done, 0u);
  std::uint64_t position = 9;
  // A target before the start lands on 0. The next seek moves to 1, so the read of 8 gets the 4
  // units left of 5.
  stream->Seek(IStream::kStart, -5, &position);
  EXPECT_EQ(position, 0u);
  stream->Seek(IStream::kPosition, 1, &position);
  stream->Read(buffer, 8, &done);
  EXPECT_EQ(done, 4u);
  EXPECT_EQ(buffer[0], 'b');
}

TEST(MemoryStream, RefusesSizesBeyondItsReach) {
  std::string bytes = "text";
  objptr_t<IStream> stream;
  CreateMemoryStream(bytes, stream.Ref());
  EXPECT_EQ(stream->SetSize(std::uint64_t{1} << 32), eOutOfMemory);
  stream->Seek(IStream::kStart, std::int64_t{1} << 40, nullptr);
  EXPECT_EQ(stream->Write("x", 1, nullptr), eOutOfMemory);
  EXPECT_EQ(bytes, "text");

  // Starts out non-null, so that the last check proves the failed query clears it.
  void* unknown = &bytes;
  EXPECT_EQ(stream->QueryInterface(0x12345678, &unknown), eNoInterface);
  EXPECT_EQ(unknown, nullptr);
}

}  // namespace
}  // namespace qon
