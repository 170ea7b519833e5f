#include "qon/security_token.h"

#include "platform/testing/machine.h"

namespace qon {
namespace {

TEST(SecurityToken, TellsWhoIsActing) {
  fake::Machine machine;
  const windows::Sid user = machine->sessions.at(0).user;
  windows::Token token;
  EXPECT_EQ(OpenCurrentThreadToken(token), eNotFound);
  windows::ImpersonateLoggedOnUser({user});
  EXPECT_EQ(OpenCurrentThreadToken(token), sOk);
  windows::RevertToSelf();
  EXPECT_EQ(token.user, user);

  machine->processes.push_back({.id = 88, .user = user});
  machine->processes.push_back({.id = 99, .user = user, .terminated = true});
  token = {};
  EXPECT_EQ(OpenProcessTokenById(99, token), eInvalidArgument);
  EXPECT_TRUE(token.user.empty());
  EXPECT_EQ(OpenProcessTokenById(88, token), sOk);
  EXPECT_EQ(token.user, user);

  std::u16string account, domain;
  EXPECT_EQ(LookupAccountNames(user, account, domain), sOk);
  EXPECT_EQ(domain + u"\\" + account, u"HOME\\User");
  EXPECT_EQ(LookupAccountNames({}, account, domain), eInvalidArgument);
  EXPECT_EQ(LookupAccountNames(*windows::ConvertStringSidToSid(u"S-1-5-99"), account, domain),
            eCancelled);
}

}  // namespace
}  // namespace qon
