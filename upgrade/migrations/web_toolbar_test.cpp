#include "web_toolbar.h"

#include <gmock/gmock.h>

#include "old_settings.h"
#include "platform/tessel/records/web_toolbar.h"
#include "qon/exception.h"

namespace bl::upgrade {
namespace {

using tessel::cWebToolBarSettings;
using tessel::cWebToolBarUserSettings;
using ::testing::ElementsAre;

TEST(WebToolBarMigration, UsersKeepTheirSettingsWithTheirCategoriesAsAList) {
  OldWebToolBarUserSettings user;
  user.value8 = 8;
  user.value56 = 56;
  user.value40 = 0;
  user.list16 = {{1, u"a"}};
  user.list28 = {{0, u"b"}, {1, u"c"}};
  user.urlCategories = 3 | 1ull << 63;
  OldWebToolBarSettings old;
  old.users = {{u"S-1-5-21", qon::anyptr_t(user)}};
  qon::anyptr_t upgraded;
  UpgradeWebToolBarSettings(old, upgraded, 13);
  const auto* settings = upgraded.As<cWebToolBarSettings>();
  ASSERT_TRUE(settings);
  EXPECT_EQ(settings->users.at(0).sid, u"S-1-5-21");
  const auto* own = settings->users[0].settings.As<cWebToolBarUserSettings>();
  ASSERT_TRUE(own);
  EXPECT_EQ(own->value8, 8u);
  EXPECT_EQ(own->value12, 1u);
  EXPECT_EQ(own->value40, 0u);
  EXPECT_EQ(own->value56, 56u);
  EXPECT_EQ(own->list16.at(0).text, u"a");
  EXPECT_EQ(own->list28.at(1).text, u"c");
  EXPECT_THAT(own->urlCategories, ElementsAre(1, 2, 64));

  upgraded.As<cWebToolBarSettings>()->users.insert(settings->users.begin(), {u"broken", {}});
  UpgradeUrlCategories(upgraded);
  EXPECT_THAT(own->urlCategories, ElementsAre(1, 2, 22, 64));

  qon::anyptr_t again;
  UpgradeWebToolBarSettings(upgraded, again, 13);
  EXPECT_FALSE(again) << "they are current";
  EXPECT_THROW(UpgradeUrlCategories(old), std::invalid_argument);
  old.users.push_back({u"S-1-5-22", {}});
  EXPECT_THROW(UpgradeWebToolBarSettings(old, again, 13), qon::CheckFailedException);
  EXPECT_FALSE(again);
}

TEST(WebToolBarMigration, CategoriesThatWereSplitUpStayInTheirOrder) {
  const struct {
    std::vector<std::uint32_t> old, present;
  } cases[] = {
      {{1, 3, 99}, {1, 3, 99}},
      {{10, 14}, {10, 14, 34}},
      {{22, 2}, {22, 2}},
      {{14, 5}, {10, 14, 34, 5}},
      {{11, 9, 7}, {8, 9, 11, 28, 7, 27}},
      {{15, 15}, {15, 35}},
  };
  for (const auto& [old, present] : cases) {
    auto categories = old;
    ExpandUrlCategories(categories);
    EXPECT_EQ(categories, present);
  }
}

}  // namespace
}  // namespace bl::upgrade
