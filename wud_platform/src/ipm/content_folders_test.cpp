/*
 * Checks the paths that come out for one locale, and sorts sample ids into those that may name a
 * folder and those that may not.
 */
#include "content_folders.h"

#include <gtest/gtest.h>

namespace bl::ipm {
namespace {

TEST(ContentFolders, NamesTheFoldersOfALocale) {
  // One folder ends with a backslash and the other does not; the paths have a single separator
  // either way.
  const ContentFolders folders(u"C:\\Data", u"C:\\Product\\", {"en", "US"});
  EXPECT_EQ(folders.Default(), u"C:\\Data\\ipm\\default");
  EXPECT_EQ(folders.Downloads(), u"C:\\Data\\ipm\\downloads");
  EXPECT_EQ(folders.Transformation(), u"C:\\Data\\ipm\\control\\transform.xsl");
  EXPECT_EQ(folders.FirstSignedStorage(), u"C:\\Product\\zt.pbv");
  EXPECT_EQ(folders.SecondSignedStorage(), u"C:\\Product\\oper.pbv");
  EXPECT_EQ(folders.Custom(), u"C:\\Data\\ipm\\custom\\en-US");
  EXPECT_EQ(ContentFolders::IndexOf(folders.Custom()), u"C:\\Data\\ipm\\custom\\en-US\\index.xml");
  EXPECT_EQ(ContentFolders::ResourceIn(u"C:\\a", "\u00FC"), u"C:\\a\\\u00FC");
  EXPECT_EQ(ContentFolders::DescriptionOf(u"C:\\a", "b"), u"C:\\a\\b\\meta.xml");
}

TEST(ContentFolders, KnowsIdsThatLeadElsewhere) {
  // Dots and blanks do harm at the end only, so "..a" and "a b" pass.
  for (const char* id : {"news-1", "a.b", "..a", "\u00FC", "a b"}) {
    EXPECT_TRUE(IsSafeContentId(id)) << id;
  }
  for (const char* id : {"", ".", "..", "...", ".. ", "a.", "a ", "..\\a", "a/b", "C:", "a;b",
                         "a\nb", "\xFF", "a?", "a*", "<a>", "\"a\"", "a|b", "Index.xml"}) {
    EXPECT_FALSE(IsSafeContentId(id)) << id;
  }
  // One byte more than the longest name.
  EXPECT_FALSE(IsSafeContentId(std::string(256, 'a')));
}

}  // namespace
}  // namespace bl::ipm
