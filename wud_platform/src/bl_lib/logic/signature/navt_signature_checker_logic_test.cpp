#include "navt_signature_checker_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/drive_root.h"
#include "platform/windows/file.h"
#include "qon/memory_stream.h"
#include "signature/tool/test_authority.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::HasSubstr;

class NavtSignatureChecker : public ::testing::Test {
 protected:
  NavtSignatureChecker() {
    drives.Write(u"C:\\Product\\zt.pbv", signing::TestRootRegistry());
    drives.Write(u"C:\\Product\\oper.pbv", signing::TestIntermediateRegistry());
    host.environment->Set(u"ProductRoot", u"C:\\Product");
  }

  result_t Check(std::string data) {
    const auto storage = qon::MakeObject<qon::MemoryStream<std::string>>(data);
    return checker->CheckStorage(u"settings", storage.Get());
  }

  const std::string data = signing::SignForTests("content", u"settings");
  fake::DriveRoot drives;
  TestEnvironment host;
  const qon::objptr_t<INavtSignatureChecker> checker =
      MakeLogic<NavtSignatureCheckerLogic>(host.Environment());
};

TEST_F(NavtSignatureChecker, TrustsWhatTheProductsKeysVerify) {
  EXPECT_EQ(Check(data), qon::sOk) << host.tracer->Text();
  std::string changed = data;
  changed[0] ^= 1;
  EXPECT_EQ(Check(changed), qon::eInvalidSignature);
  EXPECT_EQ(Check(""), qon::eInvalidSignature);
  EXPECT_EQ(checker->CheckStorage(u"settings", nullptr), qon::eInvalidSignature);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("300 bl\t[NavtSignatureCheckerLogic]\tInvalid storage "
                                             "signature for settings"));
  windows::DeleteFile(u"C:\\Product\\zt.pbv");
  EXPECT_EQ(Check(data), qon::eInvalidSignature);
}

TEST_F(NavtSignatureChecker, TrustsNothingWithoutAProductFolder) {
  host.environment->Remove(u"ProductRoot");
  EXPECT_EQ(Check(data), qon::eUnknownException);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("logic\\navt_signature_checker_logic(32)"));
}

}  // namespace
}  // namespace bl
