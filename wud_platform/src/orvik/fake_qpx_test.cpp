#include "wud_platform/src/orvik/fake_qpx.h"

#include <gtest/gtest.h>

#include "qon/query_interface_cast.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

TEST(FakeQpx, AnswersThatThereIsNothingToDo) {
  TestEnvironment host;
  const auto qpx = AsObject(MakeLogic<FakeQpx>(host.Environment()));
  std::uint32_t status = 7;
  EXPECT_EQ(qon::query_interface_cast<IQpxStatus>(qpx)->GetStatus(status), qon::sOk);
  EXPECT_EQ(status, 0u);
  EXPECT_EQ(qon::query_interface_cast<IQpxRequest>(qpx)->Request(), qon::sOk);
  EXPECT_EQ(qon::query_interface_cast<IQpxOption>(qpx)->SetOption(3), qon::sOk);
}

}  // namespace
}  // namespace bl
