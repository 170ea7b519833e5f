#include "ipm_localization_provider.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/localization.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl::ipm {
namespace {

constexpr std::uint64_t kEpoch = 116444736000000000;

struct FakeLoc final : qon::Object<IBlLoc> {
  result_t GetLocalization(std::string& out) override { return out = name, qon::sOk; }
  std::string name = "en";
};

// The product's facts as the resolver of the product gives them.
struct FakeFacts final : qon::Object<IParamResolver> {
  result_t Resolve(const std::u16string& name, std::u16string& value) override {
    const auto found = facts.find(name);
    if (found == facts.end()) return qon::eNotFound;
    return value = found->second, qon::sOk;
  }
  std::map<std::u16string, std::u16string> facts;
};

class LocalizationProvider : public ::testing::Test {
 protected:
  LocalizationProvider() { host.Register<IParamResolver>(facts); }
  std::u16string Date(std::uint64_t time) {
    std::u16string text;
    EXPECT_EQ(provider->FormatDateTime(time, text), qon::sOk);
    return text;
  }
  std::u16string Localize(const std::u16string& source) {
    std::u16string text;
    EXPECT_EQ(provider->LocalizeText(source, text), qon::sOk);
    return text;
  }

  TestEnvironment host;
  fake::Localization& texts = host.Get<fake::Localization>();
  const qon::objptr_t<FakeFacts> facts = qon::MakeObject<FakeFacts>();
  const qon::objptr_t<FakeLoc> loc = qon::MakeObject<FakeLoc>();
  const qon::objptr_t<IpmLocalizationProvider> provider =
      MakeLogic<IpmLocalizationProvider>(host.Environment(), loc);
};

TEST_F(LocalizationProvider, WritesDatesAsTheProductsLanguageDoes) {
  EXPECT_EQ(Date(kEpoch), u"1/1/1970 12:00:00 AM");
  EXPECT_EQ(Date(kEpoch + 45'296ull * 10'000'000), u"1/1/1970 12:34:56 PM");
  host.signals->OnLocalizationChanged("en", "de");
  EXPECT_EQ(Date(kEpoch - 10'000'000), u"31.12.1969 23:59:59");
  host.signals->OnLocalizationChanged("de", "fi");
  EXPECT_EQ(Date(kEpoch), u"1.1.1970 0.00.00");
  // What cannot be converted leaves things as they are.
  host.signals->OnLocalizationChanged("fi", "unknown");
  qon::Culture culture;
  EXPECT_EQ(provider->GetCulture(culture), qon::sOk);
  EXPECT_EQ(culture.id, 11u);
}

TEST_F(LocalizationProvider, ShowsFactsInWords) {
  texts.Add(u"Common", u"ProductName", u"Product");
  texts.Add(u"Common", u"ProductName_WEF", u"Product for <Place>");
  texts.Add(u"Common", u"ProductStatusBeta", u"trial");
  texts.Add(u"Common", u"ProductStatusRelease", u"final");
  texts.Add(u"Balloons", u"ProductState3", u"all is well");
  struct Case {
    std::u16string name, fact, expected;
  };
  const Case cases[] = {{u"ApplicationType", u"wef", u"Product for home"},
                        {u"ApplicationType", u"WEF", u"Product"},
                        {u"ApplicationStatus", u"beta", u"trial"},
                        {u"ApplicationStatus", u"", u"final"},
                        {u"ProductState", u"3", u"all is well"},
                        {u"ProductState", u"4", u""},
                        {u"Other", u"x = y", u"x = y"}};
  facts->facts[u"Place"] = u"home";
  for (const auto& [name, fact, expected] : cases) {
    facts->facts[name] = fact;
    EXPECT_EQ(Localize(u"It is\n<" + name + u"> = "), u"It is\n" + expected + u" = ");
  }
  EXPECT_EQ(Localize(u""), u"");
  std::u16string text;
  EXPECT_EQ(provider->GetLocalizedString(u"Common", u"missing", text), qon::eNotFound);
}

TEST_F(LocalizationProvider, WaitsForTheHostsServices) {
  loc->name = "unknown";
  std::u16string text;
  EXPECT_EQ(provider->FormatDateTime(kEpoch, text), qon::eNotInitialized);
  EXPECT_EQ(provider->LocalizeText(u"a", text), qon::eNotInitialized);
  EXPECT_THAT(host.tracer->Text(), ::testing::HasSubstr("(InitializeLocalization()),("));
  loc->name = "sv";
  EXPECT_EQ(Date(kEpoch), u"1970-01-01 00:00:00");
}

}  // namespace
}  // namespace bl::ipm
