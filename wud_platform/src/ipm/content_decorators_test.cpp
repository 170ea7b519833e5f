#include "content_decorators.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "expand_content_uri_adaptor.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

const ContentLocale kAmerican{"en", "US"};

struct Frame {
  static constexpr qon::SerialId serid = 0x7E570029;
  qon::anyptr_t inner;
  QON_FIELDS(Frame, inner)
};

// Holds the items of a folder "C:\x\pkg".
struct FakeSource final : qon::Object<IContentSource> {
  qon::result_t GetContent(qon::SerialId type, const ContentLocale&, qon::anyptr_t& content,
                           std::u16string& folder) override {
    for (const qon::anyptr_t& item : items) {
      if (item.Type()->serid != type) continue;
      return content = item, folder = u"C:\\x\\pkg", qon::sOk;
    }
    return qon::sFalse;
  }
  qon::result_t GetContentArray(qon::SerialId type, const ContentLocale&,
                                std::vector<LocatedContent>& found) override {
    for (const qon::anyptr_t& item : items) {
      if (item.Type()->serid == type) found.push_back({item, u"C:\\x\\pkg"});
    }
    return result;
  }

  std::vector<qon::anyptr_t> items;
  qon::result_t result = qon::sOk;
};

class ContentDecorators : public ::testing::Test {
 protected:
  template <class Record>
  std::vector<Record> GetArray(IContentProvider& content, const ContentLocale& locale = kAmerican) {
    std::vector<qon::anyptr_t> items;
    EXPECT_EQ(content.GetContentArray(Record::serid, locale, items), qon::sOk);
    std::vector<Record> records;
    for (const qon::anyptr_t& item : items) records.push_back(*item.As<Record>());
    return records;
  }
  qon::objptr_t<IContentProvider> Expanded(ContentOrigin origin = ContentOrigin::kInstalled) {
    return qon::MakeObject<ExpandContentUriAdaptor>(host.Locator(), source, origin);
  }

  fake::DriveRoot drives;
  fake::Host host;
  const qon::objptr_t<FakeSource> source = qon::MakeObject<FakeSource>();
};

TEST_F(ContentDecorators, TurnAddressesIntoFilesOfTheBestLocale) {
  struct Case {
    std::u16string uri;
    std::vector<std::u16string> pages;
    ContentLocale locale;
    std::u16string expected;  // empty when nothing could be shown
  };
  const Case cases[] = {
      {u"page.html", {}, kAmerican, u"file:///C:/x/pkg/page.html"},
      {u"C:\\other\\page.html", {}, kAmerican, u"file:///C:\\other\\page.html"},
      {u"file:///C:/x/*", {}, kAmerican, u"file:///C:/x/*"},
      {u"", {}, kAmerican, u""},
      {u"*.htm", {u"neutral.htm"}, kAmerican, u"file:///C:/x/pkg/neutral.htm"},
      {u"*.htm", {u"neutral.htm", u"en.htm"}, kAmerican, u"file:///C:/x/pkg/en.htm"},
      {u"*.htm", {u"en.htm", u"en-US.htm"}, kAmerican, u"file:///C:/x/pkg/en-US.htm"},
      {u"*\\*.htm", {u"en\\*.htm"}, kAmerican, u""},
      {u"*.htm", {u"zh.htm"}, {"zh-Hans", ""}, u"file:///C:/x/pkg/zh.htm"},
      {u"*.htm", {u"zh.htm"}, {"zh-Hans", "bank"}, u"file:///C:/x/pkg/zh.htm"},
      {u"*/", {u"en\\page.htm"}, kAmerican, u"file:///C:/x/pkg/en"},
      {u"*.htm", {u"de.htm"}, kAmerican, u""},
  };
  for (const Case& c : cases) {
    const fake::DriveRoot own;
    for (const std::u16string& page : c.pages) {
      if (page.find(u"*") == page.npos) drives.Write(u"C:\\x\\pkg\\" + page, "");
    }
    source->items = {qon::anyptr_t(NewsItem{.contentUri = c.uri})};
    qon::anyptr_t item;
    const qon::result_t result = Expanded()->GetContent(NewsItem::serid, c.locale, item);
    const bool isShown = !c.expected.empty() || c.uri.empty();
    EXPECT_EQ(result, isShown ? qon::sOk : qon::eNotFound) << qon::ToUtf8(c.uri);
    if (!isShown) continue;
    EXPECT_EQ(item.As<NewsItem>()->contentUri, c.expected) << qon::ToUtf8(c.uri);
  }
}

TEST_F(ContentDecorators, GiveEachLocaleItsOwnPages) {
  drives.Write(u"C:\\x\\pkg\\en.htm", "");
  drives.Write(u"C:\\x\\pkg\\de.htm", "");
  NewsContainer news;
  news.items = {{.contentId = "1", .htmlDescriptionUri = u"*.htm"}};
  source->items = {qon::anyptr_t(news)};
  const auto content = Expanded();
  const auto page = [&](const ContentLocale& locale) {
    return GetArray<NewsContainer>(*content, locale).at(0).items.at(0).htmlDescriptionUri;
  };
  EXPECT_EQ(page({"en", ""}), u"file:///C:/x/pkg/en.htm");
  EXPECT_EQ(page({"de", ""}), u"file:///C:/x/pkg/de.htm");
  EXPECT_EQ(page({"en", ""}), u"file:///C:/x/pkg/en.htm");
  EXPECT_EQ(source->items[0].As<NewsContainer>()->items[0].htmlDescriptionUri, u"*.htm");

  // An item that cannot be shown yet is found once its page is there.
  EXPECT_EQ(page({"fr", ""}), u"C:/x/pkg/*.htm");
  drives.Write(u"C:\\x\\pkg\\fr.htm", "");
  EXPECT_EQ(page({"fr", ""}), u"file:///C:/x/pkg/fr.htm");
}

TEST_F(ContentDecorators, FollowRecordsWithinRecords) {
  const Frame frame{qon::anyptr_t(NewsItem{.contentUri = u"page.htm"})};
  source->items = {qon::anyptr_t(frame)};
  EXPECT_EQ(GetArray<Frame>(*Expanded()).at(0).inner.As<NewsItem>()->contentUri,
            u"file:///C:/x/pkg/page.htm");
  EXPECT_EQ(frame.inner.As<NewsItem>()->contentUri, u"page.htm");
}

// Also behind a page that is missing, at which the search for pages ends.
TEST_F(ContentDecorators, ShowNothingOutsideOfAFolderThatWasDownloaded) {
  drives.Write(u"C:\\secret.txt", "");
  const NewsItem missing{.contentUri = u"missing/*.htm"};
  for (const char16_t* uri :
       {u"C:\\secret.txt", u"C:/secret.*", u"file:///C:/secret.txt", u"FILE:///C:/secret.txt",
        u"\\\\server\\share\\*", u"//server/share/page.htm", u"..\\..\\secret.txt", u"a/../../*",
        u"/secret.txt", u"https://news.example/", u"%2E%2e/%2e%2E/secret.txt", u"a/..%5C..%5c*",
        u"C%3A/secret.txt"}) {
    const NewsItem outer{.contentUri = uri, .htmlDescriptionUri = uri};
    NewsContainer news;
    news.items = {missing, outer};
    source->items = {qon::anyptr_t(news), qon::anyptr_t(Frame{qon::anyptr_t(outer)})};
    const auto content = Expanded(ContentOrigin::kDownloaded);
    std::vector<NewsItem> shown = GetArray<NewsContainer>(*content).at(0).items;
    EXPECT_EQ(shown.at(0).contentUri, u"C:/x/pkg/missing/*.htm");
    shown.push_back(*GetArray<Frame>(*content).at(0).inner.As<NewsItem>());
    for (std::size_t i : {1, 2}) {
      EXPECT_EQ(shown.at(i).contentUri + shown.at(i).htmlDescriptionUri, u"") << qon::ToUtf8(uri);
    }
  }
  source->items = {qon::anyptr_t(NewsItem{.contentUri = u"pages/1%20%.htm"})};
  EXPECT_EQ(GetArray<NewsItem>(*Expanded(ContentOrigin::kDownloaded)).at(0).contentUri,
            u"file:///C:/x/pkg/pages/1%20%.htm");
}

TEST_F(ContentDecorators, TakeItemsOutOfTheirContainers) {
  NewsContainer first, second;
  first.items = {{.contentId = "1"}, {.contentId = "2"}};
  second.items = {{.contentId = "3"}};
  source->items = {qon::anyptr_t(first), qon::anyptr_t(NewsItem{.contentId = "loose"}),
                   qon::anyptr_t(second), qon::anyptr_t(VerCheck{.contentId = "4"})};
  std::vector<qon::anyptr_t> items;
  {
    const auto content = qon::MakeObject<EliminateContainerDecorator>(Expanded());
    ASSERT_EQ(content->GetContentArray(NewsItem::serid, kAmerican, items), qon::sOk);
    EXPECT_EQ(GetArray<VerCheck>(*content).size(), 1u);
  }
  // The items outlive what they came from.
  source->items.clear();
  std::vector<std::string> ids;
  for (const qon::anyptr_t& item : items) ids.push_back(item.As<NewsItem>()->contentId);
  EXPECT_THAT(ids, ElementsAre("1", "2", "3"));
}

TEST_F(ContentDecorators, HideWhatMustNotBeShown) {
  const auto content = qon::MakeObject<DisableShowContentDecorator>(host.Locator(), Expanded());
  source->items = {qon::anyptr_t(VerCheck{.contentId = "hidden", .disableShow = true}),
                   qon::anyptr_t(VerCheck{.contentId = "shown"})};
  const auto versions = GetArray<VerCheck>(*content);
  ASSERT_EQ(versions.size(), 1u);
  EXPECT_EQ(versions[0].contentId, "shown");
  EXPECT_EQ(host.tracer->Text(),
            "700 DisableShowContentDecorator content hidden was disabled for show\n");
  qon::anyptr_t item;
  EXPECT_EQ(content->GetContent(VerCheck::serid, kAmerican, item), qon::eNotFound);
  EXPECT_EQ(content->GetContent(NewsItem::serid, kAmerican, item), qon::sFalse);
}

TEST_F(ContentDecorators, LeadToTheTestPortalWhereTheySaySo) {
  const auto portals = [&] {
    const auto content = qon::MakeObject<QpxDecorator>(host.Locator(), Expanded());
    std::vector<std::u16string> all;
    for (const auto& link : GetArray<QpxLinkSettings>(*content)) {
      all.push_back(link.productForm + (link.isOn ? u" on " : u" off ") + link.portalUri);
    }
    qon::anyptr_t item;
    EXPECT_EQ(content->GetContent(QpxLinkSettings::serid, kAmerican, item) == qon::sOk,
              !all.empty());
    return all;
  };
  const QpxLinkSettings link{.portalUri = u"https://a", .productForm = u"form"};
  EXPECT_THAT(portals(), IsEmpty());
  source->items = {qon::anyptr_t(link), qon::anyptr_t(link)};
  host.environment->Set(u"IpmQpxUseTestUrls", u"0");
  EXPECT_THAT(portals(), ElementsAre(u"form off https://a", u"form off https://a"));

  host.environment->Set(u"IpmQpxUseTestUrls", u"1");
  const std::u16string test =
      u"https://portal-1.test.example/Redirect?target=<target>&login=<MorvathId>&"
      u"serviceId=<ServiceId>&locale=<Localization>";
  EXPECT_THAT(portals(), ElementsAre(u"form on " + test, u"form off https://a"));
  EXPECT_FALSE(source->items[0].As<QpxLinkSettings>()->isOn);
  source->items.clear();
  EXPECT_THAT(portals(), ElementsAre(u"ProductForm on " + test));
  host.environment->Set(u"QpxPortalUri", u"https://b");
  EXPECT_THAT(portals(), ElementsAre(u"ProductForm on https://b"));
}

}  // namespace
}  // namespace bl::ipm

QON_RECORD(bl::ipm::Frame)
