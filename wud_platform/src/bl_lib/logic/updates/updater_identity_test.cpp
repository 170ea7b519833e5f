#include "updater_identity.h"

#include <gmock/gmock.h>

#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct BuildInfo final : qon::Object<ICustomBuildInfo> {
  result_t GetApplicationId(std::uint32_t& id) override { return id = 1234, result; }
  result_t result = qon::sOk;
};

class UpdaterIdentityTest : public ::testing::Test {
 protected:
  UpdaterIdentityTest() {
    host.environment->Set(u"PCID", u"{00112233-4455-6677-8899-aabbccddeeff}");
    host.environment->Set(u"ProductVersion", u"21.3.10.394");
  }
  std::optional<ClientIdentity> Get() {
    qon::anyptr_t identity;
    if (!qon::QON_SUCCEEDED(component->GetIdentity(identity))) return std::nullopt;
    return *identity.As<ClientIdentity>();
  }

  TestEnvironment host;
  const qon::objptr_t<BuildInfo> buildInfo = qon::MakeObject<BuildInfo>();
  const qon::objptr_t<UpdaterIdentity> component =
      MakeLogic<UpdaterIdentity>(host.Environment(), qon::objptr_t<ICustomBuildInfo>(buildInfo));
};

TEST_F(UpdaterIdentityTest, NamesTheInstallation) {
  const auto identity = Get();
  ASSERT_TRUE(identity);
  EXPECT_EQ(identity->applicationId, 1234u);
  EXPECT_THAT(identity->installationId,
              ElementsAre(0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77, 0x88, 0x99, 0xAA, 0xBB,
                          0xCC, 0xDD, 0xEE, 0xFF));
  EXPECT_THAT(identity->buildNumber, ElementsAre(21, 3, 10, 394));
  buildInfo->result = qon::eNotImplemented;
  EXPECT_EQ(Get()->applicationId, 0u);
  for (int i = 2; i < 256; ++i) Get();
  EXPECT_EQ(Get()->sequenceNumber, 0u);
}

TEST_F(UpdaterIdentityTest, RefusesWhatIsBroken) {
  const struct {
    const char16_t* name;
    const char16_t* value;
    bool isValid;
  } cases[] = {
      {u"ProductVersion", u"21.3..10.394", true},
      {u"ProductVersion", u"21.3.10", false},
      {u"ProductVersion", u"21.3.10.x", false},
      {u"ProductVersion", u"21.3.10.4294967296", false},
      {u"ProductVersion", u"", false},
      {u"ProductVersion", u"1.2.3.4", true},
      {u"PCID", u"00112233445566778899aabbccddeeff", true},
      {u"PCID", u"00112233445566778899aabbccddeeff0", true},
      {u"PCID", u"00112233445566778899aabbccddeeff00", false},
      {u"PCID", u"00112233445566778899aabbccddee", false},
      {u"PCID", u"", false},
  };
  for (const auto& c : cases) {
    host.environment->Set(c.name, c.value);
    EXPECT_EQ(Get().has_value(), c.isValid) << qon::ToUtf8(c.value);
  }
}

}  // namespace
}  // namespace bl
