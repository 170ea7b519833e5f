#include "proxy_settings_provider.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/network.h"
#include "wud_platform/src/bl_lib/logic/network/testing/proxy_test_host.h"

namespace bl {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

constexpr const char16_t* kOwn = u"bl.ProxySettingsProvider";
constexpr const char16_t* kPublished = u"network_services.ProxySettingsProvider";
constexpr const char* kPublish = "SetServiceSettings network_services.ProxySettingsProvider";

class ProxySettingsProviderTest : public ::testing::Test, protected ProxyTestHost {
 protected:
  ProxySettings Settings() {
    ProxySettings settings;
    provider->GetProxySettings(&settings);
    return settings;
  }
  qon::ProxyServiceSettings Published() {
    const auto settings = core.Get<fake::Settings>().Get(kPublished);
    const auto* published = settings.As<qon::ProxyServiceSettings>();
    return published ? *published : qon::ProxyServiceSettings();
  }
  result_t Resolve() {
    return provider->GetProxies({.address = u"far.example", .port = 443}, 1, proxies);
  }

  fake::StoppedClock clock;
  std::vector<Proxy> proxies;
};

TEST_F(ProxySettingsProviderTest, PublishesWhatFollowsFromTheSettings) {
  EXPECT_EQ(Settings(), ProxySettings());
  const struct {
    bool useProxy, useSystem;
    qon::ProxyMode mode;
  } cases[] = {{true, false, qon::ProxyMode::kManual},
               {true, true, qon::ProxyMode::kSystem},
               {false, true, qon::ProxyMode::kDirect},
               {false, false, qon::ProxyMode::kDirect}};
  for (const auto& c : cases) {
    const ProxySettings settings{.useProxy = c.useProxy,
                                 .useIEProxySettings = c.useSystem,
                                 .bypassLocalAddresses = c.useProxy,
                                 .host = u"proxy",
                                 .port = 0x10050};
    EXPECT_EQ(provider->SetProxyInfo(&settings), qon::sOk);
    EXPECT_EQ(Published().mode, c.mode);
    EXPECT_EQ(Published().useSystemSettings, c.useSystem);
    EXPECT_EQ(Published().proxyForLocalAddresses, !c.useProxy);
    EXPECT_EQ(Published().proxy.address, u"proxy");
    EXPECT_EQ(Published().proxy.port, 0x50);
    EXPECT_EQ(Published().proxy.kind, 1u);
    EXPECT_EQ(Settings(), settings);
  }
}

TEST_F(ProxySettingsProviderTest, PublishesTheSettingsOnceTheHostTakesThem) {
  core.Get<fake::Settings>().Refuse(kPublished, qon::eLocked);
  const ProxySettings settings{.host = u"proxy"};
  provider->SetProxySettings(&settings);
  core.Get<fake::Settings>().Refuse(kPublished, qon::sOk);
  clock.Advance(1000);
  EXPECT_EQ(Published().proxy.address, u"proxy");
}

TEST_F(ProxySettingsProviderTest, OnlyTheUserInterfaceSettingsMayBeTheSame) {
  ProxySettings settings;
  provider->SetProxySettings(&settings);
  provider->SetProxySettings(nullptr);
  provider->SetProxyInfo(nullptr);
  EXPECT_EQ(provider->GetProxySettings(nullptr), qon::sOk);
  EXPECT_THAT(core.calls->Take(), IsEmpty());
  settings.useAuthentication = true;
  provider->SetProxySettings(&settings);
  provider->SetProxyInfo(&settings);
  EXPECT_THAT(core.calls->Take(), ElementsAre(kPublish, kPublish));
}

TEST_F(ProxySettingsProviderTest, ConnectsDirectlyOnceWhenTheInstallationNeedsIt) {
  const auto isNeeded =
      OpenPersistentValue<bool>(storage, "", "NeedAdjustUseDirectConnection", false);
  SetPersistentValue(isNeeded, true);
  const ProxySettings settings{.host = u"proxy"};
  provider->SetProxySettings(&settings);
  EXPECT_TRUE(Settings().useProxy);

  // What the host doesn't store is tried again.
  core.Get<fake::Settings>().Refuse(kOwn, qon::eAccessDenied);
  provider->SetProxyInfo(&settings);
  EXPECT_TRUE(GetPersistentValue<bool>(isNeeded));
  core.Get<fake::Settings>().Refuse(kOwn, qon::sOk);
  provider->SetProxyInfo(&settings);
  EXPECT_FALSE(Settings().useProxy || Settings().useIEProxySettings);
  EXPECT_EQ(*core.Get<fake::Settings>().Get(kOwn).As<ProxySettings>(), Settings());
  provider->SetProxyInfo(&settings);
  EXPECT_EQ(Settings(), settings);
}

TEST_F(ProxySettingsProviderTest, ShowsPasswordsToTheNetworkServicesAlone) {
  ProxySettings settings{.userName = u"Zaphod",
                         .password = fake::EncryptedPassword(u"Beeblebrox"),
                         .useAuthentication = true};
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Published().proxy.credentials.password, u"Beeblebrox");
  EXPECT_EQ(Settings().password, settings.password);

  // Earlier credentials stay until there are others.
  settings = {.password = u"other"};
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Published().proxy.credentials.userName, u"Zaphod");

  // But no other proxy gets them.
  const auto changes = {std::function([&] { settings.host = u"other"; }),
                        std::function([&] { settings.port = 8080; }),
                        std::function([&] { settings.useIEProxySettings = false; })};
  for (const auto& change : changes) {
    settings.useAuthentication = true;
    settings.userName = u"Zaphod";
    settings.password = fake::EncryptedPassword(u"Beeblebrox");
    provider->SetProxySettings(&settings);
    EXPECT_EQ(Published().proxy.credentials.userName, u"Zaphod");
    settings.useAuthentication = false;
    change();
    provider->SetProxySettings(&settings);
    EXPECT_EQ(Published().proxy.credentials.userName, u"");
    EXPECT_EQ(Published().proxy.credentials.password, u"");
  }

  settings = {.userName = u"Zaphod", .password = u"not encrypted", .useAuthentication = true};
  provider->SetProxySettings(&settings);
  EXPECT_EQ(Published().proxy.credentials.userName, u"");
  EXPECT_EQ(Published().proxy.credentials.password, u"");
  EXPECT_EQ(Settings(), settings);
  EXPECT_THAT(core.tracer->Text(),
              AllOf(HasSubstr("Failed to decrypt password, resetting authentication"),
                    Not(HasSubstr("Zaphod")), Not(HasSubstr("Beeblebrox")),
                    Not(HasSubstr("xorbelbeeB")), Not(HasSubstr("not encrypted"))));
}

TEST_F(ProxySettingsProviderTest, KeepsSettingsThatTheHostRefuses) {
  core.Get<fake::Settings>().Refuse(kPublished, qon::eAccessDenied);
  const ProxySettings settings{.host = u"proxy"};
  EXPECT_EQ(provider->SetProxySettings(&settings), qon::sOk);
  EXPECT_EQ(Settings(), settings);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Can't set service settings network_services."));
}

TEST_F(ProxySettingsProviderTest, FindsTheProxiesOnTheWay) {
  auto& detector = core.Get<fake::ProxyDetector>();
  detector.SetSystemProxies({{.address = u"a"}, {.address = u"b"}, {.address = u"c"}});
  proxies.resize(7);
  EXPECT_EQ(Resolve(), qon::sOk);
  EXPECT_THAT(proxies, ElementsAre(Field(&Proxy::address, u"a"), Field(&Proxy::address, u"b"),
                                   Field(&Proxy::address, u"c")));
  EXPECT_EQ(detector.LastTarget(), u"far.example:443");
  EXPECT_THAT(core.tracer->Text(), AllOf(HasSubstr("Resolving proxy for \"far.example\""),
                                         HasSubstr("Found proxies: 3")));
  const Proxy credentials{.address = u"b", .credentials = {u"user", u"password"}};
  EXPECT_EQ(provider->StoreSucceedProxyAuth(credentials, credentials), qon::sOk);
  Resolve();
  EXPECT_EQ(proxies.at(1).credentials.password, u"password");

  detector.resolveResult = qon::eTimeout;
  EXPECT_EQ(Resolve(), qon::eTimeout);
  EXPECT_THAT(proxies, IsEmpty());
  const ProxySettings direct{.useProxy = false};
  provider->SetProxySettings(&direct);
  EXPECT_EQ(Resolve(), qon::sOk);
  core.Remove<qon::IProxyDetector>();
  EXPECT_EQ(provider->StoreSucceedProxyAuth(credentials, credentials), qon::sOk);  // still held
}

TEST_F(ProxySettingsProviderTest, ForgetsProxiesWhenTheNetworkOrTheUserChanges) {
  auto& detector = core.Get<fake::ProxyDetector>();
  const auto send = [this](std::uint32_t message) {
    return [=, this] { core.tessel.Send(tessel::kNetDetectClass, message); };
  };
  const auto fire = [this](qon::SessionChange change) {
    return [=, this] {
      core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange, change);
    };
  };
  const struct {
    std::function<void()> event;
    bool forgets;
  } cases[] = {{send(tessel::kProxyChanged1), true},
               {send(tessel::kProxyChanged2), true},
               {send(tessel::kNetDetectImpersonate), false},
               {fire(qon::SessionChange::kLogon), true},
               {fire(qon::SessionChange::kLogoff), false},
               {fire(qon::SessionChange::kUnlock), false},
               {[this] { core.Signals().OnAnnounceStop(); }, false},
               {send(tessel::kProxyChanged1), false}};
  for (const auto& c : cases) {
    detector.InvalidateCache();
    detector.SetSystemProxies({{}});
    Resolve();
    detector.SetSystemProxies({});
    c.event();
    Resolve();
    EXPECT_EQ(proxies.empty(), c.forgets) << &c - cases;
  }
}

// Settings of an older version, or new ones, as the upgrade offers them.
class Source final : public qon::Object<IProfileUpgradeSource> {
 public:
  using Content = std::map<std::u16string, qon::anyptr_t>;
  explicit Source(Content content) : m_content(std::move(content)) {}
  result_t GetNames(std::vector<std::u16string>& names) override {
    for (const auto& [name, settings] : m_content) names.push_back(name);
    return qon::sOk;
  }
  result_t Read(const std::u16string& name, qon::anyptr_t& settings) override {
    return settings = m_content.at(name), qon::sOk;
  }

 private:
  const Content m_content;
};

// The older version's own settings, beside its profiles.
class OldSource final : public qon::Object<IUpgradeSource> {
 public:
  OldSource(Source::Content own, Source::Content profiles)
      : m_own(qon::MakeObject<Source>(std::move(own))),
        m_profiles(qon::MakeObject<Source>(std::move(profiles))) {}
  result_t QueryInterface(qon::InterfaceId id, void** out) override {
    return m_profiles->QueryInterface(id, out);
  }
  result_t GetNames(std::vector<std::u16string>& names) override { return m_own->GetNames(names); }
  result_t Read(const std::u16string& name, qon::anyptr_t& settings) override {
    return m_own->Read(name, settings);
  }

 private:
  const qon::objptr_t<Source> m_own, m_profiles;
};

struct Writer final : qon::Object<IUpgradeWriter> {
  result_t Write(const std::u16string& name, const qon::anyptr_t& settings) override {
    return written = name, record = settings, qon::sOk;
  }
  std::u16string written;
  qon::anyptr_t record;
};

class ProxySettingsUpgradeTest : public ProxySettingsProviderTest {
 protected:
  result_t Upgrade(Source::Content own, Source::Content profiles, Source::Content newSettings) {
    const auto old = qon::MakeObject<OldSource>(std::move(own), std::move(profiles));
    const auto fresh = qon::MakeObject<Source>(std::move(newSettings));
    return provider->Upgrade(fresh.Get(), old.Get(), fresh.Get(), writer.Get());
  }
  static qon::anyptr_t OldProduct(std::uint32_t flags, std::uint32_t port) {
    tessel::cProductSettings settings;
    settings.ProxySettings = {flags, flags, flags, u"old", port, u"user", u"{}drowssap", flags};
    return qon::anyptr_t(settings);
  }
  const qon::anyptr_t fresh{ProxySettings{.port = 0x20050}};
  const qon::objptr_t<Writer> writer = qon::MakeObject<Writer>();
};

TEST_F(ProxySettingsUpgradeTest, TakesTheSettingsOfTheNewestOldVersion) {
  const qon::anyptr_t previous{ProxySettings{.host = u"previous"}};
  EXPECT_EQ(Upgrade({{u"BL.PROXYSETTINGSPROVIDER", previous}}, {{u"Product", OldProduct(1, 1)}},
                    {{kOwn, fresh}}),
            qon::sOk);
  EXPECT_EQ(writer->written, kOwn);
  EXPECT_EQ(Settings().host, u"previous");

  for (const std::uint32_t flags : {0u, 2u}) {
    EXPECT_EQ(Upgrade({}, {{u"product", OldProduct(flags, 0x10C38)}}, {{kOwn, fresh}}), qon::sOk);
    const bool on = flags != 0;
    const ProxySettings expected{on, on, on, u"old", 0x20C38, u"user", u"{}drowssap", on};
    EXPECT_EQ(Settings(), expected);
    EXPECT_EQ(*writer->record.As<ProxySettings>(), expected);
  }
}

TEST_F(ProxySettingsUpgradeTest, WritesNothingThatIsNotThereOrNotWhatItShouldBe) {
  const qon::anyptr_t wrong{CredentialsAnswer()};
  EXPECT_EQ(Upgrade({}, {{u"Updater", wrong}}, {{kOwn, fresh}}), qon::sOk);
  EXPECT_LT(Upgrade({}, {{u"Product", OldProduct(1, 1)}}, {}), 0);
  EXPECT_LT(Upgrade({}, {{u"Product", wrong}}, {{kOwn, fresh}}), 0);
  EXPECT_LT(Upgrade({{kOwn, wrong}}, {}, {{kOwn, fresh}}), 0);
  const auto source = qon::MakeObject<Source>(Source::Content{{kOwn, fresh}});
  EXPECT_LT(provider->Upgrade(writer.Get(), source.Get(), source.Get(), writer.Get()), 0);
  EXPECT_LT(provider->Upgrade(nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(writer->written, u"");
  EXPECT_EQ(Settings(), ProxySettings());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("bl::ProxySettingsProvider::Upgrade failed: "));
}

}  // namespace
}  // namespace bl
