#include "legacy_ask_action_services.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/accounts.h"
#include "platform/testing/machine.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

class LegacyAskActionServicesTest : public ::testing::Test {
 protected:
  template <class Request>
  result_t Ask(Request& request) {
    return host.signals->LegacyAskAction(Request::serid, request);
  }

  fake::Machine machine;
  TestEnvironment host;
  const qon::objptr_t<LegacyAskActionServices> services =
      MakeLogic<LegacyAskActionServices>(host.Environment());
};

TEST_F(LegacyAskActionServicesTest, LooksUpAccounts) {
  host.Get<fake::UserAccounts>().Add(u"anna", u"S-1-5-21-7");
  tessel::cUserAccountLookupRequest lookup;
  lookup.account = u"anna";
  EXPECT_EQ(Ask(lookup), 1);
  EXPECT_EQ(lookup.text, u"S-1-5-21-7");

  tessel::cUserAccountListRequest list;
  EXPECT_EQ(Ask(list), 1);
  EXPECT_THAT(list.accounts, testing::ElementsAre(u"S-1-5-21-7"));
  host.Remove<qon::IUserAccountInfo>();
  EXPECT_LT(Ask(list), 0);
  EXPECT_THAT(list.accounts, testing::IsEmpty());
}

TEST_F(LegacyAskActionServicesTest, ReadsAndWritesTheRegistry) {
  tessel::cRegistryValueRequest request;
  request.key = u"HKLM\\Software\\MorvathLab\\OXR16.0.1\\Test";
  request.valueName = u"name";
  request.value = u"kept";
  EXPECT_EQ(Ask(request), 1);  // nothing to read
  EXPECT_EQ(request.value, u"kept");
  request.write = 1;
  EXPECT_EQ(Ask(request), 1);
  request = {.key = u"hklm\\software\\morvathlab\\oxr16.0.1\\test", .valueName = u"NAME"};
  EXPECT_EQ(Ask(request), 1);
  EXPECT_EQ(request.value, u"kept");

  request.write = 1;
  machine->registryErrors[u"HKEY_LOCAL_MACHINE"] = windows::ERROR_ACCESS_DENIED;
  EXPECT_LT(Ask(request), 0);
  request.key = u"elsewhere";
  EXPECT_LT(Ask(request), 0);
}

TEST_F(LegacyAskActionServicesTest, LeavesAloneWhatIsNotForOthers) {
  const std::u16string own = u"Software\\MorvathLab\\OXR16.0.1";
  const struct {
    std::u16string key;
    windows::RootKey root;
    std::u16string path;
    bool mayRead;
  } cases[] = {
      {u"HKLM\\Software\\Run", windows::HKEY_LOCAL_MACHINE, u"Software\\Run", false},
      {u"HKLM\\" + own + u"0", windows::HKEY_LOCAL_MACHINE, own + u"0", false},
      {u"HKU\\" + own, windows::HKEY_USERS, own, false},
      {u"HKCR\\" + own, windows::HKEY_CLASSES_ROOT, own, false},
      {u"HKLM\\" + own + u"\\Environment", windows::HKEY_LOCAL_MACHINE, own + u"\\environment",
       true},
      {u"HKLM\\" + own + u"\\Data", windows::HKEY_LOCAL_MACHINE, own + u"\\data", true},
      {u"HKEY_LOCAL_MACHINE\\" + own + u"\\\\settings\\Sub\\", windows::HKEY_LOCAL_MACHINE,
       own + u"\\settings\\Sub", true},
      {u"HKLM\\" + own + u"\\settings" + std::u16string(1, u'\0') + u"\\Test",
       windows::HKEY_LOCAL_MACHINE, own + u"\\settings", true},
  };
  for (const auto& [key, root, path, mayRead] : cases) {
    windows::RegistryKey stored;
    stored.Create(root, path);
    stored.SetValue(u"name", windows::RegistryValue::Text(u"stored"));
    tessel::cRegistryValueRequest request{
        .key = key, .valueName = u"name", .value = u"evil", .write = 1};
    EXPECT_EQ(Ask(request), qon::eAccessDenied) << qon::ToUtf8(key);
    request = {.key = key, .valueName = u"name", .value = u"kept"};
    EXPECT_EQ(Ask(request), 1);
    EXPECT_EQ(request.value, mayRead ? u"stored" : u"kept") << qon::ToUtf8(key);
  }
}

TEST_F(LegacyAskActionServicesTest, StepsAsideForOthersAndRefusesWrongRecords) {
  tessel::cUserAccountLookupRequest lookup;
  EXPECT_EQ(host.signals->LegacyAskAction(0xF0800, lookup), tessel::kNotHandled);
  for (const std::uint32_t id : {0x9A1100, 0x9A1200}) {
    EXPECT_EQ(host.signals->LegacyAskAction(id, lookup), qon::eInvalidArgument);
  }
  EXPECT_EQ(host.signals->LegacyAskAction(0x9A1000, {}), qon::eInvalidArgument);
}

}  // namespace
}  // namespace bl
