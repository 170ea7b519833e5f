/*
 * Runs the transformation on files of a fake drive and checks the result code, the trace and the
 * output file together. The fixture starts with a document and a sheet that work, and each test
 * replaces just what it needs. Covered are a plain success, input that has to fail without leaving
 * a result, and engines that are refused by version or by place.
 */
#include "wud_platform/src/ipm/updates/xslt.h"

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "platform/windows/file.h"
#include "platform/windows/version_info.h"
#include "qon/filesystem.h"

namespace bl::ipm {
namespace {

using testing::HasSubstr;

const std::u16string kXml = u"C:\\a\\meta.xml", kSheet = u"C:\\a\\transform.xsl",
                     kResult = u"C:\\a\\result.xml", kSecret = u"C:\\a\\secret.xml";

// A style sheet with one template for the whole document.
std::string Sheet(const std::string& content, const std::string& declarations = {}) {
  // The declarations come before the template because XSLT wants xsl:import ahead of all other
  // children of the stylesheet.
  return R"(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform" )"
         R"(xmlns:exsl="http://exslt.org/common" extension-element-prefixes="exsl">)" +
         declarations + "<xsl:template match=\"/\"><result>" + content +
         "</result></xsl:template></xsl:stylesheet>";
}

struct Xslt : testing::Test {
  Xslt() {
    drives.Write(kXml, "<item name='news'/>");
    drives.Write(kSheet, Sheet("<xsl:value-of select='/item/@name'/>"));
    drives.Write(kSecret, "<secret>password</secret>");
  }
  qon::result_t Transform(const std::u16string& output = kResult) {
    // Leaves only the messages of this run, so that a check can't be met by an earlier one.
    tracer->Clear();
    return TransformXml(tracer.Get(), kXml, kSheet, output);
  }
  // The word "none" stands for a result file that can't be read, which lets a test compare for its
  // absence.
  std::string Result() const { return windows::ReadWholeFile(kResult).value_or("none"); }

  fake::DriveRoot drives;
  qon::objptr_t<fake::Tracer> tracer = qon::MakeObject<fake::Tracer>();
};

TEST_F(Xslt, RewritesTheDocument) {
  EXPECT_EQ(Transform(), qon::sOk) << tracer->Text();
  EXPECT_THAT(Result(), HasSubstr("<result>news</result>"));
  // The folder doesn't exist, so the work fails only at the last step, the saving. The number in
  // the trace is 0x80070003 as a signed value, the Windows code for a path that was not found.
  EXPECT_EQ(Transform(u"C:\\missing\\result.xml"), qon::eUnspecified);
  EXPECT_THAT(tracer->Text(), HasSubstr("300 Error while saving doc: -2147024893"));
}

TEST_F(Xslt, ReachesNoOtherFile) {
  // Sheets and documents name these files by their native paths, where the folder "/C/a" stands
  // for "C:\a".
  const std::string secret = drives.Native() + "/C/a/secret.xml";
  const std::string page = "file://" + drives.Native() + "/C/a/page.xml";
  // Entity a has 1000 characters and b names it 1000 times, so about 4000 written characters grow
  // to 1,000,000 for a single b, and c repeats b many times over.
  const std::string bomb =
      "<!DOCTYPE a [<!ENTITY a '" + std::string(1000, 'x') + "'><!ENTITY b '" +
      []() {
        std::string text;
        for (int i = 0; i < 1000; ++i) text += "&a;";
        return text;
      }() +
      "'><!ENTITY c "
      "'&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;&b;'>]><a>&c;</a>";
  // A sheet with nothing wrong in it, for the cases where the document is what has to fail.
  const std::string sheet = Sheet("text");
  // The expected trace tells at which step a case fails: a sheet that is well-formed XML gets
  // through loading and is turned down only when it is applied.
  const struct {
    const char* what;
    std::string document, sheet;
    const char* trace;
  } cases[] = {
      {"a document that reads", "<a/>",
       Sheet("<xsl:copy-of select=\"document('" + secret + "')\"/>"), "Can't transform"},
      {"an included sheet", "<a/>", Sheet("", "<xsl:include href='" + secret + "'/>"),
       "Can't transform"},
      {"an imported sheet from the network", "<a/>",
       Sheet("", "<xsl:import href='http://localhost:1/a.xsl'/>"), "Can't transform"},
      {"a sheet that writes", "<a/>",
       Sheet("<exsl:document href='" + page + "'><a/></exsl:document>"), "Can't transform"},
      {"an entity that is a file", "<!DOCTYPE a [<!ENTITY s SYSTEM '" + secret + "'>]><a>&s;</a>",
       sheet, "Can't load xml document"},
      {"entities that are a file", "<!DOCTYPE a [<!ENTITY % s SYSTEM '" + secret + "'> %s;]><a/>",
       sheet, "Can't load xml document"},
      {"entities that grow", bomb, sheet, "Can't load xml document"},
      {"a document that is none", "<a>", sheet, "Can't load xml document"},
      {"a sheet that is no document", "<a/>", "<xsl:", "Can't load xml document"},
      {"a sheet that is none", "<a/>", "<a/>", "Can't transform"},
      {"a sheet without an end", "<a/>",
       Sheet("<xsl:call-template name='t'/>",
             "<xsl:template name='t'><xsl:call-template name='t'/></xsl:template>"),
       "Can't transform"},
      {"a result that is no document", "<a/>",
       "<xsl:stylesheet version='1.0' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'>"
       "<xsl:template match='/'>text</xsl:template></xsl:stylesheet>",
       "Can't transform"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    drives.Write(kXml, c.document);
    drives.Write(kSheet, c.sheet);
    EXPECT_EQ(Transform(), qon::eUnspecified) << Result();
    EXPECT_THAT(tracer->Text(), HasSubstr(c.trace));
    // Nothing deletes the result between the cases, so a file left by one of them would show up in
    // the later ones too.
    EXPECT_EQ(Result(), "none");
    // Matters for the sheet that writes: its page must not appear beside the document either.
    EXPECT_EQ(qon::filesystem::CheckExists(u"C:\\a\\page.xml"), qon::sFalse);
  }
}

// The block of a library's resources that holds its versions.
std::string Library(std::uint32_t productVersionHigh) {
  const std::u16string key = u"VS_VERSION_INFO";
  // The version asked for is the fifth value; the file version before it stays zero, so a reader
  // that takes the wrong field finds 0.
  const std::uint32_t block[] = {0xFEEF04BD, 0x10000, 0, 0, productVersionHigh, 0};
  // The key is stored as UTF-16, two bytes for each of its 15 characters, and two zero bytes end
  // it before the block follows.
  return "MZ" + std::string(reinterpret_cast<const char*>(key.data()), key.size() * 2) +
         std::string(2, '\0') + std::string(reinterpret_cast<const char*>(block), sizeof block);
}

TEST_F(Xslt, RefusesEnginesThatFail) {
  const std::u16string system = u"C:\\Windows\\System32\\msxml3.dll";
  for (const std::u16string& path : {system, std::u16string(u"C:\\Windows\\msxml3.dll"),
                                     std::u16string(u"C:\\Program Files\\AVerTV\\msxml3.dll")}) {
    // The third path would be refused with any version, the first two only with this one.
    drives.Write(path, Library(0x00080020));
    EXPECT_EQ(Transform(), qon::eNotSupported);
    EXPECT_THAT(tracer->Text(), HasSubstr("300 Can't verify msxml engine"));
    // Without this, the next path would be refused because of the file before it, and its own
    // check would prove nothing.
    qon::filesystem::DeleteFile(path);
  }
  // The high half is the major version and the low half the minor one, so this is 8.110 against
  // the refused 8.32. It shows that a library in the system folder is no obstacle by itself.
  drives.Write(system, Library(0x0008006E));
  EXPECT_EQ(Transform(), qon::sOk);
}

}  // namespace
}  // namespace bl::ipm
