// The SQLite layer beside bare calls with prepared statements, on the table of an object cache:
// 200,000 inserts in batches of 2,000, and single look-ups by key. A tracer is attached, as in the
// product, whose level shows no statements.
#include <benchmark/benchmark.h>

#include "benchmarks/bare_cache_table.h"
#include "common/table_schema.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"

namespace {

using namespace bl::sqlite_wrappers;

// Runs the same work on two databases, one behind the table schema and one with bare calls. Both
// offer Exec, Insert and Find, so the templates fill and question them in the same way. Each
// benchmark creates its drive root before the database whose file lies there.
constexpr int kRows = 200'000;
constexpr int kBatch = 2'000;
constexpr const char16_t* kFile = u"C:\\benchmark.db";
constexpr const char* kPragmas =
    "PRAGMA locking_mode = EXCLUSIVE; PRAGMA synchronous = OFF; PRAGMA journal_mode = WAL;";

qon::objptr_t<qon::ITracer> QuietTracer() {
  const auto tracer = qon::MakeObject<fake::Tracer>();
  tracer->SetLevel(500);
  return tracer;
}

struct Entry {
  // Borrows the bytes of the key. Whoever sets it must keep them alive while the entry is used.
  std::span<const std::uint8_t> key;
  qon::Blob value;
  std::uint64_t expirationTime = 0;
  std::uint64_t insertionTime = 0;
};

struct Wrapper {
  Wrapper() {
    db.Exec(kPragmas);
    schema.AddColumn("key", &Entry::key).AddColumn("value", &Entry::value);
    schema.AddColumn("expirationTime", &Entry::expirationTime);
    schema.AddColumn("insertionTime", &Entry::insertionTime).SetKeyColumn("key");
    schema.CreateTables(db);
  }
  void Exec(const char* sql) { db.Exec(sql); }
  void Insert(const CacheKey& key) {
    // Valid for this call alone, as the caller passes a temporary. The other fields stay as they
    // were, so an insert does not build the value again.
    entry.key = key;
    schema.InsertRecord(db, entry, InsertConflict::Replace);
  }
  // Takes the first row unasked, so the key must be in the table. The benchmark looks for keys
  // below kRows, which Fill has written.
  std::size_t Find(const CacheKey& key) { return schema.SelectByKey(db, key)[0].value.size(); }

  SqliteDb db{kFile, QuietTracer()};
  TableSchema<Entry> schema{"Data"};
  Entry entry{{}, kCacheValue, 1, 2};
};

struct Bare : BareCacheTable {
  Bare() : BareCacheTable(kFile, kPragmas) {}
};

template <class Database>
void Fill(Database& db) {
  for (int i = 0; i < kRows; ++i) {
    if (i % kBatch == 0) db.Exec("begin transaction;");
    db.Insert(MakeKey(i));
    // Commits after rows 1,999, 3,999 and so on up to 199,999, in 100 transactions. kRows must
    // stay a multiple of kBatch, or the last transaction would remain open.
    if (i % kBatch == kBatch - 1) db.Exec("commit transaction;");
  }
}

template <class Database>
void Insert(benchmark::State& state) {
  for (auto _ : state) {
    // A new drive for each pass, so the inserts meet an empty table. Opening and closing the
    // database are timed with them.
    const fake::DriveRoot drives;
    Database db;
    Fill(db);
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

template <class Database>
void Find(benchmark::State& state) {
  const fake::DriveRoot drives;
  Database db;
  Fill(db);
  std::uint64_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(db.Find(MakeKey(i++ % kRows)));
}

BENCHMARK(Insert<Bare>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Insert<Wrapper>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Find<Bare>);
BENCHMARK(Find<Wrapper>);

}  // namespace
