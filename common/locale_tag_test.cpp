#include "common/locale_tag.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

TEST(LocaleTag, EndsWithItsVariant) {
  const struct {
    const char *tag, *base, *variant;
  } cases[] = {
      {"en", "en", ""},
      {"en-US", "en-US", ""},
      {"en-US-custom1", "en-US", "custom1"},
      {"es-419-x", "es-419", "x"},
      {"zh-Hant-TW-abc", "zh-Hant-TW", "abc"},
      {"en-custom", "en", "custom"},
      {"en-abcd", "en-abcd", ""},  // a script
      {"EN-us", "EN-us", ""},
      {"en-US-custom1-more", "en-US-custom1-more", ""},
      {"", "", ""},
  };
  for (const auto& [tag, expectedBase, expectedVariant] : cases) {
    std::string base, variant = "old";
    EXPECT_EQ(SplitLocaleTag(tag, base, variant), *expectedVariant != 0) << tag;
    EXPECT_EQ(base, expectedBase);
    EXPECT_EQ(variant, expectedVariant);
  }
}

}  // namespace
}  // namespace bl
