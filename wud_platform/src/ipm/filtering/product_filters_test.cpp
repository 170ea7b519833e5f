#include "product_filters.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ipm_content_filter.h"
#include "platform/testing/clock.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

struct FakeStates final : qon::Object<IProductStatesReader> {
  qon::result_t IsItemPresent(std::string_view name, bool& present) override {
    if (isBroken) return qon::eNotReady;
    present = item == name;
    return qon::sOk;
  }
  std::string item;
  bool isBroken = false;
};

struct FakeScheduler final : qon::Object<INewsCheckScheduler> {
  qon::result_t ScheduleNewsCheck(std::uint32_t seconds) override {
    plans.push_back(seconds);
    return qon::sOk;
  }
  std::vector<std::uint32_t> plans;
};

struct FiltersTest : testing::Test {
  FiltersTest() { host.Register<INewsCheckScheduler>(scheduler); }

  bool Passes(FilterList filters) {
    FilterMatcher matcher({host.Environment(), states, localization}, trace);
    matcher.SetFilters(filters);
    return matcher.Match(nullptr);
  }
  qon::result_t Filter(UpdatableSettings root, std::size_t maximum = 100) {
    items.clear();
    return FilterContent({host.Environment(), states, localization}, qon::anyptr_t(root),
                         VerCheck::serid, items, maximum);
  }

  fake::StoppedClock clock;  // 2015-03-07 09:05:02
  TestEnvironment host;
  const qon::objptr_t<FakeStates> states = qon::MakeObject<FakeStates>();
  const qon::objptr_t<FakeScheduler> scheduler = qon::MakeObject<FakeScheduler>();
  std::u16string localization;
  FilterTrace trace;
  std::vector<qon::anyptr_t> items;
};

// For whoever writes such filters: what the product is, the filter, and whether it is shown there.
TEST_F(FiltersTest, LetTheseProductsPass) {
  constexpr bool shown = true, hidden = false;
  const struct {
    const char16_t* fact;
    const char16_t* product;
    const char16_t* filter;
    const char16_t* value;
    bool answer;
  } cases[] = {
      {u"Localization", u"EN", u"Localization", u"en;de*", shown},
      {u"Localization", u"de-DE", u"Localization", u"en;de*", shown},
      {u"Localization", u"en-US", u"Localization", u"en;de*", hidden},
      {u"Localization", u"en-US", u"Localization", u"!en;de*", shown},
      {u"Localization", u"en", u"Localization", u"en;", shown},

      {u"LocalizationList", u"en;fr", u"LocalizationList", u"FR;EN;de", shown},
      {u"LocalizationList", u"en;fr", u"LocalizationList", u"en", hidden},
      {u"LocalizationList", u"en;fr", u"LocalizationList", u"=fr;en", shown},
      {u"LocalizationList", u"en;fr", u"LocalizationList", u"=en;fr;de", hidden},
      {u"LocalizationList", u"en;en", u"LocalizationList", u"en;fr", hidden},

      {u"WodkId", u"0", u"WodkId", u"0", shown},
      {u"WodkId", u"0", u"WodkId", u"1-5", hidden},
      {u"WodkId", u"7", u"WODKID", u"1-5,7", shown},
      {u"WodkId", u"7", u"WodkId", u"seven", hidden},
      {u"WodkId", u"seven", u"WodkId", u"0-", hidden},

      {u"ProductType", u"wef", u"ProductType", u"WE", shown},
      {u"ProductType", u"wef", u"ProductType", u"gol", hidden},
      {u"ProductType", u"wef", u"ProductType", u"gol;", shown},
      {u"ProductType", u"wef", u"ProductType", u"!wef", hidden},

      {u"PCID", u"AB-12-CD", u"PCID", u"b-12", shown},
      {u"PCID", u"AB-12-CD", u"PcId", u"b12", hidden},
      {u"PCID", u"", u"PCID", u"b", hidden},

      {u"ProductType", u"qiv", u"HavePossibilityToUpgrage", u"1", shown},
      {u"ProductType", u"qiv", u"HavePossibilityToUpgrade", u"0", hidden},
      {u"ProductType", u"QIV", u"HavePossibilityToUpgrade", u"0", shown},
      {u"ProductType", u"qiv", u"HavePossibilityToUpgrade", u"yes", hidden},
      {u"ProductType", u"qiv", u"HavePossibilityToUpgrade", u"-2147483648", shown},
      {u"ProductType", u"qiv", u"HavePossibilityToUpgrade", u"2147483648", hidden},

      {u"ProductVersion", u"21.3.0.0", u"ProductVersionMin", u"21.3", shown},
      {u"ProductVersion", u"22.0.0.0", u"ProductVerMin", u"21.3", shown},
      {u"ProductVersion", u"21.2.9.9", u"ProductVerMin", u"21.3", hidden},
      {u"ProductVersion", u"21.3.0.0", u"ProductVersionMax", u"21.3", shown},
      {u"ProductVersion", u"21.3.0.1", u"ProductVerMax", u"21.3", hidden},

      {u"", u"", u"ViewDates", u"2015-03-07T00:00:00Z-2099-01-01T00:00:00Z", shown},
      {u"", u"", u"ViewDates", u"2015-03-06T09:05:02Z-2015-03-06T09:05:02Z", shown},
      {u"", u"", u"ViewDates", u"2015-03-06T09:05:01Z-2015-03-06T09:05:01Z", hidden},
      {u"", u"", u"ViewDates", u"tomorrow", hidden},

      {u"", u"", u"Weather", u"sunny", shown},
      {u"", u"", u"localization", u"xx", shown},
  };
  for (const auto& [fact, product, filter, value, answer] : cases) {
    host.environment->Set(fact, product);
    EXPECT_EQ(Passes({{filter, value}}), answer)
        << qon::ToUtf8(product) << ": " << qon::ToUtf8(filter) << '=' << qon::ToUtf8(value);
  }
}

TEST_F(FiltersTest, KnowConditionsOfTheProduct) {
  const struct {
    const char* item;
    const char16_t* value;
    bool passes;
  } cases[] = {{"BasesOldGrace", u"BasesOutOfDate;UpdateNotAuto", true},
               {"BasesOld", u"BasesOutOfDate", true},
               {"BasesOld", u"BasesOld", false},
               {"TasksDisabled", u"ProductFunctionalityDisabled", true},
               {"UpdateNotAuto", u"BasesOutOfDate;UpdateNotAuto", true},
               {"UpdateNotAuto", u"updatenotauto", false},
               {"", u"BasesOutOfDate", false}};
  for (const auto& [item, value, passes] : cases) {
    states->item = item;
    EXPECT_EQ(Passes({{u"ProductState", value}}), passes) << item;
  }
  states->isBroken = true;
  EXPECT_FALSE(Passes({{u"ProductState", u"BasesOutOfDate"}}));
}

TEST_F(FiltersTest, AskForNewsWhenTheNextWindowOpens) {
  EXPECT_FALSE(Passes({{u"ViewDates",
                        u"2014-01-01T00:00:00Z-2014-01-02T00:00:00Z;"
                        u"2015-03-07T09:06:32Z-2015-03-08T00:00:00Z;"
                        u"2015-03-07T09:05:12Z-2015-03-08T00:00:00Z"}}));
  EXPECT_FALSE(Passes({{u"ViewDates", u"2014-01-01T00:00:00Z-2014-01-02T00:00:00Z"}}));
  EXPECT_FALSE(Passes({{u"ViewDates", u"9000-01-01T00:00:00Z-"}}));
  clock.Advance(500);
  EXPECT_FALSE(Passes({{u"ViewDates", u"2015-03-07T09:05:03Z-2015-03-08T00:00:00Z"}}));
  EXPECT_THAT(scheduler->plans, ElementsAre(10, 0xFFFFFFFF, 1));
}

TEST_F(FiltersTest, StopAtTheFirstThatFails) {
  EXPECT_FALSE(Passes({{u"ProductType", u""}, {u"PCID", u"!"}}));
  const std::string text = qon::ToUtf8(trace.Format());
  EXPECT_THAT(text, HasSubstr("Filter failed ProductType= exception:"));
  EXPECT_THAT(text, HasSubstr("Filter 'ProductType' is empty"));
  EXPECT_TRUE(text.ends_with("Filter NOT passed: ProductType=\n")) << text;
}

TEST_F(FiltersTest, ReadTheFieldsOfARecordInTheirOrder) {
  SettingsFilter filter;
  filter.ViewDates = u" ";
  filter.Localization = u"!en";
  EXPECT_THAT(SettingsFilterToFilterList(filter),
              ElementsAre(std::pair(u"Localization", u"!en"), std::pair(u"ViewDates", u" ")));
  EXPECT_TRUE(SettingsFilterToFilterList({}).empty());
}

template <class... Children>
UpdatableSettings Branch(Children... children) {
  UpdatableSettings branch;
  branch.Items = {qon::anyptr_t(children)...};
  return branch;
}

TEST_F(FiltersTest, PickContentForThisProduct) {
  host.environment->Set(u"ProductType", u"wef");
  FilteredSettings others, ours;
  others.Filter.ProductType = u"gol";
  ours.Filter.ProductType = u"wef";
  others.Items = ours.Items = {qon::anyptr_t(VerCheck())};
  UpdatableSettings root = Branch(VerCheck(), NewsItem(), others, ours, Branch(VerCheck()));
  root.Items.insert(root.Items.begin(), qon::anyptr_t());
  EXPECT_EQ(Filter(root), qon::sOk);
  EXPECT_EQ(items.size(), 3u);
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("required iid: 0x69665537, trace: \n"
                        "root\n"
                        "  item_0000: is empty\n"
                        "  item_0001: 69665537 picked up!\n"
                        "  item_0002 is not what we are looking for: 0xa232dc45 != 0x69665537\n"
                        "  item_0003\n"
                        "    Filter NOT passed: ProductType=gol\n"
                        "  /item_0003\n"));
  EXPECT_EQ(Filter(root, 1), qon::sOk);
  EXPECT_EQ(items.size(), 1u);
  EXPECT_EQ(FilterContent({host.Environment(), states, u""}, {}, 1, items, 9),
            qon::eInvalidArgument);
}

TEST_F(FiltersTest, ContentMayEndTheSearch) {
  const TerminatingSetting another{NewsItem::serid}, end{VerCheck::serid};
  EXPECT_EQ(Filter(Branch(another, VerCheck(), Branch(end, VerCheck()), VerCheck())),
            qon::eCancelled);
  EXPECT_EQ(items.size(), 1u);
}

}  // namespace
}  // namespace bl::ipm
