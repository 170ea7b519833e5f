/*
 * Checks FillRecord by the fields it leaves in a record: the shortened address, the host in both
 * versions, and the flags for programs and status codes. The cutting is local to the code under
 * test, so it is seen through the url of a NyqWavDetectInfo.
 */
#include "threat_statistics_info.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

TEST(ThreatStatisticsInfo, LeavesOutWhatStandsBehindAnAddress) {
  // The last four have no scheme that counts, so there the search for "//" begins at the first
  // character.
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"http://a.example/b", u"http://a.example/b"},
      {u"http://a.example//b//c", u"http://a.example"},
      {u"a.example//b", u"a.example"},
      {u"://a.example", u":"},
      {u"http://", u"http:"},
      {u"", u""}};
  for (const auto& [url, sent] : cases) {
    nyq::NyqWavDetectInfo record;
    FillRecord({.objectName = url}, record);
    EXPECT_EQ(record.url, sent);
  }
}

TEST(ThreatStatisticsInfo, TellsTheAddressOfTheHostByItsVersion) {
  nyq::NyqWavDetectInfo record;
  FillRecord({.hostAddress = "192.0.2.1", .safeStreamHash = {{1, 2}}}, record);
  EXPECT_EQ(record.host_ip, 0xC0000201u);
  EXPECT_EQ(record.safestream_hash[1], 2);
  // Emptied, so that the 0 expected below cannot be hidden by the address of the previous fill.
  record = {};
  FillRecord({.hostAddress = "2001:db8::1"}, record);
  EXPECT_EQ(record.host_ip, 0u);
  EXPECT_EQ(record.host_ipv6[0], 0x20);
  record = {};
  FillRecord({.hostAddress = "a.example"}, record);
  EXPECT_EQ(record.host_ip, 0u);
}

TEST(ThreatStatisticsInfo, KnowsProgramsAndSilentDetections) {
  for (const std::uint32_t type : {0u, 1u, 0x101u}) {
    nyq::NyqPdmDetectInfo record;
    // The codes are 6, 5 and, by unsigned wrap-around, 0xFFFFFF05, so only type 0 is flagged. Type
    // 0x101 shows that a low byte of 1 does not make a program.
    FillRecord({.statusCode = 6 - type, .fileType = type}, record);
    EXPECT_EQ(record.object_is_pe, type == 1);
    EXPECT_EQ(record.object_type, type & 0xFF);
    EXPECT_EQ(record.flags, type == 0);
  }
}

}  // namespace
}  // namespace bl
