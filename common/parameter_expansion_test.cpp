#include "common/parameter_expansion.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

struct Parameters final : qon::Object<IParamValueProvider> {
  qon::result_t GetValue(const std::u16string& name, std::u16string& value) override {
    if (name == u"Half") return value = u"\xD800", qon::sOk;
    if (name != u"Name") return qon::eNotFound;
    value = u"A b/\u00E9";
    return qon::sOk;
  }
};

TEST(ParameterExpansion, ReplacesWhatHasAValue) {
  const struct {
    const char16_t* text;
    const char16_t* expanded;
    std::size_t replaced;
  } cases[] = {
      {u"http://x/<Name>?<Name>", u"http://x/A%20b%2F%C3%A9?A%20b%2F%C3%A9", 2},
      {u"<Other><Name>", u"<Other>A%20b%2F%C3%A9", 1},
      {u"<Half>", u"<Half>", 0},
      {u"a < b <Name", u"a < b <Name", 0},
      {u"<a<Name>", u"<a<Name>", 0},  // the name begins at the first opening character
      {u"", u"", 0},
  };
  const auto parameters = qon::MakeObject<Parameters>();
  for (const auto& c : cases) {
    std::u16string text = c.text;
    EXPECT_EQ(ExpandParameters(text, u'<', u'>', *parameters), c.replaced);
    EXPECT_EQ(text, c.expanded);
  }
}

}  // namespace
}  // namespace bl
