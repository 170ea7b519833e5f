#include "qon/scoped_revert_impersonation.h"

#include "platform/testing/machine.h"
#include "platform/testing/tracer.h"
#include "platform/windows/last_error.h"

namespace qon {
namespace {

using testing::HasSubstr;

class ScopedRevertImpersonationTest : public testing::Test {
 protected:
  ~ScopedRevertImpersonationTest() override { windows::RevertToSelf(); }

  fake::Machine machine;
  const windows::Sid user = machine->sessions.at(0).user;
  const windows::Sid service = *windows::ConvertStringSidToSid(windows::kLocalSystem);
};

TEST_F(ScopedRevertImpersonationTest, ActsAsTheServiceForAWhile) {
  windows::ImpersonateLoggedOnUser({user});
  {
    ScopedRevertImpersonation asService;
    EXPECT_EQ(windows::GetThreadUser(), service);
    ScopedRevertImpersonation nested;
  }
  EXPECT_EQ(windows::GetThreadUser(), user);
}

TEST_F(ScopedRevertImpersonationTest, LeavesAThreadOfTheServiceAlone) {
  machine.calls->Take();
  { RevertToSelfGuard asService; }
  EXPECT_THAT(machine.calls->Take(), testing::IsEmpty());

  windows::ImpersonateLoggedOnUser({user});
  {
    RevertToSelfGuard asService;
    EXPECT_EQ(windows::GetThreadUser(), service);
  }
  EXPECT_EQ(windows::GetThreadUser(), user);
}

TEST_F(ScopedRevertImpersonationTest, LeavesNoRightsWhereTheUserCannotComeBack) {
  const auto tracer = MakeObject<fake::Tracer>();
  windows::ImpersonateLoggedOnUser({user});
  {
    ScopedRevertImpersonation asService(tracer);
    machine->impersonationError = windows::ERROR_ACCESS_DENIED;
  }
  EXPECT_EQ(windows::GetThreadUser(), windows::ConvertStringSidToSid(windows::kAnonymous));
  EXPECT_THAT(tracer->Text(), HasSubstr("300 Cannot act for the user again, err = 0x80000045"));
}

}  // namespace
}  // namespace qon
