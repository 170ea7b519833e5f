// A cache's file beside bare SQLite with prepared statements, and the memory in front of it:
// 200,000 inserts in batches of 2,000, single look-ups, and 8 threads that set and get.
#include <benchmark/benchmark.h>

#include "benchmarks/bare_cache_table.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/buffered_sqlite_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/sqlite_cache.h"

namespace {

using namespace bl;

// kRows has to be a multiple of kBatch: the loops advance by kBatch and each Insert writes a whole
// batch. Here that is 100 batches; with a remainder, more rows would be written than are counted.
constexpr std::uint64_t kRows = 200'000;
constexpr std::uint64_t kBatch = 2'000;
constexpr const char16_t* kFile = u"C:\\benchmark.db";

struct Cache {
  Cache() { host.tracer->SetLevel(500); }

  void Insert(std::uint64_t first) {
    // Sized at once and kept until SetMany has returned, so an entry that only refers to its key
    // stays valid.
    std::vector<CacheKey> keys(kBatch);
    std::vector<ObjectsCacheEntry> entries;
    for (CacheKey& key : keys) {
      key = MakeKey(first++);
      entries.push_back({key, kCacheValue, 1000});
    }
    cache->SetMany(entries);
  }
  std::size_t Find(const CacheKey& key) {
    std::uint32_t remaining = 0;
    cache->Get(key, value, remaining);
    return value.size();
  }

  // Stands above the cache because the cache's initializer asks it for the locator; it is also
  // destroyed after the cache.
  fake::Host host;
  qon::Blob value;
  const qon::objptr_t<SqliteCache> cache = qon::MakeObject<SqliteCache>(
      host.Locator(),
      ObjectsCacheSettings{.type = ObjectsCacheType::kSqliteFile, .path = kFile, .journal = true});
};

struct Bare : BareCacheTable {
  Bare()
      : BareCacheTable(kFile,
                       "PRAGMA locking_mode = EXCLUSIVE; PRAGMA auto_vacuum = INCREMENTAL;"
                       "PRAGMA journal_size_limit = 0; PRAGMA journal_mode = WAL;"
                       "PRAGMA synchronous = NORMAL;") {}
  // Has the same form as Cache::Insert, so the templates below take either type. One transaction
  // holds the 2,000 rows; without it SQLite would commit each row by itself.
  void Insert(std::uint64_t first) {
    Exec("begin transaction;");
    for (std::uint64_t i = first; i < first + kBatch; ++i) BareCacheTable::Insert(MakeKey(i));
    Exec("commit transaction;");
  }
};

template <class Database>
void Insert(benchmark::State& state) {
  for (auto _ : state) {
    // Declared before the database, so that it outlives it; a new one in each iteration keeps the
    // rows of the last round out of the next.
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
  // The remainder keeps to keys that were inserted, so look-ups that miss are not part of the
  // figure. Making the key is timed for both databases alike.
  for (auto _ : state) benchmark::DoNotOptimize(db.Find(MakeKey(i++ % kRows)));
}

// Takes everything and keeps nothing: what the memory in front does not hold is simply not found,
// and no file is involved.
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
  // The threads start 1,000 keys apart and go round the same 8,000. Thread 7 begins at 7,000 and
  // reaches key 0 after 1,000 rounds, so threads also meet keys that others have set.
  std::uint64_t i = state.thread_index() * 1000;
  for (auto _ : state) {
    const CacheKey key = MakeKey(i++ % 8000);
    cache->Set(key, kCacheValue, 1000);
    cache->Get(key, value, remaining);
  }
  // Each round is a set and a get: 8 threads with 62,500 rounds make 1,000,000 operations.
  state.SetItemsProcessed(2 * state.iterations());
}

BENCHMARK(Insert<Bare>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Insert<Cache>)->Unit(benchmark::kMillisecond)->Iterations(3);
BENCHMARK(Find<Bare>);
BENCHMARK(Find<Cache>);
BENCHMARK(SetAndGetInMemory)->Threads(8)->Iterations(62'500)->UseRealTime();

}  // namespace
