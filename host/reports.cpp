/*
 * Sends the module a handful of events and checks that they reach the reports database. The events
 * travel by different ways: a started task, a fired detection, task messages and a directly
 * published report. A listener, subscribed before the first of them, is told when the writer has
 * changed the reports; then the database is opened with SQLite and searched for one sentence per
 * kind of event. Only the newest rows are searched, so that reports of earlier runs in the same
 * folder do not count.
 */
#include "host/reports.h"

#include <sqlite3.h>

#include <chrono>
#include <cstdio>
#include <future>
#include <string>

#include "platform/qon/thread_pool.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/detections.h"
#include "platform/testing/disinfection_events.h"
#include "platform/testing/threat_context.h"
#include "platform/windows/machine.h"
#include "platform/windows/path.h"
#include "qon/exception.h"
#include "wud_platform/bl/interfaces/report_events.h"

namespace {

using namespace bl::reporting;
using qon::result_t;

// How many of the newest TaskEvent rows are searched. That is one more than there are sentences,
// so one row without a sentence may lie among them; more events in TellOfEvents may need a higher
// number.
constexpr int kReports = 6;

// Waits for the writer to tell of new reports.
class Listener final : public qon::Object<IReportsWriterEventsSink> {
 public:
  result_t OnReportsChanged() override {
    // Only the first notice fulfils the promise, since a second set_value would throw. The atomic
    // exchange decides this even when notices come from several threads.
    if (!m_isTold.exchange(true)) m_told.set_value();
    return qon::sOk;
  }
  bool Wait() {
    // May be called once only, because a promise gives out its future once. A notice that came
    // before the call is not lost: the future is then ready at once.
    return m_told.get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready;
  }

 private:
  std::atomic<bool> m_isTold{false};
  std::promise<void> m_told;
};

// A task's message with the header that all of them have.
template <class Message>
Message From(fake::TaskManager& tasks, const char16_t* name, const char16_t* type) {
  Message message;
  message.m_sTaskName = name;
  message.m_sTaskType = type;
  // The runtime id is looked up by the task's name, while the type is the caller's: the two
  // messages below share the task Firewall but differ in type.
  message.m_nTaskId = tasks.Profile(name).m_nRuntimeId;
  return message;
}

// As the product's other components tell of what happens: a scan begins and finds something, the
// network guards block an attack and a packet, and the updater fetches a file.
result_t TellOfEvents(fake::Host& host, fake::TaskManager& tasks,
                      IReportEventPublisher& publisher) {
  constexpr const char16_t* kScan = u"Scan_My_Computer";
  tasks.StartTask(kScan);
  const auto threat = qon::MakeObject<fake::ThreatContext>();
  threat->object.name = u"C:\\Users\\User\\Downloads\\setup.exe";
  threat->verdict = {.dangerLevel = 1, .detectType = 1, .threatName = "Test.File.Infected"};
  threat->processId = windows::GetCurrentProcessId();
  using namespace product::threat_property_id;
  // Ties the detection to the scan started above.
  threat->properties->Put(kTaskId, tasks.Profile(kScan).m_nRuntimeId);
  threat->properties->Put(kSourceKind, product::kTaskSource);
  host.Get<fake::DisinfectionEvents>().Fire(&product::IDisinfectionEvents::OnDetected,
                                            threat.Get());

  auto attack = From<tessel::cNetworkAttackInfo>(tasks, u"Firewall", u"ids");
  attack.protocol = 6;
  attack.localPort = 445;
  attack.address = {.version = 4, .v4 = 0xC0000201};
  attack.isBlocked = 1;
  tasks.SendTaskMessage("Firewall", tessel::kDetectionClass, 1, attack);
  auto packet = From<tessel::cFirewallPacketInfo>(tasks, u"Firewall", u"firewall");
  packet.reportFlags = 1;
  packet.result = 0x20;
  packet.direction = 1;
  packet.protocol = 17;
  packet.remoteAddress = {.version = 4, .v4 = 0xC0000202};
  packet.localAddress = {.version = 4, .v4 = 0xC0000203};
  packet.processId = windows::GetCurrentProcessId();
  tasks.SendTaskMessage("Firewall", tessel::kDetectionClass, 1, packet);

  UpdaterReportEvent download{UpdaterReportKind::kProgress, 104};
  download.text = u"http://updates.example.com/bases/base001.dat";
  // Only this last result reaches the caller. What became of the events before it shows when the
  // database is read.
  return publisher.PublishReportEvent({u"RollbackUpdate", u"rollbackupdate", 8}, download);
}

// What a reader of the reports makes of the newest ones. An event that was not stored is missing.
constexpr const char* kSentences[] = {
    "'The scan \"' || taskName || '\" began.' from TaskStateChangedEvent",
    "detectName || ' was found in ' || objectPath from ODSInfectedObjectFoundEvent",
    "'An attack came from ' || attackerIP || ' on port ' || localPort from NetworkAttackEvent",
    "'A packet from ' || remoteIP || ' was blocked.' from FirewallNetworkPacketProcessedEvent",
    "url || ' was downloaded.' from UpdaterFileDownloadedEvent",
};

result_t PrintNewestReports(const std::string& path) {
  sqlite3* db = nullptr;
  sqlite3_open(path.c_str(), &db);
  result_t result = qon::sOk;
  for (const std::string sentence : kSentences) {
    // Each sentence ends with its table, so the condition can follow directly: "select url || '
    // was downloaded.' from UpdaterFileDownloadedEvent where TaskEvent_id in (select id from
    // TaskEvent order by id desc limit 6)".
    const std::string sql = "select " + sentence +
                            " where TaskEvent_id in (select id from TaskEvent order by id desc "
                            "limit " +
                            std::to_string(kReports) + ")";
    sqlite3_stmt* row = nullptr;
    sqlite3_prepare_v2(db, sql.c_str(), -1, &row, nullptr);
    // One row is enough. A statement that cannot be prepared leaves `row` null, and stepping it
    // gives an error code, so a table that does not exist is reported like an event that was not
    // stored.
    if (sqlite3_step(row) == SQLITE_ROW) {
      std::printf("  %s\n", reinterpret_cast<const char*>(sqlite3_column_text(row, 0)));
    } else {
      std::printf("  MISSING: %s\n", sentence.c_str());
      // The loop goes on, so that every absent event is named and not just the first.
      result = qon::eNotFound;
    }
    sqlite3_finalize(row);
  }
  // Every statement is finalized by now; SQLite refuses to close a connection that still has open
  // ones.
  sqlite3_close(db);
  return result;
}

}  // namespace

result_t ShowReports(fake::Host& host, fake::TaskManager& tasks) {
  const auto events = qon::TryGetInterface<IReportsWriterEvents>(host.Locator());
  const auto publisher = qon::TryGetInterface<IReportEventPublisher>(host.Locator());
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(host.Locator());
  if (!events || !publisher || !environment) return qon::eNotFound;
  const auto listener = qon::MakeObject<Listener>();
  // Must come before the events, or the writer's notice could pass unheard.
  events->Subscribe(listener.Get());
  const result_t told = TellOfEvents(host, tasks, *publisher);
  // Waits only if the events were told; after a failure there may be nothing to wait for.
  const bool isWritten = told >= 0 && listener->Wait();
  // Done on success and failure alike, before the listener goes out of scope.
  events->Unsubscribe(listener.Get());
  if (!isWritten) return told < 0 ? told : qon::eTimeout;

  std::u16string folder;
  // The folder comes from the product's own environment as a Windows path and is turned into a
  // native one before SQLite opens it.
  environment->Expand(u"%Report%", folder);
  return PrintNewestReports(windows::NativePath(folder + u"\\Database\\reports.db"));
}
