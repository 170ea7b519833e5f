#include "upgrade/listed_profiles_policy.h"

#include <gtest/gtest.h>

namespace bl {
namespace {

TEST(ListedProfilesPolicy, KnowsProtectionAndWhatGoesWithIt) {
  const auto policy = CreateListedProfilesPolicy();
  const auto decide = [&](const char16_t* name) {
    tessel::cProfileBase profile;
    profile.name = name;
    std::uint32_t answer = 7;
    EXPECT_EQ(policy->Decide(0, profile, 0, answer), qon::sOk);
    return answer;
  };
  EXPECT_EQ(decide(u"Protection"), 1u);
  EXPECT_EQ(decide(u"PluginSupportServiceTask"), 1u);
  EXPECT_EQ(decide(u"Updater"), 0u);
}

}  // namespace
}  // namespace bl
