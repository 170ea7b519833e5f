#include "qon/ip_address.h"

#include <gtest/gtest.h>

#include <arpa/inet.h>

namespace qon {
namespace {

std::array<std::uint8_t, 16> Parse(const char* text) {
  std::array<std::uint8_t, 16> address{};
  EXPECT_EQ(inet_pton(AF_INET6, text, address.data()), 1) << text;
  return address;
}

TEST(IpAddress, IsWrittenAsStoredRowsHaveIt) {
  const struct {
    const char* address;
    const char* text;
  } cases[] = {
      {"::", "::"},
      {"::1", "::1"},
      {"1::", "1::"},
      {"2001:db8:0:0:1:0:0:1", "2001:db8::1:0:0:1"},
      {"1:0:2:0:0:0:0:3", "1:0:2::3"},
      {"1:2:3:4:5:6:7:0", "1:2:3:4:5:6:7:0"},
      {"0:1:2:3:4:5:6:7", "0:1:2:3:4:5:6:7"},
      {"::ffff:1.2.3.4", "::ffff:1.2.3.4"},
      {"::ffff:0:1.2.3.4", "::ffff:0:1.2.3.4"},
      {"::1:0", "::0.1.0.0"},
      {"fe80:0:0:0:0:5efe:c000:201", "fe80::5efe:192.0.2.1"},
      {"64:ff9b::1.2.3.4", "64:ff9b::102:304"},
  };
  for (const auto& c : cases) EXPECT_EQ(FormatIPv6(Parse(c.address)), c.text);
  EXPECT_EQ(FormatIPv6(Parse("fe80::1"), 3, 80), "[fe80::1%3]:80");
  EXPECT_EQ(FormatIPv4(0xC0A80001), "192.168.0.1");
  EXPECT_EQ(FormatIPv4(0xC0A80001, 8080), "192.168.0.1:8080");
}

}  // namespace
}  // namespace qon
