#include "common/product_environment.h"

#include <gtest/gtest.h>

#include "platform/qon/localization.h"
#include "platform/testing/host.h"

namespace bl {
namespace {

struct ProductEnvironmentTest : testing::Test {
  fake::Host host;
  const qon::objptr_t<IProductEnvironment> environment = CreateProductEnvironment(host.Locator());
};

TEST_F(ProductEnvironmentTest, TakesOnlyWholeNumbers) {
  const struct {
    const char16_t* text;
    qon::result_t result;
  } cases[] = {
      {u"42", qon::sOk},          {u"4294967295", qon::sOk}, {u"4294967296", qon::eUnexpected},
      {u"42a", qon::eUnexpected}, {u"-1", qon::eUnexpected}, {u"", qon::eUnexpected}};
  for (const auto& [text, result] : cases) {
    host.environment->Set(u"Number", text);
    std::uint32_t number = 0;
    EXPECT_EQ(environment->GetNumber("%Number%", number), result) << qon::ToUtf8(text);
    EXPECT_EQ(number != 0, result == qon::sOk);
  }
}

TEST_F(ProductEnvironmentTest, TellsTheLocaleOfMessages) {
  ipm::ContentLocale locale;
  host.environment->Set(u"Localization", u"pt-BR-bank");
  EXPECT_EQ(environment->GetLocale(locale), qon::sOk);
  EXPECT_EQ(locale, (ipm::ContentLocale{"pt-BR", "bank"}));

  host.Register(qon::ICultureConverter::iid, nullptr, qon::ICultureConverter::clsid);
  locale = {};
  EXPECT_EQ(environment->GetLocale(locale), qon::sOk);
  EXPECT_EQ(locale, (ipm::ContentLocale{"pt-BR-bank", ""}));
}

TEST_F(ProductEnvironmentTest, SaysWhatIsMissing) {
  qon::IObject* context = nullptr;
  EXPECT_EQ(environment->GetContext(&context), qon::eNotInitialized);
  EXPECT_EQ(environment->Initialize(nullptr), qon::eInvalidArgument);
  EXPECT_EQ(environment->Initialize(environment.Get()), qon::sOk);
  EXPECT_EQ(environment->GetContext(&context), qon::sOk);
  EXPECT_EQ(context, environment.Get());

  std::u16string value;
  EXPECT_EQ(environment->ExpandString("\xFF", value), qon::eInvalidArgument);
  host.Remove<qon::IEnvironment>();
  EXPECT_EQ(environment->ExpandString(u"%PCID%", value), qon::eNotInitialized);
}

}  // namespace
}  // namespace bl
