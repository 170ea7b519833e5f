#include "installer_access.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/tessel.h"
#include "qon/utf.h"

namespace bl {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

// The installer's library, made up of one function.
struct FakeInstaller final : product::IOXRInstaller {
  bool Initialize(product::IInstallerTrace* log, const char* sessionName) override {
    calls.push_back("Initialize " + std::string(sessionName));
    trace = log;
    return accepts;
  }
  void Release() override { calls.push_back("Release"); }
  bool OnProductMigration() override { return false; }
  bool QueryTextList(std::uint32_t, product::IInstallerTexts**) override { return false; }
  bool QueryTextList2(std::uint32_t, product::IInstallerTexts**) override { return false; }

  std::vector<std::string> calls;
  product::IInstallerTrace* trace = nullptr;
  bool accepts = true;
};
FakeInstaller* g_installer = nullptr;
void GetInstaller(product::IOXRInstaller** out) { *out = g_installer; }

struct ExpandingReceiver final : tessel::IMessageReceiver {
  qon::result_t OnMessage(const tessel::Message& message) override {
    *std::get<std::u16string*>(message.buffer) = u"C:\\Product\\";
    return 0;
  }
};

class InstallerAccessTest : public testing::Test {
 protected:
  InstallerAccessTest() {
    g_installer = &installer;
    machine->libraries[u"oxrinst.dll"]["GetOXRInstaller"] = reinterpret_cast<void*>(&GetInstaller);
    tessel.Root().RegisterReceiver(nullptr, tessel::kTextClass, tessel::ReceiverKind::kOrdinary,
                                   &receiver);
    tessel.Root().RegisterClass(InstallerSession::kClassId,
                                [](std::uint32_t) { return std::make_unique<InstallerSession>(); });
    tessel::SetValue(access, InstallerAccess::kCore, &core);
    machine.calls->Take();
  }

  fake::Machine machine;
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
  FakeInstaller installer;
  ExpandingReceiver receiver;
  tessel::Object core;
  InstallerAccess access;
  std::unique_ptr<tessel::Object> session;
};

TEST_F(InstallerAccessTest, SessionsHoldTheLibraryUntilTheyAreClosed) {
  ASSERT_EQ(access.CreateSession(u"upgrade", &session), qon::sOk);
  EXPECT_THAT(machine.calls->Take(),
              ElementsAre("RevertToSelf", "LoadLibrary C:\\Product\\oxrinst.dll"));
  session->Close();
  EXPECT_THAT(machine.calls->Take(),
              ElementsAre("RevertToSelf", "FreeLibrary C:\\Product\\oxrinst.dll"));
  EXPECT_THAT(installer.calls, ElementsAre("Initialize upgrade", "Release"));
}

TEST_F(InstallerAccessTest, NothingIsLeftOfASessionThatFails) {
  installer.accepts = false;
  EXPECT_EQ(access.CreateSession(u"x", &session), qon::eUnspecified);
  EXPECT_FALSE(session);
  EXPECT_EQ(installer.calls.back(), "Release");
  g_installer = nullptr;
  EXPECT_EQ(access.CreateSession(u"x", &session), qon::eUnexpected);
  machine->libraries.clear();
  EXPECT_EQ(access.CreateSession(u"x", &session), qon::Code(0x800001C1));
  EXPECT_THAT(host.tracer->Text(), AllOf(HasSubstr("300 bl\t - Failed to get IOXRInstaller\n"),
                                         HasSubstr("300 bl\t - Failed to load oxrins\n")));
  EXPECT_EQ(access.CreateSession(u"", &session), qon::Code(0x8947900E));
  EXPECT_EQ(access.CreateSession(nullptr, &session), qon::eInvalidArgument);
  EXPECT_EQ(access.CreateSession(u"x", nullptr), qon::eInvalidArgument);
}

TEST_F(InstallerAccessTest, TracesForTheInstaller) {
  access.CreateSession(u"x", &session);
  EXPECT_TRUE(installer.trace->IsEnabled());
  const std::pair<std::uint32_t, std::string> levels[] = {
      {0, "600"}, {1, "500"}, {2, "400"}, {3, "300"}, {7, "500"}};
  for (const auto& [severity, level] : levels) {
    installer.trace->Trace(severity, u"%s has %d%% of %S", u"\u0416", 5, "it");
    EXPECT_THAT(host.tracer->Text(), EndsWith(level + " bl\tCOXRInstallerImpl::trace: " +
                                              qon::ToUtf8(u"\u0416") + " has 5% of it\n"));
  }
  host.tracer->Clear();
  installer.trace->Trace(3, u"%s", std::u16string(5000, u'x').c_str());
  EXPECT_THAT(host.tracer->Text(), EndsWith(": " + std::string(4096, 'x') + "\n"));
}

TEST_F(InstallerAccessTest, ObjectsRefuseBuffersThatAreMissingOrTooSmall) {
  access.CreateSession(u"x", &session);
  tessel::PropertyAccess sizeOnly;
  EXPECT_EQ(session->AccessProperty(InstallerSession::kName, sizeOnly), qon::sOk);
  EXPECT_EQ(sizeOnly.total, 4u);
  char16_t buffer;
  tessel::PropertyAccess tooSmall{reinterpret_cast<char*>(&buffer), sizeof buffer};
  EXPECT_EQ(session->AccessProperty(InstallerSession::kName, tooSmall), qon::eBufferTooSmall);
  tooSmall.mode = tessel::PropertyAccess::kSet;
  EXPECT_EQ(session->AccessProperty(InstallerSession::kCore, tooSmall), qon::eBufferTooSmall);
  tessel::PropertyAccess missing;
  missing.mode = tessel::PropertyAccess::kSet;
  EXPECT_EQ(session->AccessProperty(InstallerSession::kCore, missing), qon::eInvalidArgument);
  EXPECT_EQ(session->AccessProperty(1, sizeOnly), tessel::Object::kUnknownProperty);
}

}  // namespace
}  // namespace bl
