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

constexpr int kReports = 6;

// Waits for the writer to tell of new reports.
class Listener final : public qon::Object<IReportsWriterEventsSink> {
 public:
  result_t OnReportsChanged() override {
    if (!m_isTold.exchange(true)) m_told.set_value();
    return qon::sOk;
  }
  bool Wait() {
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
  return publisher.PublishReportEvent({u"RollbackUpdate", u"rollbackupdate", 8}, download);
}

// Calls `use` with each row that the statement gives.
template <class Use>
void ForEachRow(sqlite3* db, const std::string& sql, Use use) {
  sqlite3_stmt* rows = nullptr;
  if (sqlite3_prepare_v2(db, sql.c_str(), -1, &rows, nullptr) != SQLITE_OK) {
    std::printf("    ! %s\n", sqlite3_errmsg(db));
  }
  while (sqlite3_step(rows) == SQLITE_ROW) use(rows);
  sqlite3_finalize(rows);
}

std::string Text(sqlite3_stmt* row, int column) {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(row, column));
  return text ? text : "NULL";
}

void PrintNewestRows(const std::string& path) {
  sqlite3* db = nullptr;
  sqlite3_open(path.c_str(), &db);
  const std::string newest =
      "select event.id, tables.name, severities.name from "
      "(select * from TaskEvent order by id desc limit " +
      std::to_string(kReports) +
      ") event join TaskEventEnum tables on tables.value = event.tableId "
      "join EventSeverityEnum severities on severities.value = event.severity order by event.id";
  ForEachRow(db, newest, [db](sqlite3_stmt* event) {
    std::printf("    %s (%s)", Text(event, 1).c_str(), Text(event, 2).c_str());
    ForEachRow(db, "select * from " + Text(event, 1) + " where TaskEvent_id=" + Text(event, 0),
               [](sqlite3_stmt* row) {
                 for (int i = 1; i < sqlite3_column_count(row); ++i) {
                   std::printf(" %s=%s", sqlite3_column_name(row, i), Text(row, i).c_str());
                 }
               });
    std::printf("\n");
  });
  sqlite3_close(db);
}

}  // namespace

result_t ShowReports(fake::Host& host, fake::TaskManager& tasks) {
  const auto events = qon::TryGetInterface<IReportsWriterEvents>(host.Locator());
  const auto publisher = qon::TryGetInterface<IReportEventPublisher>(host.Locator());
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(host.Locator());
  if (!events || !publisher || !environment) return qon::eNotFound;
  const auto listener = qon::MakeObject<Listener>();
  events->Subscribe(listener.Get());
  const result_t told = TellOfEvents(host, tasks, *publisher);
  const bool isWritten = told >= 0 && listener->Wait();
  events->Unsubscribe(listener.Get());
  if (!isWritten) return told < 0 ? told : qon::eTimeout;

  std::u16string folder;
  environment->Expand(u"%Report%", folder);
  PrintNewestRows(windows::NativePath(folder + u"\\Database\\reports.db"));
  return qon::sOk;
}
