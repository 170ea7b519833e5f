#include "upgrade/password_reencryption.h"

#include "platform/testing/accounts.h"
#include "upgrade/testing/upgrade_test.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::upgrade {
namespace {

using fake::EncryptedPassword;
using testing::ElementsAre;

struct PasswordReencryptionTest : UpgradeTest {};

TEST_F(PasswordReencryptionTest, BringsAPasswordUnderThePresentKeyOrClearsIt) {
  const std::u16string present = EncryptedPassword(u"secret");
  const struct {
    std::u16string before;
    const char* containers;
    std::u16string after;
    bool succeeds;
  } kCases[] = {
      {EncryptedPassword(u"secret", u"b"), "a;b;c", present, true},
      {present, "a", present, true},
      {EncryptedPassword(u"secret", u"b"), "a;c", u"", false},
      {u"secret", "", u"", false},
  };
  const auto settings = Load({u"Product"});
  const SettingsOperations operations(*settings, *settings);
  settings->SelectPath(u"Product");
  for (const auto& [before, containers, after, succeeds] : kCases) {
    operations.SetString(u"password", before);
    EXPECT_EQ(ReencryptPasswordSetting(operations, u"password", containers) >= 0, succeeds);
    EXPECT_EQ(GetText(*settings, u"Product", u"password"), after);
  }
  operations.SetDword(u"number", 5);
  EXPECT_EQ(ReencryptPasswordSetting(operations, u"number", "a"), qon::eInvalidType);
  EXPECT_EQ(GetText(*settings, u"Product", u"number"), u"5");

  host.Remove<qon::IPasswordCrypt>();
  operations.SetString(u"password", present);
  EXPECT_LT(ReencryptPasswordSetting(operations, u"password", "a"), 0);
  EXPECT_EQ(GetText(*settings, u"Product", u"password"), u"");
}

TEST_F(PasswordReencryptionTest, NamesTheContainerWhereThatIsWanted) {
  struct Diagnostics final : qon::Object<IPasswordDiagnostics> {
    result_t IsEnabled(std::uint32_t, std::uint32_t) override { return qon::sOk; }
  };
  SetModuleTracer(host.tracer);
  for (const bool wanted : {false, true}) {
    if (wanted) host.Register<IPasswordDiagnostics>(qon::MakeObject<Diagnostics>());
    std::u16string password = EncryptedPassword(u"secret", u"old");
    EXPECT_EQ(ReencryptPassword(password, {u"old"}), qon::sOk);
    EXPECT_EQ(host.tracer->Text().find("with container old") != std::string::npos, wanted);
  }
  SetModuleTracer(nullptr);
  EXPECT_EQ(host.tracer->Text().find("secret"), std::string::npos);
}

TEST_F(PasswordReencryptionTest, SplitsNames) {
  EXPECT_THAT(SplitString("a;;b;", ';'), ElementsAre(u"a", u"", u"b", u""));
  EXPECT_THAT(SplitString("", ';'), ElementsAre(u""));
}

}  // namespace
}  // namespace bl::upgrade
