/*
 * Checks that the provider hands the number and the source name to the task manager, brings back a
 * failure, and refuses when there is no core.
 */
#include "webtoolbar_service_provider.h"

#include <gtest/gtest.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(WebtoolbarServiceProvider, PassesTheActionOn) {
  TestCore core;
  const auto provider = MakeLogic<WebtoolbarServiceProvider>(core.Environment());
  tessel::cGuiAction asked;
  result_t answer = 0;
  // The answer is captured by reference, so setting it later changes what the next request gets.
  core.tasks.SetAnswer(tessel::kAskOpenFromToolbar, [&](qon::RecordRef request) {
    asked = *request.As<tessel::cGuiAction>();
    return answer;
  });
  EXPECT_EQ(provider->AskToolbarAction(-5), qon::sOk);
  EXPECT_EQ(asked.m_nPid, -5);
  EXPECT_EQ(asked.source, u"WebToolBar");
  answer = qon::eAccessDenied;
  EXPECT_EQ(provider->AskToolbarAction(1), qon::eAccessDenied);
}

TEST(WebtoolbarServiceProvider, RefusesWhenTheProductHasStopped) {
  TestEnvironment host;
  // No TestCore is created here, and the call ends with eNotReady.
  const auto provider = MakeLogic<WebtoolbarServiceProvider>(host.Environment());
  EXPECT_EQ(provider->AskToolbarAction(1), qon::eNotReady);
}

}  // namespace
}  // namespace bl
