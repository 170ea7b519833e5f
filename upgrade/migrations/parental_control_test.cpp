#include "parental_control.h"

#include <gmock/gmock.h>

#include "old_settings.h"
#include "platform/tessel/structure.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::upgrade {
namespace {

using tessel::cParCtlSettings;
using tessel::cParCtlUserSettings;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

OldWeek Week(std::uint32_t value) {
  OldWeek week{.value8 = value, .dayValue24 = value + 1, .dayValue28 = value + 2};
  week.days[6].intervals = {{value + 3, value + 4, value + 5}};
  return week;
}

// A different value in every field.
OldParCtlUser User() {
  OldParCtlUser user;
  user.value8 = 1;
  user.part12 = {2, {{3, u"part12", 4, 5}}};
  user.part36 = {6, {{7, u"part36"}}};
  user.part60.values = {8, 9, 10, 11, 12};
  user.part88.values = {13, 14, 15, 16, 17, 18, 19};
  user.applicationsValue8 = 20;
  user.applications = {
      {.id = 21, .text40 = u"app", .values52 = {22, 23, 24}, .week = Week(25), .value380 = 31}};
  user.applications[0].key.bytes[15] = 32;
  user.part184Value8 = 33;
  user.part184Week = Week(34);
  user.webFilter = {.value8 = 40,
                    .value12 = 41,
                    .value16 = 42,
                    .urlCategories = 1 | 1 << 11,
                    .value32 = 43,
                    .list36 = {{44, u"list36", 45, 46}},
                    .value48 = 47,
                    .list52 = {{48, u"list52", 49, 50}},
                    .value64 = 51,
                    .list68 = {{52, u"list68", 53, 54, 55}}};
  user.part620Value8 = 56;
  user.part620Week = Week(57);
  user.part948 = {63, 64};
  user.downloadsValue8 = 65;
  user.text988 = u"text988";
  user.text1000 = u"text1000";
  return user;
}

tessel::cParCtlWeek NewWeek(std::uint32_t value) {
  tessel::cParCtlWeek week;
  for (auto& day : week.days) {
    day.value8 = value;
    day.value24 = value + 1;
    day.value28 = value + 2;
  }
  week.days[6].intervals = {{value + 3, value + 4, value + 5}};
  return week;
}

cParCtlUserSettings NewUser() {
  const auto entry = []<class Entry>(Entry entry, std::uint32_t value, std::u16string text) {
    entry.value = value;
    entry.text = std::move(text);
    return entry;
  };
  cParCtlUserSettings user;
  user.value8 = 1;
  user.part12 = User().part12;
  user.part36 = User().part36;
  user.part60 = User().part60;
  user.part88 = User().part88;
  user.applications.value8 = 20;
  user.applications.entries = {{.id = 21,
                                .key = User().applications[0].key,
                                .text40 = u"app",
                                .values52 = {22, 23, 24},
                                .week = NewWeek(25),
                                .value380 = 31}};
  user.part184 = {33, NewWeek(34)};
  user.webFilter.value8 = 40;
  user.webFilter.value12 = 41;
  user.webFilter.value16 = 42;
  user.webFilter.urlCategories = {1, 12};
  user.webFilter.value32 = 43;
  user.webFilter.list36 = {entry(tessel::cParCtlWebEntry(), 44, u"list36")};
  user.webFilter.list36[0].value24 = 45;
  user.webFilter.list36[0].value28 = 46;
  user.webFilter.value48 = 47;
  user.webFilter.list52 = {entry(tessel::cParCtlWebEntry(), 48, u"list52")};
  user.webFilter.list52[0].value24 = 49;
  user.webFilter.list52[0].value28 = 50;
  user.webFilter.value64 = 51;
  user.webFilter.list68 = {entry(tessel::cParCtlWebSite(), 52, u"list68")};
  user.webFilter.list68[0].value24 = 53;
  user.webFilter.list68[0].value28 = 54;
  user.webFilter.list68[0].value32 = 55;
  user.part620 = {56, NewWeek(57)};
  user.part948 = {63, 64};
  user.downloads.value8 = 65;
  user.downloads.entries = {entry(tessel::cParCtlDownload(), 66, u"%archives%")};
  user.downloads.entries[0].category = 4;
  user.text988 = u"text988";
  user.text1000 = u"text1000";
  return user;
}

template <class Settings>
Settings OldSettings(decltype(Settings::User::downloads) downloads) {
  Settings settings;
  settings.general = {60, 72, 76, 80, 84};
  typename Settings::User user{User(), std::move(downloads)};
  settings.users = {{u"S-1-5-21", qon::anyptr_t(user)}, {u".DEFAULT", qon::anyptr_t(user)}};
  return settings;
}

struct ParentalControlMigration : testing::Test {
  const cParCtlSettings& Upgrade(qon::RecordRef old, std::uint32_t version) {
    UpgradeParCtlSettings(old, upgraded, version);
    return *upgraded.As<cParCtlSettings>();
  }

  TestCore core;
  qon::anyptr_t upgraded;
};

TEST_F(ParentalControlMigration, BothOldFormsBecomeTheSameSettings) {
  OldestParCtlSettings oldest = OldSettings<OldestParCtlSettings>({{66, u"%archives%"}});
  OldParCtlSettings older = OldSettings<OldParCtlSettings>(NewUser().downloads.entries);
  older.value88 = 0;
  for (const auto& [old, value88] :
       {std::pair<qon::RecordRef, std::uint32_t>(oldest, 1), {older, 0}}) {
    const cParCtlSettings& settings = Upgrade(old, 14);
    EXPECT_EQ(settings.value60, 60u);
    EXPECT_EQ(settings.value72, 72u);
    EXPECT_EQ(settings.value84, 84u);
    EXPECT_EQ(settings.value88, value88);
    ASSERT_EQ(settings.users.size(), 2u);
    EXPECT_EQ(settings.users[0].sid, u"S-1-5-21");
    EXPECT_TRUE(tessel::IsEqual(settings.users[0].settings, NewUser()));
  }
}

TEST_F(ParentalControlMigration, GamesAreLimitedForUsersOfVersion13) {
  const auto old = OldSettings<OldestParCtlSettings>({});
  const auto limit = [&](std::uint32_t version, std::size_t user) {
    const auto& settings =
        Upgrade(qon::RecordRef(old.Type(), const_cast<OldestParCtlSettings*>(&old)), version);
    const auto& games = settings.users[user].settings.As<cParCtlUserSettings>()->applications;
    return games.gameSettings * 100 + games.gameAgeLimit;
  };
  EXPECT_EQ(limit(13, 0), 118u);
  EXPECT_EQ(limit(13, 1), 0u) << "the default user's";
  EXPECT_EQ(limit(14, 0), 0u);
}

TEST_F(ParentalControlMigration, WhatCannotBeReadEndsIt) {
  auto old = OldSettings<OldestParCtlSettings>({{1, u"%pictures%"}});
  const auto upgrade = [&](qon::RecordRef settings) {
    return [=, this] { UpgradeParCtlSettings(settings, upgraded, 13); };
  };
  EXPECT_THAT(upgrade(old), ThrowsMessage<std::invalid_argument>(
                                HasSubstr("Unknown content category's name:%pictures%")));
  old.users.push_back({u"S-1-5-22", {}});
  old.users.erase(old.users.begin(), old.users.end() - 1);
  EXPECT_THAT(upgrade(old), ThrowsMessage<std::invalid_argument>(
                                HasSubstr("Invalid or empty parental control user settings")));
  cParCtlSettings current;
  EXPECT_THAT(upgrade(current), ThrowsMessage<std::invalid_argument>(HasSubstr("FADAC00")));
  EXPECT_FALSE(upgraded);
}

TEST_F(ParentalControlMigration, ACategoryThatTheOldVersionDidNotKnowStaysSelected) {
  const auto profiles =
      [](std::vector<std::pair<std::u16string, std::vector<std::uint32_t>>> users) {
        cParCtlSettings settings;
        for (auto& [sid, categories] : users) {
          cParCtlUserSettings user;
          user.webFilter.urlCategories = categories;
          settings.users.push_back({sid, qon::anyptr_t(user)});
        }
        settings.users.push_back({u"broken", {}});
        tessel::cProfileTree tree;
        tree.name = u"ParCtl";
        tree.m_cfg.m_settings = qon::anyptr_t(settings);
        return tree;
      };
  auto running = profiles({{u"a", {1, 12}}, {u"b", {12}}, {u"c", {3}}});
  UrlCategoriesOfUsers collected;
  CollectParCtlUrlCategories(collected, running);
  EXPECT_EQ(collected.size(), 2u);

  auto old = profiles({{u"a", {2}}, {u"b", {12, 2}}, {u"c", {2}}});
  ApplyParCtlUrlCategories(old, collected);
  const auto& users = old.m_cfg.m_settings.As<cParCtlSettings>()->users;
  UpgradeParCtlUrlCategories(old);
  const auto selected = [&](int user) {
    return users[user].settings.As<cParCtlUserSettings>()->webFilter.urlCategories;
  };
  EXPECT_THAT(selected(0), ElementsAre(2, 22, 12));
  EXPECT_THAT(selected(1), ElementsAre(12, 2, 22));
  EXPECT_THAT(selected(2), ElementsAre(2, 22));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Invalid or empty parental control user item"));
}

}  // namespace
}  // namespace bl::upgrade
