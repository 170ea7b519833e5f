#include "wud_platform/bl/settings_structures.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

using tessel::cMask;
using tessel::cScanObject;

cMask* FindMask(std::vector<tessel::cUserSettings>& users, const char16_t* sid,
                bool* created = nullptr) {
  return FindUserSettings(users, sid, cMask::serid, created).As<cMask>();
}

TEST(UserSettings, BeginWithThoseOfTheDefaultUser) {
  std::vector<tessel::cUserSettings> users;
  EXPECT_FALSE(FindMask(users, u""));
  bool created = false;
  FindMask(users, u"", &created)->text = u"default";
  EXPECT_TRUE(created);
  EXPECT_EQ(users.at(0).sid, u".DEFAULT");
  EXPECT_EQ(FindMask(users, u".default"), FindMask(users, u""));

  cMask* own = FindMask(users, u"S-1-5-21", &created);
  EXPECT_TRUE(created);
  EXPECT_EQ(own->text, u"default");
  own->text = u"own";
  EXPECT_EQ(FindMask(users, u"s-1-5-21", &created), own);
  EXPECT_FALSE(created);
  EXPECT_EQ(FindMask(users, u"")->text, u"default");
}

TEST(UserSettings, OfAnotherTypeAreNotFound) {
  std::vector<tessel::cUserSettings> users(2);
  users[0].settings = qon::anyptr_t(cScanObject());
  const cMask* mask = FindMask(users, u"");
  EXPECT_TRUE(mask);
  EXPECT_EQ(mask, users[1].settings.As<cMask>());
  EXPECT_EQ(users.size(), 2u);
  bool created = false;
  EXPECT_FALSE(FindUserSettings(users, u"S-1", 0x0E570098, &created));
  EXPECT_FALSE(created);
}

TEST(SetStructure, TakesOrCopies) {
  cMask mask;
  mask.value = 7;
  const qon::anyptr_t given(mask);
  qon::anyptr_t holder;
  EXPECT_EQ(SetStructure(holder, given, cScanObject::serid, Transfer::kCopy),
            qon::eInvalidArgument);
  EXPECT_EQ(SetStructure(holder, {}, cMask::serid, Transfer::kTake), qon::eInvalidArgument);
  EXPECT_EQ(SetStructure(holder, given, cMask::serid, Transfer::kCopy), qon::sOk);
  EXPECT_EQ(holder.As<cMask>()->value, 7u);
  EXPECT_NE(holder.Value(), given.Value());
  EXPECT_EQ(SetStructure(holder, given, cMask::serid, Transfer::kTake), qon::sOk);
  EXPECT_EQ(holder.Value(), given.Value());
}

}  // namespace
}  // namespace bl
