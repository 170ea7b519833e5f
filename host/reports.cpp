#include "host/reports.h"

#include <sqlite3.h>

#include <chrono>
#include <cstdio>
#include <future>
#include <string>

#include "platform/qon/thread_pool.h"
#include "platform/windows/machine.h"
#include "platform/windows/path.h"
#include "qon/exception.h"
#include "qon/query_interface_cast.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/tasks.h"
#include "reporting/model/records/updater.h"
#include "wud_platform/bl/interfaces/reports_writer.h"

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

result_t PublishReports(IReportsWriter& writer) {
  const ReportTaskInfo scan{u"Scan_My_Computer$1", u"ods", 7}, updater{u"Updater", u"updater", 8},
      attackBlocker{u"nab", u"nab", 9}, firewall{u"firewall", u"firewall", 10};
  InfectedObjectFoundEvent infected;
  infected.object = qon::anyptr_t(
      OnDemandScanObject{ODSObjectTypeEnum::File, u"C:\\Users\\User\\Downloads\\setup.exe"});
  infected.detectName = u"Test.File.Infected";
  NetworkAttackEvent attack;
  attack.protocol = NetworkAttackBlockerProtocol::TCP;
  attack.attackerIP = "192.0.2.1";
  attack.attackDescription = u"Test.Attack";
  UpdaterFileDownloadedEvent download;
  download.url = u"http://updates.example.com/bases/base001.dat";
  FirewallNetworkPacketProcessedEvent packet;
  packet.protocol = FirewallNetworkProtocolEnum::UDP;
  packet.direction = FirewallDirectionEnum::Inbound;
  packet.result = FirewallResult::Block;
  packet.remoteIP = "192.0.2.2";
  packet.localIP = "192.0.2.3";
  packet.processId = windows::GetCurrentProcessId();

  result_t result = writer.Publish(scan, TaskStateChangedEvent());
  const auto publish = [&](const ReportTaskInfo& task, qon::RecordRef event) {
    if (result >= 0) result = writer.Publish(task, event);
  };
  publish(scan, infected);
  publish(attackBlocker, attack);
  publish(updater, download);
  publish(firewall, packet);
  return result;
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

result_t ShowReports(qon::IServiceLocator* locator) {
  // Components of the module publish through this interface; others get to it by what the writer
  // shows them.
  const auto events = qon::TryGetInterface<IReportsWriterEvents>(locator);
  const auto writer = qon::TryQueryInterface<IReportsWriter>(events.Get());
  const auto environment = qon::TryGetInterface<qon::IEnvironment>(locator);
  if (!writer || !environment) return qon::eNotFound;
  const auto listener = qon::MakeObject<Listener>();
  events->Subscribe(listener.Get());
  const result_t published = PublishReports(*writer);
  const bool isWritten = published >= 0 && listener->Wait();
  events->Unsubscribe(listener.Get());
  if (!isWritten) return published < 0 ? published : qon::eTimeout;

  std::u16string folder;
  environment->Expand(u"%Report%", folder);
  PrintNewestRows(windows::NativePath(folder + u"\\Database\\reports.db"));
  return qon::sOk;
}
