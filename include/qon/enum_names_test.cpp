/*
 * Checks that values are shown by their declared names, whether counted, hexadecimal or negative,
 * and others by number.
 */
#include "qon/enum_names.h"

#include <gtest/gtest.h>

namespace qon {
namespace {

QON_ENUM(Answer, std::uint32_t, No = 0, Yes, NobodyThere = 0x8002D001)
QON_ENUM(Level, std::int32_t, Recommended = -2, Standard = 0)

TEST(EnumNames, AreThoseOfTheDeclaration) {
  EXPECT_EQ(NameOf(Answer::No), "No");
  // Counted on from No = 0.
  EXPECT_EQ(NameOf(Answer::Yes), "Yes");
  EXPECT_EQ(NameOf(Answer::NobodyThere), "NobodyThere");
  EXPECT_EQ(NameOf(Level::Recommended), "Recommended");
  EXPECT_EQ(NameOf(static_cast<Answer>(7)), "7");
}

}  // namespace
}  // namespace qon
