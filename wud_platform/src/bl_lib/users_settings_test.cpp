/*
 * Checks which differences in settings count as changes by the user. The first test runs a table
 * of edits to a tree of programs and rules, then lets the product make a change of its own and
 * expects the same verdict again. The second does this for schedules, where the mode decides
 * whether the time of the first run matters. Both go through the task manager of a test core, as
 * DescribeSettings reads from there.
 */
#include "users_settings.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/hips_settings.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using tessel::HipsApplication;

constexpr std::uint32_t kTrusted = HipsApplication::kGroup | 2, kBlocked = kTrusted + 1;
constexpr std::uint32_t kRuleOfUser = 2;

// The programs come by value, so each case can put the same program under either group; the
// parent's id is set here.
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

TEST(UsersSettings, ChangeByTheUserAlone) {
  TestCore core;
  // The renumbered game has the name of the first but the id 9 instead of 7. Programs are
  // described by name, so the new id alone is no change.
  const HipsApplication game{.id = 7, .name = u"game.exe"}, tool{.id = 8, .name = u"tool.exe"},
      other{.id = 10, .name = u"other.exe"}, renumbered{.id = 9, .name = u"game.exe"};
  const tessel::HipsRule users{.id = 1, .flags = kRuleOfUser, .applicationId = 7};
  const tessel::HipsRule follows{.id = 1, .flags = kRuleOfUser, .applicationId = 9};
  const tessel::HipsRule stricter{.id = 1, .flags = kRuleOfUser, .applicationId = 7, .extra = 1};
  const tessel::HipsRule makers{.id = 2, .applicationId = 7};
  // The maker's version moves the tool to the other group and gives the user's rule the new id 9.
  // Compared directly with the first state, it would look like a change by the user.
  const tessel::CHipsSettings before = Hips({game, tool}, {}, {users}),
                              ofMaker = Hips({renumbered}, {tool}, {follows, makers});
  const struct {
    const char* what;
    tessel::CHipsSettings now;
    bool isUsers;
  } kCases[] = {
      {"nothing", before, false},
      {"a program that has come", Hips({game, tool, other}, {}, {users}), false},
      {"a program that has gone", Hips({game}, {}, {users}), false},
      {"a program in another group", Hips({game}, {tool}, {users}), true},
      {"a rule of the maker", Hips({game}, {}, {users, makers}), false},
      {"a rule of the user", Hips({game}, {}, {stricter}), true},
  };
  for (const auto& [what, now, isUsers] : kCases) {
    core.tasks.SetProfileInfo("Hips", before);
    tessel::RegistryKey left, changed, merged;
    EXPECT_EQ(DescribeSettings(core.tasks, left), qon::sOk);
    core.tasks.SetProfileInfo("Hips", now);
    EXPECT_EQ(DescribeSettings(core.tasks, changed), qon::sOk);
    EXPECT_EQ(FindChanges(left, changed).contains(u"Hips"), isUsers) << what;
    // Then the product brings the maker's rules.
    core.tasks.SetProfileInfo("Hips", ofMaker);
    EXPECT_EQ(DescribeSettings(core.tasks, merged), qon::sOk);
    // If the user changed nothing, the old description takes over the merged state and no
    // difference remains. If he moved the tool, it still says "trusted" while the merged one says
    // "blocked", so his change stays visible.
    FollowChange(changed, merged, left);
    EXPECT_EQ(FindChanges(left, merged).contains(u"Hips"), isUsers) << what;
  }
}

TEST(UsersSettings, StayWhileAutomaticUpdatesGoOn) {
  TestCore core;
  const auto describe = [&](tessel::ScheduleMode mode, std::uint64_t firstRun) {
    // Each call sets the schedule and describes it at once, so it does not matter which of two
    // arguments is evaluated first.
    core.tasks.SetProfileInfo("Updater", tessel::cTaskSchedule{.mode = mode, .firstRun = firstRun});
    tessel::RegistryKey described;
    EXPECT_EQ(DescribeSettings(core.tasks, described), qon::sOk);
    return described;
  };
  using enum tessel::ScheduleMode;
  const auto isUsers = [&](const auto& before, const auto& now) {
    return FindChanges(before, now).contains(u"Updater");
  };
  EXPECT_FALSE(isUsers(describe(kAutomatic, 1), describe(kAutomatic, 2)));
  EXPECT_TRUE(isUsers(describe(kAutomatic, 2), describe(kManual, 2)));
  // The same step from 1 to 2 that went unnoticed in automatic mode counts here, because a
  // timetable is part of the digest.
  EXPECT_TRUE(isUsers(describe(kTimetable, 1), describe(kTimetable, 2)));
}

}  // namespace
}  // namespace bl
