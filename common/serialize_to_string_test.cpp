#include "common/serialize_to_string.h"

#include "platform/qon/storage.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "qon/exception.h"

namespace bl {
namespace {

struct Detail {
  static constexpr qon::SerialId serid = 0x0E570030;
  std::u16string path;
  std::uint32_t status = 0;
  QON_FIELDS(Detail, path, status)
};
QON_RECORD(Detail)

struct Question {
  static constexpr qon::SerialId serid = 0x0E570031;
  std::uint32_t number = 0;
  std::int64_t offset = 0;
  bool isOpen = false;
  std::string type;
  std::vector<std::uint32_t> items;
  std::vector<Detail> details;
  qon::anyptr_t more;
  QON_FIELDS(Question, number, offset, isOpen, type, items, details, more)
};
QON_RECORD(Question)

TEST(SerializeToString, LeavesOutAndCountsWhatIsEmpty) {
  EXPECT_EQ(SerializeToString(Question()), "4 empty or null value(s)");

  Question question;
  question.number = 100;
  question.offset = -10;
  question.isOpen = true;
  question.type = "ods";
  question.items = {70000, 5};
  question.details = {{u"C:\\\u0416", 0}};
  question.more = qon::anyptr_t(Detail{u"", 1});
  EXPECT_EQ(SerializeToString(question),
            "number = 100 (0x64)\n"
            "\toffset = -10 (0xfffffffffffffff6)\n"
            "\tisOpen = true\n"
            "\ttype = \"ods\"\n"
            "\titems[0x0] = 70000 (0x11170)\n"
            "\titems[1] = 5\n"
            "\tpath = \"C:\\\u0416\"\n"
            "\tstatus = 1\n"
            "\tand 2 empty or null value(s)");
}

TEST(SerializeToString, WritesEverythingOnRequest) {
  EXPECT_EQ(SerializeToString(Question(), false),
            "number = 0\n\toffset = 0\n\tisOpen = false\n\ttype = \"\"");
  EXPECT_EQ(SerializeToString({}, false), "(null)");
  EXPECT_EQ(SerializeToString({}), "(null)");
}

TEST(SerializeToString, ShowsBitPatternsInHexadecimal) {
  const std::pair<std::uint32_t, const char*> cases[] = {
      {7, "7"}, {10, "10 (0xa)"}, {65536, "0x10000"}, {0xFFFFFFFF, "0xffffffff"}};
  for (const auto& [number, text] : cases) {
    const Detail detail{u"x", number};
    EXPECT_EQ(SerializeToString(detail), "path = \"x\"\n\tstatus = " + std::string(text) +
                                             "\n\tand 0x0 empty or null value(s)");
  }
}

TEST(SerializeToJson, WritesThroughTheHost) {
  fake::Host host;
  const fake::Tessel tessel(host.Locator());
  const std::string json = SerializeToJson(Detail{u"a\"b", 5});
  EXPECT_NE(json.find("\"status\""), std::string::npos) << json;
  EXPECT_NE(json.find("a\\\"b"), std::string::npos) << json;
  EXPECT_EQ(SerializeToJson({}), "<failed to serialize to json>");

  host.Remove<qon::IJsonWriterFactory>();
  EXPECT_THROW(SerializeToJson(Detail()), qon::GetInterfaceException);
}

}  // namespace
}  // namespace bl
