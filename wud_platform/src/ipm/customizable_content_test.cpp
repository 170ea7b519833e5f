/*
 * Tests the loading of a content folder and the requests for what is in it, on a fake drive with
 * its own set of services. A test writes settings files and perhaps an index below C:\ipm\default,
 * loads the folder and compares the items, the index and the trace. Items are compared as text of
 * the form "3 in b", which shows their order and also the folder that was reported with them.
 */
#include "customizable_content.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/windows/file_security.h"
#include "qon/filesystem.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"
#include "wud_platform/src/ipm/testing/content_files.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

class CustomizableContentTest : public ::testing::Test {
 protected:
  static qon::anyptr_t Version(std::string id) { return qon::anyptr_t(VerCheck{.contentId = id}); }

  // The result and HasResources have to agree: there are resources exactly when loading succeeds.
  qon::objptr_t<CustomizableContent> Load(qon::result_t expected = qon::sOk) {
    auto content = qon::MakeObject<CustomizableContent>(host.Locator());
    EXPECT_EQ(content->LoadResources(u"C:\\ipm\\default"), expected);
    EXPECT_EQ(content->HasResources(), expected == qon::sOk);
    return content;
  }
  // "id in folder"
  static std::vector<std::string> Versions(CustomizableContent& content) {
    std::vector<LocatedContent> items;
    EXPECT_EQ(content.GetContentArray(VerCheck::serid, {"en", ""}, items), qon::sOk);
    std::vector<std::string> found;
    for (const LocatedContent& item : items) {
      const std::string folder = qon::ToUtf8(item.folder);
      // Keeps what follows the last backslash: "C:\ipm\default\b" becomes "b".
      found.push_back(item.content.As<VerCheck>()->contentId + " in " +
                      folder.substr(folder.rfind('\\') + 1));
    }
    return found;
  }
  static std::vector<std::string> IndexOf(CustomizableContent& content) {
    Response index;
    content.GetIndex(index);
    std::vector<std::string> ids;
    for (const ContentReference& item : index.content) ids.push_back(item.id);
    return ids;
  }

  // Declared first, so the drive is there before the environment and the files that come after it,
  // and outlives them.
  fake::DriveRoot drives;
  TestEnvironment host;
  const ContentFiles files{host, host.Environment()};
};

TEST_F(CustomizableContentTest, LoadsWhatTheIndexListsInItsOrder) {
  files.Write(u"C:\\ipm\\default\\a\\meta.xml", {Version("1"), Version("2")});
  // The news item sits in the same file but must not turn up when versions are asked for.
  files.Write(u"C:\\ipm\\default\\b\\meta.xml", {Version("3"), qon::anyptr_t(NewsItem())});
  files.Write(u"C:\\ipm\\default\\unlisted\\meta.xml", {Version("4")});
  files.Write(u"C:\\ipm\\outside\\meta.xml", {Version("5")});
  // One entry for each case: an item without a folder, an id that leads outside, and "b" listed
  // twice. "unlisted" is on disk but not named here.
  files.WriteIndex(u"C:\\ipm\\default", {"b", "missing", "..\\outside", "a", "b"});
  const auto content = Load();
  // "b" comes first, as in the index, and only once; within a file the items keep their order.
  EXPECT_THAT(Versions(*content), ElementsAre("3 in b", "1 in a", "2 in a"));
  // The index is handed on as it was read, with the entries that could not be loaded.
  EXPECT_THAT(IndexOf(*content), ElementsAre("b", "missing", "..\\outside", "a", "b"));
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 bl\tipm.content.source Loading for file "
                                             "C:\\ipm\\default\\missing\\meta.xml error: 0x"));

  qon::anyptr_t item;
  std::u16string folder;
  EXPECT_EQ(content->GetContent(VerCheck::serid, {"en", ""}, item, folder), qon::sOk);
  EXPECT_EQ(item.As<VerCheck>()->contentId, "3");
  EXPECT_EQ(folder, u"C:\\ipm\\default\\b");
  // No file holds this type, which is no error but sFalse.
  EXPECT_EQ(content->GetContent(QpxLinkSettings::serid, {"en", ""}, item, folder), qon::sFalse);
}

TEST_F(CustomizableContentTest, SearchesAFolderWithoutAUsableIndex) {
  files.Write(u"C:\\ipm\\default\\a\\meta.xml", {Version("1")});
  // Neither the case of the name nor a suffix after "meta" keeps a file from being found.
  files.Write(u"C:\\ipm\\default\\b\\Meta_extra.XML", {Version("2")});
  files.Write(u"C:\\ipm\\default\\c\\d\\meta.xml", {Version("3")});
  // One folder further down than the search goes.
  files.Write(u"C:\\ipm\\default\\c\\d\\e\\meta.xml", {Version("too deep")});
  files.Write(u"C:\\ipm\\default\\f\\other.xml", {Version("not content")});
  files.WriteIndex(u"C:\\ipm\\default\\g", {});
  // A file that cannot be parsed costs only its own item; the others still load.
  drives.Write(u"C:\\ipm\\default\\h\\meta.xml", "<broken");
  // A broken index must lead to the search, not to a failure.
  drives.Write(u"C:\\ipm\\default\\index.xml", "<broken");
  const auto content = Load();
  EXPECT_THAT(Versions(*content), ElementsAre("1 in a", "2 in b", "3 in d"));
  // Made from the folders that hold the files found, so "c\d" appears as "d".
  EXPECT_THAT(IndexOf(*content), ElementsAre("a", "b", "d"));
}

// Whoever is logged on may add files and folders there.
TEST_F(CustomizableContentTest, ShowsNothingThatAUserHasAdded) {
  const windows::Sid user = *windows::ConvertStringSidToSid(u"S-1-5-21-7");
  for (const char16_t* item : {u"a", u"b", u"c"}) {
    files.Write(u"C:\\ipm\\default\\" + std::u16string(item) + u"\\meta.xml", {Version("1")});
  }
  // Leaves out "a" on purpose: if "a" shows up in the end, this index was not used.
  files.WriteIndex(u"C:\\ipm\\default", {"b", "c"});
  // Three ways to be refused: the folder of an item, the file in a proper folder, and the index.
  for (const char16_t* added : {u"b", u"c\\meta.xml", u"index.xml"}) {
    windows::SetFileOwner(u"C:\\ipm\\default\\" + std::u16string(added), user);
  }
  EXPECT_THAT(Versions(*Load()), ElementsAre("1 in a"));
}

TEST_F(CustomizableContentTest, TakesNothingButSettingsFromAFile) {
  // The folder doesn't exist yet, so there is nothing to load.
  Load(qon::eNotFound);
  files.WriteIndex(u"C:\\ipm\\default\\a", {"x"});
  // Gives a valid index the name of a settings file: it can be parsed, but its root is another
  // type.
  ASSERT_EQ(qon::filesystem::MoveFile(u"C:\\ipm\\default\\a\\index.xml",
                                      u"C:\\ipm\\default\\a\\meta.xml"),
            qon::sOk);
  const auto content = Load(qon::eNotFound);
  EXPECT_THAT(Versions(*content), IsEmpty());
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("300 bl\tCan not complete updatable settings, serid 0xd12ebc44"));
}

TEST_F(CustomizableContentTest, ShowsItemsWhereTheirFiltersPass) {
  FilteredSettings german;
  german.Filter = {.Localization = u"de"};
  german.Items = {Version("1")};
  files.Write(u"C:\\ipm\\default\\a\\meta.xml", {qon::anyptr_t(german)});
  const auto content = Load();
  // Loading succeeded, yet the request for "en" finds nothing: filters apply when content is asked
  // for, not when it is read.
  EXPECT_THAT(Versions(*content), IsEmpty());
  std::vector<LocatedContent> items;
  content->GetContentArray(VerCheck::serid, {"de", ""}, items);
  EXPECT_EQ(items.size(), 1u);
  // Filters are not asked for a type that a file does not hold.
  host.tracer->Clear();
  content->GetContentArray(NewsItem::serid, {"de", ""}, items);
  EXPECT_THAT(host.tracer->Text(), Not(HasSubstr("filtering")));
}

TEST_F(CustomizableContentTest, NeedsTheServicesThatReadContent) {
  host.Remove<IUpdatableSettingsService>();
  EXPECT_THROW(CustomizableContent(host.Locator()), qon::ResultCodeException);
}

}  // namespace
}  // namespace bl::ipm
