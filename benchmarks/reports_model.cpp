// Rows of the reports database as the model makes and writes them, beside the same rows written
// with bare calls and prepared statements: mixed events in batches of 1,000. Making a row happens
// in the threads that publish, so it is measured for itself.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/windows/path.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/updater.h"
#include "reporting/model/reports_db_model.h"

namespace {

using namespace bl::reporting;
using bl::sqlite_wrappers::SqliteDb;

constexpr int kBatch = 1'000;
const ReportTaskInfo kTask{u"Scan_My_Computer$1", u"ods", 7};

struct Database {
  Database() {
    ApplyConnectionPragmas(db);
    model.CreateSchema(db);
  }

  fake::DriveRoot drives;
  fake::StoppedClock clock;  // so that a batch can be written again and again
  ReportsDbModel model{u"1.0", {}};
  SqliteDb db{u"C:\\reports.db", nullptr};
};

struct Events {
  Events() {
    infected.object = qon::anyptr_t(
        OnDemandScanObject{ODSObjectTypeEnum::File, u"C:\\Users\\somebody\\Downloads\\setup.exe"});
    infected.detectName = u"Test.File.Infected";
    attack.attackerIP = "192.168.0.1";
    attack.attackDescription = u"Test.Attack";
    download.url = u"http://updates.example.com/bases/base001.dat";
  }
  template <class Use>
  void ForOne(int number, Use use) const {
    switch (number % 3) {
      case 0:
        return use(infected);
      case 1:
        return use(attack);
      default:
        return use(download);
    }
  }

  InfectedObjectFoundEvent infected;
  NetworkAttackEvent attack;
  UpdaterFileDownloadedEvent download;
};

void MakeRows(benchmark::State& state) {
  const Database database;
  const Events events;
  int i = 0;
  for (auto _ : state) {
    events.ForOne(i++, [&](const auto& event) {
      benchmark::DoNotOptimize(database.model.MakeOperations(kTask, event));
    });
  }
}

void WriteRows(benchmark::State& state) {
  Database database;
  const Events events;
  std::vector<DbOperation> batch;
  for (int i = 0; i < kBatch; ++i) {
    events.ForOne(i, [&](const auto& event) {
      for (auto& operation : database.model.MakeOperations(kTask, event)) {
        batch.push_back(std::move(operation));
      }
    });
  }
  for (auto _ : state) {
    database.db.Exec("begin transaction;");
    for (const DbOperation& operation : batch) operation(database.db);
    database.db.Exec("commit transaction;");
  }
  state.SetItemsProcessed(state.iterations() * kBatch);
}

class BareInsert {
 public:
  BareInsert(sqlite3* db, const char* sql) {
    sqlite3_prepare_v2(db, sql, -1, &m_statement, nullptr);
  }
  ~BareInsert() { sqlite3_finalize(m_statement); }

  template <class... Values>
  void operator()(const Values&... values) {
    int index = 0;
    (Bind(++index, values), ...);
    sqlite3_step(m_statement);
    sqlite3_reset(m_statement);
  }

 private:
  void Bind(int index, std::int64_t value) { sqlite3_bind_int64(m_statement, index, value); }
  void Bind(int index, std::nullptr_t) { sqlite3_bind_null(m_statement, index); }
  void Bind(int index, const char* text) {
    sqlite3_bind_text(m_statement, index, text, -1, SQLITE_STATIC);
  }

  sqlite3_stmt* m_statement = nullptr;
};

void WriteRowsBare(benchmark::State& state) {
  const Database database;
  sqlite3* db = nullptr;
  sqlite3_open(windows::NativePath(u"C:\\reports.db").c_str(), &db);
  const auto exec = [db](const char* sql) { sqlite3_exec(db, sql, nullptr, nullptr, nullptr); };
  exec(
      "PRAGMA synchronous = OFF; PRAGMA foreign_keys = ON; PRAGMA journal_mode = WAL;"
      "PRAGMA journal_size_limit = 0; PRAGMA temp_store = MEMORY;");
  {
    BareInsert base(db, "insert into TaskEvent values (?,?,?,?)");
    BareInsert infected(db, "insert into ODSInfectedObjectFoundEvent values (?,?,?,?,?,?,?,?,?)");
    BareInsert attack(db, "insert into NetworkAttackEvent values (?,?,?,?,?,?)");
    BareInsert download(db, "insert into UpdaterFileDownloadedEvent values (?,?,?,?)");
    for (auto _ : state) {
      exec("begin transaction;");
      for (int i = 0; i < kBatch; ++i) {
        base(nullptr, i % 3 == 0 ? 44 : i % 3 == 1 ? 1 : 7, 2, 130701927020000000);
        const std::int64_t id = sqlite3_last_insert_rowid(db);
        switch (i % 3) {
          case 0:
            infected(id, 0, "C:\\Users\\somebody\\Downloads\\setup.exe", "Test.File.Infected", 0, 0,
                     0, 0, 7);
            break;
          case 1:
            attack(id, "192.168.0.1", nullptr, "Test.Attack", 0, 0);
            break;
          default:
            download(id, "http://updates.example.com/bases/base001.dat", 0, 7);
        }
      }
      exec("commit transaction;");
    }
  }
  sqlite3_close(db);
  state.SetItemsProcessed(state.iterations() * kBatch);
}

BENCHMARK(MakeRows);
BENCHMARK(WriteRowsBare)->Iterations(300);
BENCHMARK(WriteRows)->Iterations(300);

}  // namespace
