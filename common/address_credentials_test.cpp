#include "common/address_credentials.h"

#include <gmock/gmock.h>

#include "qon/utf.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct Visit {
  static constexpr qon::SerialId serid = 0x0F2F0F11;
  std::string page;
  std::vector<std::u16string> links;
  qon::variant_t before;
  qon::anyptr_t next;
  QON_FIELDS(Visit, page, links, before, next)
};
QON_RECORD(Visit)

TEST(AddressCredentials, StandBetweenTheSchemeAndTheHost) {
  const struct {
    const char16_t *address, *rest;
  } cases[] = {
      {u"https://alice:hunter2@shop.example/cart", u"https://shop.example/cart"},
      {u"ftp://alice@shop.example", u"ftp://shop.example"},
      {u"http://a:p@ss@shop.example?mail=b@c", u"http://shop.example?mail=b@c"},
      {u"http://a:b@c#d@e", u"http://c#d@e"},
      {u"http://shop.example/@alice", u"http://shop.example/@alice"},
      {u"http://a:b@proxy//https://c:d@shop.example/e", u"http://proxy//https://shop.example/e"},
      {u"http://shop.example/?to=https://a:b@c", u"http://shop.example/?to=https://c"},
      {u"http://a:b@", u"http://"},
      {u"Offers of http://shop.example, questions to info@bank.example",
       u"Offers of http://shop.example, questions to info@bank.example"},
      {u"http://a:b@c, http://shop.example\tb@c", u"http://c, http://shop.example\tb@c"},
      {u"http://shop.example\r\nb@c", u"http://shop.example\r\nb@c"},
      {u"http://shop.example<b@c>", u"http://shop.example<b@c>"},
      {u"\"http://shop.example\"b@c", u"\"http://shop.example\"b@c"},
      {u"http://shop.example:80, Mail:b@c", u"http://shop.example:80, Mail:b@c"},
      {u"http://shop.example: ask b@c", u"http://shop.example: ask b@c"},
      {u"http://intranet has it, or b@c", u"http://intranet has it, or b@c"},
      {u"http://intranet:80/User:b@c", u"http://intranet:80/User:b@c"},
      {u"http://[fe80::1]/b@c", u"http://[fe80::1]/b@c"},
      {u"{\"at\":\"http://home:80\",\"by\":\"b@c\"}",
       u"{\"at\":\"http://home:80\",\"by\":\"b@c\"}"},
      {u"file:///C:/a@b", u"file:///C:/a@b"},
      {u"mailto:alice@shop.example", u"mailto:alice@shop.example"},
      {u"C:\\a@b.exe", u"C:\\a@b.exe"},
      {u"://", u"://"},
      {u"", u""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(qon::ToUtf8(WithoutCredentials(c.address)), qon::ToUtf8(c.rest));
  }
}

TEST(AddressCredentials, OfAnAddressThatAUserHasEnteredMayHoldAnything) {
  const struct {
    const char16_t *address, *rest;
  } cases[] = {
      {u"alice:my secret@shop.example/a@b", u"shop.example/a@b"},
      {u"shop.example/a@b", u"shop.example/a@b"},
      {u"http://a:<my> \"pass\"@c", u"http://c"},
      {u"http://a:b@proxy//https://c:d@e", u"http://proxy//https://e"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(qon::ToUtf8(AddressWithoutCredentials(c.address)), qon::ToUtf8(c.rest));
  }
}

TEST(AddressCredentials, LeaveACopyOfTheRecordInWhateverPartOfItTheyAre) {
  const std::u16string secret = u"http://a:b@c/", clean = u"http://c/";
  const Visit first{.page = "http://a:b@c/"};
  Visit visit{.links = {u"d", secret}, .before = secret, .next = qon::anyptr_t(first)};
  const RecordWithoutCredentials copy(visit);
  const auto* cleaned = copy.Get().As<Visit>();
  ASSERT_TRUE(cleaned);
  EXPECT_THAT(cleaned->links, ElementsAre(u"d", clean));
  EXPECT_EQ(cleaned->before, qon::variant_t(clean));
  EXPECT_EQ(cleaned->next.As<Visit>()->page, "http://c/");
  // Others have the same record in their hands.
  EXPECT_EQ(visit.links[1], secret);
  EXPECT_EQ(visit.next.As<Visit>()->page, "http://a:b@c/");

  Visit harmless{.links = {clean}, .next = qon::anyptr_t(*cleaned)};
  EXPECT_EQ(RecordWithoutCredentials(harmless).Get().Value(), &harmless);
}

}  // namespace
}  // namespace bl
