#include "net_detect_logic.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/accounts.h"
#include "platform/testing/machine.h"
#include "platform/windows/registry.h"
#include "wud_platform/bl/interfaces/proxy_provider.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;

struct Proxies final : qon::Object<IProxyProvider> {
  result_t GetProxies(const Proxy& target, std::uint32_t, std::vector<Proxy>& proxies) override {
    asked = target.address;
    return proxies = answer, result;
  }
  std::vector<Proxy> answer;
  result_t result = qon::sOk;
  std::u16string asked;
};

struct HostFile final : qon::Object<IHostFileController> {
  result_t GetProtectedHosts(std::vector<std::u16string>& hosts) override {
    hosts.insert(hosts.end(), {u"a.example", u"b.example"});
    return result;
  }
  result_t result = qon::sOk;
};

// Notes for whom the caller would act.
struct Impersonation final : tessel::IImpersonation {
  explicit Impersonation(std::string& log) : log(log) {}
  result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess&) override {
    isConsoleUser = id == kConsoleUser;
    return qon::sOk;
  }
  result_t Init() override { return log += isConsoleUser ? "console user" : "?", qon::sOk; }
  result_t Impersonate(const std::u16string& user, const std::u16string& password) override {
    log += qon::ToUtf8(user + u":" + password) + " ";
    return user == u"Bob" ? qon::sOk : qon::eAccessDenied;
  }
  std::string& log;
  bool isConsoleUser = false;
};

class NetDetectLogicTest : public ::testing::Test {
 protected:
  result_t Ask(tessel::NetDetectMessage question, tessel::MessageBuffer buffer = {}) {
    return core.tessel.Send(tessel::kNetDetectClass, question, buffer);
  }
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<HostFile> hostFile = qon::MakeObject<HostFile>();
  const qon::objptr_t<NetDetectLogic> logic =
      MakeLogic<NetDetectLogic>(core.Environment(), hostFile);
};

TEST_F(NetDetectLogicTest, ReadsThePingFlagAsANumberOnly) {
  std::uint32_t flag = 7;
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag, &flag), qon::eUnexpected);
  windows::RegistryKey key;
  key.Create(windows::HKEY_LOCAL_MACHINE, u"SOFTWARE\\MorvathLab");
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag, &flag), qon::eNotFound);
  key.SetValue(u"#PingServer", windows::RegistryValue::Text(u"1"));
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag, &flag), qon::eNotFound);
  EXPECT_EQ(flag, 7u);
  key.SetValue(u"#PingServer", windows::RegistryValue::Dword(1));
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag, &flag), 1);
  EXPECT_EQ(flag, 1u);

  std::uint8_t bytes[3];
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag), qon::eInvalidArgument);
  EXPECT_EQ(Ask(tessel::kNetDetectPingFlag, std::span(bytes)), qon::eInvalidArgument);
}

TEST_F(NetDetectLogicTest, NamesTheFirstProxyOnTheWay) {
  tessel::cProxyAddressRequest request{.address = u"far.example"};
  EXPECT_EQ(Ask(tessel::kNetDetectProxyAddress, qon::RecordRef(request)), qon::eUnspecified);
  const auto proxies = qon::MakeObject<Proxies>();
  core.Register<IProxyProvider>(proxies);
  EXPECT_EQ(Ask(tessel::kNetDetectProxyAddress, qon::RecordRef(request)), 1);
  EXPECT_FALSE(request.answer);
  EXPECT_EQ(proxies->asked, u"far.example");

  proxies->answer = {{.address = u"first", .port = 81}, {.address = u"second"}};
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(Ask(tessel::kNetDetectProxyAddress, qon::RecordRef(request)), 1);
    const auto* answer = request.answer.As<tessel::cProxyAddress>();
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->host, u"first");
    EXPECT_EQ(answer->port, 81);
  }
  proxies->answer.clear();
  EXPECT_EQ(Ask(tessel::kNetDetectProxyAddress, qon::RecordRef(request)), 1);
  EXPECT_EQ(request.answer.As<tessel::cProxyAddress>()->host, u"");
  proxies->result = qon::eNotFound;
  EXPECT_EQ(Ask(tessel::kNetDetectProxyAddress, qon::RecordRef(request)), qon::Code(0x800000C5));
}

TEST_F(NetDetectLogicTest, ListsTheServers) {
  tessel::cInetServerUrlsRequest request{.urls = {u"old"}};
  hostFile->result = qon::eNotInitialized;
  EXPECT_EQ(Ask(tessel::kNetDetectServerUrls, qon::RecordRef(request)), qon::Code(0x800000C2));
  EXPECT_THAT(request.urls, ElementsAre(u"old"));
  hostFile->result = qon::sOk;
  EXPECT_EQ(Ask(tessel::kNetDetectServerUrls, qon::RecordRef(request)), 1);
  EXPECT_THAT(request.urls, ElementsAre(u"a.example", u"b.example"));
}

TEST_F(NetDetectLogicTest, ActsForTheAccountOfTheUpdaterOrTheUser) {
  std::string log;
  core.tessel.Root().RegisterClass(tessel::IImpersonation::kClassId, [&log](std::uint32_t) {
    return std::make_unique<Impersonation>(log);
  });
  const struct {
    std::uint32_t useAccount;
    std::u16string name, password;
    const char* log;
  } cases[] = {
      {0, u"Bob", fake::EncryptedPassword(u"secret"), "console user"},
      {1, u"Bob", fake::EncryptedPassword(u"secret"), "Bob:secret "},
      {1, u"Eve", fake::EncryptedPassword(u"secret"), "Eve:secret console user"},
      {1, u"Bob", u"not encrypted", ""},
  };
  for (const auto& c : cases) {
    tessel::cUpdaterTaskSettings settings;
    settings.useAccount = c.useAccount;
    settings.accountName = c.name;
    settings.accountPassword = c.password;
    core.tasks.SetProfileInfo("Updater", settings);
    log.clear();
    EXPECT_EQ(Ask(tessel::kNetDetectImpersonate), 1);
    EXPECT_EQ(log, c.log);
  }
  EXPECT_EQ(core.tracer->Text().find("secret"), std::string::npos);
}

}  // namespace
}  // namespace bl
