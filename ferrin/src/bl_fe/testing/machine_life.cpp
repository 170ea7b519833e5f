#include "ferrin/src/bl_fe/testing/machine_life.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/product/product_info.h"
#include "platform/product/safe_browsers.h"
#include "platform/qon/curl_client.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/database.h"
#include "platform/testing/fraud_prevention.h"
#include "platform/testing/http_server.h"
#include "platform/testing/network_cost.h"
#include "platform/testing/secure_banking.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "platform/testing/web.h"
#include "platform/windows/file.h"
#include "platform/windows/machine.h"
#include "platform/windows/path.h"
#include "platform/windows/registry.h"
#include "qon/datetime.h"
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
#include "wud_platform/src/orvik/browser_path.h"

namespace bl {
namespace {

using qon::in_file_time::kHour;
const std::string kAllIsWell = "NoProblems: BasesRelevant NoThreats";

void Require(bool isTrue, const char* what) {
  if (!isTrue) throw std::runtime_error(what);
}

// The time of the test's clock.
void StampWithTime(const std::u16string& path) {
  constexpr std::uint64_t kUnixEpoch = 116444736000000000;
  const auto seconds = static_cast<time_t>((qon::GetCurrentUtcTime() - kUnixEpoch) / 10'000'000);
  const timespec times[] = {{seconds, 0}, {seconds, 0}};
  utimensat(AT_FDCWD, windows::NativePath(path).c_str(), times, 0);
}

constexpr std::uint64_t kBootTime = 60'000;  // milliseconds

std::uint64_t FindStartTime(const fake::DriveRoot* drives) {
  std::uint64_t end = 0;
  if (drives) std::ifstream(drives->Native() + "/time") >> end;
  return end == 0 ? fake::StoppedClock::kDefaultTime : end + (kBootTime + 1000) * 10'000;
}

void Write(const std::string& path, const std::string& text) {
  Require(bool(std::ofstream(path + ".new", std::ios::binary) << text << std::flush), "written");
  std::filesystem::rename(path + ".new", path);
}
std::string Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

struct MachineLife::BrowserProfiles final : qon::Object<product::ISafeBrowserProfilesInfo> {
  result_t GetBrowserType(std::uint32_t, std::uint32_t& type) override {
    return type = orvik::kFirefox, qon::sOk;
  }
  result_t GetProfile(std::uint32_t, std::uint32_t type, std::u16string& out) override {
    return out = type == orvik::kFirefox ? path : u"", qon::sOk;
  }
  std::u16string path;
};

// The user interface, without which the product looks for no new version.
struct MachineLife::VersionListener final : qon::Object<IProductUpdateEvents> {
  result_t OnNotification(std::uint32_t) override { return qon::sOk; }
};

const std::vector<Days>& MachineLife::NinetyDays() {
  static const std::string kNewsAreRead = kAllIsWell + " AllNewsAreRead";
  static const std::vector<Days> plan = {
      {2, kAllIsWell, 12, {}, &MachineLife::TakeFirstSteps},
      {1,
       "ProtectionCritical: BasesRelevant ThreatsMalwareUntreated",
       12,
       {.hasUntreatedThreat = true},
       &MachineLife::FindWorm},
      {2, kAllIsWell, 12},
      // Nothing is fetched while the machine sleeps, or over a connection that is paid for by what
      // it carries.
      {2, kAllIsWell, 0, {.isAsleep = true}},
      {2, kAllIsWell, 12},
      {2, kAllIsWell, 0, {.isNetworkPaid = true}},
      {2, kAllIsWell, 12},
      {6, kAllIsWell, 24, {.isUpdateServerThere = false}},
      {7, "ProtectionWarning: BasesOld NoThreats [BasesOld]", 24, {.isUpdateServerThere = false}},
      {4,
       "ProtectionCritical: BasesVeryOld NoThreats [BasesVeryOld]",
       24,
       {.isUpdateServerThere = false}},
      {2, kAllIsWell, 12},
      {2, kAllIsWell + " UnreadNews", 12, {.hasNews = true}},
      {2, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::ReadNews},
      {2, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::Restart},
      {11, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::ReinstallBrowser},
      {11, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::Crash},
      // A new version comes by itself and waits for a restart of the machine.
      {2,
       "NoProblems: BasesRelevant UpgradeNeedReboot NoThreats AllNewsAreRead "
       "[ProductForceUpdateNeedReboot]",
       12,
       {.hasNews = true, .hasNewVersion = true}},
      {27, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::InstallNewVersion},
      {1, kNewsAreRead, 12, {.hasNews = true}, &MachineLife::PrepareForRemoval},
  };
  return plan;
}

const std::vector<Days>& MachineLife::FiveDays() {
  static const std::vector<Days> plan = {
      {1, kAllIsWell, 12, {}, &MachineLife::TakeFirstSteps},
      {1, kAllIsWell, 0, {.isAsleep = true}},
      {1, kAllIsWell, 12, {.isInStandby = true}},
      {2, kAllIsWell, 12},
  };
  return plan;
}

const std::vector<Days>& MachineLife::AYear() {
  static const std::vector<Days> plan = {{1, kAllIsWell, 12, {}, &MachineLife::TakeFirstSteps},
                                         {364, kAllIsWell, 12}};
  return plan;
}

MachineLife::MachineLife(const fake::DriveRoot* drives, const std::vector<Days>& plan)
    : m_plan(plan),
      m_clock(FindStartTime(drives), kBootTime),
      product(drives),
      setupServer(product, product.drives),
      m_site(product, {Expand(u"%DataFolder%"), Expand(u"%DataFolder%") + u"\\ipm\\control", {}}),
      m_browserProfiles(qon::MakeObject<BrowserProfiles>()),
      m_versionListener(qon::MakeObject<VersionListener>()) {
  product.tracer->SetLevel(300);
  product.tessel.Remember(false);
  // The product says itself what it is.
  product.Remove<ipm::IRequestParameters>();
  product.Remove<IParamResolver>();
  product.environment->Set(u"Localization", u"en");
  product.environment->Set(u"ProductType", u"qiv");
  product.environment->Set(u"WodkID", u"77");
  product.environment->Set(u"PcType", u"");
  product.Register<product::ISafeBrowserProfilesInfo>(m_browserProfiles);
  setupServer.SetScript("1 result 0\n3 result 0\ninstall driver, succeed\n");
  const std::string memory = Read(Path("memory"));
  if (memory.empty()) {
    InstallOverVersion13();
  } else {
    Require(product.LoadMemory(memory) == qon::sOk, "The host remembers");
  }
  ReadDiary();
  product.environment->Set(u"ProductVersion", qon::FromUtf8(m_diary.version));
}

MachineLife::~MachineLife() = default;

void MachineLife::Save() const {
  m_isOver = true;
  Write(Path("memory"), product.SaveMemory());
  Write(Path("time"), std::to_string(qon::GetCurrentUtcTime()));
}

void MachineLife::ReadDiary() {
  std::ifstream(Path("diary")) >> m_diary.day >> m_diary.begun >> m_diary.basesTime >>
      m_diary.version >> m_diary.newestReport;
}

// What comes after the host's memory was saved has not happened: the power cut ends it here.
void MachineLife::WriteDiary() {
  while (m_isOver) pause();
  m_diary.newestReport = FindNewestReport();
  std::ostringstream text;
  text << m_diary.day << ' ' << m_diary.begun << ' ' << m_diary.basesTime << ' ' << m_diary.version
       << ' ' << m_diary.newestReport;
  Write(Path("diary"), text.str());
}

// Old reports are removed after a month.
int MachineLife::FindNewestReport() const {
  return std::atoi(QueryReports("select max(id) from TaskEvent").c_str());
}

void MachineLife::FindWhatWasLeft() {
  Require(FindNewestReport() >= m_diary.newestReport, "All reports are there");
  bool isAccepted = false;
  product.GetService<IEula>()->IsAccepted(isAccepted);
  Require(isAccepted || m_diary.begun == 0, "The agreement is still accepted");
}

std::size_t MachineLife::NumberOfToday() const {
  std::size_t number = 0;
  for (int end = 0; number < m_plan.size(); ++number) {
    end += m_plan[number].count;
    if (m_diary.day < end) break;
  }
  return number;
}

const Days& MachineLife::Today() const { return m_plan[NumberOfToday()]; }

bool MachineLife::IsOver() const { return NumberOfToday() == m_plan.size(); }

std::u16string MachineLife::Expand(const std::u16string& text) const {
  std::u16string result;
  product.environment->Expand(text, result);
  return result;
}

// The older version's user had switched the protection off.
void MachineLife::InstallOverVersion13() {
  upgrade::InstallDefaults(Expand(u"%Data%"));
  upgrade::WriteTesselSettings(Expand(u"%ProductRoot%") + u"\\install.cfg",
                               upgrade::MakeOldSettings(13));
  tessel::cPluginActivatorSettings plugIns;
  plugIns.entries = {{.browser = 1}, {.browser = 2}};
  product.tasks.SetProfileInfo("PluginActivator", plugIns);
  tessel::cTaskSchedule schedule;
  schedule.mode = tessel::ScheduleMode::kAutomatic;
  product.tasks.SetProfileInfo("Updater", schedule);
  tessel::cProductSettings settings;
  product.tasks.GetProfileInfo("Product", settings);
  settings.InitMode = tessel::BL_INITMODE_INIT;
  product.tasks.SetProfileInfo("Product", settings);
}

void MachineLife::ForgetOldVersion() { windows::DeleteFile(Expand(u"%ProductRoot%\\install.cfg")); }

void MachineLife::Start() {
  Require(product.Load() == qon::sOk, "The product is loaded");
  if (onLoaded) onLoaded();
  qon::result_t started = product.tasks.Start();
  // After an installation it waits for the first steps of its user interface, and for a user.
  if (started == qon::eUnspecified) {
    product.WaitForTasks();
    started = product.GetService<IInitModeResetter>()->ResetInitMode();
  }
  // When the host was busy, the product asks it again by itself.
  for (int tries = 0; started != qon::sOk && tries < 3; ++tries) {
    m_clock.Advance(1000);
    product.WaitForTasks();
    if (product.tasks.State("Product") == tessel::kTaskRunning) started = qon::sOk;
  }
  Require(started == qon::sOk, "The product starts");
  product.ConnectUserInterface();
  product.tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
  product.GetService<IProductUpdateEventsSubscription>()->Subscribe(m_versionListener.Get());
  product.WaitForTasks();
  FindWhatWasLeft();
  product.LoadBases(m_diary.basesTime);
  if (m_diary.begun > NumberOfToday()) Enter(Today().world);
}

void MachineLife::Stop() {
  product.SendPrepareToStop();
  product.Unload();
  m_world = {};
}

void MachineLife::Enter(const World& world) {
  const World before = std::exchange(m_world, world);
  if (world.isAsleep != before.isAsleep) {
    SetPower(world.isAsleep ? tessel::PowerEvent::kSuspend : tessel::PowerEvent::kResume);
  }
  if (world.isInStandby != before.isInStandby) {
    SetPower(world.isInStandby ? tessel::PowerEvent::kStandbyBegins
                               : tessel::PowerEvent::kStandbyEnds);
  }
  if (world.isNetworkPaid != before.isNetworkPaid) {
    fake::ChangeNetwork({.type = world.isNetworkPaid ? windows::NetworkCostType::kFixed
                                                     : windows::NetworkCostType::kUnrestricted});
  }
  if (world.hasUntreatedThreat != before.hasUntreatedThreat) {
    product.Get<fake::Threats>().Set(
        world.hasUntreatedThreat ? std::vector<product::ThreatInfo>{{.id = 7, .category = 1}}
                                 : std::vector<product::ThreatInfo>{});
    TellOfThreat(world.hasUntreatedThreat ? 0 : 1);
  }
  std::vector<ipm::ContentReference> content;
  if (world.hasNews) {
    ipm::NewsContainer news;
    news.items = {{.contentId = "holidays", .title = u"News", .contentUri = u"*.htm"}};
    content.push_back(Offer("holidays", qon::anyptr_t(news), {"en.htm", "<p>News"}));
  }
  if (world.hasNewVersion) {
    ipm::VerCheck version;
    version.contentId = world.version;
    version.version = qon::FromUtf8(world.version);
    version.distributiveUrl = product_update::SetupServer::kUrl;
    version.remindInDays = 2;
    content.push_back(Offer(world.version, qon::anyptr_t(version), {"en.htm", ""}));
    product.Get<fake::Web>().Put(
        version.distributiveUrl,
        {.body = product_update::SetupServer::MakeProgram(version.version)});
  }
  if (!content.empty()) m_site.Answer(content);
}

void MachineLife::SetPower(tessel::PowerEvent code) {
  product.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent, tessel::cPowerEvent{code});
  product.WaitForTasks();
}

void MachineLife::TellOfThreat(std::uint32_t status) {
  product.Get<fake::ThreatsEvents>().Fire(
      &product::IThreatsEvents::OnThreatsChanged,
      std::vector{product::ThreatChange{.threatId = 7, .status = status}});
  Wait(1001);
}

void MachineLife::Wait(std::uint64_t milliseconds) {
  product.WaitForTasks();
  m_clock.Advance(milliseconds);
  product.WaitForTasks();
}

ipm::ContentReference MachineLife::Offer(const std::string& id, qon::anyptr_t content,
                                         ipm::ZipItem file) {
  ipm::UpdatableSettings settings;
  settings.Items = {std::move(content)};
  return m_site.Offer(id, {{"meta.xml", m_site.Describe(settings)}, std::move(file)});
}

void MachineLife::LiveADay() {
  m_morning = qon::GetCurrentUtcTime();
  const std::size_t number = NumberOfToday();
  const Days& today = m_plan[number];
  if (m_diary.begun == number) {
    Enter(today.world);
    if (today.firstMorning) (this->*today.firstMorning)();
    ++m_diary.begun;
    WriteDiary();
  }
  const std::uint64_t evening = fake::StoppedClock::kDefaultTime + (m_diary.day + 1) * 24 * kHour;
  for (std::uint64_t now; (now = qon::GetCurrentUtcTime()) < evening;) {
    const std::uint64_t toNextHour = kHour - (now - fake::StoppedClock::kDefaultTime) % kHour;
    m_clock.Advance(toNextHour / 10'000);
    product.WaitForTasks();
    if (product.tasks.State("Updater") == tessel::kTaskRunning) EndUpdate();
  }
  ++m_diary.day;
  WriteDiary();
}

void MachineLife::LiveAMoment() {
  m_clock.Advance(5000);
  product.WaitForTasks();
}

void MachineLife::EndUpdate() {
  if (m_world.isUpdateServerThere) {
    m_diary.basesTime = qon::GetCurrentUtcTime();
    WriteDiary();
    product.LoadBases(m_diary.basesTime);
  }
  product.FinishUpdate(m_world.isUpdateServerThere ? tessel::kTaskCompleted : tessel::kTaskFailed);
}

std::string MachineLife::Picture() {
  using namespace notification_center;
  qon::objptr_t<IUserNotificationCenter> center;
  product.GetService<INotificationCenter>()->CreateUserNotificationCenter(product.UserSid(),
                                                                          center.Ref());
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
  product.GetService<IProductStatesReader>()->GetItems(items);
  for (const std::string& item : items) text += " [" + item + ']';
  return text;
}

std::string MachineLife::QueryReports(const std::string& sql) const {
  return fake::QueryDatabase(Expand(u"%Report%") + u"\\Database\\reports.db", sql);
}

int MachineLife::CountReportedUpdates(int expected) {
  const std::string query =
      "select count(*) from UpdaterTaskStatisticsEvent where rowid in "
      "(select id from TaskEvent where timestamp>=" +
      std::to_string(m_morning) + ')';
  m_clock.Advance(1000);
  int updates = 0;
  for (int turn = 0; turn < 100'000; ++turn) {  // a busy machine takes its time
    updates = std::atoi(QueryReports(query).c_str());
    if (updates >= expected) break;
    m_clock.Advance(10);
  }
  return updates;
}

int MachineLife::MinutesToNextUpdate() {
  tessel::cTaskSchedule schedule;
  product.tasks.GetProfileInfo("Updater", schedule);
  const std::uint32_t now = qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime());
  return static_cast<std::int32_t>(schedule.firstRun - now) / 60;
}

void MachineLife::TakeFirstSteps() {
  product.GetService<IEula>()->Accept();
  product.GetService<INyqParticipation>()->SetParticipant(true);
  tessel::cProductSettings settings;
  product.tasks.GetProfileInfo("Product", settings);
  settings.EnableSelfProtection = 1;
  product.tasks.SetProfileInfo("Product", settings);
  for (const char* name : {"Protection", "HipsTask", "Orvik"}) {
    product.tasks.EnableProfile(name, true, true);
  }
  product.WaitForTasks();
}

// A scan asks the user what to do with it, and he has it deleted. To all else he says no.
void MachineLife::FindWorm() {
  product.tasks.SetAnswerOfSession(1, [](qon::RecordRef question) {
    auto* const threat = question.As<tessel::cAskObjectAction>();
    if (threat) threat->m_nResultAction = tessel::ask_action::kDelete;
    return 1;
  });
  product.tasks.StartTask("Scan_My_Computer");
  const auto worm = qon::MakeObject<fake::ThreatContext>();
  worm->processId = windows::GetCurrentProcessId();
  worm->properties->Put(product::threat_property_id::kTaskId,
                        product.tasks.Profile("Scan_My_Computer").m_nRuntimeId);
  using namespace product::threat_action;
  std::uint32_t action = kCure;
  bool applyToAll = false;
  product.GetService<IAskThreatDisinfectAction>()->AskAction(
      kCure | kDelete | kSkip, kCure | kDelete, 0, worm.Get(), action, applyToAll);
  Require(action == kDelete, "The user decides on the worm");
  product.tasks.Finish("Scan_My_Computer");
}

void MachineLife::ReadNews() {
  qon::objptr_t<ipm::IIpmUserPreferences> preferences;
  product.GetService<ipm::IIpmUserPreferencesStorage>()->GetUserPreferences(product.UserSid(),
                                                                            preferences.Ref());
  preferences->MarkAsRead("holidays");
  product.WaitForTasks();
}

void MachineLife::Restart() {
  Stop();
  Start();
}

// A new installation has a new folder for what it keeps of its user.
void MachineLife::ReinstallBrowser() {
  const std::vector<std::u16string> folders = {u"C:\\Profiles\\first", u"C:\\Profiles\\second"};
  for (const std::u16string& folder : folders) {
    m_browserProfiles->path = folder;
    product.Get<fake::SafeBrowsersEvents>().Fire(&product::ISafeBrowsersEvents::OnSafeBrowserEvent,
                                                 product::SafeBrowserEvent(),
                                                 windows::GetCurrentProcessId(), true);
    product.WaitForTasks();
  }
  tessel::cPluginActivatorSettings settings;
  product.tasks.GetProfileInfo("PluginActivator", settings);
  Require(settings.entries.at(1).profilePaths == folders, "Both folders get the plug-in");
}

// As the crash handler does.
void MachineLife::LeaveDump() {
  const std::u16string dump = u"C:\\Traces\\QIV.16.0.1.596_04.16_09.05_1234.SVC.dmp";
  product.drives.Write(dump, std::string(100'000, 'x'));
  product.drives.Write(dump + u".stat", "oxr.exe\r\nengine.dll");
  for (const char16_t* end : {u"", u".stat"}) StampWithTime(dump + end);
  product.GetService<IErrorReporting>()->SetReportFolders({.traceFolder = u"C:\\Traces"});
}

// The user has what explains the crash sent.
void MachineLife::Crash() {
  windows::RegistryKey environment;
  environment.Create(windows::HKEY_LOCAL_MACHINE,
                     product::ProductVersionRecord().registryRoot + u"\\environment");
  environment.SetValue(u"TraceRoot", windows::RegistryValue::Text(u"C:\\Traces"));
  environment.SetValue(u"ProductVersion", windows::RegistryValue::Text(u"16.0.1.596"));
  LeaveDump();
  fake::HttpServer maker([this](const fake::HttpServer::Request& request) {
    if (request.method != "GET") ++m_crashReports;
    return fake::HttpServer::Answer(
        200,
        "<Servers><Product name='QIV' version='0-65535'><Report type='product'><Server "
        "chance='1' url='http://" +
            request.headers.at("host") + "/'/></Report></Product></Servers>");
  });
  product.environment->Set(u"DumpServerConfigUrl", qon::FromUtf8(maker.Url()));
  const auto reporting = product.GetService<IErrorReporting>();
  reporting->SetSendSystemInfo(false);
  product.Register<qon::IHttpClientFactory>(qon::CreateHttpClientFactory(product.Locator()));
  Require(reporting->CollectReportFiles(2) == qon::sOk, "The crash is found");
  Require(reporting->SendReports(2, "") == qon::sOk, "The crash's report is sent");
  while (!reporting->IsSendingIdle()) m_clock.Advance(1);
  product.Register<qon::IHttpClientFactory>(qon::objptr_t<fake::Web>(&product.Get<fake::Web>()));
}

void MachineLife::InstallNewVersion() {
  Stop();
  InstallVersion("17.0.0.1");
  Start();
  Enter(Today().world);
}

// The setup program has taken the settings over and puts what the older version knew of its starts
// away.
void MachineLife::InstallVersion(const std::string& version) {
  windows::DeleteFile(Expand(u"%ProductRoot%") + u"\\install.cfg");
  windows::RegistryKey data;
  data.Create(windows::HKEY_LOCAL_MACHINE,
              product::ProductVersionRecord().registryRoot + u"\\data");
  data.DeleteValue(u"LastStart");
  m_diary.version = version;
  WriteDiary();
  product.environment->Set(u"ProductVersion", qon::FromUtf8(m_diary.version));
  tessel::cProductSettings settings;
  product.tasks.GetProfileInfo("Product", settings);
  settings.InitMode = tessel::BL_INITMODE_INIT | tessel::BL_INITMODE_UPGRADE;
  product.tasks.SetProfileInfo("Product", settings);
}

void MachineLife::PrepareForRemoval() {
  product.drives.MakeFolder(u"C:\\Banks");
  product.Get<fake::BankConfigurations>().Set(
      {{.id = {1}, .path = u"C:\\Banks\\config.xml", .localizationId = u"en-US-bank"}});
  product.Get<fake::ProviderRecordEvents>().Fire(&product::IProviderRecordEvents::OnAllRecords);
  product.WaitForTasks();
}

}  // namespace bl
