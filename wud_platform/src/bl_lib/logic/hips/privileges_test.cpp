/*
 * Checks the numbering against faked machines, each version once as 32-bit and once as 64-bit, and
 * the privilege table against patterns that spell out the answer for each system number.
 */
#include "privileges.h"

#include <gtest/gtest.h>

#include "platform/testing/machine.h"

namespace bl::hips {
namespace {

TEST(Privileges, SystemsHaveNumbers) {
  // Major versions 4, 7 and 11 are unknown to the numbering, so both columns expect 1.
  const struct {
    windows::OsVersion version;
    std::uint32_t on32Bit;
    std::uint32_t on64Bit;
  } cases[] = {{{5, 1, 1}, 0, 1},  {{6, 0, 1}, 2, 3}, {{6, 0, 1, 1}, 4, 5}, {{6, 1, 1}, 6, 7},
               {{6, 2, 1}, 8, 9},  {{6, 3, 1}, 8, 9}, {{10, 0, 1}, 10, 11}, {{7, 0, 1}, 1, 1},
               {{11, 0, 1}, 1, 1}, {{4, 0, 1}, 1, 1}};
  for (const auto& [version, on32Bit, on64Bit] : cases) {
    for (const bool is64Bit : {false, true}) {
      fake::Machine machine;
      machine->version = version;
      machine->is64Bit = is64Bit;
      EXPECT_EQ(GetOsNumber(), is64Bit ? on64Bit : on32Bit) << version.major << version.minor;
    }
  }
}

TEST(Privileges, AreKnownToSomeSystems) {
  // 0 and 31 have no entry in the table, while 20 has one with an empty mask; the result must be
  // the same.
  const struct {
    std::uint32_t privilege;
    const char* systems;  // one character for each number
  } cases[] = {{1, "yyyyyyyyyyyy"},  {2, "y-y-yyyyyyyy"},  {3, "yyyyyyyyy-y-"},
               {7, "y-y-y-y-y-y-"},  {20, "------------"}, {26, "yyyyyyyy----"},
               {31, "------------"}, {52, "yyyyyyyyyyyy"}, {0, "------------"}};
  for (const auto& [privilege, systems] : cases) {
    // The bound equals the length of the patterns: a further system needs a longer string in each
    // row too.
    for (std::uint32_t osNumber = 0; osNumber < 12; ++osNumber) {
      EXPECT_EQ(IsPrivilegeValid(privilege, osNumber), systems[osNumber] == 'y')
          << privilege << " on " << osNumber;
    }
  }
}

}  // namespace
}  // namespace bl::hips
