#include "reporting/intake/legacy_event_sink.h"

#include <gmock/gmock.h>

#include <regex>

#include "common/serialize_to_string.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/detections.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/statistics.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/disinfection_events.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "reporting/writer/application_finder.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::reporting {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using Lines = std::vector<std::string>;

// "CleanObjectFoundEvent objectPath="C:\\a" decisionReason=1"; what is zero or empty is left out.
std::string Show(qon::RecordRef event) {
  std::string text = event.Type()->name;
  std::istringstream fields(SerializeToString(event));
  for (std::string field; std::getline(fields, field);) {
    const std::size_t equals = field.find(" = ");
    if (equals == field.npos) continue;
    const std::size_t begin = field.find_first_not_of('\t');
    text += " " + field.substr(begin, equals - begin) + "=" +
            field.substr(equals + 3, field.find(" (0x") - equals - 3);
  }
  return text;
}

// Stores reports as the reports writer does, but at once, and notes them and what a reader then
// finds in the database: the row's table and columns.
struct Writer final : qon::Object<IReportsWriter> {
  explicit Writer(qon::IServiceLocator* locator) : m_applications(locator, nullptr) {
    ApplyConnectionPragmas(m_db);
    m_model.CreateSchema(m_db);
  }

  result_t Publish(const ReportTaskInfo& info, qon::RecordRef event) override {
    std::string line = qon::ToUtf8(info.taskType) + (info.taskId == taskId ? "" : " without id") +
                       ": " + Show(event);
    const std::string last = Read("select ifnull(max(id),0) from TaskEvent");
    if (!Store(info, event)) line += " (refused)";
    lines.push_back(std::move(line));
    std::istringstream ids(Read("select id from TaskEvent where id>" + last));
    for (std::string id; ids >> id;) rows.push_back(ShowRow(id));
    return qon::sOk;
  }
  static std::string Read(const std::string& sql) { return fake::QueryDatabase(kPath, sql); }

  std::uint32_t taskId = 7;
  Lines lines;
  Lines rows;

 private:
  static constexpr const char16_t* kPath = u"C:\\reports.db";

  bool Store(const ReportTaskInfo& info, qon::RecordRef event) {
    try {
      m_model.AccumulateStatistics(info, event);
      sqlite_wrappers::Savepoint changes(m_db);
      for (const DbOperation& operation : m_model.MakeOperations(info, event)) operation(m_db);
      for (const auto& statistics : m_model.StatisticsWriters()) statistics->Write(m_db);
      changes.Release();
      m_model.ForgetWrittenStatistics();
      return true;
    } catch (const std::exception&) {
      return false;
    }
  }
  // A task has another id in each run.
  std::string ShowRow(const std::string& id) const {
    const std::string table =
        Read("select name from TaskEvent join TaskEventEnum on value=tableId where id=" + id);
    const std::string row = Read("select * from " + table + " where TaskEvent_id=" + id);
    const std::regex taskColumn("\\|" + std::to_string(taskId) + "(?=\\||$)");
    return table + std::regex_replace(row.substr(id.size()), taskColumn, "|task");
  }

  ApplicationFinder m_applications;
  const ReportsDbModel m_model{
      u"1.2.3",
      {[this](std::uint64_t id) { return m_applications.OfProcess(id); },
       [this](std::uint64_t id) { return m_applications.OfApplication(id); },
       [this](const std::u16string& path) { return m_applications.OfPath(path); }}};
  sqlite_wrappers::SqliteDb m_db{kPath, nullptr};
};

struct Listener final : qon::Object<IReportEventsSink> {
  result_t OnReportEvent(const ReportTaskInfo&, qon::RecordRef event) override {
    names.push_back(event.Type()->name);
    return qon::sOk;
  }
  Lines names;
};

class LegacyEventSinkTest : public ::testing::Test {
 protected:
  LegacyEventSinkTest() { sink->Subscribe(listener.Get()); }
  ~LegacyEventSinkTest() override { sink->Unsubscribe(listener.Get()); }

  Lines TakeLines() { return std::exchange(writer->lines, {}); }
  Lines TakeRows() { return std::exchange(writer->rows, {}); }
  Lines Send(qon::RecordRef message) {
    core.Signals().OnTaskMessage(7, 0, 0, 0, message);
    return TakeLines();
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<PersistentStorage> storage =
      core.Provide<IPersistentStorage>(MakeLogic<PersistentStorage>(core.Environment()));
  const qon::objptr_t<Writer> writer = qon::MakeObject<Writer>(core.Locator());
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<LegacyEventSink> sink =
      MakeLogic<LegacyEventSink>(core.Environment(), writer);
};

template <class Message>
qon::anyptr_t Of(std::u16string taskType, const std::function<void(Message&)>& fill) {
  Message message;
  message.m_sTaskType = std::move(taskType);
  message.m_nTaskId = 7;
  fill(message);
  return qon::anyptr_t(std::move(message));
}

using tessel::cDetectObjectInfo;
using tessel::cDetectObjectInfoEx;

qon::anyptr_t Scanned(std::u16string taskType, std::uint32_t status, std::uint32_t reason = 0,
                      std::uint32_t type = 0) {
  return Of<cDetectObjectInfo>(std::move(taskType), [&](auto& object) {
    object.m_nPid = 4;
    object.m_sObjectName = u"C:\\a";
    object.m_sDetectName = u"Name";
    object.m_nObjectStatus = status;
    object.m_nDetectNotCuredReason = reason;
    object.m_nObjectType = type;
  });
}

template <class Url>
qon::anyptr_t UrlOf(std::u16string taskType, std::uint32_t result) {
  return Of<Url>(std::move(taskType), [&](auto& url) {
    url.result = result;
    url.detectType = 2;
    url.processId = 4;
    url.url = u"http://a";
  });
}

qon::anyptr_t Program(std::uint32_t kind, std::uint32_t status,
                      std::vector<std::u16string> groups = {}) {
  return Of<tessel::cTaskObjectAskAction>(u"hips", [&](auto& event) {
    event.m_nPid = 4;
    event.m_nAlertType = kind;
    event.m_nObjectStatus = status;
    event.m_sObjectName = u"C:\\a.exe";
    event.groups = std::move(groups);
  });
}

qon::anyptr_t Attack(std::uint32_t state, bool isBlocked, bool cannotBeBlocked,
                     std::uint8_t protocol = 6) {
  return Of<tessel::cNetworkAttackInfo>(u"ids", [&](auto& attack) {
    attack.state = state;
    attack.protocol = protocol;
    attack.localPort = 80;
    attack.address = {.version = 4, .v4 = 0x0A000001};
    attack.isBlocked = isBlocked;
    attack.cannotBeBlocked = cannotBeBlocked;
  });
}

qon::anyptr_t Packet(std::uint8_t protocol, std::uint8_t reportFlags, std::uint32_t result) {
  return Of<tessel::cFirewallPacketInfo>(u"firewall", [&](auto& packet) {
    packet.protocol = protocol;
    packet.reportFlags = reportFlags;
    packet.result = result;
    packet.direction = 1;
    packet.processId = 4;
    packet.remoteAddress = {.version = 6};
    packet.remotePort = 80;
  });
}

qon::anyptr_t Connection(std::uint32_t error) {
  return Of<tessel::cTrafficSelfAskAction>(u"httpscan", [&](auto& connection) {
    connection.m_nPid = 4;
    connection.m_nSslResult = static_cast<std::int32_t>(error);
    connection.domainName = u"a.com";
  });
}

qon::anyptr_t Mail(std::int32_t category) {
  return Of<tessel::cAntiSpamMessage>(u"mc", [&](auto& mail) {
    mail.category = category;
    mail.subject = u"Hello";
    mail.processId = 4;
  });
}

TEST_F(LegacyEventSinkTest, MakesReportsOfMessages) {
  tessel::cProductSettings settings;
  settings.NonCriticalReports = 1;
  core.Signals().OnSettingsChanged(settings, settings);

  const struct {
    qon::anyptr_t message;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      {Scanned(u"ods", 1, 3),
       {"ods: CleanObjectFoundEvent objectPath=\"C:\\a\" decisionReason=1"},
       {"ODSCleanObjectFoundEvent|0|C:\\a|1|task"}},
      {Scanned(u"oas", 1, 5),
       {"oas: CleanObjectFoundEvent objectPath=\"C:\\a\" processId=4"},
       {"OASCleanObjectFoundEvent|0|C:\\a|System|NULL"}},
      {Scanned(u"ods", 1, 6), {}},
      {Scanned(u"mc", 1, 3), {}},
      {Scanned(u"ods", 0x11, 7, 0x6002),
       {"ods: ObjectSkippedEvent objectType=6 objectPath=\"C:\\a\" skipReason=2",
        "ods: OnDemandScanStatistics scanned=1"},
       {"ODSObjectSkippedEvent|6|C:\\a|2|task"}},
      {Scanned(u"oas", 0x11, 4),
       {"oas: ObjectScanFailedEvent objectPath=\"C:\\a\" processId=4 failureReason=4"},
       {"OASObjectScanFailedEvent|0|C:\\a|System|4"}},
      {Scanned(u"oas", 0x11, 8), {}},
      {Scanned(u"ods", 5, 0, 0x4000),
       {"ods: ArchiveObjectFoundEvent objectPath=\"C:\\a\" archiverName=\"Name\""},
       {"ODSArchiveObjectFoundEvent|0|C:\\a|Name|task"}},
      {Scanned(u"ods", 6, 0, 0x1000A),
       {"ods: PackedObjectFoundEvent objectType=8 objectPath=\"C:\\a\" packerName=\"Name\""},
       {"ODSPackedObjectFoundEvent|8|C:\\a|Name|task"}},
      {Scanned(u"oas", 4),
       {"oas: SuspiciousObjectFoundEvent objectPath=\"C:\\a\" processId=4 detectName=\"Name\"",
        "oas: OnAccessScanStatistics scanned=1"},
       {"OASSuspiciousObjectFoundEvent|0|C:\\a|System|Name|0|0|0"}},
      {Scanned(u"ods", 2, 3),
       {"ods: InfectedObjectFoundEvent objectPath=\"C:\\a\" detectName=\"Name\" danger=8",
        "ods: OnDemandScanStatistics scanned=1"},
       {"ODSInfectedObjectFoundEvent|0|C:\\a|Name|0|0|0|1|task"}},
      {Scanned(u"ods", 2, 2), {}},
      {Scanned(u"ods", 0x13),
       {"ods: ObjectScanFailedEvent objectPath=\"C:\\a\" failureReason=1"},
       {"ODSObjectScanFailedEvent|0|C:\\a|1|task"}},
      {Attack(1, true, true),
       {"ids: NetworkAttackEvent protocol=6 attackerIP=\"10.0.0.1\" localPort=80",
        "ids: NetworkAttackStatistics blocked=1"},
       {"NetworkAttackEvent|10.0.0.1|80||6|0"}},
      {Attack(1, false, true),
       {"ids: NetworkAttackEvent protocol=6 attackerIP=\"10.0.0.1\" localPort=80 reaction=2",
        "ids: NetworkAttackStatistics blocked=1"},
       {"NetworkAttackEvent|10.0.0.1|80||6|2"}},
      {Attack(6, true, false), {}},
      {Attack(1, true, true, 132),  // reports have no name for it
       {"ids: NetworkAttackEvent attackerIP=\"10.0.0.1\" localPort=80",
        "ids: NetworkAttackStatistics blocked=1"},
       {"NetworkAttackEvent|10.0.0.1|80||0|0"}},
      {Packet(58, 1, 0x10),
       {"firewall: FirewallNetworkPacketProcessedEvent protocol=58 direction=1 result=16 "
        "remoteIP=\"::\" remotePort=80 processId=4"},
       {"FirewallNetworkPacketProcessedEvent|58|1|16|::||80|0|System"}},
      {Packet(58, 0, 0x10), {}},
      {Packet(2, 1, 0x10), {}},
      {UrlOf<tessel::cAntiBannerUrl>(u"adblocker", 0x20),
       {"adblocker: AntiBannerUrlDetectedEvent result=32 detectType=2 processId=4 url=\"http://a\"",
        "adblocker: BannerStatistics blocked=1 checked=1"},
       {"AntiBannerUrlDetectedEvent|32|2|System|http://a|http://a|130701600000000000"}},
      {UrlOf<tessel::cAntiBannerUrl>(u"adblocker", 0x10),
       {"adblocker: AntiBannerUrlDetectedEvent result=16 detectType=2 processId=4 url=\"http://a\"",
        "adblocker: BannerStatistics checked=1"},
       {"AntiBannerUrlDetectedEvent|16|2|System|http://a|http://a|130701600000000000"}},
      {UrlOf<tessel::cAntiBannerUrl>(u"adblocker", 0x100), {}},
      {UrlOf<tessel::cMalwareUrlEvent>(u"httpscan", 0x20),
       {"httpscan: WebMalwareUrlProcessedEvent result=32 detectType=2 processId=4 url=\"http://a\"",
        "httpscan: MalwareUrlStatistics blocked=1 scanned=1"},
       {"WebMalwareUrlProcessedEvent|32|2|System|http://a"}},
      {UrlOf<tessel::cMalwareUrlEvent>(u"antispam", 0x10),
       {"antispam: AntispamMalwareLinkDetectedEvent result=16 detectType=2 processId=4 "
        "url=\"http://a\"",
        "antispam: MalwareUrlStatistics allowed=1 scanned=1"},
       {"AntispamMalwareLinkDetectedEvent|16|2|http://a|System"}},
      {UrlOf<tessel::cMalwareUrlEvent>(u"wm", 0x100), {"wm: MalwareUrlStatistics scanned=1"}},
      {UrlOf<tessel::cPhishingUrlEvent>(u"httpscan", 0x10),
       {"httpscan: WebPhishingUrlProcessedEvent result=16 detectType=2 processId=4 "
        "url=\"http://a\"",
        "httpscan: PhishingUrlStatistics allowed=1 scanned=1"},
       {"WebPhishingUrlProcessedEvent|16|2|System|http://a"}},
      {UrlOf<tessel::cPhishingUrlEvent>(u"antispam", 0x40),
       {"antispam: AntispamPhishingLinkDetectedEvent result=64 detectType=2 processId=4 "
        "url=\"http://a\" (refused)"}},
      {Connection(0x80090003),
       {"httpscan: WebSslConnectionEvent result=32 connectionError=2148073475 domainName=\"a.com\" "
        "processId=4"},
       {"WebSslConnectionEvent|32|-2146893821|a.com|System"}},
      {Connection(0x80090005), {}},
      {Mail(1),
       {"antispam without id: AntispamMessageProcessedEvent category=1 subject=\"Hello\" "
        "processId=4",
        "antispam without id: AntispamStatistics checked=1"},
       {"AntispamMessageProcessedEvent|1|0||Hello||System"}},
      {Mail(2),
       {"antispam without id: AntispamMessageProcessedEvent category=2 subject=\"Hello\" "
        "processId=4",
        "antispam without id: AntispamStatistics spam=1 checked=1"},
       {"AntispamMessageProcessedEvent|2|0||Hello||System"}},
      {Program(40, 0, {u"ZTAppRestrictedHi"}),
       {"hips: ApplicationControlGroupChangedEvent action=40 acgroup=2 processId=4 "
        "imagePath=\"C:\\a.exe\""},
       {"ApplicationControlGroupChangedEvent|40|0|2||System|System"}},
      {Program(47, 0, {u"Trusted"}),
       {"hips: ApplicationControlGroupChangedEvent action=47 acgroup=3 processId=4 "
        "imagePath=\"C:\\a.exe\""},
       {"ApplicationControlGroupChangedEvent|47|0|3||System|System"}},
      {Program(27, 0x21),
       {"hips: ApplicationControlActionProcessedEvent result=33 action=27 objectName=\"C:\\a.exe\" "
        "processId=4 imagePath=\"C:\\a.exe\"",
        "hips: ApplicationBlockingStatistics blocked=1"},
       {"ApplicationControlActionProcessedEvent|27|33|C:\\a.exe|System|System"}},
      {Program(4, 0x26),
       {"hips: ApplicationControlActionProcessedEvent result=38 action=4 objectName=\"C:\\a.exe\" "
        "processId=4 imagePath=\"C:\\a.exe\""},
       {"ApplicationControlActionProcessedEvent|4|38|C:\\a.exe|System|System"}},
      {Program(4, 0x23), {}},
      {Program(62, 0x21), {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Send(c.message), c.reports) << Show(c.message);
    EXPECT_EQ(TakeRows(), c.rows) << Show(c.message);
  }
}

TEST_F(LegacyEventSinkTest, CountsCleanObjectsAndTellsTheirNumberOnce) {
  Send(Scanned(u"ods", 1, 1));
  Send(Scanned(u"ods", 1, 2));
  EXPECT_THAT(Send(Scanned(u"ods", 1, 2)), IsEmpty());
  clock.Advance(999);
  EXPECT_THAT(TakeLines(), IsEmpty());
  clock.Advance(1);
  core.WaitForTasks();
  EXPECT_THAT(TakeLines(), ElementsAre("ods: OnDemandScanStatistics scanned=3"));
  Send(Scanned(u"oas", 1, 1));
  core.Signals().OnAnnounceStop();
  EXPECT_THAT(TakeLines(), ElementsAre("oas: OnAccessScanStatistics scanned=1"));
  EXPECT_THAT(listener->names, IsEmpty());
}

TEST_F(LegacyEventSinkTest, TellsOfThreatsThatNeedARestart) {
  const auto isKnown = [&] {
    ProductSyncDataAccessor data(core.Core(), false);
    return data.GetData().items.Contains(state_item::kThreatsNeedReboot);
  };
  Send(Scanned(u"oas", 0x18));
  EXPECT_FALSE(isKnown());
  Send(Scanned(u"oas", 0x19));
  EXPECT_TRUE(isKnown());

  core.tessel.Forget();
  Send(Attack(1, true, false));
  const auto told = core.tessel.Messages(0xEB3C8145);
  ASSERT_EQ(told.size(), 1u);
  EXPECT_EQ(told[0].As<tessel::cInfectedObjectInfo>()->m_sObjectName, u"10.0.0.1");
}

// What the anti-malware component tells of threats.

class LegacyEventSinkTreatmentTest : public LegacyEventSinkTest {
 protected:
  enum Event { kDetected, kTreatAction, kTreated, kUntreated };

  // Of a task that runs.
  std::uint32_t TaskId(std::u16string type) {
    tessel::cProfileTree profile;
    profile.name = u"Task_" + type;
    profile.type = std::move(type);
    core.tasks.AddProfile("Product", profile);
    core.tasks.StartTask(profile.name);
    TakeLines();
    writer->rows.clear();
    return writer->taskId = core.tasks.Profile(profile.name).m_nRuntimeId;
  }

  qon::objptr_t<fake::ThreatContext> Threat(const char16_t* taskType, MalwareTypeEnum type) {
    const auto threat = qon::MakeObject<fake::ThreatContext>();
    threat->verdict = {.dangerLevel = 1,
                       .detectStatus = 2,
                       .detectType = static_cast<std::uint32_t>(type),
                       .threatName = "Bad"};
    threat->object.name = u"C:\\a";
    threat->properties->Put(product::threat_property_id::kTaskId, TaskId(taskType));
    threat->properties->Put(product::threat_property_id::kSourceKind, product::kTaskSource);
    threat->properties->Put(product::threat_property_id::kActingProcess, std::uint64_t{4});
    return threat;
  }

  Lines Fire(Event event, std::uint32_t action, const qon::objptr_t<fake::ThreatContext>& threat) {
    auto& events = core.Get<fake::DisinfectionEvents>();
    using Sink = product::IDisinfectionEvents;
    product::IThreatContext* const context = threat.Get();
    switch (event) {
      case kDetected:
        events.Fire(&Sink::OnDetected, context);
        break;
      case kTreatAction:
        events.Fire(&Sink::OnTreatAction, action, context, qon::sOk);
        break;
      case kTreated:
        events.Fire(&Sink::OnTreated, action, context);
        break;
      case kUntreated:
        events.Fire(&Sink::OnUntreated, action, context, qon::eUnspecified);
        break;
    }
    return TakeLines();
  }
};

TEST_F(LegacyEventSinkTreatmentTest, MakesReportsOfTreatments) {
  using enum MalwareTypeEnum;
  using namespace product::threat_action;
  const struct {
    const char16_t* taskType;
    MalwareTypeEnum type;
    Event event;
    std::uint32_t action;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      {u"oas",
       Virware,
       kDetected,
       0,
       {"oas: InfectedObjectFoundEvent objectPath=\"C:\\a\" processId=4 detectName=\"Bad\" "
        "danger=1 verdict=2 malwareType=1",
        "oas: OnAccessScanStatistics threats=1 scanned=1"},
       {"OASInfectedObjectFoundEvent|0|C:\\a|System|Bad|0|0|0|0"}},
      {u"ods",
       Virware,
       kDetected,
       0,
       {"ods: InfectedObjectFoundEvent objectPath=\"C:\\a\" detectName=\"Bad\" danger=1 verdict=2 "
        "malwareType=1",
        "ods: OnDemandScanStatistics threats=1 scanned=1"},
       {"ODSInfectedObjectFoundEvent|0|C:\\a|Bad|0|0|0|0|task"}},
      {u"mc", Virware, kDetected, 0, {}},
      {u"ods",
       Vulnerability,
       kDetected,
       0,
       {"ods: InfectedObjectFoundEvent objectPath=\"C:\\a\" detectName=\"Bad\" danger=1 verdict=2 "
        "malwareType=60",
        "ods: OnDemandScanStatistics vulnerabilities=1 scanned=1"},
       {"ODSInfectedObjectFoundEvent|0|C:\\a|Bad|0|0|0|0|task"}},
      {u"ods",
       Virware,
       kTreated,
       kCure,
       {"ods: InfectedObjectProcessedEvent objectPath=\"C:\\a\" detectName=\"Bad\" danger=1 "
        "verdict=2 malwareType=1 action=3",
        "ods: OnDemandScanStatistics cured=1"},
       {"ODSInfectedObjectProcessedEvent|0|C:\\a|Bad|0|0|0|3|task"}},
      {u"ods",
       Virware,
       kTreated,
       kQuarantine,
       {"ods: InfectedObjectProcessedEvent objectPath=\"C:\\a\" detectName=\"Bad\" danger=1 "
        "verdict=2 malwareType=1 action=1",
        "ods: OnDemandScanStatistics quarantined=1"},
       {"ODSInfectedObjectProcessedEvent|0|C:\\a|Bad|0|0|0|1|task"}},
      {u"oas",
       Virware,
       kTreated,
       kDelete,
       {"oas: InfectedObjectProcessedEvent objectPath=\"C:\\a\" processId=4 detectName=\"Bad\" "
        "danger=1 verdict=2 malwareType=1 action=2",
        "oas: OnAccessScanStatistics neutralized=1"},
       {"OASInfectedObjectProcessedEvent|0|C:\\a|System|Bad|0|0|0|2"}},
      {u"oas", Virware, kTreated, 0x1000, {}},
      {u"oas",
       Virware,
       kUntreated,
       kDelete,
       {"oas: InfectedObjectNotProcessedEvent objectPath=\"C:\\a\" processId=4 detectName=\"Bad\" "
        "danger=1 verdict=2 malwareType=1 action=2 failureReason=13"},
       {"OASInfectedObjectNotProcessedEvent|0|C:\\a|System|Bad|0|0|0|13|2"}},
      {u"ods",
       Pupware,
       kTreatAction,
       kBackup,
       {"ods: InfectedObjectProcessedEvent objectPath=\"C:\\a\" detectName=\"Bad\" danger=1 "
        "verdict=2 malwareType=23 action=1",
        "ods: OnDemandScanStatistics quarantined=1"},
       {"ODSInfectedObjectProcessedEvent|0|C:\\a|Bad|0|0|0|1|task"}},
      {u"SW2",
       Virware,
       kDetected,
       0,
       {"SW2: SystemWatcherMalwareProcessedEvent infectedObjectName=\"C:\\a\" malwareType=1 "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\"",
        "SW2: SystemWatcherStatistics threats=1 scanned=1"},
       {"SystemWatcherMalwareProcessedEvent|0|C:\\a|Bad|System"}},
      {u"SW2",
       Virware,
       kTreatAction,
       kAllow,
       {"SW2: SystemWatcherMalwareProcessedEvent result=7 infectedObjectName=\"C:\\a\" "
        "malwareType=1 detectName=\"Bad\" processId=4 imagePath=\"C:\\a\"",
        "SW2: SystemWatcherStatistics neutralized=1"},
       {"SystemWatcherMalwareProcessedEvent|7|C:\\a|Bad|System"}},
      {u"SW2",
       Virware,
       kTreated,
       kCureOnReboot,
       {"SW2: SystemWatcherMalwareProcessedEvent result=6 infectedObjectName=\"C:\\a\" "
        "malwareType=1 detectName=\"Bad\" processId=4 imagePath=\"C:\\a\"",
        "SW2: SystemWatcherStatistics neutralized=1"},
       {"SystemWatcherMalwareProcessedEvent|6|C:\\a|Bad|System"}},
      {u"SW2", Virware, kTreated, kAddToExclusions, {}},
      {u"SW2",
       Virware,
       kUntreated,
       kDelete,
       {"SW2: SystemWatcherMalwareNotProcessedEvent result=1 infectedObjectName=\"C:\\a\" "
        "malwareType=1 detectName=\"Bad\" processId=4 imagePath=\"C:\\a\""}},
      {u"SW2", Virware, kUntreated, kCure, {}},
      {u"hipstask",
       Virware,
       kDetected,
       0,
       {"hips: ApplicationControlMalwareProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\"",
        "hips: ApplicationControlStatistics threats=1 scanned=1"},
       {"ApplicationControlMalwareProcessedEvent|0|C:\\a|Bad|System|System"}},
      {u"hipstask",
       Adware,
       kDetected,
       0,
       {"hips: ApplicationControlAdwareProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\""},
       {"ApplicationControlAdwareProcessedEvent|0|C:\\a|Bad|System|System"}},
      {u"hipstask",
       Riskware,
       kTreated,
       kDeleteOnReboot,
       {"hips: ApplicationControlRiskwareProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\" result=4"},
       {"ApplicationControlRiskwareProcessedEvent|4|C:\\a|Bad|System|System"}},
      {u"hipstask", Adware, kTreated, kCure, {}},
      {u"hipstask",
       Suspicion,
       kTreated,
       kCure,
       {"hips: ApplicationControlSuspicionProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\" result=4"},
       {"ApplicationControlSuspicionProcessedEvent|4|C:\\a|Bad|System|System"}},
      {u"hipstask",
       Trojware,
       kTreated,
       kSkip,
       {"hips: ApplicationControlMalwareProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\" result=3",
        "hips: ApplicationControlStatistics"},
       {"ApplicationControlMalwareProcessedEvent|3|C:\\a|Bad|System|System"}},
      {u"hipstask",
       Trojware,
       kUntreated,
       kDelete,
       {"hips: ApplicationControlMalwareProcessedEvent infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" processId=4 imagePath=\"C:\\a\" result=3",
        "hips: ApplicationControlStatistics"},
       {"ApplicationControlMalwareProcessedEvent|3|C:\\a|Bad|System|System"}},
      {u"httpscan",
       Virware,
       kDetected,
       0,
       {"httpscan: WebInfectedDownloadDetectedEvent malwareType=1 objectType=2 url=\"C:\\a\" "
        "detectName=\"Bad\" processId=4"},
       {"WebInfectedDownloadDetectedEvent|1|2|System|C:\\a|Bad"}},
      {u"httpscan",
       MalwareTypeEnum{24},  // of a later time
       kDetected,
       0,
       {"httpscan: WebInfectedDownloadDetectedEvent objectType=2 url=\"C:\\a\" detectName=\"Bad\" "
        "processId=4"},
       {"WebInfectedDownloadDetectedEvent|0|2|System|C:\\a|Bad"}},
      {u"httpscan",
       Virware,
       kTreated,
       kBlock,
       {"httpscan: WebInfectedDownloadProcessedEvent result=32 objectType=2 malwareType=1 "
        "url=\"C:\\a\" detectName=\"Bad\" processId=4",
        "httpscan: MalwareUrlStatistics blocked=1 scanned=1"},
       {"WebInfectedDownloadProcessedEvent|32|1|2|System|C:\\a|Bad"}},
      {u"httpscan", Virware, kTreated, kDelete, {}},
      {u"httpscan",
       Virware,
       kUntreated,
       kAllow,
       {"httpscan: WebInfectedDownloadNotProcessedEvent result=16 objectType=2 malwareType=1 "
        "reason=3 url=\"C:\\a\" detectName=\"Bad\" processId=4 (refused)"}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Fire(c.event, c.action, Threat(c.taskType, c.type)), c.reports)
        << qon::ToUtf8(c.taskType) << " event " << c.event << " action " << c.action;
    EXPECT_EQ(TakeRows(), c.rows) << qon::ToUtf8(c.taskType) << " action " << c.action;
  }
}

TEST_F(LegacyEventSinkTreatmentTest, MakesReportsOfPupware) {
  using namespace product::threat_action;
  using Properties = std::map<std::uint32_t, qon::variant_t>;
  const auto number = [](std::uint32_t value) { return qon::variant_t(value); };
  const struct {
    Event event;
    std::uint32_t action;
    Properties properties;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      // Another program has reported it.
      {kDetected,
       0,
       {{0x2000616, number(2)}, {0x6000617, "C:\\p.exe"}},
       {"SW2: PupwareActionTrackedByOtherProgramEvent pupwarePath=\"C:\\p.exe\" reportAsNew=true"},
       {"PupwareActionTrackedByOtherProgramEvent|C:\\p.exe|0|\\p.exe|1|130701924000000000|"
        "130701927020000000|130701927020000000"}},
      {kDetected, 0, {{0x2000600, number(2)}, {0x2000603, number(1)}}, {}},
      {kDetected,
       0,
       {{0x2000600, number(4)}, {0x2000603, number(1)}},
       {"SW2: PupwareSystemSettingsChangedEvent reportAsNew=true result=2 changeType=2"},
       {"PupwareSystemSettingsChangedEvent||0||2|2||||1|130701924000000000|130701927020000000|"
        "130701927020000000"}},
      // Asked about by the user, and by a browser of two kinds of settings.
      {kTreated,
       kBlock,
       {{0x2000600, number(3)},
        {0x2000601, number(3)},
        {0x2000602, number(5)},
        {0x6000608, "a.cfg"},
        {0x600060B, "Find [x]"},
        {0x600060C, "[y]"}},
       {"SW2: BrowserSettingsChangedEvent result=2 browser=4 settingsType=1 oldValue=\"a.cfg\" "
        "settingsType=6 oldValue=\"Find\" newValue=\"[y]\""},
       {"PupwareBrowserSettingsChangedEvent||0||2|4|1|a.cfg|||1|130701924000000000|"
        "130701927020000000|130701927020000000",
        "PupwareBrowserSettingsChangedEvent||0||2|4|6|Find|[y]||1|130701924000000000|"
        "130701927020000000|130701927020000000"}},
      {kTreatAction,
       kAllow,
       {{0x2000600, number(3)}, {0x2000603, number(8)}, {0x6000604, "DNS"}},
       {"SW2: PupwareSystemSettingsChangedEvent reportAsNew=true result=1 changeType=3 "
        "settingName=\"DNS\""},
       {"PupwareSystemSettingsChangedEvent||0||1|3|DNS|||1|130701924000000000|130701927020000000|"
        "130701927020000000"}},
      {kTreated,
       kAllow,
       {{0x2000600, number(4)},
        {0x2000613, std::int32_t{1}},
        {0x2000603, number(2)},
        {0x6000610, "Old"},
        {0x6000611, "New"}},
       {"SW2: PupwareSystemSettingsChangedEvent reportAsNew=true result=4 changeType=1 "
        "oldValue=\"Old\" newValue=\"New\""},
       {"PupwareSystemSettingsChangedEvent||0||4|1||Old|New|1|130701924000000000|"
        "130701927020000000|130701927020000000"}},
      {kTreated, kAllow, {{0x2000600, number(3)}, {0x2000603, number(16)}}, {}},
      {kUntreated,
       kRollback,
       {{0x2000600, number(3)}, {0x2000603, number(4)}, {0x2000616, number(1)}},
       {"SW2: PupwareSystemSettingsChangedEvent result=4 changeType=4"},
       {"PupwareSystemSettingsChangedEvent||0||4|4||||1|130701924000000000|130701927020000000|"
        "130701927020000000"}},
      {kUntreated, kDelete, {{0x2000600, number(3)}, {0x2000603, number(4)}}, {}},
  };
  for (const auto& c : cases) {
    const auto verdict = qon::MakeObject<fake::PupwareVerdict>();
    verdict->properties = c.properties;
    const auto threat = Threat(u"SW2", MalwareTypeEnum::Pupware);
    threat->services[product::IPupwareVerdict::iid] = qon::objptr_t<qon::IObject>(verdict);
    EXPECT_EQ(Fire(c.event, c.action, threat), c.reports);
    EXPECT_EQ(TakeRows(), c.rows);
  }
}

TEST_F(LegacyEventSinkTreatmentTest, KeepsPasswordsInAddressesOutOfReportsAndTraces) {
  using namespace product::threat_action;
  const std::u16string address = u"https://alice:hunter2@shop.example/cart";
  const auto blocked =
      Of<tessel::cMalwareUrlEvent>(u"httpscan", [&](auto& event) { event.url = address; });
  const auto threat = Threat(u"httpscan", MalwareTypeEnum::Virware);
  threat->object.name = address;
  const auto verdict = qon::MakeObject<fake::PupwareVerdict>();
  verdict->properties = {{0x2000600, std::uint32_t{3}},
                         {0x2000601, std::uint32_t{3}},
                         {0x2000602, std::uint32_t{2}},
                         {0x6000609, qon::ToUtf8(address)}};
  const auto pupware = Threat(u"SW2", MalwareTypeEnum::Pupware);
  pupware->services[product::IPupwareVerdict::iid] = qon::objptr_t<qon::IObject>(verdict);

  Lines reports = Send(blocked);
  const auto add = [&reports](const Lines& more) {
    ASSERT_FALSE(more.empty());
    reports.insert(reports.end(), more.begin(), more.end());
  };
  add(Send(Of<cDetectObjectInfo>(u"ods", [&](auto& object) {
    object.m_sObjectName = address;
    object.m_nObjectStatus = 2;
    object.m_nDetectNotCuredReason = 3;
  })));
  add(Fire(kTreated, kBlock, threat));
  add(Fire(kTreated, kBlock, pupware));
  sink->PublishReportEvent({u"a", u"b", 7}, SecurePaymentReportEvent{.url = address});
  add(TakeLines());
  core.Get<fake::Threats>().Describe({.threatId = 5, .objectType = 0x10001, .objectName = address});
  core.Get<fake::ThreatsEvents>().Fire(
      &product::IThreatsEvents::OnThreatsChanged,
      std::vector{product::ThreatChange{.threatId = 5, .oldStatus = 6, .status = 4}});
  add(TakeLines());
  for (const std::string& report : reports) EXPECT_THAT(report, Not(HasSubstr("hunter2")));
  EXPECT_THAT(reports[0], HasSubstr("https://shop.example/cart"));
  EXPECT_THAT(core.tracer->Text(), Not(HasSubstr("hunter2")));
}

TEST_F(LegacyEventSinkTreatmentTest, RefusesEventsThatTellOfNoThreat) {
  using product::threat_action::kDelete;
  for (const Event event : {kDetected, kTreatAction, kTreated, kUntreated}) {
    EXPECT_THAT(Fire(event, kDelete, nullptr), IsEmpty());
  }
  EXPECT_LT(sink->OnDetected(nullptr), 0);
  EXPECT_LT(sink->OnAction(nullptr, {}, qon::sOk), 0);
  EXPECT_LT(sink->OnFinished(nullptr, 0, qon::sOk), 0);
}

TEST_F(LegacyEventSinkTreatmentTest, KeepsWhatCanBeReadOfAName) {
  const auto threat = Threat(u"ods", MalwareTypeEnum::Trojware);
  threat->verdict.threatName = "\xFF\xD0\x96uk\xE2\x82.\xF0";
  Fire(kDetected, 0, threat);
  EXPECT_THAT(TakeRows(), ElementsAre("ODSInfectedObjectFoundEvent|0|C:\\a|Жuk.|0|0|0|0|task"));
  sink->OnPupwareUrlBlocked(4, "ads\xFF.com");
  EXPECT_THAT(TakeRows(),
              ElementsAre("InstallationAssistantAdvertisingBlockedEvent|4|System|System|ads.com"));
}

TEST_F(LegacyEventSinkTreatmentTest, ReportsThreatsInFilesThatNoProcessUses) {
  for (const auto& [type, row] :
       {std::pair(u"ods", "ODSInfectedObjectFoundEvent|0|C:\\a|Bad|0|0|0|0|task"),
        std::pair(u"oas", "OASInfectedObjectFoundEvent|0|C:\\a|C:\\a|Bad|0|0|0|0")}) {
    const auto threat = Threat(type, MalwareTypeEnum::Trojware);
    threat->properties->Put(product::threat_property_id::kActingProcess, std::uint64_t{0});
    Fire(kDetected, 0, threat);
    EXPECT_THAT(TakeRows(), ElementsAre(row));
  }
}

TEST_F(LegacyEventSinkTreatmentTest, ReportsTheTreatmentAfterTheNextScan) {
  const auto threat = Threat(u"ods", MalwareTypeEnum::Trojware);
  Fire(kDetected, 0, threat);
  core.tasks.Finish("Task_ods");
  core.tasks.StartTask("Task_ods");
  TakeRows();
  const std::string row = "ODSInfectedObjectProcessedEvent|0|C:\\a|Bad|0|0|0|2|task";
  Fire(kTreated, product::threat_action::kDelete, threat);
  EXPECT_THAT(TakeRows(), ElementsAre(row));
  // The machine was started again.
  const auto nextSink = MakeLogic<LegacyEventSink>(core.Environment(), writer);
  nextSink->OnTreated(product::threat_action::kDelete, threat.Get());
  EXPECT_THAT(TakeRows(), ElementsAre(row));
}

TEST_F(LegacyEventSinkTreatmentTest, ReportsTheTreatmentThoughAnotherTaskHasGotTheNumber) {
  core.tasks.NumberTasksAnew();
  const auto old = Threat(u"ods", MalwareTypeEnum::Trojware);
  Fire(kDetected, 0, old);
  core.tasks.Finish("Task_ods");
  core.tasks.NumberTasksAnew();
  const auto recent = Threat(u"oas", MalwareTypeEnum::Trojware);
  TakeRows();
  Fire(kTreated, product::threat_action::kDelete, old);
  EXPECT_THAT(TakeRows(), ElementsAre("ODSInfectedObjectProcessedEvent|0|C:\\a|Bad|0|0|0|2|task"));
  Fire(kDetected, 0, recent);
  Fire(kTreated, product::threat_action::kDelete, recent);
  EXPECT_THAT(TakeRows(),
              ElementsAre("OASInfectedObjectFoundEvent|0|C:\\a|System|Bad|0|0|0|0",
                          "OASInfectedObjectProcessedEvent|0|C:\\a|System|Bad|0|0|0|2"));
}

TEST_F(LegacyEventSinkTreatmentTest, NamesTheProcessThatWasTerminated) {
  const auto threat = Threat(u"SW2", MalwareTypeEnum::Trojware);
  threat->objects = {{0, u"C:\\1"}, {0, u"C:\\2"}};
  using product::threat_action::kTerminate;
  EXPECT_THAT(
      Fire(kTreated, kTerminate, threat),
      ElementsAre(HasSubstr("C:\\2"), HasSubstr("Stat"), HasSubstr("C:\\1"), HasSubstr("Stat")));
  threat->properties->Put(product::threat_property_id::kTerminatedImage, u"C:\\3");
  EXPECT_THAT(Fire(kTreated, kTerminate, threat),
              ElementsAre(HasSubstr("C:\\3"), HasSubstr("Stat")));
}

TEST_F(LegacyEventSinkTreatmentTest, ReportsNothingOfWhatIsNoBusinessOfTheUser) {
  const auto silent = Threat(u"ods", MalwareTypeEnum::Trojware);
  silent->verdict.detectStatus = 6;
  EXPECT_THAT(Fire(kDetected, 0, silent), IsEmpty());
  const auto ofService = Threat(u"ods", MalwareTypeEnum::Trojware);
  ofService->properties->Put(product::threat_property_id::kTaskId, product::kAntimalwareService);
  EXPECT_THAT(Fire(kDetected, 0, ofService), IsEmpty());
  const auto ofAnotherKind = Threat(u"ods", MalwareTypeEnum::Trojware);
  ofAnotherKind->properties->Put(product::threat_property_id::kSourceKind, std::uint32_t{14});
  EXPECT_THAT(Fire(kDetected, 0, ofAnotherKind), IsEmpty());
}

TEST_F(LegacyEventSinkTreatmentTest, MakesReportsOfRollbacks) {
  const struct {
    std::uint32_t objectType, actionType;
    qon::result_t result;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      {0,
       2,
       qon::sOk,
       {"SW2: SystemWatcherRollbackProcessedEvent result=2 infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" rolledBackObjectName=\"C:\\new\\b\" malwareType=2 "
        "imagePath=\"C:\\a\""},
       {"SystemWatcherRollbackProcessedEvent|2|C:\\a|Bad|C:\\new\\b|C:\\a"}},
      {2,
       3,
       qon::sOk,
       {"SW2: SystemWatcherRollbackProcessedEvent result=4 infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" rolledBackObjectName=\"C:\\old\\a\" malwareType=2 "
        "imagePath=\"C:\\a\""},
       {"SystemWatcherRollbackProcessedEvent|4|C:\\a|Bad|C:\\old\\a|C:\\a"}},
      {2,
       1,
       qon::sOk,
       {"SW2: SystemWatcherRollbackProcessedEvent infectedObjectName=\"C:\\a\" detectName=\"Bad\" "
        "rolledBackObjectName=\"C:\\new\\b\" malwareType=2 imagePath=\"C:\\a\""},
       {"SystemWatcherRollbackProcessedEvent|0|C:\\a|Bad|C:\\new\\b|C:\\a"}},
      {1,
       4,
       qon::sOk,
       {"SW2: SystemWatcherRollbackProcessedEvent result=5 infectedObjectName=\"C:\\a\" "
        "detectName=\"Bad\" rolledBackObjectName=\"C:\\old\\a\" malwareType=2 "
        "imagePath=\"C:\\a\""},
       {"SystemWatcherRollbackProcessedEvent|5|C:\\a|Bad|C:\\old\\a|C:\\a"}},
      {9,
       0,
       qon::sOk,
       {"SW2: SystemWatcherRollbackProcessedEvent infectedObjectName=\"C:\\a\" detectName=\"Bad\" "
        "rolledBackObjectName=\"C:\\old\\a\" malwareType=2 imagePath=\"C:\\a\""},
       {"SystemWatcherRollbackProcessedEvent|0|C:\\a|Bad|C:\\old\\a|C:\\a"}},
      {0, 0, qon::eUnspecified, {}}};
  for (const auto& c : cases) {
    product::RollbackActionInfo action{c.objectType, c.actionType, u"C:\\old",
                                       u"a",         u"C:\\new\\", u"b"};
    const auto threat = Threat(u"SW2", MalwareTypeEnum::Trojware);
    core.Get<fake::RollbackEvents>().Fire(&product::IRollbackEvents::OnAction, threat.Get(), action,
                                          c.result);
    EXPECT_EQ(TakeLines(), c.reports);
    EXPECT_EQ(TakeRows(), c.rows);
  }
}

TEST_F(LegacyEventSinkTest, ReportsWhatActiveDisinfectionHasDone) {
  const auto change = [&](std::uint32_t objectType, std::uint32_t oldStatus, std::uint32_t status) {
    product::ThreatDescription threat;
    threat.threatId = 5;
    threat.taskId = 7;
    threat.objectType = objectType;
    threat.objectName = u"C:\\a";
    threat.detectName = "Bad";
    core.Get<fake::Threats>().Describe(threat);
    core.Get<fake::ThreatsEvents>().Fire(
        &product::IThreatsEvents::OnThreatsChanged,
        std::vector<product::ThreatChange>{
            {.threatId = 5, .oldStatus = oldStatus, .status = status}});
    return TakeLines();
  };
  EXPECT_THAT(
      change(0x5001, 6, 4),
      ElementsAre(
          "ods: InfectedObjectProcessedEvent objectPath=\"C:\\a\" detectName=\"Bad\" action=2",
          "ods: OnDemandScanStatistics deleted=1"));
  EXPECT_THAT(change(0x5001, 5, 4), IsEmpty());
  EXPECT_THAT(change(0x5001, 6, 2), IsEmpty());
  EXPECT_THAT(change(0x2000, 6, 4), IsEmpty());
}

// Events that components hand over themselves.

TEST_F(LegacyEventSinkTest, MakesReportsOfUpdatesAndSecureBanking) {
  using enum UpdaterReportKind;
  const auto updater = [](UpdaterReportKind kind, std::uint32_t code, std::u16string second = u"") {
    return qon::anyptr_t(UpdaterReportEvent{kind, code, u"a", std::move(second), u"", 5});
  };
  const auto payment = [](std::uint32_t kind) {
    return qon::anyptr_t(SecurePaymentReportEvent{kind, 2, u"http://a", 1, 1});
  };
  const struct {
    qon::anyptr_t event;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      {updater(kResult, 12),
       {"rollbackupdate: UpdaterComponentNotUpdatedEvent reason=1 component=\"a\""},
       {"UpdaterComponentNotUpdatedEvent|1|a|task"}},
      {updater(kProgress, 31, u"http://b"),
       {"rollbackupdate: UpdaterRuntimeErrorEvent resource=\"http://b/a\" error=40"},
       {"UpdaterRuntimeErrorEvent|http://b/a|40|task"}},
      {updater(kProgress, 33),
       {"rollbackupdate: UpdaterRuntimeErrorEvent resource=\"a\" error=33"},
       {"UpdaterRuntimeErrorEvent|a|33|task"}},
      {updater(kProgress, 100, u"ZT"),
       {"rollbackupdate: UpdaterSourceSelectedEvent sourceType=2 url=\"a\""},
       {"UpdaterSourceSelectedEvent|2|a|task"}},
      {updater(kProgress, 100, u"zt"),
       {"rollbackupdate: UpdaterSourceSelectedEvent sourceType=3 url=\"a\""},
       {"UpdaterSourceSelectedEvent|3|a|task"}},
      {updater(kProgress, 101),
       {"rollbackupdate: UpdaterSourceSelectedEvent sourceType=4 url=\"a\""},
       {"UpdaterSourceSelectedEvent|4|a|task"}},
      {updater(kProgress, 102),
       {"rollbackupdate: UpdaterProxySelectedEvent proxy=\"a\""},
       {"UpdaterProxySelectedEvent|a|task"}},
      {qon::anyptr_t(UpdaterReportEvent{kProgress, 102, u"alice:my secret@proxy:80"}),
       {"rollbackupdate: UpdaterProxySelectedEvent proxy=\"proxy:80\""},
       {"UpdaterProxySelectedEvent|proxy:80|task"}},
      {updater(kProgress, 103), {}},
      {updater(kProgress, 104),
       {"rollbackupdate: UpdaterFileDownloadedEvent url=\"a\" size=5"},
       {"UpdaterFileDownloadedEvent|a|5|task"}},
      {updater(kProgress, 108),
       {"rollbackupdate: UpdaterFileUpdatedEvent action=2 file=\"a\""},
       {"UpdaterFileUpdatedEvent|2|a|task"}},
      {updater(kProgress, 114),
       {"rollbackupdate: UpdaterStageChangedEvent stage=114"},
       {"UpdaterStageChangedEvent|114|task"}},
      {updater(kProgress, 116, u"10.0.0.1"),
       {"rollbackupdate: UpdaterDNSResolvedEvent url=\"a\" ip=\"10.0.0.1\""},
       {"UpdaterDNSResolvedEvent|a|10.0.0.1|task"}},
      {updater(kProgress, 119),
       {"rollbackupdate: UpdaterComponentNotUpdatedEvent component=\"a\""},
       {"UpdaterComponentNotUpdatedEvent|0|a|task"}},
      {updater(kProgress, 120),
       {"rollbackupdate: UpdaterConnectingHostEvent hostIP=\"a\""},
       {"UpdaterConnectingHostEvent|a|task"}},
      {updater(kInstalledBasesDate, 0), {}},
      {payment(0),
       {"rollbackupdate: FerrinPhishingUrlDetectedEvent url=\"http://a\" browserType=2 "
        "detectSource=1 blocked=true"},
       {"FerrinPhishingUrlDetectedEvent|http://a|2|1|1|task"}},
      {payment(1),
       {"rollbackupdate: FerrinVulnerabilityDetectedEvent reason=1"},
       {"FerrinVulnerabilityDetectedEvent|1|task"}},
      {payment(2),
       {"rollbackupdate: FerrinUntrustedCertificateDetectedEvent url=\"http://a\" browserType=2 "
        "extendedVerdict=1"},
       {"FerrinUntrustedCertificateDetectedEvent|http://a|2|1|task"}},
      {payment(3), {}},
      {qon::anyptr_t(TaskExecutionFailedEvent{4}),
       {"rollbackupdate: TaskExecutionFailedEvent errorCode=4"},
       {"RollbackTaskExecutionFailedEvent|task|4"}},
  };
  for (const auto& c : cases) {
    sink->PublishReportEvent({u"Updater", u"rollbackupdate", 7}, c.event);
    EXPECT_EQ(TakeLines(), c.reports);
    EXPECT_EQ(TakeRows(), c.rows);
  }
}

TEST_F(LegacyEventSinkTest, TellsTheResultOfAnUpdateWhenItHasEnded) {
  core.tasks.StartTask("Updater");
  core.tasks.SetStatistics("Updater",
                           tessel::UpdaterTaskStatistics{
                               .progress = 90, .downloadedSizeTotal = 1000, .downloadSpeed = 50});
  writer->taskId = core.tasks.Profile("Updater").m_nRuntimeId;
  TakeLines();
  clock.Advance(2000);
  const ReportTaskInfo task{u"Updater", u"updater", writer->taskId};
  sink->PublishReportEvent(task, UpdaterReportEvent{UpdaterReportKind::kFinished, 31});
  EXPECT_THAT(TakeLines(), IsEmpty());
  core.tasks.Finish("Updater");
  EXPECT_THAT(TakeLines(),
              ElementsAre("updater: TaskStateChangedEvent taskState=3",
                          "updater: TaskFinishedEvent result=-1 downloadedSizeTotal=1000 "
                          "downloadSpeed=50 duration=20000000 error=40",
                          "updater: UpdaterProgressEvent downloadedSizeTotal=1000 downloadSpeed=50 "
                          "progress=90"));
}

struct CustomObjects final : qon::Object<IScanTaskCustomObjects> {
  result_t GetCustomScanObjects(std::uint32_t, std::vector<CustomScanObject>& objects) override {
    objects = {{u"D:", CustomScanObjectType::Disk}};
    return qon::sOk;
  }
};

// Refuses two calls out of three, and throws at one of them.
struct BusyThreats final : qon::Object<product::IThreatsInfoProvider> {
  result_t GetTaskThreatStatistics(std::uint32_t, std::uint32_t, TaskStatistics& counts) override {
    if (++calls % 3 == 1) throw std::runtime_error("busy");
    if (calls % 3 == 2) return qon::eNotReady;
    counts[1] = 7;
    return qon::sOk;
  }
  int calls = 0;
};

TEST_F(LegacyEventSinkTest, CountsWhatAScanLeavesAlsoWhenTheEngineIsBusy) {
  core.Register<product::IThreatsInfoProvider>(qon::MakeObject<BusyThreats>());
  tessel::cProfileBase scan;
  scan.m_nRuntimeId = 7;
  scan.type = u"ods";
  scan.name = u"Scan_Objects$12";
  scan.state = tessel::kTaskCompleted;
  core.Signals().OnTaskStateChanged(scan);
  EXPECT_THAT(TakeLines(), ElementsAre("ods: TaskStateChangedEvent taskState=3",
                                       "ods: ScanStateChangedEvent taskState=3 untreated=7"));
}

TEST_F(LegacyEventSinkTest, FollowsTheCourseOfTasks) {
  core.Register<IScanTaskCustomObjects>(qon::MakeObject<CustomObjects>());
  core.Get<fake::Threats>().SetTaskStatistics(7, {0, 1, 0, 0, 0, 2, 4});
  core.Get<fake::Bases>().Set({.basesTime = 5});
  const auto change = [&](std::u16string name, std::uint32_t state) {
    tessel::cProfileBase task;
    task.m_nRuntimeId = 7;
    task.type = u"ods";
    task.name = std::move(name);
    task.state = state;
    task.lastError = 9;
    core.Signals().OnTaskStateChanged(task);
    return TakeLines();
  };
  const struct {
    const char16_t* name;
    std::uint32_t state;
    Lines reports;
    Lines rows = {};
  } cases[] = {
      {u"Scan_Objects$12",
       tessel::kTaskStarting,
       {"ods: TaskStateChangedEvent", "ods: ScanStartedEvent name=\"D:\""},
       {"ODSTaskStateChangedEvent|0|ods|Scan_Objects|task|0",
        "TaskStateChangedEvent|0|task|ods|Scan_Objects",
        "ODSTaskStatisticsEvent|task|Scan_Objects|NULL|5|0|0|0|0|0|0|0|0|0|0"}},
      {u"Scan_System_Memory",
       tessel::kTaskStarting,
       {"ods: TaskStateChangedEvent"},
       {"TaskStateChangedEvent|0|task|ods|Scan_System_Memory"}},
      {u"Strange", tessel::kTaskStarting, {"ods: TaskStateChangedEvent (refused)"}},
      {u"Scan_Objects$12",
       tessel::kTaskPaused,
       {"ods: TaskStateChangedEvent taskState=4",
        "ods: ScanStateChangedEvent taskState=4 untreated=7"},
       {"ODSTaskStateChangedEvent|4|ods|Scan_Objects|task|0",
        "TaskStateChangedEvent|4|task|ods|Scan_Objects"}},
      {u"Scan_Objects$12",
       tessel::kTaskResuming,
       {"ods: TaskStateChangedEvent taskState=5", "ods: ScanStateChangedEvent taskState=5"},
       {"ODSTaskStateChangedEvent|5|ods|Scan_Objects|task|0",
        "TaskStateChangedEvent|5|task|ods|Scan_Objects"}},
      {u"Scan_Objects$12",
       tessel::kTaskFailed,
       {"ods: TaskStateChangedEvent taskState=2",
        "ods: ScanStateChangedEvent taskState=2 untreated=7",
        "ods: TaskExecutionFailedEvent errorCode=9"},
       {"ODSTaskStateChangedEvent|2|ods|Scan_Objects|task|0",
        "TaskStateChangedEvent|2|task|ods|Scan_Objects", "ODSTaskExecutionFailedEvent|task|9"}},
      {u"Scan_Objects$12", tessel::kTaskRunning, {}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(change(c.name, c.state), c.reports);
    EXPECT_EQ(TakeRows(), c.rows);
  }
  EXPECT_EQ(Writer::Read("select taskState,finishTime,untreated from ODSTaskStatisticsEvent"),
            "2|130701927020000000|7");

  // An engine that is not there yet, or has gone.
  core.Remove<product::IBasesInfoProvider>();
  EXPECT_THAT(change(u"Scan_Objects$12", tessel::kTaskStarting),
              ElementsAre("ods: TaskStateChangedEvent", "ods: ScanStartedEvent name=\"D:\""));
  core.Remove<product::IThreatsInfoProvider>();
  EXPECT_THAT(change(u"Scan_Objects$12", tessel::kTaskFailed),
              ElementsAre("ods: TaskStateChangedEvent taskState=2",
                          "ods: ScanStateChangedEvent taskState=2",
                          "ods: TaskExecutionFailedEvent errorCode=9"));
}

TEST_F(LegacyEventSinkTest, ReportsTasksThatCannotRun) {
  const auto report = [&](std::uint32_t notification, std::uint32_t error) {
    tessel::cProfileBase task;
    task.m_nRuntimeId = 7;
    task.type = u"ods";
    task.lastError = error;
    sink->Process(notification, task, 0, 0);
    return TakeLines();
  };
  EXPECT_THAT(report(eNtfTaskCanNotExecute, 5),
              ElementsAre("ods: TaskExecutionFailedEvent errorCode=5"));
  EXPECT_THAT(report(eNtfTaskCanNotExecute, 0x80000051), IsEmpty());
  EXPECT_THAT(report(eNtfTaskCanNotExecute, 0xA1910004), IsEmpty());
  EXPECT_THAT(report(0, 5), IsEmpty());
}

}  // namespace
}  // namespace bl::reporting
