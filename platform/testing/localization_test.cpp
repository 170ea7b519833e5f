/*
 * Checks that a localizer fills in the parameters its resolver knows and leaves the others, and
 * that a localization's name splits into language, region and rebranding code. The first test
 * reaches the service through the host's locator, the second uses the object directly.
 */
#include "platform/testing/localization.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "qon/exception.h"
#include "wud_platform/bl/interfaces/param_resolver.h"

namespace fake {
namespace {

// Knows a single name, so one text can show both a resolved and an unresolved parameter.
struct Resolver final : qon::Object<bl::IParamResolver> {
  qon::result_t Resolve(const std::u16string& name, std::u16string& value) override {
    if (name != u"Version") return qon::eNotFound;
    return value = u"16", qon::sOk;
  }
};

TEST(Localization, PutsParametersIntoTexts) {
  Host host;
  host.Get<Localization>().Add(u"Common", u"Name", u"Anti-Virus <Version> <Edition>");
  const auto manager = qon::GetInterface<qon::ILocalizationManager>(host.Locator());
  const auto resolver = qon::MakeObject<Resolver>();
  qon::objptr_t<qon::ILocalizer> localizer;
  std::u16string text;
  // The text was added for every language, so a culture without a chosen one finds it too.
  manager->GetLocalizer(u"Common", {}, resolver.Get(), localizer.Ref());
  EXPECT_EQ(localizer->GetString(u"Name", text), qon::sOk);
  EXPECT_EQ(text, u"Anti-Virus 16 <Edition>");
  EXPECT_EQ(localizer->GetString(u"Other", text), qon::eNotFound);

  manager->CreateLocalizerFromString(u"key = v<Version>", {}, resolver.Get(), localizer.Ref());
  EXPECT_EQ(localizer->GetString(u"key", text), qon::sOk);
  EXPECT_EQ(text, u"v16");
}

TEST(Localization, TakesTheNamesOfLocalizationsApart) {
  struct Case {
    const char* name;
    std::uint32_t id;
    const char* region;
    const char* rebrandingCode;
  };
  Localization localization;
  // "zh-Hans-CN" has a hyphen within the language's name: the region must be cut behind the whole
  // name, not behind the first hyphen.
  for (const Case& c : {Case{"en", 8, "", ""},
                        {"de-DE", 13, "DE", ""},
                        {"en-US-bank", 8, "US", "bank"},
                        {"zh-Hans-CN", 4, "CN", ""}}) {
    qon::Culture culture;
    EXPECT_EQ(localization.ConvertToCulture(c.name, culture), qon::sOk) << c.name;
    EXPECT_EQ(culture.id, c.id) << c.name;
    EXPECT_EQ(culture.region, c.region) << c.name;
    EXPECT_EQ(culture.rebrandingCode, c.rebrandingCode) << c.name;
  }
  qon::Culture culture;
  // Results below zero are failures; which one comes does not matter here.
  EXPECT_LT(localization.ConvertToCulture("xx", culture), 0);
}

}  // namespace
}  // namespace fake
