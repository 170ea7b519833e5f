/*
 * Takes a password through encryption and back, with the crypt's own key and with a container's,
 * and checks that neither opens the other's text.
 */
#include "platform/testing/accounts.h"

#include <gmock/gmock.h>

#include "platform/testing/host.h"
#include "qon/exception.h"

namespace fake {
namespace {

TEST(PasswordCrypt, DecryptsOnlyWhatItsKeyHasEncrypted) {
  Host host;
  const auto crypt = qon::GetInterface<qon::IPasswordCrypt>(host.Locator());
  std::u16string password = u"secret";
  EXPECT_EQ(crypt->Crypt(password, false), qon::sOk);
  EXPECT_EQ(password, EncryptedPassword(u"secret"));
  // A failed attempt must leave the text unchanged: the next call decrypts the same string.
  EXPECT_LT(crypt->DecryptWithContainer(password, u"old"), 0);
  EXPECT_EQ(crypt->Crypt(password, true), qon::sOk);
  EXPECT_EQ(password, u"secret");

  password = EncryptedPassword(u"secret", u"old");
  EXPECT_LT(crypt->Crypt(password, true), 0);
  EXPECT_EQ(crypt->DecryptWithContainer(password, u"old"), qon::sOk);
  EXPECT_EQ(password, u"secret");
}

}  // namespace
}  // namespace fake
