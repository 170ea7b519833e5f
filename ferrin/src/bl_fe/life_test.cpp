// A machine's life with the product, as its host and its user see it: installed over an older
// version, ninety days of work, and the last stop before it is removed. Everything goes through the
// exported functions and the services that the product offers, and each day ends with a look at
// what the user is shown.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/product/product_info.h"
#include "platform/product/safe_browsers.h"
#include "platform/qon/curl_client.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/fraud_prevention.h"
#include "platform/testing/http_server.h"
#include "platform/testing/network_cost.h"
#include "platform/testing/secure_banking.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "platform/testing/update_events.h"
#include "platform/testing/web.h"
#include "platform/windows/file.h"
#include "platform/windows/path.h"
#include "platform/windows/process_end.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
#include "qon/security_token.h"
#include "upgrade/testing/old_settings.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/error_reporting.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/interfaces/ipm_user_preferences.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/product_update.h"
#include "wud_platform/src/ipm/content_updates.h"
#include "wud_platform/src/ipm/updates/testing/content_site.h"
#include "wud_platform/src/orvik/browser_path.h"
#include "wud_platform/src/product_update/testing/setup_server.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;

constexpr std::uint64_t kHour = 3'600'000;  // milliseconds

std::u16string Expand(const fake::Host& host, const std::u16string& text) {
  std::u16string result;
  host.environment->Expand(text, result);
  return result;
}

// The user at the console, whose user interface this process is.
std::string UserSid() {
  windows::Token token;
  EXPECT_EQ(qon::OpenProcessTokenById(static_cast<std::uint32_t>(getpid()), token), qon::sOk);
  return qon::ToUtf8(windows::ConvertSidToStringSid(token.user));
}

bool IsThere(const std::u16string& path) {
  return windows::GetFileAttributes(path) != windows::INVALID_FILE_ATTRIBUTES;
}

// The time of the test's clock.
void StampWithTime(const std::u16string& path) {
  constexpr std::uint64_t kUnixEpoch = 116444736000000000;
  const auto seconds = static_cast<time_t>((qon::GetCurrentUtcTime() - kUnixEpoch) / 10'000'000);
  const timespec times[] = {{seconds, 0}, {seconds, 0}};
  utimensat(AT_FDCWD, windows::NativePath(path).c_str(), times, 0);
}

struct BrowserProfiles final : qon::Object<product::ISafeBrowserProfilesInfo> {
  result_t GetBrowserType(std::uint32_t, std::uint32_t& type) override {
    return type = orvik::kFirefox, qon::sOk;
  }
  result_t GetProfile(std::uint32_t, std::uint32_t type, std::u16string& out) override {
    return out = type == orvik::kFirefox ? path : u"", qon::sOk;
  }
  std::u16string path;
};

// Hears that a new version is offered.
struct VersionListener final : qon::Object<IProductUpdateEvents> {
  result_t OnNotification(std::uint32_t) override { return isTold = true, qon::sOk; }
  std::atomic<bool> isTold{false};
};

class Life : public ::testing::Test {
 protected:
  Life() {
    product.tracer->SetLevel(300);
    product.tessel.Remember(false);
    // Once in a hundred years the product ends its process on purpose.
    product.machine->Part<windows::ProcessEnd>().instead = [](std::uint32_t) {};
    // The product says itself what it is.
    product.Remove<ipm::IRequestParameters>();
    product.Remove<IParamResolver>();
    product.environment->Set(u"Localization", u"en");
    product.environment->Set(u"ProductType", u"qiv");
    product.environment->Set(u"WodkID", u"77");
    product.environment->Set(u"PcType", u"");
    product.Register<product::ISafeBrowserProfilesInfo>(profiles);
    tessel::cPluginActivatorSettings plugIns;
    plugIns.entries = {{.browser = 1}, {.browser = 2}};
    product.tasks.SetProfileInfo("PluginActivator", plugIns);
    tessel::cTaskSchedule schedule;
    schedule.mode = tessel::ScheduleMode::kAutomatic;
    product.tasks.SetProfileInfo("Updater", schedule);
  }

  template <class I>
  qon::objptr_t<I> Get() {
    return qon::GetInterface<I>(product.Locator());
  }

  // The older version's user had switched the protection off.
  void InstallOverVersion13() {
    upgrade::InstallDefaults(Expand(product, u"%Data%"));
    upgrade::WriteTesselSettings(Expand(product, u"%ProductRoot%") + u"\\install.cfg",
                                 upgrade::MakeOldSettings(13));
    tessel::cProductSettings settings;
    product.tasks.GetProfileInfo("Product", settings);
    settings.InitMode = tessel::BL_INITMODE_INIT;
    product.tasks.SetProfileInfo("Product", settings);
  }
  void Start() {
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    qon::result_t started = product.tasks.Start();
    // After an installation it waits for the first steps of its user interface.
    if (started == qon::eUnspecified) started = Get<IInitModeResetter>()->ResetInitMode();
    ASSERT_EQ(started, qon::sOk) << product.tracer->Text();
    product.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &userInterface);
    product.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
    Get<IProductUpdateEventsSubscription>()->Subscribe(versionListener.Get());
    product.WaitForTasks();
    LoadBases();
  }
  void Stop() {
    product.SendPrepareToStop();
    product.Unload();
  }

  void SwitchProtectionOn() {
    tessel::cProductSettings settings;
    product.tasks.GetProfileInfo("Product", settings);
    settings.EnableSelfProtection = 1;
    product.tasks.SetProfileInfo("Product", settings);
    for (const char* name : {"Protection", "HipsTask"}) {
      product.tasks.EnableProfile(name, true, true);
    }
    product.WaitForTasks();
  }
  // What the scanner is told to do with it.
  std::uint32_t FindWorm() {
    product.tasks.SetAnswerOfSession(1, [](qon::RecordRef question) {
      question.As<tessel::cAskObjectAction>()->m_nResultAction = tessel::ask_action::kDelete;
      return 1;
    });
    product.tasks.StartTask("Scan_My_Computer");
    const auto worm = qon::MakeObject<fake::ThreatContext>();
    worm->processId = userInterface.processId;
    worm->properties->Put(product::threat_property_id::kTaskId,
                          product.tasks.Profile("Scan_My_Computer").m_nRuntimeId);
    using namespace product::threat_action;
    std::uint32_t action = kCure;
    bool applyToAll = false;
    EXPECT_EQ(Get<IAskThreatDisinfectAction>()->AskAction(kCure | kDelete | kSkip, kCure | kDelete,
                                                          0, worm.Get(), action, applyToAll),
              qon::sOk);
    product.tasks.Finish("Scan_My_Computer");
    return action;
  }
  void TellOfThreat(const product::ThreatChange& change) {
    product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged,
                                            std::vector{change});
    product.WaitForTasks();
    clock.Advance(1001);
    product.WaitForTasks();
  }

  ipm::ContentReference OfferNews(const std::string& id) {
    ipm::NewsContainer news;
    news.items = {{.contentId = id, .title = u"News", .contentUri = u"*.htm"}};
    return Offer(id, qon::anyptr_t(news), {"en.htm", "<p>News"});
  }
  ipm::ContentReference OfferVersion17() {
    ipm::VerCheck version;
    version.contentId = "version";
    version.version = u"17.0.0.1";
    version.distributiveUrl = product_update::SetupServer::kUrl;
    version.remindInDays = 2;
    return Offer("version", qon::anyptr_t(version), {"en.htm", ""});
  }
  ipm::ContentReference Offer(const std::string& id, qon::anyptr_t content, ipm::ZipItem file) {
    ipm::UpdatableSettings settings;
    settings.Items = {std::move(content)};
    return site.Offer(id, {{"meta.xml", site.Describe(settings)}, std::move(file)});
  }
  // The setup program has taken the settings over and puts what the older version knew of its
  // starts away.
  void InstallVersion17() {
    windows::DeleteFile(Expand(product, u"%ProductRoot%") + u"\\install.cfg");
    windows::RegistryKey data;
    data.Create(windows::HKEY_LOCAL_MACHINE,
                product::ProductVersionRecord().registryRoot + u"\\data");
    EXPECT_EQ(data.DeleteValue(u"LastStart"), 0u);
    product.environment->Set(u"ProductVersion", u"17.0.0.1");
    tessel::cProductSettings settings;
    product.tasks.GetProfileInfo("Product", settings);
    settings.InitMode = tessel::BL_INITMODE_INIT | tessel::BL_INITMODE_UPGRADE;
    product.tasks.SetProfileInfo("Product", settings);
    site.Answer({OfferNews("holidays")});
  }
  // A new installation has a new folder for what it keeps of its user.
  void InstallBrowser(const char16_t* folder) {
    profiles->path = folder;
    product.Get<fake::SafeBrowsersEvents>().Fire(&product::ISafeBrowsersEvents::OnSafeBrowserEvent,
                                                 product::SafeBrowserEvent(),
                                                 userInterface.processId, true);
    product.WaitForTasks();
  }
  std::vector<std::u16string> FoldersWithPlugIns() {
    tessel::cPluginActivatorSettings settings;
    product.tasks.GetProfileInfo("PluginActivator", settings);
    return settings.entries.at(1).profilePaths;
  }

  // Leaves a dump as the crash handler does; the user has what explains the crash sent.
  void Crash() {
    windows::RegistryKey environment;
    environment.Create(windows::HKEY_LOCAL_MACHINE,
                       product::ProductVersionRecord().registryRoot + u"\\environment");
    environment.SetValue(u"TraceRoot", windows::RegistryValue::Text(u"C:\\Traces"));
    environment.SetValue(u"ProductVersion", windows::RegistryValue::Text(u"16.0.1.596"));
    const std::u16string dump = u"C:\\Traces\\QIV.16.0.1.596_04.16_09.05_1234.SVC.dmp";
    product.drives.Write(dump, std::string(100'000, 'x'));
    product.drives.Write(dump + u".stat", "oxr.exe\r\nengine.dll");
    for (const char16_t* end : {u"", u".stat"}) StampWithTime(dump + end);
    fake::HttpServer maker([this](const fake::HttpServer::Request& request) {
      if (request.method != "GET") ++reports;
      return fake::HttpServer::Answer(
          200,
          "<Servers><Product name='QIV' version='0-65535'><Report type='product'><Server "
          "chance='1' url='http://" +
              request.headers.at("host") + "/'/></Report></Product></Servers>");
    });
    product.environment->Set(u"DumpServerConfigUrl", qon::FromUtf8(maker.Url()));
    const auto reporting = Get<IErrorReporting>();
    reporting->SetSendSystemInfo(false);
    reporting->SetReportFolders({.traceFolder = u"C:\\Traces"});
    product.Register<qon::IHttpClientFactory>(qon::CreateHttpClientFactory(product.Locator()));
    EXPECT_EQ(reporting->CollectReportFiles(2), qon::sOk);
    EXPECT_EQ(reporting->SendReports(2, ""), qon::sOk);
    while (!reporting->IsSendingIdle()) clock.Advance(1);
    product.Register<qon::IHttpClientFactory>(qon::objptr_t<fake::Web>(&product.Get<fake::Web>()));
  }
  void PrepareForRemoval() {
    product.drives.MakeFolder(u"C:\\Banks");
    product.Get<fake::BankConfigurations>().Set(
        {{.id = {1}, .path = u"C:\\Banks\\config.xml", .localizationId = u"en-US-bank"}});
    product.Get<fake::ProviderRecordEvents>().Fire(&product::IProviderRecordEvents::OnAllRecords);
    product.WaitForTasks();
  }
  void ReadNews(const std::string& id) {
    qon::objptr_t<ipm::IIpmUserPreferences> preferences;
    Get<ipm::IIpmUserPreferencesStorage>()->GetUserPreferences(UserSid(), preferences.Ref());
    preferences->MarkAsRead(id);
    product.WaitForTasks();
  }

  // Lives to the end of that day. What the user is shown must be this on each evening.
  void LiveTo(int end, const std::string& picture) {
    while (day < end) {
      int updates = 0;
      for (int hour = 0; hour < 24; ++hour) {
        clock.Advance(kHour);
        product.WaitForTasks();
        if (product.tasks.State("Updater") != tessel::kTaskRunning) continue;
        ++updates;
        EndUpdate();
      }
      ++day;
      EXPECT_EQ(Picture() + "; " + std::to_string(updates) + " updates", picture) << "day " << day;
    }
  }
  void EndUpdate() {
    if (updateServerAnswers) {
      basesTime = qon::GetCurrentUtcTime();
      LoadBases();
    }
    product.tasks.Finish("Updater",
                         updateServerAnswers ? tessel::kTaskCompleted : tessel::kTaskFailed);
    product.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateFinished, 1u);
    product.WaitForTasks();
  }
  void LoadBases() {
    const product::BasesInfo info{.basesTime = basesTime, .state = product::BasesInfo::kDateValid};
    product.Get<fake::Bases>().Set(info);
    product.Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded, info, 0u);
    product.WaitForTasks();
  }

  // "ProtectionCritical: BasesVeryOld NoThreats [items of the product's state]".
  std::string Picture() {
    using namespace notification_center;
    qon::objptr_t<IUserNotificationCenter> center;
    Get<INotificationCenter>()->CreateUserNotificationCenter(UserSid(), center.Ref());
    AggregatedStatus status;
    center->GetAggregatedStatus(status);
    std::string text = status.status + ":";
    std::vector<NotificationGroup> groups;
    center->GetNotifications(groups);
    for (const NotificationGroup& group : groups) {
      for (const qon::anyptr_t& record : group.notifications) {
        text += ' ' + record.As<Notification>()->id;
      }
    }
    std::vector<std::string> items;
    Get<IProductStatesReader>()->GetItems(items);
    for (const std::string& item : items) text += " [" + item + ']';
    return text;
  }

  void SetPower(tessel::PowerEvent code) {
    product.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent,
                        tessel::cPowerEvent{code});
    product.WaitForTasks();
  }

  fake::StoppedClock clock;
  TestProduct product;
  product_update::SetupServer setupServer{product, product.drives};
  fake::UserInterface userInterface{static_cast<std::uint32_t>(getpid())};
  const qon::objptr_t<BrowserProfiles> profiles = qon::MakeObject<BrowserProfiles>();
  const qon::objptr_t<VersionListener> versionListener = qon::MakeObject<VersionListener>();
  const ipm::ContentFolders folders{
      Expand(product, u"%DataFolder%"), Expand(product, u"%DataFolder%") + u"\\ipm\\control", {}};
  ipm::ContentSite site{product, folders};
  std::uint64_t basesTime = fake::StoppedClock::kDefaultTime;
  bool updateServerAnswers = true;
  int day = 0;
  std::atomic<int> reports{0};  // of crashes, that have reached the maker
};

TEST_F(Life, IsGoodForNinetyDays) {
  InstallOverVersion13();
  Start();
  EXPECT_EQ(Picture(),
            "NoProblems: BasesRelevant NoThreats [ProductNotProtected] [ProtectionDisabled]");
  Get<IEula>()->Accept();
  Get<INyqParticipation>()->SetParticipant(true);
  SwitchProtectionOn();
  const std::string allIsWell = "NoProblems: BasesRelevant NoThreats; 12 updates";
  LiveTo(2, allIsWell);

  // A scan asks what to do with a worm that it has found; another one is deleted a day later.
  EXPECT_EQ(FindWorm(), product::threat_action::kDelete);
  product.Get<fake::Threats>().Set({{.id = 7, .category = 1}});
  TellOfThreat({.threatId = 7});
  LiveTo(3, "ProtectionCritical: BasesRelevant ThreatsMalwareUntreated; 12 updates");
  product.Get<fake::Threats>().Set({});
  TellOfThreat({.threatId = 7, .status = 1});
  LiveTo(5, allIsWell);

  // Nothing is fetched while the machine sleeps, or over a connection that is paid for by what it
  // carries.
  SetPower(tessel::PowerEvent::kSuspend);
  LiveTo(7, "NoProblems: BasesRelevant NoThreats; 0 updates");
  SetPower(tessel::PowerEvent::kResume);
  LiveTo(9, allIsWell);

  fake::ChangeNetwork({.type = windows::NetworkCostType::kFixed});
  LiveTo(11, "NoProblems: BasesRelevant NoThreats; 0 updates");
  fake::ChangeNetwork({.type = windows::NetworkCostType::kUnrestricted});
  LiveTo(13, allIsWell);

  updateServerAnswers = false;
  LiveTo(19, "NoProblems: BasesRelevant NoThreats; 24 updates");
  LiveTo(26, "ProtectionWarning: BasesOld NoThreats [BasesOld]; 24 updates");
  LiveTo(30, "ProtectionCritical: BasesVeryOld NoThreats [BasesVeryOld]; 24 updates");
  updateServerAnswers = true;
  LiveTo(32, allIsWell);

  site.Answer({OfferNews("holidays")});
  LiveTo(34, "NoProblems: BasesRelevant NoThreats UnreadNews; 12 updates");
  ReadNews("holidays");
  const std::string newsAreRead = "NoProblems: BasesRelevant NoThreats AllNewsAreRead; 12 updates";
  LiveTo(36, newsAreRead);

  Stop();
  Start();
  LiveTo(38, newsAreRead);

  InstallBrowser(u"C:\\Profiles\\first");
  InstallBrowser(u"C:\\Profiles\\second");
  EXPECT_THAT(FoldersWithPlugIns(), ElementsAre(u"C:\\Profiles\\first", u"C:\\Profiles\\second"));
  Crash();
  EXPECT_EQ(reports, 1);
  LiveTo(60, newsAreRead);

  // A new version comes by itself and waits for a restart of the machine.
  setupServer.SetScript("1 result 0\n3 result 0\ninstall driver, succeed\n");
  site.Answer({OfferNews("holidays"), OfferVersion17()});
  LiveTo(62,
         "NoProblems: BasesRelevant UpgradeNeedReboot NoThreats AllNewsAreRead "
         "[ProductForceUpdateNeedReboot]; 12 updates");
  Stop();
  InstallVersion17();
  Start();
  LiveTo(89, newsAreRead);

  PrepareForRemoval();
  LiveTo(90, newsAreRead);
  Stop();
  EXPECT_TRUE(IsThere(u"C:\\Banks\\SuccessUninstallStat.nyq"));
  // The reports of the last thirty days are there, and no older ones.
  const std::u16string reportsPath = Expand(product, u"%Report%") + u"\\Database\\reports.db";
  EXPECT_EQ(fake::QueryDatabase(reportsPath, "select count(*) from UpdaterTaskStatisticsEvent"),
            std::to_string(30 * 12));
}

}  // namespace
}  // namespace bl
