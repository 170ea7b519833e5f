#include "users_settings.h"

#include <gmock/gmock.h>

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/product_settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using tessel::HipsApplication;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

constexpr std::uint32_t kTrusted = HipsApplication::kGroup | 2, kBlocked = kTrusted + 1;
constexpr std::uint32_t kRuleOfUser = 2;

HipsApplication Group(std::uint32_t id, std::u16string name,
                      std::vector<HipsApplication> programs) {
  for (HipsApplication& program : programs) program.parentId = id;
  return {.id = id,
          .parentId = HipsApplication::kRootId,
          .children = std::move(programs),
          .name = std::move(name)};
}

tessel::CHipsSettings Hips(std::vector<HipsApplication> trusted,
                           std::vector<HipsApplication> blocked,
                           std::vector<tessel::HipsRule> rules) {
  tessel::CHipsSettings settings;
  settings.applications.children = {Group(kTrusted, u"trusted", std::move(trusted)),
                                    Group(kBlocked, u"blocked", std::move(blocked))};
  settings.rules = std::move(rules);
  return settings;
}

tessel::cParCtlSettings Limits(std::uint64_t program, std::uint32_t limit) {
  tessel::cParCtlUserSettings child;
  child.applications.entries = {{.id = program, .text40 = u"game.exe", .value380 = limit}};
  tessel::cParCtlSettings settings;
  settings.users = {{u"S-1-5-21", qon::anyptr_t(child)}};
  return settings;
}

TEST(UsersSettings, ChangeByTheUserAlone) {
  TestCore core;
  const HipsApplication game{.id = 7, .name = u"game.exe"}, tool{.id = 8, .name = u"tool.exe"};
  const HipsApplication other{.id = 10, .name = u"other.exe"},
      renumbered{.id = 9, .name = u"game.exe"};
  const tessel::HipsRule users{.id = 1, .flags = kRuleOfUser, .applicationId = 7};
  const tessel::HipsRule follows{.id = 1, .flags = kRuleOfUser, .applicationId = 9};
  const tessel::HipsRule stricter{.id = 1, .flags = kRuleOfUser, .applicationId = 7, .extra = 1};
  const tessel::HipsRule makers{.id = 2, .applicationId = 7};
  const struct {
    const char* what;
    tessel::CHipsSettings now;
    bool isUsers;
  } kCases[] = {
      {"nothing", Hips({game, tool}, {}, {users}), false},
      {"a program that has come", Hips({game, tool, other}, {}, {users}), false},
      {"a program that has gone", Hips({game}, {}, {users}), false},
      {"a program in another group", Hips({game}, {tool}, {users}), true},
      {"another number for it", Hips({renumbered}, {}, {follows}), false},
      {"a rule of the maker", Hips({game}, {}, {users, makers}), false},
      {"a rule of the user", Hips({game}, {}, {stricter}), true},
  };
  for (const auto& [what, now, isUsers] : kCases) {
    core.tasks.SetProfileInfo("Hips", kCases[0].now);
    tessel::RegistryKey before, after;
    EXPECT_EQ(DescribeSettings(core.tasks, before), qon::sOk);
    core.tasks.SetProfileInfo("Hips", now);
    EXPECT_EQ(DescribeSettings(core.tasks, after), qon::sOk);
    EXPECT_EQ(FindChanges(before, after).contains(u"Hips"), isUsers) << what;
  }

  core.tasks.SetProfileInfo("ParCtl", Limits(1, 30));
  tessel::RegistryKey before, renumberedOnly, limited;
  DescribeSettings(core.tasks, before);
  core.tasks.SetProfileInfo("ParCtl", Limits(2, 30));
  DescribeSettings(core.tasks, renumberedOnly);
  EXPECT_THAT(FindChanges(before, renumberedOnly), IsEmpty());
  core.tasks.SetProfileInfo("ParCtl", Limits(2, 60));
  DescribeSettings(core.tasks, limited);
  EXPECT_THAT(FindChanges(before, limited), ElementsAre(u"ParCtl"));
}

}  // namespace
}  // namespace bl
