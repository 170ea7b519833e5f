#include "bsod_assert_config.h"

#include <gmock/gmock.h>

#include "platform/qon/host_control.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

struct Drivers final : qon::Object<qon::IBsodAssertConfig> {
  result_t EnableAsserts() override { return ++calls, result; }
  int calls = 0;
  result_t result = qon::sOk;
};

class BsodAssertConfigTest : public ::testing::Test {
 protected:
  BsodAssertConfigTest() { host.Register<qon::IBsodAssertConfig>(drivers); }
  int Start() {
    host.signals->OnStartup(true);
    return drivers->calls;
  }
  TestEnvironment host;
  const qon::objptr_t<Drivers> drivers = qon::MakeObject<Drivers>();
  const qon::objptr_t<BsodAssertConfig> config = MakeLogic<BsodAssertConfig>(host.Environment());
};

TEST_F(BsodAssertConfigTest, AsksOnlyWhereATesterWantsIt) {
  const struct {
    const char16_t *enable, *noDump;
    const char* trace;
  } cases[] = {{u"", u"", "BSOD asserts disabled"},
               {u"0", u"", "BSOD asserts disabled"},
               {u"2", u"", "BSOD asserts disabled"},
               {u"1", u"1", "Asserts disabled"}};
  for (const auto& c : cases) {
    host.environment->Set(u"EnableBsodAsserts", c.enable);
    host.environment->Set(u"NoDumpOnAssert", c.noDump);
    host.tracer->Clear();
    EXPECT_EQ(Start(), 0);
    EXPECT_THAT(host.tracer->Text(), ::testing::HasSubstr(c.trace));
  }
}

TEST_F(BsodAssertConfigTest, AsksUntilItIsHeard) {
  host.environment->Set(u"EnableBsodAsserts", u"1");
  drivers->result = qon::eNotReady;
  host.signals->OnPostInstall(PostInstallReason::kInstall);
  EXPECT_EQ(Start(), 2);
  host.Remove<qon::IBsodAssertConfig>();
  EXPECT_EQ(Start(), 2);
  host.Register<qon::IBsodAssertConfig>(drivers);
  drivers->result = qon::sOk;
  EXPECT_EQ(Start(), 3);
  EXPECT_EQ(Start(), 3);
}

}  // namespace
}  // namespace bl
