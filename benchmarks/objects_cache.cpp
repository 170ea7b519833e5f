// A cache's file beside bare SQLite with prepared statements, and the memory in front of it:
// 200,000 inserts in batches of 2,000, single look-ups, and 8 threads that set and get.
#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstring>

#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/windows/path.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/buffered_sqlite_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/sqlite_cache.h"

namespace {

using namespace bl;

constexpr std::uint64_t kRows = 200'000;
constexpr std::uint64_t kBatch = 2'000;
constexpr const char16_t* kFile = u"C:\\benchmark.db";
const qon::Blob kValue(512, 7);

// Spread over the index, as hashes are.
using Key = std::array<std::uint8_t, 32>;
Key MakeKey(std::uint64_t number) {
  Key key{};
  number *= 0x9E3779B97F4A7C15;
  std::memcpy(key.data(), &number, sizeof number);
  return key;
}

struct Cache {
  Cache() { host.tracer->SetLevel(500); }

  void Insert(std::uint64_t first) {
    std::vector<Key> keys(kBatch);
    std::vector<ObjectsCacheEntry> entries;
    for (Key& key : keys) {
      key = MakeKey(first++);
      entries.push_back({key, kValue, 1000});
    }
    cache->SetMany(entries);
  }
  std::size_t Find(const Key& key) {
    std::uint32_t remaining = 0;
    cache->Get(key, value, remaining);
    return value.size();
  }

  fake::Host host;
  qon::Blob value;
  const qon::objptr_t<SqliteCache> cache = qon::MakeObject<SqliteCache>(
      host.Locator(),
      ObjectsCacheSettings{.type = ObjectsCacheType::kSqliteFile, .path = kFile, .journal = true});
};

struct Bare {
  Bare() {
    sqlite3_open(windows::NativePath(kFile).c_str(), &db);
    Exec(
        "PRAGMA locking_mode = EXCLUSIVE; PRAGMA auto_vacuum = INCREMENTAL;"
        "PRAGMA journal_size_limit = 0; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;"
        "create table Data (key blob not null, value blob not null,"
        "expirationTime integer not null, insertionTime integer not null);"
        "create unique index key_index on Data(key);");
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
  void Insert(std::uint64_t first) {
    Exec("begin transaction;");
    for (std::uint64_t i = first; i < first + kBatch; ++i) {
      const Key key = MakeKey(i);
      sqlite3_bind_blob(insert, 1, key.data(), key.size(), SQLITE_STATIC);
      sqlite3_bind_blob(insert, 2, kValue.data(), kValue.size(), SQLITE_STATIC);
      sqlite3_bind_int64(insert, 3, 1);
      sqlite3_bind_int64(insert, 4, 2);
      sqlite3_step(insert);
      sqlite3_reset(insert);
    }
    Exec("commit transaction;");
  }
  std::size_t Find(const Key& key) {
    sqlite3_bind_blob(select, 1, key.data(), key.size(), SQLITE_STATIC);
    sqlite3_step(select);
    const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(select, 0));
    value.assign(data, data + sqlite3_column_bytes(select, 0));
    benchmark::DoNotOptimize(sqlite3_column_int64(select, 1));
    sqlite3_reset(select);
    return value.size();
  }

  sqlite3* db = nullptr;
  sqlite3_stmt* insert = nullptr;
  sqlite3_stmt* select = nullptr;
  qon::Blob value;
};

template <class Database>
void Insert(benchmark::State& state) {
  for (auto _ : state) {
    const fake::DriveRoot drives;
    Database db;
    for (std::uint64_t i = 0; i < kRows; i += kBatch) db.Insert(i);
  }
  state.SetItemsProcessed(state.iterations() * kRows);
}

template <class Database>
void Find(benchmark::State& state) {
  const fake::DriveRoot drives;
  Database db;
  for (std::uint64_t i = 0; i < kRows; i += kBatch) db.Insert(i);
  std::uint64_t i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(db.Find(MakeKey(i++ % kRows)));
}

struct Nowhere final : qon::Object<IObjectsCache> {
  qon::result_t SetMany(std::span<const ObjectsCacheEntry>) override { return qon::sOk; }
  qon::result_t Get(CacheBytes, qon::Blob&, std::uint32_t&) override { return qon::eNotFound; }
};

void SetAndGetInMemory(benchmark::State& state) {
  static fake::Host host;
  static const auto cache =
      qon::MakeObject<BufferedSqliteCache>(host.Locator(), qon::MakeObject<Nowhere>());
  host.tracer->SetLevel(500);
  qon::Blob value;
  std::uint32_t remaining = 0;
  std::uint64_t i = state.thread_index() * 1000;
  for (auto _ : state) {
    const Key key = MakeKey(i++ % 8000);
    cache->Set(key, kValue, 1000);
    cache->Get(key, value, remaining);
  }
  state.SetItemsProcessed(2 * state.iterations());
}

BENCHMARK(Insert<Bare>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Insert<Cache>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Find<Bare>);
BENCHMARK(Find<Cache>);
BENCHMARK(SetAndGetInMemory)->Threads(8)->Iterations(62'500)->UseRealTime();

}  // namespace
