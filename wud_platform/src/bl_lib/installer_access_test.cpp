#include "installer_access.h"

#include "platform/qon/service_hooks.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/diagnostics_switches.h"
#include "platform/testing/host.h"
#include "platform/testing/machine.h"
#include "platform/testing/tessel.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/host_file_controller.h"
#include "wud_platform/bl/interfaces/news_notifications.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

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
  bool OnProductMigration() override {
    calls.push_back("OnProductMigration");
    return accepts;
  }
  bool QueryTextList(std::uint32_t mode, product::IInstallerTexts** out) override {
    calls.push_back("QueryTextList " + std::to_string(mode));
    *out = texts;
    return accepts;
  }
  bool QueryTextList2(std::uint32_t mode, product::IInstallerTexts** out) override {
    calls.push_back("QueryTextList2 " + std::to_string(mode));
    *out = nullptr;
    return accepts;
  }

  std::vector<std::string> calls;
  product::IInstallerTexts* texts = nullptr;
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
  std::unique_ptr<tessel::IProductService> session;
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

struct Texts final : product::IInstallerTexts {
  void Release() override { ++releases; }
  std::uint32_t GetCount() override { return 2; }
  const char16_t* GetItem(std::uint32_t index) override { return index ? u"b" : u"a"; }
  int releases = 0;
};

// Stands for a user interface: answers with the command in the record.
struct AnsweringInterface final : tessel::IMessageReceiver {
  qon::result_t OnMessage(const tessel::Message& message) override {
    auto* record = message.As<tessel::cGuiNavigation>();
    last = *record;
    record->window = isAnswering;
    record->param2 = message.messageId;
    record->text = u"answer";
    return result;
  }
  tessel::cGuiNavigation last;
  bool isAnswering = true;
  qon::result_t result = 1;
};

class InstallerAccessOfProductTest : public testing::Test {
 protected:
  InstallerAccessOfProductTest() {
    g_installer = &installer;
    machine->libraries[u"oxrinst.dll"]["GetOXRInstaller"] = reinterpret_cast<void*>(&GetInstaller);
    core.tessel.Root().RegisterReceiver(nullptr, tessel::kTextClass,
                                        tessel::ReceiverKind::kOrdinary, &expander);
    core.tessel.Root().RegisterReceiver(nullptr, tessel::kGuiCommandClass,
                                        tessel::ReceiverKind::kDecider, &gui);
    tessel::SetValue(access, InstallerAccess::kCore, static_cast<tessel::Object*>(core.Core()));
    tessel::SetText(session, InstallerSession::kName, u"upgrade");
    tessel::SetValue(session, InstallerSession::kCore, static_cast<tessel::Object*>(core.Core()));
  }
  ~InstallerAccessOfProductTest() override { session.Close(); }

  fake::Machine machine;
  FakeInstaller installer;
  ExpandingReceiver expander;
  AnsweringInterface gui;
  TestCore core;
  InstallerAccess access;
  InstallerSession session;
};

TEST_F(InstallerAccessOfProductTest, PutsTheProductBackIntoInitMode) {
  EXPECT_EQ(session.SetInitMode(), qon::Code(0x8947900E));
  ASSERT_EQ(session.Init(), qon::sOk);
  EXPECT_EQ(session.SetInitMode(), qon::sOk);
  tessel::cProductSettings settings;
  core.tasks.GetProfileInfo("Product", settings);
  EXPECT_EQ(settings.InitMode, 1u);
  EXPECT_EQ(core.tessel.Messages(tessel::kProductClass).back().messageId,
            tessel::kProductMigration);
  EXPECT_EQ(installer.calls.back(), "OnProductMigration");
  installer.accepts = false;
  EXPECT_EQ(session.SetInitMode(), qon::eUnspecified);
  core.tasks.SetResult("GetProfileInfo Product", qon::eNotReady);
  EXPECT_EQ(session.SetInitMode(), qon::eNotReady);
}

TEST_F(InstallerAccessOfProductTest, HandsOutTheInstallersTexts) {
  tessel::cTextList list{.texts = {u"old"}};
  EXPECT_EQ(session.GetTextList(0, &list), qon::Code(0x8947900E));
  ASSERT_EQ(session.Init(), qon::sOk);
  Texts texts;
  installer.texts = &texts;
  installer.calls.clear();
  for (const std::uint32_t mode : {0, 1, 2, 5}) EXPECT_EQ(session.GetTextList(mode, &list), 0);
  EXPECT_THAT(installer.calls, ElementsAre("QueryTextList 1", "QueryTextList 0", "QueryTextList 2",
                                           "QueryTextList 0"));
  EXPECT_THAT(list.texts, ElementsAre(u"a", u"b"));
  EXPECT_EQ(session.GetTextList(0, nullptr), qon::sOk);
  EXPECT_EQ(texts.releases, 5);
  EXPECT_EQ(session.GetTextList2(2, &list), qon::sOk);
  EXPECT_THAT(list.texts, testing::IsEmpty());
  installer.accepts = false;
  EXPECT_EQ(session.GetTextList(2, &list), qon::eUnspecified);
  EXPECT_EQ(texts.releases, 6);
}

TEST_F(InstallerAccessOfProductTest, SendsCommandsToUserInterfaces) {
  std::uint32_t answer = 7;
  std::u16string text;
  EXPECT_EQ(access.SendGuiCommand(0x55, 12, &answer), 1);
  EXPECT_EQ(answer, 0x55u);
  EXPECT_EQ(access.SendGuiCommandForText(0x55, 12, &text), 0);
  EXPECT_EQ(text, u"answer");
  EXPECT_EQ(access.PostGuiCommand(12, 0x56), 1);
  gui.isAnswering = false;
  EXPECT_EQ(access.SendGuiCommand(0x57, 12, &answer), 1);
  EXPECT_EQ(answer, 0x55u);

  gui.isAnswering = true;
  gui.result = qon::eNotFound;
  EXPECT_EQ(access.SendGuiCommand(0x57, 12, &answer), qon::eNotFound);
  EXPECT_EQ(answer, 0x55u);
  EXPECT_EQ(access.SendGuiText(u"hello", 1, &answer, 2, 12, {}), qon::eNotFound);
  EXPECT_EQ(answer, 1u);
  EXPECT_EQ(gui.last.text, u"hello");
  EXPECT_EQ(gui.last.param1, 1u);
  EXPECT_EQ(gui.last.param2, 2u);
}

struct News final : qon::Object<INewsNotifications> {
  qon::result_t CheckNewsNotification() override { return result; }
  qon::result_t result = qon::sOk;
};

TEST_F(InstallerAccessOfProductTest, TellsWhetherNewsMayBeShown) {
  std::uint32_t show = 7;
  EXPECT_LT(access.ShouldShowNewsNotifications(&show), 0);
  EXPECT_EQ(access.ShouldShowNewsNotifications(nullptr), qon::eInvalidArgument);
  const auto news = qon::MakeObject<News>();
  core.Register<INewsNotifications>(news);
  EXPECT_EQ(access.ShouldShowNewsNotifications(&show), qon::sOk);
  EXPECT_EQ(show, 1u);
  news->result = qon::sFalse;
  EXPECT_EQ(access.ShouldShowNewsNotifications(&show), qon::sOk);
  EXPECT_EQ(show, 0u);
  news->result = qon::eNotFound;
  EXPECT_EQ(access.ShouldShowNewsNotifications(&show), qon::Code(0x800000C5));
}

struct HostsFile final : qon::Object<IHostFileController> {
  qon::result_t CheckHostsFile(std::vector<std::u16string>& badLines) override {
    return badLines = lines, qon::sOk;
  }
  qon::result_t CureHostsFile() override { return lines.clear(), qon::sOk; }
  std::vector<std::u16string> lines{u"127.0.0.1 update.example"};
};

TEST_F(InstallerAccessOfProductTest, LetsTheUserCureTheHostsFile) {
  tessel::cTextList lines{.texts = {u"old"}};
  EXPECT_LT(access.CheckHostsFile(&lines), 0);
  EXPECT_LT(access.CureHostsFile(), 0);
  core.Register<IHostFileController>(qon::MakeObject<HostsFile>());
  EXPECT_EQ(access.CheckHostsFile(&lines), qon::sOk);
  EXPECT_THAT(lines.texts, ElementsAre(u"127.0.0.1 update.example"));
  EXPECT_EQ(access.CureHostsFile(), qon::sOk);
  EXPECT_EQ(access.CheckHostsFile(&lines), qon::sOk);
  EXPECT_THAT(lines.texts, testing::IsEmpty());
}

TEST_F(InstallerAccessOfProductTest, PassesOnHowFarTheUserInterfaceIs) {
  auto& switches = core.Get<fake::DiagnosticsSwitches>();
  std::uint32_t value = 0;
  bool isSet = false;
  EXPECT_EQ(access.RefreshUiLoadState(), qon::sOk);
  switches.Query(1, value, isSet);
  EXPECT_FALSE(isSet);
  EXPECT_EQ(access.NotifyUiLoaded(3), qon::sOk);
  switches.Query(1, value, isSet);
  EXPECT_EQ(value, 3u);
  EXPECT_EQ(access.RefreshUiLoadState(), qon::sOk);
  switches.Query(1, value, isSet);
  EXPECT_TRUE(isSet);
  EXPECT_EQ(value, 0u);
  core.Remove<qon::IDiagnosticsSwitches>();
  EXPECT_EQ(access.NotifyUiLoaded(3), qon::Code(0x80000043));
  EXPECT_EQ(access.RefreshUiLoadState(), qon::Code(0x80000043));
  EXPECT_EQ(access.ExpandText(nullptr), qon::eInvalidArgument);
}

}  // namespace
}  // namespace bl
