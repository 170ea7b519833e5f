// Rows of the reports database as the model makes and writes them, beside the same rows written
// with bare calls and prepared statements: mixed events in batches of 1,000. Making a row happens
// in the threads that publish, so it is measured for itself. And a batch that counts visits to 20
// sites, for a user with 100,000 older rows.
#include <benchmark/benchmark.h>

#include "benchmarks/reports_rows.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "reporting/model/records/parental_control.h"
#include "reporting/model/reports_db_model.h"

namespace {

using namespace bl::reporting;
using bl::sqlite_wrappers::SqliteDb;

constexpr int kBatch = 1'000;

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

void WriteRowsBare(benchmark::State& state) {
  const Database database;
  BareWriter writer(u"C:\\reports.db");
  for (auto _ : state) writer.WriteBatch(kBatch);
  state.SetItemsProcessed(state.iterations() * kBatch);
}

void CountVisits(benchmark::State& state) {
  Database database;
  database.db.Exec(
      "with recursive n(i) as (select 1 union all select i+1 from n where i<100000) "
      "insert into ParentalControlWebSiteStatistics select 'Ann','site'||i,0,1,0,i from n");
  ParentalControlWebSiteEvent visit;
  visit.userName = u"Ann";
  for (auto _ : state) {
    for (char16_t site = u'a'; site < u'a' + 20; ++site) {
      visit.domain = site;
      database.model.AccumulateStatistics(kTask, visit);
    }
    for (const auto& statistics : database.model.StatisticsWriters())
      statistics->Write(database.db);
    database.model.ForgetWrittenStatistics();
  }
}

BENCHMARK(MakeRows);
BENCHMARK(CountVisits)->Iterations(20)->Unit(benchmark::kMillisecond);
BENCHMARK(WriteRowsBare)->Iterations(300);
BENCHMARK(WriteRows)->Iterations(300);

}  // namespace
