#include "common/tag_param_resolver.h"

#include <gtest/gtest.h>

#include <map>

#include "platform/testing/host.h"

namespace bl {
namespace {

struct ProductParameters final : qon::Object<IParamResolver> {
  qon::result_t Resolve(const std::u16string& name, std::u16string& value) override {
    if (name == u"Half") return value = u"half", qon::sFalse;
    const auto found = values.find(name);
    if (found == values.end()) return qon::eNotFound;
    return value = found->second, qon::sOk;
  }
  std::map<std::u16string, std::u16string> values{
      {u"App-Type", u"oxr"}, {u"Odd", u"$&$1"}, {u"Tag", u"[<Odd>]"}, {u"Empty", u""}};
};

struct TagParamResolverTest : ::testing::Test {
  TagParamResolverTest() {
    host.Register<IParamResolver>(qon::MakeObject<ProductParameters>());
    resolver = CreateTagParamResolver(host.Locator());
  }
  fake::Host host;
  qon::objptr_t<ITagParamResolver> resolver;
};

TEST_F(TagParamResolverTest, ReplacesTagsInTexts) {
  const struct {
    const char16_t* source;
    const char16_t* result;
  } cases[] = {
      {u"", u""},
      {u"a < b & c > d", u"a < b & c > d"},
      {u"<App-Type>/&lt;App-Type&gt;/<App-Type&gt;", u"oxr/oxr/oxr"},
      {u"<b><App-Type></b>", u"<b>oxr</b>"},
      {u"<><App_Type><<App-Type>>", u"<><App_Type><oxr>"},
      {u"<Odd>", u"$&$1"},
      {u"<Tag>", u"[<Odd>]"},
      {u"<Tag> <Odd>", u"[$&$1] $&$1"},  // the later tag is replaced in the earlier value, too
      {u"x<Empty>y<App-Type", u"xy<App-Type"},
  };
  for (const auto& c : cases) {
    std::u16string result;
    EXPECT_EQ(resolver->ResolveUrl(c.source, result), qon::sOk);
    EXPECT_EQ(result, c.result);
  }
  std::u16string result;
  resolver->ResolveUrl(u"<" + std::u16string(1'000'000, u'a') + u">", result);
  EXPECT_EQ(result.size(), 1'000'002u);
}

TEST_F(TagParamResolverTest, KnowsMoreThanTheProduct) {
  resolver->AddParameter(u"Own", [](const std::u16string& name) { return name + u"!"; });
  resolver->AddParameter(u"Own", [](const std::u16string&) { return u"second"; });
  resolver->AddValueTranslator(u"App-Type",
                               [](const std::u16string& value) { return value + u"?"; });
  resolver->AddValueTranslator(u"Half", [](const std::u16string&) { return u"translated"; });
  resolver->AddValueTranslator(u"Empty", [](const std::u16string&) -> std::u16string {
    throw std::runtime_error("no text");
  });
  const struct {
    const char16_t* name;
    qon::result_t result;
    const char16_t* value;
  } cases[] = {{u"Own", qon::sOk, u"Own!"},
               {u"App-Type", qon::sOk, u"oxr?"},
               {u"Half", qon::sFalse, u"half"},
               {u"Empty", qon::sOk, u""},
               {u"Other", qon::eNotFound, u""}};
  for (const auto& c : cases) {
    std::u16string value;
    EXPECT_EQ(resolver->Resolve(c.name, value), c.result);
    EXPECT_EQ(value, c.value);
  }
  std::u16string url;
  resolver->ResolveUrl(u"<App-Type>", url);
  EXPECT_EQ(url, u"oxr");
}

}  // namespace
}  // namespace bl
