/*
 * Checks the model end to end: the tests publish events through it and read the resulting rows
 * back from the database as text. The fixture creates the schema and then plays the writer, so
 * rows appear as soon as an event is published, while counts reach their tables when a test writes
 * the statistics. Time comes from a stopped clock and the names of programs from the lookups made
 * here, which makes the expected rows exact. Expected strings separate columns with a bar and rows
 * with a space, and show a missing value as NULL.
 */
#include "reporting/model/reports_db_model.h"

#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "qon/text.h"
#include "reporting/model/records/antibanner.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/antispam.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/backup.h"
#include "reporting/model/records/do_not_track.h"
#include "reporting/model/records/instant_messenger.h"
#include "reporting/model/records/mail.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/parental_control.h"
#include "reporting/model/records/protection_statistics.h"
#include "reporting/model/records/pupware.h"
#include "reporting/model/records/secure_payments.h"
#include "reporting/model/records/system_watcher.h"
#include "reporting/model/records/tasks.h"
#include "reporting/model/records/updater.h"
#include "reporting/model/records/web.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;

// Processes 1 to 99 exist; so do all applications and paths.
ApplicationLookups TestLookups() {
  // Builds name and path from a kind and a number: process 5 becomes "process5" at
  // C:\process5.exe, and application 2 becomes "application2". An expected row thus tells which
  // lookup was asked and for which number.
  const auto named = [](const char16_t* kind, std::uint64_t id) {
    const std::u16string text = kind + qon::FromUtf8(std::to_string(id));
    return ApplicationInfo{text, u"C:\\" + text + u".exe"};
  };
  return {[named](std::uint64_t id) {
            // Tests use 0 and 100 for processes that can't be found. Widening this range would
            // turn their checks of the fallback into checks of a process that is found.
            if (id == 0 || id > 99) throw std::runtime_error("GetProcessByPID failed");
            return named(u"process", id);
          },
          [named](std::uint64_t id) { return named(u"application", id); },
          [](const std::u16string& path) {
            // A path is its own name here, so a whole path in appName shows that the name came
            // from a path and not from a process.
            return ApplicationInfo{path, path};
          }};
}

// GoogleTest makes a new instance for each test, so counts and sessions that the model holds in
// memory don't pass from one test to the next.
struct ReportsDbModelTest : testing::Test {
  ReportsDbModelTest() {
    ApplyConnectionPragmas(db);
    model.CreateSchema(db);
  }

  // What a writer does with one event.
  void Publish(const ReportTaskInfo& task, const auto& event) {
    // Counting comes first and may throw, and then no row is made. MakeOperations builds the whole
    // list before the first operation runs, so an event that it refuses leaves nothing in the
    // tables. No transaction is opened here.
    model.AccumulateStatistics(task, event);
    for (const DbOperation& operation : model.MakeOperations(task, event)) operation(db);
  }
  void WriteStatistics() {
    // Until they are forgotten, written counts stay in memory to be written again after a
    // rollback. A test of a failed batch must therefore call Write itself instead of this method.
    for (const auto& statistics : model.StatisticsWriters()) statistics->Write(db);
    model.ForgetWrittenStatistics();
  }

  // Static, so that lambdas without a capture can call it. When a statement fails, the result is
  // its error message, which EnumerationsAreImmutable relies on.
  static std::string Query(const std::string& sql) {
    return fake::QueryDatabase(u"C:\\reports.db", sql);
  }

  // "29C824FD NetworkAttackEvent:Normal": publishers know an event by its number, readers filter by
  // its table and severity.
  template <class Event>
  std::string KindOf(const Event& event, const ReportTaskInfo& from = {u"Scan_Objects"}) {
    // The highest id before publishing is the boundary, so the second query sees the rows of this
    // event alone. While the table is empty max gives NULL, and "id>NULL" would match nothing;
    // ifnull makes it 0.
    const std::string last = Query("select ifnull(max(id),0) from TaskEvent");
    Publish(from, event);
    // Eight hexadecimal digits, a space and the terminating zero need 10 of the 16 characters.
    // Leading zeros are kept, as in 0422EC65.
    char number[16];
    std::snprintf(number, sizeof number, "%08X ", Event::serid);
    // These are inner joins: if an event makes no row, the number stands alone with its space. Two
    // rows would give two kinds with a space between them.
    return number + Query(
                        "select t.name||':'||s.name from TaskEvent join TaskEventEnum t "
                        "on t.value=tableId join EventSeverityEnum s on s.value=severity "
                        "where id>" +
                        last);
  }

  // Members are made in this order and destroyed in the reverse one, so drives and clock exist
  // before the model and the connection, and outlast both.
  const ReportTaskInfo task{u"Name$1", u"type", 7};
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  ReportsDbModel model{u"1.2.3", TestLookups()};
  SqliteDb db{u"C:\\reports.db", nullptr};
};

// Tables and constants are compared with the schema's text. The triggers' names stand crosswise in
// all files.
TEST_F(ReportsDbModelTest, EachTableOfConstantsHasTheTriggersThatReadersKnow) {
  // Counts the triggers of the whole file. A further table of constants with the three triggers
  // that ODS has below would make it 360.
  EXPECT_EQ(Query("select count(*) from sqlite_master where type='trigger'"), "357");
  EXPECT_EQ(Query("select sql||';' from sqlite_master where type='trigger' and tbl_name='ODS'"),
            "CREATE TRIGGER DenyDeleteODS delete on ODS begin select raise(abort, 'table ODS is "
            "immutable'); end; "
            "CREATE TRIGGER DenyUpdateODS insert on ODS begin select raise(abort, 'table ODS is "
            "immutable'); end; "
            "CREATE TRIGGER DenyInsertODS update on ODS begin select raise(abort, 'table ODS is "
            "immutable'); end;");
  // There is one row because the fixture calls CreateSchema once. It holds the result of
  // GetSchemaVersion and the product version that the fixture gives to the model.
  EXPECT_EQ(Query("select * from Version"), "49|1.2.3");
}

TEST_F(ReportsDbModelTest, EnumerationsAreImmutable) {
  // Inserting, updating and deleting are held off by separate triggers, so each needs its own
  // statement. The trigger aborts the statement, and Query returns the text of that abort.
  for (const char* change :
       {"insert into EventSeverityEnum values ('Low', 3)", "update EventSeverityEnum set name=''",
        "delete from EventSeverityEnum"}) {
    EXPECT_EQ(Query(change), "table EventSeverityEnum is immutable");
  }
}

TEST_F(ReportsDbModelTest, AnEventBecomesARowOfItsTableAndOfTheBaseTable) {
  NetworkAttackEvent attack;
  attack.protocol = NetworkAttackBlockerProtocol::TCP;
  attack.attackerIP = "1.2.3.4";
  attack.attackDescription = u"Жук";
  Publish(task, attack);
  EXPECT_EQ(Query("select * from NetworkAttackEvent"), "1|1.2.3.4|NULL|Жук|6|0");
  // The base row has id 1, table number 1, severity 2, which is Normal, and the time of the
  // stopped clock. The row of the event begins with the same id, which ties the two together.
  EXPECT_EQ(Query("select * from TaskEvent"), "1|1|2|130701927020000000");

  AntiBannerUrlDetectedEvent banner{AntibannerResultEnum::Blocked,
                                    AntibannerDetectTypeEnum::BlackHeuristic, 5,
                                    u"https://me@Example.com:8080/a?b"};
  fake::Machine machine;
  machine->timeZone = "Asia/Tokyo";
  Publish(task, banner);
  // The site keeps scheme, host and port and loses the user name, path and query. localDate is the
  // local midnight expressed in UTC: the clock shows 09:05:02 UTC, which is 18:05:02 in Tokyo, and
  // that day began at 15:00 UTC on the day before. This is 9 hours, or 324000000000 units of 100
  // ns, before the UTC midnight 130701600000000000.
  EXPECT_EQ(Query("select TaskEvent_id,appName,site,localDate from AntiBannerUrlDetectedEvent"),
            "2|process5|https://Example.com:8080|130701276000000000");
  // A day that starts at one o'clock, as the clocks go forward at midnight.
  machine->timeZone = "America/Sao_Paulo";
  // This is 15:00 UTC, with local time two hours behind. The expected date is 12 hours or
  // 432000000000 units earlier, at 01:00, the first moment of that day. Going back the 13 hours
  // that the clock shows would end at 23:00 of the day before.
  clock.SetTime(130582044000000000);  // 2014-10-19 13:00
  Publish(task, banner);
  EXPECT_EQ(Query("select localDate from AntiBannerUrlDetectedEvent where TaskEvent_id=3"),
            "130581612000000000");

  // Numbers above the signed range: those of enumerations are stored as negative ones.
  Publish({u"", u"", 0xFFFFFFFF}, UpdaterStageChangedEvent{StageTypeEnum::UpdatingFiles});
  // The number of a task keeps its unsigned value, 2^32 - 1. The certificate status below is
  // stored less 2^32 instead: 2147614724 becomes -2147352572. The table of constants must hold the
  // same signed form, or the join would find no name.
  EXPECT_EQ(Query("select taskId from UpdaterStageChangedEvent"), "4294967295");
  Publish(task,
          WebSslInvalidCertificateProcessedEvent{
              WevAVMonitorResultEnum::Allowed, WebCertificateStatusEnum::SelfSigned, u"host", 100});
  EXPECT_EQ(
      Query("select certificateStatus,name,appName from WebSslInvalidCertificateProcessedEvent "
            "join WebCertificateStatusEnum on value=certificateStatus"),
      "-2147352572|SelfSigned|NULL");
}

TEST_F(ReportsDbModelTest, SeveritiesFollowFromWhatWasDone) {
  // Rows of earlier calls stay in the base table, so the newest id is the one that belongs to this
  // event.
  const auto severity = [this](const auto& event) {
    Publish(task, event);
    return Query(
        "select name from TaskEvent join EventSeverityEnum on value=severity "
        "order by id desc limit 1");
  };
  const std::u16string url = u"http://a.com/b";
  using enum WevAVMonitorResultEnum;
  // The two events weigh a result in opposite ways. Allowed is Medium for the processed download
  // and Hi for the other, while Blocked, in WebAndMailEventsHaveTheirKinds, is Hi for the
  // processed one and Medium for the other.
  EXPECT_EQ(severity(WebInfectedDownloadProcessedEvent{.result = Allowed, .url = url}), "Medium");
  EXPECT_EQ(severity(WebInfectedDownloadNotProcessedEvent{.result = Allowed, .url = url}), "Hi");

  const auto control = [&](ApplicationControlApplicationActionEnum action, bool isAllowed) {
    ApplicationControlActionProcessedEvent event;
    event.action = action;
    event.result =
        isAllowed ? ApplicationControlResultEnum::Allowed : ApplicationControlResultEnum::Blocked;
    event.processId = 0;  // as good as none
    // Without a process to look up, the name has to come from this path. The query for distinct
    // names checks the three calls at once: a single name means that none of them took another
    // way.
    event.imagePath = u"C:\\a.exe";
    return severity(event);
  };
  using enum ApplicationControlApplicationActionEnum;
  // Action and result decide together: opening the camera is Normal when blocked and Medium when
  // allowed, yet injecting code is Hi even when blocked.
  EXPECT_EQ(control(OpenVideoCamera, false), "Normal");
  EXPECT_EQ(control(OpenVideoCamera, true), "Medium");
  EXPECT_EQ(control(CodeInject, false), "Hi");
  EXPECT_EQ(Query("select distinct appName from ApplicationControlActionProcessedEvent"),
            "C:\\a.exe");

  // This event brings its own severity. The value 7 ends as Hi and isn't refused, unlike the bad
  // values in EventsWithBadValuesAreRefusedWhole.
  const std::pair<std::uint32_t, const char*> parental[] = {
      {0, "Hi"}, {1, "Medium"}, {2, "Normal"}, {7, "Hi"}};
  for (const auto& [value, name] : parental) {
    ParentalControlFileDownloadEvent event;
    event.severity = static_cast<EventSeverityEnum>(value);
    EXPECT_EQ(severity(event), name);
  }
}

TEST_F(ReportsDbModelTest, NetworkAndUpdaterEventsHaveTheirKinds) {
  const auto error = UpdaterErrorCodeEnum::Canceled;
  // Writing the numbers out catches a changed serid. The model itself wouldn't complain about one,
  // since an event of an unknown type is no error and merely makes no row.
  EXPECT_EQ(KindOf(NetworkAttackEvent{}), "29C824FD NetworkAttackEvent:Normal");
  EXPECT_EQ(KindOf(FirewallNetworkPacketProcessedEvent{FirewallNetworkProtocolEnum::TCP,
                                                       FirewallDirectionEnum::Inbound,
                                                       FirewallResult::Allow, "", "", 1, 2, 0, 5}),
            "A6CC4976 FirewallNetworkPacketProcessedEvent:Medium");
  EXPECT_EQ(KindOf(FirewallStartupActivityNotControlledEvent{}),
            "6D55B380 FirewallStartupActivityNotControlledEvent:Hi");
  EXPECT_EQ(KindOf(WifiProtectionConnectToNetworkEvent{}),
            "973FED8A WifiProtectionConnectToNetworkEvent:Medium");
  EXPECT_EQ(KindOf(WifiProtectionUnsecurePasswordTransferEvent{}),
            "CA06D5E3 WifiProtectionUnsecurePasswordTransferEvent:Medium");
  EXPECT_EQ(KindOf(InstantMessagePhishingDetectedEvent{
                InstantMessengerMonitorResultEnum::Blocked,
                InstantMessengerMonitorPhishingDetectTypeEnum::Cloud}),
            "6038E5C1 InstantMessagePhishingDetectedEvent:Normal");
  EXPECT_EQ(KindOf(InstantMessageMalwareDetectedEvent{InstantMessengerMonitorResultEnum::Blocked}),
            "AB9E3647 InstantMessageMalwareDetectedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterSourceSelectedEvent{UpdaterSourceTypeEnum::URL}),
            "F0BB00D9 UpdaterSourceSelectedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterProxySelectedEvent{}), "5F06C8C1 UpdaterProxySelectedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterDNSResolvedEvent{}), "C12751B4 UpdaterDNSResolvedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterFileDownloadedEvent{}), "38FF36B1 UpdaterFileDownloadedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterFileUpdatedEvent{}), "144A15BE UpdaterFileUpdatedEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterComponentNotUpdatedEvent{}),
            "A3FC39E5 UpdaterComponentNotUpdatedEvent:Medium");
  EXPECT_EQ(KindOf(UpdaterRuntimeErrorEvent{u"", error}), "51C578BF UpdaterRuntimeErrorEvent:Hi");
  EXPECT_EQ(KindOf(UpdaterConnectingHostEvent{}), "6B2C371A UpdaterConnectingHostEvent:Normal");
  EXPECT_EQ(KindOf(UpdaterStageChangedEvent{StageTypeEnum::UpdatingFiles}),
            "DF989715 UpdaterStageChangedEvent:Normal");
  // One event type serves two tables, and the type of the task picks between them. The number is
  // therefore the same in both expectations. The result without an error is Normal, the one with
  // an error Hi.
  EXPECT_EQ(KindOf(TaskFinishedEvent{}, {u"", u"updater"}),
            "261A9EBA UpdaterTaskFinishedEvent:Normal");
  EXPECT_EQ(KindOf(TaskFinishedEvent{.error = error}, {u"", u"rollbackupdate"}),
            "261A9EBA RollbackTaskFinishedEvent:Hi");
}

TEST_F(ReportsDbModelTest, DetectionsHaveTheirKinds) {
  // The event is taken by value so that it can be filled in. Its object decides which scanner's
  // table gets the row, and an OnDemandScanObject sends these to ODS. Some events lack a danger or
  // an action; the two checks drop the assignment for those, which wouldn't compile otherwise.
  const auto detection = [&](auto event, std::uint32_t danger = 0) {
    event.object = qon::anyptr_t(OnDemandScanObject{});
    if constexpr (requires { event.danger; }) event.danger = danger;
    if constexpr (requires { event.action; }) event.action = AntimalwareActionEnum::Cure;
    return KindOf(event);
  };
  EXPECT_EQ(detection(CleanObjectFoundEvent{}), "A53041B8 ODSCleanObjectFoundEvent:Normal");
  EXPECT_EQ(detection(ArchiveObjectFoundEvent{}), "D768D5FE ODSArchiveObjectFoundEvent:Normal");
  EXPECT_EQ(detection(PackedObjectFoundEvent{}), "134AE844 ODSPackedObjectFoundEvent:Normal");
  EXPECT_EQ(detection(ObjectSkippedEvent{}), "A8ACC08F ODSObjectSkippedEvent:Normal");
  EXPECT_EQ(detection(ObjectScanFailedEvent{}), "30FB8893 ODSObjectScanFailedEvent:Medium");
  // For objects that are found, the severity follows the danger: 2 gives Medium here, and 3 gives
  // Hi for the suspicious one. What was done matters more afterwards: danger 4 is Normal once
  // processed, while danger 1 is Hi when not processed.
  EXPECT_EQ(detection(InfectedObjectFoundEvent{}, 2),
            "B8FFF5C7 ODSInfectedObjectFoundEvent:Medium");
  EXPECT_EQ(detection(SuspiciousObjectFoundEvent{}, 3),
            "ED574B12 ODSSuspiciousObjectFoundEvent:Hi");
  EXPECT_EQ(detection(InfectedObjectProcessedEvent{}, 4),
            "0422EC65 ODSInfectedObjectProcessedEvent:Normal");
  EXPECT_EQ(detection(InfectedObjectNotProcessedEvent{}, 1),
            "E424A0F2 ODSInfectedObjectNotProcessedEvent:Hi");
}

TEST_F(ReportsDbModelTest, WebAndMailEventsHaveTheirKinds) {
  EXPECT_EQ(KindOf(AntiBannerUrlDetectedEvent{AntibannerResultEnum::Blocked,
                                              AntibannerDetectTypeEnum::BlackDatabase, 5,
                                              u"http://a.com/"}),
            "ABDF78F5 AntiBannerUrlDetectedEvent:Normal");
  EXPECT_EQ(KindOf(AntispamMessageProcessedEvent{.processId = 5}),
            "22A21E2C AntispamMessageProcessedEvent:Normal");
  using Spam = AntispamMessageProcessedResultEnum;
  constexpr auto kBait = AntispamPhishingDetectTypeEnum::Cloud;
  EXPECT_EQ(KindOf(AntispamPhishingLinkDetectedEvent{Spam::Blocked, kBait, 5}),
            "D4F1504D AntispamPhishingLinkDetectedEvent:Hi");
  EXPECT_EQ(KindOf(AntispamMalwareLinkDetectedEvent{Spam::Allowed, {}, 5}),
            "3610738D AntispamMalwareLinkDetectedEvent:Normal");

  using Web = WevAVMonitorResultEnum;
  EXPECT_EQ(KindOf(WebMalwareUrlProcessedEvent{Web::Blocked,
                                               WebAVMonitorMalwareDetectTypeEnum::BlackCloud}),
            "D5AD8325 WebMalwareUrlProcessedEvent:Hi");
  EXPECT_EQ(
      KindOf(WebPhishingUrlProcessedEvent{Web::Allowed, WebAVMonitorPhishingDetectTypeEnum::Cloud}),
      "55832A37 WebPhishingUrlProcessedEvent:Medium");
  EXPECT_EQ(KindOf(WebInfectedDownloadDetectedEvent{}),
            "A3C9B221 WebInfectedDownloadDetectedEvent:Hi");
  EXPECT_EQ(KindOf(WebInfectedDownloadProcessedEvent{Web::Blocked}),
            "4B8CC418 WebInfectedDownloadProcessedEvent:Hi");
  EXPECT_EQ(KindOf(WebInfectedDownloadNotProcessedEvent{Web::Blocked}),
            "D43E7BFB WebInfectedDownloadNotProcessedEvent:Medium");
  EXPECT_EQ(
      KindOf(WebSslConnectionEvent{Web::Blocked, WebSslConnectionErrorEnum::HandshakeUnknownError}),
      "3E4E9D8E WebSslConnectionEvent:Medium");
  EXPECT_EQ(KindOf(WebSslInvalidCertificateProcessedEvent{Web::Blocked,
                                                          WebCertificateStatusEnum::SelfSigned}),
            "C8D5733A WebSslInvalidCertificateProcessedEvent:Medium");
  EXPECT_EQ(KindOf(WebSiteDetectEvent{
                true, {}, u"", {WebSiteCategories::Porno, WebSiteCategories::SexShops}}),
            "AECA5BFE WebSiteDetectEvent:Normal");
  // The list of categories is folded into one number with a bit for each: 17592186044418 is 2^44 +
  // 2^1. This doesn't fit into 32 bits, so readers need a 64-bit integer for the column.
  EXPECT_EQ(Query("select result,categories from WebSiteDetectEvent"), "32|17592186044418");

  EXPECT_EQ(KindOf(MailAVCleanObjectFoundEvent{}), "016C9305 MailAVCleanObjectFoundEvent:Normal");
  EXPECT_EQ(KindOf(MailAVArchiveObjectFoundEvent{}),
            "601288D0 MailAVArchiveObjectFoundEvent:Normal");
  EXPECT_EQ(KindOf(MailAVPackedObjectFoundEvent{}), "A63E7BA7 MailAVPackedObjectFoundEvent:Normal");
  EXPECT_EQ(KindOf(MailAVObjectSkippedEvent{}), "74CDB71D MailAVObjectSkippedEvent:Normal");
  EXPECT_EQ(KindOf(MailAVObjectScanFailedEvent{}), "94A75A2E MailAVObjectScanFailedEvent:Medium");
  // Mail has event types of its own, so no scanned object has to choose the table. With default
  // values an infected object is Hi when found, Medium when processed and Hi again when not
  // processed.
  EXPECT_EQ(KindOf(MailAVInfectedObjectFoundEvent{}), "A4AA2262 MailAVInfectedObjectFoundEvent:Hi");
  EXPECT_EQ(KindOf(MailAVSuspiciousObjectFoundEvent{}),
            "2690589C MailAVSuspiciousObjectFoundEvent:Medium");
  EXPECT_EQ(KindOf(MailAVInfectedObjectProcessedEvent{}),
            "259CD3B9 MailAVInfectedObjectProcessedEvent:Medium");
  EXPECT_EQ(KindOf(MailAVInfectedObjectNotProcessedEvent{}),
            "14B0D830 MailAVInfectedObjectNotProcessedEvent:Hi");
}

TEST_F(ReportsDbModelTest, EventsOfProgramsAndPaymentsHaveTheirKinds) {
  EXPECT_EQ(KindOf(SystemWatcherRollbackProcessedEvent{.infectedObjectName = u"a.exe"}),
            "21416164 SystemWatcherRollbackProcessedEvent:Hi");
  // The event gives no process here, so the name of the infected object serves as that of the
  // program.
  EXPECT_EQ(Query("select appName from SystemWatcherRollbackProcessedEvent"), "a.exe");
  EXPECT_EQ(KindOf(SystemWatcherMalwareProcessedEvent{}),
            "2533FF13 SystemWatcherMalwareProcessedEvent:Normal");
  EXPECT_EQ(KindOf(FerrinVulnerabilityDetectedEvent{}),
            "FB27022F FerrinVulnerabilityDetectedEvent:Hi");
  EXPECT_EQ(KindOf(FerrinPhishingUrlDetectedEvent{}), "B38046BB FerrinPhishingUrlDetectedEvent:Hi");
  EXPECT_EQ(KindOf(FerrinUntrustedCertificateDetectedEvent{}),
            "BA5B6A5A FerrinUntrustedCertificateDetectedEvent:Hi");
  EXPECT_EQ(KindOf(FerrinDnsHijackDetectedEvent{
                u"", "", FerrinDnsProtectionActionTypeEnum::CuredInHostsFile}),
            "18C9203F FerrinDnsHijackDetectedEvent:Hi");
}

// A threat's program is often ended because of it.
TEST_F(ReportsDbModelTest, ReportsOutliveTheProcessThatTheyName) {
  // One more than the last process that TestLookups knows, so the lookup throws. That exception
  // must not get out of Publish, or the report would be lost; the path or object name in the event
  // replaces the name of the program.
  constexpr std::uint64_t kEnded = 100;
  Publish(task,
          SystemWatcherMalwareProcessedEvent{{.processId = kEnded, .imagePath = u"C:\\bad.exe"}});
  EXPECT_EQ(Query("select appName from SystemWatcherMalwareProcessedEvent"), "C:\\bad.exe");
  Publish(task, SystemWatcherRollbackProcessedEvent{.infectedObjectName = u"C:\\bad.exe",
                                                    .processId = kEnded});
  EXPECT_EQ(Query("select appName from SystemWatcherRollbackProcessedEvent"), "C:\\bad.exe");
  Publish(task, ApplicationControlActionProcessedEvent{
                    .result = ApplicationControlResultEnum::Terminated,
                    .action = ApplicationControlApplicationActionEnum::CodeInject,
                    .processId = kEnded,
                    .imagePath = u"C:\\bad.exe"});
  EXPECT_EQ(Query("select appName,appPath from ApplicationControlActionProcessedEvent"),
            "C:\\bad.exe|C:\\bad.exe");
}

// Packets to ports that nobody listens to, and what a program has received that is gone by now.
TEST_F(ReportsDbModelTest, ReportsOfUnknownProgramsNameTheUnknownApplication) {
  constexpr std::uint64_t kEnded = 100;
  FirewallNetworkPacketProcessedEvent packet;
  packet.protocol = FirewallNetworkProtocolEnum::TCP;
  packet.direction = FirewallDirectionEnum::Inbound;
  packet.result = FirewallResult::Block;
  Publish(task, packet);
  // The lookup by application makes this name from the number 2. Where neither a process nor a
  // path can name the program, the row still gets a name that readers can show.
  EXPECT_EQ(Query("select appName from FirewallNetworkPacketProcessedEvent"), "application2");
  Publish(task, AntispamMessageProcessedEvent{.processId = kEnded});
  EXPECT_EQ(Query("select appName from AntispamMessageProcessedEvent"), "application2");
  // None of these has a host to cut out: two lack the slashes, one has nothing after them, and the
  // last doesn't close its bracket. The site becomes empty text, seen as nothing after the bar,
  // and the banner is reported all the same.
  for (const char16_t* url : {u"mailto:me", u"file:ad.gif", u"http://", u"http://[::1"}) {
    Publish(task,
            AntiBannerUrlDetectedEvent{AntibannerResultEnum::Blocked,
                                       AntibannerDetectTypeEnum::BlackHeuristic, kEnded, url});
  }
  EXPECT_EQ(Query("select appName,site from AntiBannerUrlDetectedEvent"),
            "application2| application2| application2| application2|");

  // Nobody can tell of any program yet.
  const ReportsDbModel early{u"1.2.3", {}};
  // Empty braces leave the lookups without functions, and rows must be made nevertheless. The
  // second name is empty text after the space that separates the rows; a NULL would be shown as
  // such.
  for (const DbOperation& insert : early.MakeOperations(task, packet)) insert(db);
  EXPECT_EQ(Query("select appName from FirewallNetworkPacketProcessedEvent"), "application2 ");
}

TEST_F(ReportsDbModelTest, FailedTasksGoToTheTablesOfTheirComponent) {
  const std::pair<const char16_t*, const char*> components[] = {{u"ids", "NetworkAttackBlocker"},
                                                                {u"updater", "Updater"},
                                                                {u"rollbackupdate", "Rollback"},
                                                                {u"imc", "InstantMessenger"},
                                                                {u"firewall", "Firewall"},
                                                                {u"adblocker", "Antibanner"},
                                                                {u"antispam", "Antispam"},
                                                                {u"oas", "OAS"},
                                                                {u"ods", "ODS"},
                                                                {u"SW2", "SystemWatcher"},
                                                                {u"hipstask", "ApplicationControl"},
                                                                {u"wm", "WebAV"},
                                                                {u"mc", "MailAV"},
                                                                {u"Orvik", "Ferrin"}};
  // The event and the name of the task stay the same throughout, so the type alone can make the
  // difference between the tables.
  for (const auto& [type, component] : components) {
    EXPECT_EQ(KindOf(TaskExecutionFailedEvent{}, {u"Scan_Objects", type}),
              std::string("28CA2D0F ") + component + "TaskExecutionFailedEvent:Hi");
  }
  // Types are compared with regard to case: Orvik has a table and orvik has none. Nothing throws
  // then and no row is made, which leaves the bare number.
  EXPECT_EQ(KindOf(TaskExecutionFailedEvent{}, {u"", u"orvik"}), "28CA2D0F ");
}

TEST_F(ReportsDbModelTest, TheNameOfAScanTellsItsKind) {
  // The first eight names give 0 to 7 in turn. Scan_Objects0815 counts as Scan_Objects, so more
  // text after the known name does no harm there, and Scan_Rootkits shares the 2 of Scan_Qscan,
  // whose $12 makes no difference.
  for (const char16_t* name :
       {u"Scan_Objects", u"Scan_Vulnerabilities", u"Scan_Qscan$12", u"Scan_Critical_Areas",
        u"Active_Disinfect", u"Scan_My_Computer", u"Scan_IdleScan", u"Scan_Startup",
        u"Scan_Objects0815", u"Scan_Rootkits"}) {
    Publish({name, u"ods"}, TaskStateChangedEvent{});
  }
  EXPECT_EQ(Query("select scanType from ODSTaskStateChangedEvent"), "0 1 2 3 4 5 6 7 0 2");
}

TEST_F(ReportsDbModelTest, AnEventsRowCanBeInsertedWithAConflictClause) {
  const NetworkAttackEvent attack;
  const TableModel& table = model.FindTable("NetworkAttackEvent");
  const RowContext row{task, &attack, 10, EventSeverityEnum::Hi, 1};
  // One operation fills both tables, and the join finds the event's row by the id of its base row.
  // No other row stands in the way, so the conflict clause has nothing to ignore.
  table.MakeInsert(row, sqlite_wrappers::InsertConflict::Ignore)(db);
  EXPECT_EQ(Query("select id from TaskEvent join NetworkAttackEvent on id=TaskEvent_id"), "1");
}

TEST_F(ReportsDbModelTest, TheScannedObjectDecidesWhichScannersTableGetsADetection) {
  InfectedObjectFoundEvent event;
  event.detectName = u"Virus";
  event.danger = 3;
  // The task is the same for both scanners and its type is that of neither, so the type of this
  // object is what sends the first event to ODS and the second to OAS.
  event.object = qon::anyptr_t(OnDemandScanObject{ODSObjectTypeEnum::Process, u"C:\\a"});
  Publish(task, event);
  event.danger = 8;
  event.object = qon::anyptr_t(OnAccessScanObject{OASObjectTypeEnum::File, u"C:\\b", 0, u"C:\\c"});
  Publish(task, event);
  // Without an object no table can be chosen, and the event is refused before a row is made. The
  // severities below are thus those of the two earlier events: 0 for danger 3 and 2 for danger 8.
  event.object = {};
  EXPECT_THROW(Publish(task, event), std::logic_error);

  EXPECT_EQ(Query("select * from ODSInfectedObjectFoundEvent"), "1|3|C:\\a|Virus|0|0|0|0|7");
  EXPECT_EQ(Query("select * from OASInfectedObjectFoundEvent"), "2|0|C:\\b|C:\\c|Virus|0|0|0|1");
  EXPECT_EQ(Query("select severity from TaskEvent"), "0 2");

  constexpr std::uint64_t kEnded = 100;
  // The process has ended, so the path of the scanned object, C:\b, takes the place of the
  // program's name.
  event.object = qon::anyptr_t(OnAccessScanObject{.objectPath = u"C:\\b", .processId = kEnded});
  Publish(task, event);
  EXPECT_EQ(Query("select appName from OASInfectedObjectFoundEvent where TaskEvent_id=3"), "C:\\b");
}

TEST_F(ReportsDbModelTest, TaskStatesGoToTheTablesOfTheirComponent) {
  const auto rows = [](const char* table) {
    return Query(std::string("select count(*) from ") + table);
  };
  using enum TaskStateEnum;
  Publish({u"Firewall", u"firewall", 1}, TaskStateChangedEvent{TaskFailed});
  EXPECT_EQ(rows("FirewallTaskStateChangedEvent"), "1");
  EXPECT_EQ(rows("WebAVTaskStateChangedEvent"), "0");
  EXPECT_EQ(Query("select severity from TaskEvent"), "0 0");  // the component's and the general one

  // The name is stored without the $ and the number behind it, as Scan_Qscan, and the scan type 2
  // follows from it.
  Publish({u"Scan_Qscan$12", u"ods", 2}, TaskStateChangedEvent{TaskStarted});
  EXPECT_EQ(
      Query("select taskState,taskType,taskName,taskId,scanType from ODSTaskStateChangedEvent"),
      "0|ods|Scan_Qscan|2|2");
  // Although this task has the type ods, its name sends it to the table of inventory scans
  // instead. The count of ODS rows therefore stays at 1.
  Publish({u"Inventory_Scan$3", u"ods", 3}, TaskStateChangedEvent{TaskCompleted});
  EXPECT_EQ(rows("ODSTaskStateChangedEvent"), "1");
  EXPECT_EQ(Query("select state from DefaultDenyInventoryScanStateChangedEvent"), "3");

  Publish({u"", u"rollbackupdate", 4}, TaskFinishedEvent{UpdaterResultCodeEnum::Stopped});
  // Stopped is stored as -1. An error that the event doesn't give is NULL, so readers can tell it
  // from an error with the number 0.
  EXPECT_EQ(Query("select result,error from RollbackTaskFinishedEvent"), "-1|NULL");
  EXPECT_EQ(rows("UpdaterTaskFinishedEvent"), "0");
}

// Nothing of a refused event is written, neither here nor in the tables that share it.
TEST_F(ReportsDbModelTest, EventsWithBadValuesAreRefusedWhole) {
  // An empty result means that nothing was thrown, which fails the expectations below. The return
  // type is spelled out to copy the message: a pointer from what() would dangle once the exception
  // is gone.
  const auto refusal = [this](const ReportTaskInfo& from, const auto& event) -> std::string {
    try {
      Publish(from, event);
    } catch (const std::exception& error) {
      return error.what();
    }
    return "";
  };
  // The message shows the value as an unsigned 32-bit number, so -1 appears as 2^32 - 1.
  EXPECT_EQ(refusal(task, UpdaterStageChangedEvent{static_cast<StageTypeEnum>(-1)}),
            "Unknown Enum value 4294967295 for enum StageTypeEnum");
  // The state 3 exists in TaskStateEnum and is stored for scans, but the table of this component
  // takes its states from a smaller enumeration. Whether a state is valid thus depends on the
  // task's type.
  EXPECT_EQ(refusal({u"", u"firewall", 1}, TaskStateChangedEvent{TaskStateEnum::TaskCompleted}),
            "Unknown Enum value 3 for enum MonitoringTaskStateEnum");
  EXPECT_EQ(refusal({u"Scan_Other", u"ods", 1}, TaskStateChangedEvent{}),
            "Cannot map ODS scan type for task name'Scan_Other'");
  // 2^63 is one more than the largest signed 64-bit number. An integer in SQLite can't hold it,
  // and a plain cast would store a negative time.
  EXPECT_EQ(refusal(task, DorqLoginEvent{.loginTime = {std::uint64_t{1} << 63}}), "int64 overflow");
  EXPECT_EQ(refusal(task, AdvertisingBlockedEvent{}), "Invalid PID");
  EXPECT_EQ(Query("select count(*) from TaskEvent"), "0");
}

TEST_F(ReportsDbModelTest, AScanHasOneRowThatFollowsIt) {
  const ReportTaskInfo scan{u"Scan_Objects$5", u"ods", 5};
  // Counted while the start of the scan is still queued.
  model.AccumulateStatistics(scan, OnDemandScanStatistics{1, 0, 0, 0, 0, 1});
  // None of these writes finds a row for the scan. The count of 1 threat and 1 scanned object must
  // survive them, and it is part of the sums below.
  for (int batch = 0; batch < 20; ++batch) WriteStatistics();
  Publish(scan, ScanStartedEvent{ODSScanTypeEnum::CustomScan,
                                 {100},
                                 BasesTypeEnum::Reduced,
                                 {{u"C:\\", CustomScanObjectType::Disk},
                                  {u"D:\\a.zip", CustomScanObjectType::Packed}}});
  Publish(scan, OnDemandScanStatistics{1, 2, 3, 4, 5, 6});
  Publish(scan, OnDemandScanStatistics{1, 0, 0, 0, 0, 6});
  // The completion brings the finish time 200 and 9 untreated objects. The resumption after it
  // changes the state to 5 and leaves those two as they are, although its own event has no time
  // and 0 untreated.
  Publish(scan, ScanStateChangedEvent{OnDemandTaskStateEnum::TaskCompleted, {{200}}, 9});
  Publish(scan, ScanStateChangedEvent{OnDemandTaskStateEnum::TaskResumed, {}, 0});
  WriteStatistics();
  // Three events are added up: threats are 1 + 1 + 1 = 3 and scanned objects 1 + 6 + 6 = 13. The
  // 2, 3, 4 and 5 come from the second one. The 9 in front of the 13 was reported with the
  // completion and isn't worked out from the counts.
  EXPECT_EQ(Query("select * from ODSTaskStatisticsEvent"),
            "1|5|Scan_Objects|200|100|5|0|3|2|3|4|5|9|13|1");
  EXPECT_EQ(Query("select * from CustomScanObjects"), "5|C:\\|0 5|D:\\a.zip|4");

  // Scans that nobody asked for count only for the protection as a whole.
  Publish({u"Scan_System_Memory", u"ods", 5}, OnDemandScanStatistics{1, 0, 0, 0, 0, 1});
  // The scan just counted has the number 5, too, so the number alone must not decide where its
  // threat goes. The row of the scan stays at 3 while the total rises to 4.
  WriteStatistics();
  EXPECT_EQ(Query("select threats from ODSTaskStatisticsEvent"), "3");
  EXPECT_EQ(Query("select threats from ProtectionStatistics"), "4");

  // A resumed scan counts as running, so its state 5 becomes 1, stopped. The old finish time 200
  // gives way to the time of the clock.
  FixInterruptedTaskStates(db);
  EXPECT_EQ(Query("select taskState,finishTime from ODSTaskStatisticsEvent"),
            "1|130701927020000000");
}

// A power cut must not tell the user that nothing is left to be treated.
TEST_F(ReportsDbModelTest, AnInterruptedScanLeavesUntreatedWhatWasNotTreated) {
  // The expected values follow from threats plus vulnerabilities, less the larger of cured plus
  // deleted and quarantined, and not below 0. With 9 threats, 3 deleted and 5 quarantined, 9 - 5 =
  // 4 are left; with 1 threat and 3 deleted the result is 0, not -2; with 1 threat, 2
  // vulnerabilities and 1 cured it is 2.
  const struct {
    OnDemandScanStatistics counts;
    const char* untreated;
  } cases[] = {
      {{.threats = 9}, "9"},
      {{.threats = 9, .cured = 2, .deleted = 3}, "4"},
      {{.threats = 9, .cured = 2, .deleted = 3, .quarantined = 5}, "4"},  // the copies of these
      {{.threats = 9, .deleted = 3, .quarantined = 5}, "4"},
      {{.threats = 1, .deleted = 3}, "0"},
      {{.threats = 1, .vulnerabilities = 2, .cured = 1}, "2"},
  };
  std::string expected;
  for (const auto& [counts, untreated] : cases) {
    // The growing text supplies distinct, rising numbers: its lengths 0, 1, 3, 5, 7 and 9 give the
    // tasks 1, 2, 4, 6, 8 and 10. Ordering by taskId then returns the results in the order of the
    // cases.
    const std::uint32_t id = expected.size() + 1;
    const ReportTaskInfo scan{u"Scan_Objects$5", u"ods", id};
    Publish(scan, ScanStartedEvent{ODSScanTypeEnum::CustomScan});
    Publish(scan, counts);
    expected += (expected.empty() ? "" : " ") + std::string(untreated);
  }
  WriteStatistics();
  FixInterruptedTaskStates(db);
  EXPECT_EQ(Query("select untreated from ODSTaskStatisticsEvent order by taskId"), expected);
  // The first call has left no scan running, so a second start of the product must not change the
  // numbers again.
  FixInterruptedTaskStates(db);
  EXPECT_EQ(Query("select untreated from ODSTaskStatisticsEvent order by taskId"), expected);
}

TEST_F(ReportsDbModelTest, UpdatesAndBackupsHaveOneRowThatFollowsThem) {
  const ReportTaskInfo update{u"Updater", u"updater", 1};
  // The first progress makes the row, without a start before it. State and progress are kept
  // independently: the last event arrives after the completion and replaces 10, 20 and 30, but the
  // state stays 3.
  Publish(update, UpdaterProgressEvent{10, 20, 30});
  Publish(update, TaskStateChangedEvent{TaskStateEnum::TaskCompleted});
  Publish(update, UpdaterProgressEvent{11, 21, 100});
  EXPECT_EQ(Query("select * from UpdaterTaskStatisticsEvent"), "1|3|11|21|100|1");

  const ReportTaskInfo restore{u"Restore$1", u"restore", 2};
  Publish(restore, BackupStartedEvent{});
  EXPECT_EQ(Query("select taskType,taskName,taskState,result,taskId "
                  "from MireBackupTaskStatisticsEvent"),
            "1|Restore$1|0|NULL|2");
  Publish(restore, BackupFinishedEvent{OnDemandTaskStateEnum::TaskFailed,
                                       MireBackupTaskResultEnum::WrongPassword});
  EXPECT_EQ(Query("select taskState,result from MireBackupTaskStatisticsEvent"), "2|6");
  // Pausing changes the state to 4 and keeps the earlier result 6. The event after it has the same
  // task number, but its type ods is neither backup nor restore, so it must not touch the row.
  Publish(restore, BackupStateChangedEvent{OnDemandTaskStateEnum::TaskPaused});
  Publish({u"", u"ods", 2}, BackupStateChangedEvent{OnDemandTaskStateEnum::TaskStopped});
  EXPECT_EQ(Query("select taskState,result from MireBackupTaskStatisticsEvent"), "4|6");
  // A bad state has to be refused while the operations are made, which is in the publisher's
  // thread. Throwing when they run would make the writer's batch fail.
  const auto unknown = static_cast<OnDemandTaskStateEnum>(9);
  EXPECT_THROW(model.MakeOperations(restore, BackupFinishedEvent{unknown}), std::logic_error);
}

// The host numbers its tasks anew after each start.
TEST_F(ReportsDbModelTest, TasksOfTwoDaysWithOneNumberHaveARowEach) {
  using enum OnDemandTaskStateEnum;
  const ReportTaskInfo scan{u"Scan_Objects$5", u"ods", 3}, update{u"Updater", u"updater", 3},
      backup{u"Backup", u"backup", 3}, other{u"Scan_My_Computer", u"ods", 4};
  for (const std::uint32_t day : {1, 2}) {
    const std::u16string folder = day == 1 ? u"C:\\old" : u"C:\\new";
    // The operations are kept back as in a queue while counts of the new scan are already being
    // written. On day 2 the row of day 1 with the number 3 still exists. The counts must wait for
    // the new row: the old one keeps 1 threat, the new one gets 2.
    const auto start = model.MakeOperations(
        scan, ScanStartedEvent{ODSScanTypeEnum::CustomScan, {}, {}, {{folder}, {u"D:"}}});
    // Found while the start is still queued.
    model.AccumulateStatistics(scan, OnDemandScanStatistics{.threats = day});
    WriteStatistics();
    for (const DbOperation& operation : start) operation(db);
    Publish(other, ScanStartedEvent{ODSScanTypeEnum::FullScan});
    Publish(other, OnDemandScanStatistics{.threats = 10 * day});
    Publish(scan, OnDemandScanStatistics{.cured = day});
    Publish(scan, ScanStateChangedEvent{TaskCompleted, {{day}}, day});

    Publish(update, TaskStateChangedEvent{TaskStateEnum::TaskStarted});
    Publish(update, UpdaterProgressEvent{day, day, 10 * day});
    Publish(update, TaskStateChangedEvent{day == 1 ? TaskStateEnum::TaskCompleted
                                                   : TaskStateEnum::TaskFailed});
    Publish(backup, BackupStartedEvent{});
    Publish(backup, BackupStateChangedEvent{TaskPaused});
    // Day 1 ends with a failure, state 2, and day 2 with a pause, state 4. If the pause of day 2
    // went to the older row, the states would differ from these.
    if (day == 1) Publish(backup, BackupFinishedEvent{TaskFailed, {}});
    WriteStatistics();
  }
  // In the finished rows of scan 3, the finish time and the counts equal the day. Scan 4 doesn't
  // end on either day, yet its second start makes a new row, so 10 and 20 threats stay apart.
  EXPECT_EQ(Query("select taskId,taskState,finishTime,threats,cured,untreated "
                  "from ODSTaskStatisticsEvent"),
            "3|3|1|1|1|1 4|0|NULL|10|0|0 3|3|2|2|2|2 4|0|NULL|20|0|0");
  // Scanned objects belong to the number of the task and not to one of its rows, so a new start
  // with the same number replaces them and C:\old is gone.
  EXPECT_EQ(Query("select name from CustomScanObjects"), "C:\\new D:");
  EXPECT_EQ(Query("select taskState,downloadedSizeTotal,progress from UpdaterTaskStatisticsEvent"),
            "3|1|10 2|2|20");
  EXPECT_EQ(Query("select taskState from MireBackupTaskStatisticsEvent"), "2 4");

  // A scan that goes on after a restart.
  FixInterruptedTaskStates(db);
  // Both rows of scan 4 have just been marked as stopped. Resuming it affects the newer row alone,
  // which goes to state 5 and 20 + 1 = 21 threats, while the older one keeps 1 and 10.
  Publish(other, ScanStateChangedEvent{TaskResumed});
  Publish(other, OnDemandScanStatistics{.threats = 1});
  WriteStatistics();
  EXPECT_EQ(Query("select taskState,threats from ODSTaskStatisticsEvent where taskId=4"),
            "1|10 5|21");
}

// A damaged file was replaced meanwhile, or a full disk cleared.
TEST_F(ReportsDbModelTest, TasksThatHaveLostTheirRowGetANewOne) {
  using enum OnDemandTaskStateEnum;
  const ReportTaskInfo scan{u"Scan_My_Computer$5", u"ods", 5}, backup{u"Backup$6", u"backup", 6};
  // No start is published, so the change of state has to make the row from what is known: the name
  // without $5, the scan type 5 that follows from it, and 0 as the start time. The waiting counts,
  // 1 threat and 7 scanned objects, are then added to it.
  Publish(scan, OnDemandScanStatistics{1, 0, 0, 0, 0, 7});
  Publish(scan, ScanStateChangedEvent{TaskCompleted, {{200}}, 1});
  WriteStatistics();
  EXPECT_EQ(Query("select * from ODSTaskStatisticsEvent"),
            "1|5|Scan_My_Computer|200|0|3|5|1|0|0|0|0|1|7|0");
  Publish(backup, BackupStateChangedEvent{TaskPaused});
  const std::string state = "select taskType,taskName,taskState,result from ";
  EXPECT_EQ(Query(state + "MireBackupTaskStatisticsEvent"), "0|Backup$6|4|NULL");
  // With the row gone, an update would change nothing and the end of the backup would be lost. The
  // finish has to insert a row with the type and name of the task, its state 2 and its result 11.
  Query("delete from MireBackupTaskStatisticsEvent");
  Publish(backup, BackupFinishedEvent{TaskFailed, MireBackupTaskResultEnum::StorageBusy});
  EXPECT_EQ(Query(state + "MireBackupTaskStatisticsEvent"), "0|Backup$6|2|11");
}

TEST_F(ReportsDbModelTest, ASessionHasOneRowFromItsStartToItsEnd) {
  const auto usage = [] {
    return Query(
        "select uuid,lastWorkTime,stopTime,startAction,endAction,appName,startTime "
        "from ParentalControlApplicationUsageStatistics");
  };
  using Start = ParentalControlApplicationControlAppStartEvent;
  using End = ParentalControlApplicationControlAppFinishEvent;
  Start start;
  start.uuid = u"a";
  start.startTime = {100};
  start.appId = 4;
  Publish(task, start);
  Publish(task, start);
  // The start was published twice, but the uuid keeps it to one row. While a session is open, each
  // write sets lastWorkTime to the current time, here 500, and stopTime remains NULL.
  clock.SetTime(500);
  WriteStatistics();
  EXPECT_EQ(usage(), "a|500|NULL|0|NULL|application4|100");

  End end;
  end.uuid = u"a";
  // The end carries a start time of its own, which replaces the 100 from the start event.
  end.startTime = {101};
  end.stopTime = {600};
  end.appId = 4;
  end.action = ParentalControlAppControlEndActionEnum::TerminatedOutage;
  Publish(task, end);
  // The time 700 must not appear in the row: once the session has ended, lastWorkTime equals its
  // stopTime, 600.
  clock.SetTime(700);
  WriteStatistics();
  EXPECT_EQ(usage(), "a|600|600|0|5|application4|101");

  // Its start was never heard of.
  end.uuid = u"b";
  Publish(task, end);
  // Blocked, so it never ran.
  start.uuid = u"c";
  start.action = ParentalControlAppControlStartActionEnum::BlockedBlackList;
  Publish(task, start);
  WriteStatistics();
  EXPECT_EQ(usage(),
            "a|600|600|0|5|application4|101 b|600|600|0|5|application4|101 "
            "c|100|100|3|NULL|application4|100");

  // An application number of 0 is refused while operations are made, so no session without a
  // program gets into the table.
  start.appId = 0;
  EXPECT_THROW(model.MakeOperations(task, start), qon::CheckFailedException);

  // The Internet may be used without control, too, but not beyond the time that is allowed.
  using enum ParentalControlInternetControlStartActionEnum;
  ParentalControlInternetSessionStartedEvent internet;
  // Session d stays open, so the write gives it the clock's 700 and no stopTime. Session e is
  // blocked and gets its start, 100, for both, like the blocked application c above.
  for (const auto action : {NotControlled, BlockedTimeLimit}) {
    internet.uuid = action == NotControlled ? u"d" : u"e";
    internet.startTime = {100};
    internet.action = action;
    Publish(task, internet);
  }
  WriteStatistics();
  EXPECT_EQ(Query("select uuid,lastWorkTime,stopTime from ParentalControlInternetUsageStatistics"),
            "d|700|NULL e|100|100");
}

TEST_F(ReportsDbModelTest, VisitsAreCountedByQuarterOfAnHour) {
  ParentalControlWebSiteEvent visit;
  visit.userName = u"Ann";
  visit.domain = u"a.com";
  visit.action = ParentalControlWebsiteActionEnum::AllowedCategory;
  Publish(task, visit);
  // Writing between two visits of one quarter of an hour splits them into two batches. The second
  // must be added to the row of the first, which gives 1|1 instead of two rows.
  WriteStatistics();
  visit.action = ParentalControlWebsiteActionEnum::BlockedBlackList;
  Publish(task, visit);
  WriteStatistics();
  // Advance takes milliseconds, so this is a quarter of an hour, or 9000000000 units of 100 ns.
  // The clock was 5 minutes and 2 seconds into the quarter that began at 130701924000000000, so
  // the next visit falls into the one from 130701933000000000.
  clock.Advance(15 * 60 * 1000);
  Publish(task, visit);
  // This value counts neither as allowed nor as blocked. The visit leaves the second row at 0|1
  // and makes no row among the events, but it isn't refused.
  visit.action = static_cast<ParentalControlWebsiteActionEnum>(8);
  Publish(task, visit);
  WriteStatistics();
  EXPECT_EQ(Query("select allowedRequests,blockedRequests,interval "
                  "from ParentalControlWebSiteStatistics"),
            "1|1|130701924000000000 0|1|130701933000000000");
  EXPECT_EQ(Query("select count(*) from ParentalControlWebSiteEvent"), "2");  // the blocked ones
}

TEST_F(ReportsDbModelTest, VisitsAreAddedToTheRowOfTheirSite) {
  ParentalControlWebSiteEvent visit;
  visit.domain = u"a.com";
  Publish(task, visit);
  WriteStatistics();
  // The product starts again in the same quarter of an hour.
  const ReportsDbModel next(u"1.2.3", TestLookups());
  // The new model has no memory of the row that the first one wrote. To get from 1 to 2 it must
  // find a.com in the table, as inserting blindly would give two rows.
  const auto visitAgain = [&] {
    next.AccumulateStatistics(task, visit);
    for (const auto& statistics : next.StatisticsWriters()) statistics->Write(db);
    next.ForgetWrittenStatistics();
    return Query("select domain,allowedRequests from ParentalControlWebSiteStatistics");
  };
  EXPECT_EQ(visitAgain(), "a.com|2");
  // The row has gone, and its number is that of another site.
  db.Exec("update ParentalControlWebSiteStatistics set domain='b.com'");
  // Adding by the remembered row number alone would raise b.com to 3. The site has to match as
  // well; as it doesn't, a.com gets a new row, and the next visit is counted there: 1 + 1 = 2.
  EXPECT_EQ(visitAgain(), "b.com|2 a.com|1");
  EXPECT_EQ(visitAgain(), "b.com|2 a.com|2");
}

TEST_F(ReportsDbModelTest, RepeatedChangesByPupwareAreOneRow) {
  BrowserSettingsChangedEvent event;
  // pupwareName is this path without its drive, \dir\a.exe, even though TestLookups has a name for
  // process 5.
  event.pupwarePath = u"C:\\dir\\a.exe";
  event.pupwarePid = 5;
  event.result = PupwareSettingsChangeResultEnum::RollbackFailed;
  // Each setting becomes a row of its own, so one event makes two rows, and a repetition raises
  // the count of both.
  event.settings = {{PupwareBrowserSettingsTypeEnum::StartPage, u"old", u"new", u""},
                    {PupwareBrowserSettingsTypeEnum::Toolbar, u"\xD800x",
                     u"\xFEFF"
                     u"bar",
                     u""}};
  Publish(task, event);
  // Two events fall into the first batch and one into the next, so the count of 3 needs both
  // adding up in memory and adding to a row already written. The first and the last are 2 seconds
  // apart, which is 20000000 units of 100 ns.
  clock.Advance(1000);
  Publish(task, event);
  WriteStatistics();
  clock.Advance(1000);
  Publish(task, event);
  WriteStatistics();
  // Half a character and a byte order mark are text like any other.
  EXPECT_EQ(Query("select pupwareName,settingsType,newValue,eventsCount,"
                  "lastEventTimestamp-firstEventTimestamp,severity "
                  "from PupwareBrowserSettingsChangedEvent join TaskEvent on id=TaskEvent_id"),
            "\\dir\\a.exe|2|new|3|20000000|1 \\dir\\a.exe|3|\uFEFFbar|3|20000000|1");

  PupwareSystemSettingsChangedEvent system;
  system.pupwarePath = event.pupwarePath;
  system.pupwarePid = 5;
  system.result = PupwareSettingsChangeResultEnum::Blocked;
  system.changeType = PupwareSystemSettingsTypeEnum::ProxySettingsChange;
  system.settingName = u"proxy";
  system.newValue = u"evil";
  PupwareActionTrackedByOtherProgramEvent tracked;
  tracked.pupwarePath = event.pupwarePath;
  tracked.pupwarePid = 5;
  // Each round is written by itself, so the second has to recognise the row of the first by its
  // contents and raise its count to 2.
  for (int i = 0; i < 2; ++i) {
    Publish(task, system);
    Publish(task, tracked);
    WriteStatistics();
  }
  EXPECT_EQ(Query("select changeType,settingName,newValue,eventsCount "
                  "from PupwareSystemSettingsChangedEvent"),
            "2|proxy|evil|2");
  EXPECT_EQ(Query("select eventsCount from PupwareActionTrackedByOtherProgramEvent"), "2");

  // A bad value is refused once, not with every batch that follows, and nothing of its event
  // counts.
  event.settings[1].settingsType = static_cast<PupwareBrowserSettingsTypeEnum>(99);
  // The first setting is still valid. If it were counted before the second is checked, its row
  // would show 4, so the whole event must be checked before a count changes.
  EXPECT_THROW(model.AccumulateStatistics(task, event), std::logic_error);
  WriteStatistics();
  EXPECT_EQ(Query("select eventsCount from PupwareBrowserSettingsChangedEvent"), "3 3");
}

TEST_F(ReportsDbModelTest, ProtectionIsCountedByQuarterOfAnHourByDayAndInAll) {
  const auto counts = [](const char* table, const char* interval) {
    return Query(std::string("select threats,vulnerabilities,neutralized,totalScanned,"
                             "dntAdAgencyRequests") +
                 interval + " from " + table);
  };
  // The numbers for cured, deleted and quarantined objects are added up as neutralized: 3 + 4 + 5
  // = 12.
  Publish(task, OnDemandScanStatistics{1, 2, 3, 4, 5, 6});
  DoNotTrackTrackingBlockEvent request;
  request.trackingServiceCategory = DoNotTrackTrackingServiceCategoryEnum::AdAgency;
  request.result = DoNotTrackResultEnum::Blocked;
  Publish(task, request);
  // A request without a category is refused before it is counted, so the column of requests keeps
  // the 1 from the valid request.
  request.trackingServiceCategory = {};
  EXPECT_THROW(model.AccumulateStatistics(task, request), std::logic_error);

  // A batch that fails takes no counts with it.
  db.Exec("begin transaction;");
  // WriteStatistics can't be used here, because it would forget the counts although the
  // transaction is rolled back, and the rows expected below would lack them.
  for (const auto& statistics : model.StatisticsWriters()) statistics->Write(db);
  db.Exec("rollback transaction;");
  EXPECT_EQ(counts("ProtectionStatistics", ""), "");

  // The first counts are still unwritten when the clock moves on, yet they end in the earlier
  // quarter. The interval must therefore be fixed when an event is counted and not when it is
  // written. The second of the two writes below has nothing new and must add nothing.
  clock.Advance(15 * 60 * 1000);
  Publish(task, OnAccessScanStatistics{1, 0, 0, 1});
  WriteStatistics();
  WriteStatistics();
  EXPECT_EQ(counts("DailyProtectionStatistics", ",interval"),
            "1|2|12|6|1|130701924000000000 1|0|0|1|0|130701933000000000");
  // The interval is midnight UTC, 151275 days of 864000000000 units. The row adds up both
  // quarters: 1 + 1 threats and 6 + 1 scanned objects.
  EXPECT_EQ(counts("AggregatedDailyProtectionStatistics", ",interval"),
            "2|2|12|7|1|130701600000000000");
  EXPECT_EQ(counts("ProtectionStatistics", ""), "2|2|12|7|1");
}

TEST_F(ReportsDbModelTest, EachKindOfEventIsCountedInItsOwnColumns) {
  const auto counted = [this](const auto& event) {
    Publish(task, event);
    WriteStatistics();
    const std::string row = Query("select * from ProtectionStatistics");
    // The next kind of event has to start from zero. With the row gone, the writer must also
    // insert a new one, since an update would change nothing.
    db.Exec("delete from ProtectionStatistics");
    return row;
  };
  // The first four columns are threats, vulnerabilities, neutralized and scanned. The two events
  // after this one have no vulnerabilities, so their 2 and 3 belong in the third and fourth
  // column.
  EXPECT_EQ(counted(OnAccessScanStatistics{1, 2, 3, 4}), "1|2|3|4|0|0|0|0|0|0|0|0|0|0|0|0|0|0|0");
  EXPECT_EQ(counted(ApplicationControlStatistics{1, 2, 3}),
            "1|0|2|3|0|0|0|0|0|0|0|0|0|0|0|0|0|0|0");
  EXPECT_EQ(counted(SystemWatcherStatistics{1, 2, 3}), "1|0|2|3|0|0|0|0|0|0|0|0|0|0|0|0|0|0|0");
  // Malware and phishing addresses have two columns each, the fifth and sixth and the seventh and
  // eighth. Their third number goes to the ninth column for both, so it adds up across the two
  // kinds.
  EXPECT_EQ(counted(MalwareUrlStatistics{1, 2, 3}), "0|0|0|0|1|2|0|0|3|0|0|0|0|0|0|0|0|0|0");
  EXPECT_EQ(counted(PhishingUrlStatistics{1, 2, 3}), "0|0|0|0|0|0|1|2|3|0|0|0|0|0|0|0|0|0|0");
  EXPECT_EQ(counted(AntispamStatistics{1, 2}), "0|0|0|0|0|0|0|0|0|1|2|0|0|0|0|0|0|0|0");
  EXPECT_EQ(counted(BannerStatistics{1, 2}), "0|0|0|0|0|0|0|0|0|0|0|1|2|0|0|0|0|0|0");
  EXPECT_EQ(counted(NetworkAttackStatistics{1}), "0|0|0|0|0|0|0|0|0|0|0|0|0|1|0|0|0|0|0");
  EXPECT_EQ(counted(ApplicationBlockingStatistics{1}), "0|0|0|0|0|0|0|0|0|0|0|0|0|0|1|0|0|0|0");
}

TEST_F(ReportsDbModelTest, ABlockedAdvertIsReportedOnceForEachProcess) {
  const AdvertisingBlockedEvent event{5, u"ads.com"};
  Publish(task, event);
  EXPECT_EQ(Query("select * from InstallationAssistantAdvertisingBlockedEvent"),
            "1|5|process5|C:\\process5.exe|ads.com");
  // The repetition must not leave a row in the base table either, where it would have no event row
  // to go with it, and Publish must not throw.
  Publish(task, event);
  EXPECT_EQ(Query("select count(*) from TaskEvent"), "1");
}

// Publishers count and make rows while the writer's thread takes the counts away.
TEST_F(ReportsDbModelTest, ThreadsPublishWhileStatisticsAreWritten) {
  constexpr int kThreads = 4, kEvents = 500;
  std::vector<std::thread> publishers;
  for (int i = 0; i < kThreads; ++i) {
    // kEvents needs no capture because it is a constant expression. Nothing catches exceptions in
    // these threads, so one that is thrown here ends the whole test program.
    publishers.emplace_back([this] {
      for (int event = 0; event < kEvents; ++event) {
        model.AccumulateStatistics(task, NetworkAttackStatistics{1});
        // The operations are thrown away; the call lets the threads go through the handlers at the
        // same time.
        model.MakeOperations(task, NetworkAttackEvent{});
      }
    });
  }
  // Counts can arrive between Write and ForgetWrittenStatistics. Forgetting them along with the
  // written ones would leave the total below 4 * 500 = 2000, and adding written ones twice would
  // push it above.
  for (int i = 0; i < 20; ++i) WriteStatistics();
  for (std::thread& publisher : publishers) publisher.join();
  // Writes what was counted after the last round of the loop. It has to follow the joins, or late
  // counts would be missing from the total.
  WriteStatistics();
  EXPECT_EQ(Query("select networkAttackBlocked from ProtectionStatistics"),
            std::to_string(kThreads * kEvents));
}

}  // namespace
}  // namespace bl::reporting
