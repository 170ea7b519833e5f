#include "fix_profile_names.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/profile.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(FixProfileNames, GivesNamesTheirCase) {
  TestEnvironment host;
  const auto names = MakeLogic<FixProfileNames>(host.Environment());
  names->AddProfileNames({"PRODUCT", "Updater", "NYQ"});
  names->AddProfileNames({"Updater", "NYQ_client"});
  const auto fixed = [&](const char16_t* name) {
    tessel::cProfileBase profile;
    profile.name = name;
    host.signals->OnCustomizeProfile(profile);
    return profile.name;
  };
  EXPECT_EQ(fixed(u"uPDATER"), u"Updater");
  EXPECT_EQ(fixed(u"Updater"), u"Updater");
  EXPECT_EQ(fixed(u"nyq_CLIENT"), u"NYQ_client");
  EXPECT_EQ(fixed(u"updaters"), u"updaters");
  EXPECT_EQ(fixed(u"Product"), u"Product");
}

}  // namespace
}  // namespace bl
