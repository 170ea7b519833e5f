/*
 * Runs pairs of masks and paths through WildcardMatch in one loop, which prints the pair that
 * fails.
 */
#include "common/wildcard.h"

#include <gtest/gtest.h>

#include "qon/utf.h"

namespace bl {
namespace {

TEST(WildcardMatch, ComparesNamesAndTheirFolders) {
  // Rows that look alike differ in one rule. "name.*" needs its dot, while "*.*" takes "name" as
  // it is. "a?c" fails on "a\c" because the folder is split off first and "c" is left. An empty
  // mask takes a name, but "*" takes neither an empty path nor one that ends in a separator.
  const struct {
    const char16_t* mask;
    const char16_t* path;
    bool matches;
  } cases[] = {
      {u"*.msp", u"a.msp", true},
      {u"*.msp", u"A.MSP", true},
      {u"*.msp", u"dir\\a.msp", true},
      {u"*.msp", u"a.msp.bak", false},
      {u"*.msp", u"a.ms", false},
      {u"name.*", u"name", false},
      {u"a*a*b", u"aaaaaaab", true},
      {u"a?c", u"aXc", true},
      {u"a?c", u"ac", false},
      {u"a?c", u"abbc", false},
      {u"a?c", u"a\\c", false},
      {u"c", u"a\\c", true},
      {u"sub\\*.txt", u"C:\\x\\sub\\a.txt", true},
      {u"sub\\*.txt", u"sub/a.txt", true},
      {u"sub\\*.txt", u"C:\\x\\mysub\\a.txt", false},
      {u"sub\\*.txt", u"C:\\x\\sub\\deeper\\a.txt", false},
      {u"c:\\dir\\*.txt", u"C:/dir/a.txt", true},
      {u"c:\\dir\\*.txt", u"C:\\dir\\sub\\a.txt", false},
      {u"c:\\dir\\*.txt", u"a.txt", false},
      {u"C:\\d*\\*.txt", u"C:\\other\\below\\a.txt", true},
      {u"C:\\d*\\*.txt", u"D:\\dir\\a.txt", false},
      {u"\\\\*\\a", u"\\\\server\\a", true},
      {u"*", u"C:\\dir\\", false},
      {u"*.*", u"C:\\dir\\name", true},
      {u"", u"name", true},
      {u"*", u"", false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(WildcardMatch(c.path, c.mask), c.matches)
        << qon::ToUtf8(c.mask) << ' ' << qon::ToUtf8(c.path);
  }
}

}  // namespace
}  // namespace bl
