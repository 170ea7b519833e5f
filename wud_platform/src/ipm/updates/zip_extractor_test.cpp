#include "wud_platform/src/ipm/updates/zip_extractor.h"

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "qon/filesystem.h"
#include "wud_platform/src/ipm/updates/archive_extraction.h"
#include "wud_platform/src/ipm/updates/inner_path.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"
#include "wud_platform/src/ipm/updates/testing/drive_content.h"
#include "wud_platform/src/ipm/updates/testing/zip_file.h"

namespace bl::ipm {
namespace {

using testing::HasSubstr;

const std::u16string kArchive = u"C:\\ipm\\downloads\\news.zip", kSheet = u"C:\\ipm\\transform.xsl";

struct ZipExtractor : testing::Test {
  ZipExtractor() {
    drives.Write(kSheet, kIdentityStyleSheet);
    drives.MakeFolder(u"C:\\ipm\\downloads");
  }

  qon::result_t Extract(const std::string& archive, bool keepOnFailure = false) {
    drives.Write(kArchive, archive);
    return ExtractAndTransform(tracer.Get(), kArchive, kSheet, keepOnFailure, folder);
  }

  fake::DriveRoot drives;
  qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
  std::u16string folder;
};

TEST_F(ZipExtractor, MakesTheFolderOfAnItem) {
  DriveContent expected = GetDriveContent(drives);
  EXPECT_EQ(Extract(MakeZip({{"meta.xml", "<a b='1'/>", true},
                             {"pages/"},
                             {"pages/en/news.html", std::string(100'000, 'x'), true},
                             {"pages\\logo.png", "picture"}})),
            qon::sOk)
      << tracer->Text();
  EXPECT_EQ(folder, u"C:\\ipm\\downloads\\news");
  expected["C/ipm/downloads/news/"];
  expected["C/ipm/downloads/news/meta.xml"] =
      "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a b=\"1\"/>\n";
  expected["C/ipm/downloads/news/pages/"];
  expected["C/ipm/downloads/news/pages/en/"];
  expected["C/ipm/downloads/news/pages/en/news.html"] = std::string(100'000, 'x');
  expected["C/ipm/downloads/news/pages/logo.png"] = "picture";
  EXPECT_EQ(GetDriveContent(drives), expected);
  EXPECT_THAT(tracer->Text(), HasSubstr("700 bl\tExtracted pages/en/news.html"));
}

TEST_F(ZipExtractor, HostileArchivesLeaveNothing) {
  const ZipItem good{"meta.xml", "<a/>"};
  const auto with = [&good](ZipItem item) { return MakeZip({good, std::move(item)}); };
  const std::string archive = MakeZip({good, {"a.txt", "text"}});
  const struct {
    const char* what;
    std::string archive;
    const char* trace;
  } cases[] = {
      {"a way up", with({"../evil.txt", "x"}), "Can not place ../evil.txt in destination"},
      {"a way up behind a folder", with({"a/../../evil.txt", "x"}), "Can not place"},
      {"a way up with backslashes", with({"..\\..\\evil.txt", "x"}), "Can not place"},
      {"a way up that Windows trims", with({".. ./evil.txt", "x"}), "Can not place"},
      {"an absolute path", with({"/evil.txt", "x"}), "Can not place"},
      {"a share", with({"\\\\server\\share\\evil.txt", "x"}), "Can not place"},
      {"a drive", with({"C:\\evil.txt", "x"}), "Can not place"},
      {"a drive's current folder", with({"C:evil.txt", "x"}), "Can not place"},
      {"a stream of a file", with({"meta.xml:evil", "x"}), "Can not place"},
      {"a long name", with({std::string(261, 'a'), "x"}), "Can not place"},
      {"a name that is no text", with({"\xFF", "x"}), "Can not place"},
      {"a doubled name", with({"META.xml", "x"}), "Can not place META.xml"},
      {"a way through a link", MakeZip({good, {"l", "C:\\", false, 0120777}, {"l/evil", "x"}}),
       "Can not place l/evil"},
      {"a bomb", with({"a", "x", false, 0, kMaximumUnpackedSize}), "Can not create archiver"},
      {"too many items", MakeZip(std::vector<ZipItem>(kMaximumItems + 1, good)),
       "Can not create archiver"},
      {"more than it claims", with({"a", std::string(1000, 'x'), true, 0, 10}), "Can not place a"},
      {"less than it claims", with({"a", "x", true, 0, 1000}), "Can not place a"},
      {"a wrong checksum", with({"a", "x", true, 0, {}, 1}), "Can not place a"},
      {"half an archive", archive.substr(0, archive.size() / 2), "Can not open archive"},
      {"no archive", "text", "Can not open archive"},
      {"nothing", "behind this: " + MakeZip({}),
       "Can not get information about C:\\ipm\\downloads\\news\\meta.xml"},
      {"no description", MakeZip({{"sub/meta.xml", "<a/>"}}), "Can not get information about"},
      {"a folder as description", MakeZip({{"meta.xml/a", "x"}}), "news\\meta.xml not found"},
      {"a description that is none", MakeZip({{"meta.xml", "<a>"}}), "Can't load xml document"},
  };
  const DriveContent before = GetDriveContent(drives);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    tracer->Clear();
    EXPECT_LT(Extract(c.archive), 0);
    EXPECT_THAT(tracer->Text(), HasSubstr(c.trace));
    qon::filesystem::DeleteFile(kArchive);
    EXPECT_EQ(GetDriveContent(drives), before);
  }
}

TEST_F(ZipExtractor, TakesAwayOnlyTheFolderThatItMade) {
  drives.Write(u"C:\\ipm\\downloads\\news\\meta.xml", "<other/>");
  EXPECT_EQ(Extract(MakeZip({{"meta.xml", "<a/>"}})), qon::eAlreadyExists);
  for (const char16_t* name : {u"...zip", u".zip", u"name", u"name."}) {
    const std::u16string path = qon::filesystem::Join(u"C:\\ipm\\downloads", name);
    EXPECT_LT(ExtractAndTransform(tracer.Get(), path, kSheet, false, folder), 0);
  }
  EXPECT_THAT(tracer->Text(), HasSubstr("C:\\ipm\\downloads\\name. has no extension"));
  EXPECT_EQ(GetDriveContent(drives)["C/ipm/downloads/news/meta.xml"], "<other/>");
}

TEST_F(ZipExtractor, KeepsAFailureForWhoeverLooksForTheReason) {
  EXPECT_LT(Extract(MakeZip({{"a.txt", "text"}}), true), 0);
  EXPECT_EQ(GetDriveContent(drives)["C/ipm/downloads/news/a.txt"], "text");
}

TEST(InnerPath, StaysBelowItsFolder) {
  for (const char16_t* path : {u"a", u"a\\b/c.txt", u"./a", u"a..b", u".hidden", u"a\\"}) {
    EXPECT_TRUE(IsInnerPath(path)) << qon::ToUtf8(path);
  }
  for (const char16_t* path : {u"", u"..", u"a\\..", u"...", u". .", u"a/ /b", u"\\a", u"a:b"}) {
    EXPECT_FALSE(IsInnerPath(path)) << qon::ToUtf8(path);
  }
}

}  // namespace
}  // namespace bl::ipm
