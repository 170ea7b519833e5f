// The SQLite layer beside bare calls with prepared statements, on the table of an object cache:
// 200,000 inserts in batches of 2,000, and single look-ups by key. A tracer is attached, as in the
// product, whose level shows no statements.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include "platform/testing/drive_root.h"
#include "platform/testing/tracer.h"
#include "platform/windows/path.h"
#include "wud_platform/common/table_schema.h"

namespace {

using namespace bl::sqlite_wrappers;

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
  std::span<const std::uint8_t> key;
  qon::Blob value;
  std::uint64_t expirationTime = 0;
  std::uint64_t insertionTime = 0;
};

using Key = std::array<std::uint8_t, 32>;

// Spread over the index, as hashes are.
Key MakeKey(std::uint64_t number) {
  Key key{};
  number *= 0x9E3779B97F4A7C15;
  std::memcpy(key.data(), &number, sizeof number);
  return key;
}

struct Wrapper {
  Wrapper() {
    db.Exec(kPragmas);
    schema.AddColumn("key", &Entry::key).AddColumn("value", &Entry::value);
    schema.AddColumn("expirationTime", &Entry::expirationTime);
    schema.AddColumn("insertionTime", &Entry::insertionTime).SetKeyColumn("key");
    schema.CreateTables(db);
  }
  void Exec(const char* sql) { db.Exec(sql); }
  void Insert(const Entry& entry) { schema.InsertRecord(db, entry, InsertConflict::Replace); }
  std::size_t Find(const Key& key) { return schema.SelectByKey(db, key)[0].value.size(); }

  SqliteDb db{kFile, QuietTracer()};
  TableSchema<Entry> schema{"Data"};
};

struct Bare {
  Bare() {
    sqlite3_open(windows::NativePath(kFile).c_str(), &db);
    Exec(kPragmas);
    Exec(
        "create table if not exists Data (key blob not null, value blob not null,"
        "expirationTime integer not null, insertionTime integer not null);"
        "create unique index if not exists key_index on Data(key);");
    sqlite3_prepare_v2(db, "insert or replace into Data values (?,?,?,?);", -1, &insert, nullptr);
    sqlite3_prepare_v2(db, "select value,expirationTime,insertionTime from Data where key = ?;", -1,
                       &select, nullptr);
  }
  ~Bare() {
    sqlite3_finalize(insert);
    sqlite3_finalize(select);
    sqlite3_close(db);
  }
  void Exec(const char* sql) { sqlite3_exec(db, sql, nullptr, nullptr, nullptr); }
  void Insert(const Entry& entry) {
    sqlite3_bind_blob(insert, 1, entry.key.data(), entry.key.size(), SQLITE_STATIC);
    sqlite3_bind_blob(insert, 2, entry.value.data(), entry.value.size(), SQLITE_STATIC);
    sqlite3_bind_int64(insert, 3, entry.expirationTime);
    sqlite3_bind_int64(insert, 4, entry.insertionTime);
    sqlite3_step(insert);
    sqlite3_reset(insert);
  }
  std::size_t Find(const Key& key) {
    sqlite3_bind_blob(select, 1, key.data(), key.size(), SQLITE_STATIC);
    sqlite3_step(select);
    const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(select, 0));
    Entry entry;
    entry.value.assign(data, data + sqlite3_column_bytes(select, 0));
    entry.expirationTime = sqlite3_column_int64(select, 1);
    entry.insertionTime = sqlite3_column_int64(select, 2);
    sqlite3_reset(select);
    benchmark::DoNotOptimize(entry);
    return entry.value.size();
  }

  sqlite3* db = nullptr;
  sqlite3_stmt* insert = nullptr;
  sqlite3_stmt* select = nullptr;
};

template <class Database>
void Fill(Database& db) {
  Entry entry{{}, qon::Blob(512, 7), 1, 2};
  for (int i = 0; i < kRows; ++i) {
    if (i % kBatch == 0) db.Exec("begin transaction;");
    const Key key = MakeKey(i);
    entry.key = key;
    db.Insert(entry);
    if (i % kBatch == kBatch - 1) db.Exec("commit transaction;");
  }
}

template <class Database>
void Insert(benchmark::State& state) {
  for (auto _ : state) {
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
