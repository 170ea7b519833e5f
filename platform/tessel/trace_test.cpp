/*
 * Checks FormatTrace by comparing whole lines, so padding, widths and the text between directives
 * count too.
 */
#include "platform/tessel/trace.h"

#include <gtest/gtest.h>

namespace tessel {
namespace {

// FormatTrace takes a va_list, so this wrapper lets the cases pass plain arguments.
std::string Format(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string line = FormatTrace(format, arguments);
  va_end(arguments);
  return line;
}

TEST(Trace, FormatsTheDirectivesOfTheFramework) {
  EXPECT_EQ(Format("UPGR\tRule failed, err: %terr, file: %s, line: %i", 0x80000046, "rules", -7),
            "UPGR\tRule failed, err: 0x80000046, file: rules, line: -7");
  EXPECT_EQ(Format("%terr|%terr", 0, 1), "0x00000000|0x00000001");
  EXPECT_EQ(Format("%S %ls", u"\u0416", u"\U0001F600"), "\u0416 \U0001F600");
  // 0x1FFFF keeps only its low 16 bits under %hd, all of them set, hence -1. -1L is cut to 32 bits
  // under %lu, also where long has 64.
  EXPECT_EQ(Format("%08X %-4u| %I64x %lld %hd %lu", 0xAB, 5u, 0x123456789AULL, -1LL, 0x1FFFF, -1L),
            "000000AB 5   | 123456789a -1 -1 4294967295");
  EXPECT_EQ(Format("%*.*s|%.3S", 5, 2, "abc", u"defg"), "   ab|def");
  EXPECT_EQ(Format("100%% %s", static_cast<const char*>(nullptr)), "100% ");
  EXPECT_EQ(Format("ends with %"), "ends with ");
}

TEST(Trace, LeavesOutTheMarkInFrontOfTheFormat) {
  // The literal is in two parts because a hex escape takes in each hex digit that follows: the "b"
  // would otherwise join \xBF.
  EXPECT_EQ(Format("\x01\xD8\xAD\xFE\x9F\xDA\xC9\xBF"
                   "bl\t%d",
                   1),
            "bl\t1");
}

}  // namespace
}  // namespace tessel
