// The table of an object cache, used with bare calls and statements that are prepared once.
#pragma once

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <string>

#include "platform/windows/path.h"
#include "qon/variant.h"

// Drives an SQLite table of keyed blobs through two statements that the constructor prepares once
// and later calls bind, step and reset. Insert stores the same 512-byte value under any key, and
// Find copies what it reads into a member buffer that the next Find overwrites. The table has to
// exist before the statements are prepared, because preparing compiles them against the schema.
const qon::Blob kCacheValue(512, 7);

using CacheKey = std::array<std::uint8_t, 32>;

// Spread over the index, as hashes are.
inline CacheKey MakeKey(std::uint64_t number) {
  CacheKey key{};
  // The product wraps at 64 bits and the multiplier is odd, so different numbers give different
  // keys. Only the first 8 bytes vary.
  number *= 0x9E3779B97F4A7C15;
  std::memcpy(key.data(), &number, sizeof number);
  return key;
}

struct BareCacheTable {
  BareCacheTable(const char16_t* file, const char* pragmas) {
    sqlite3_open(windows::NativePath(file).c_str(), &db);
    Exec(pragmas);
    Exec(
        "create table Data (key blob not null, value blob not null,"
        "expirationTime integer not null, insertionTime integer not null);"
        "create unique index key_index on Data(key);");
    sqlite3_prepare_v2(db, "insert or replace into Data values (?,?,?,?);", -1, &insert, nullptr);
    sqlite3_prepare_v2(db, "select value,expirationTime,insertionTime from Data where key = ?;", -1,
                       &select, nullptr);
  }
  ~BareCacheTable() {
    // Statements go first: sqlite3_close refuses a connection that still has some.
    sqlite3_finalize(insert);
    sqlite3_finalize(select);
    sqlite3_close(db);
  }
  void Exec(const char* sql) { sqlite3_exec(db, sql, nullptr, nullptr, nullptr); }
  void Insert(const CacheKey& key) {
    // SQLITE_STATIC means that SQLite keeps the pointer and copies nothing, so the key must live
    // until the step is done.
    sqlite3_bind_blob(insert, 1, key.data(), key.size(), SQLITE_STATIC);
    sqlite3_bind_blob(insert, 2, kCacheValue.data(), kCacheValue.size(), SQLITE_STATIC);
    sqlite3_bind_int64(insert, 3, 1);
    sqlite3_bind_int64(insert, 4, 2);
    sqlite3_step(insert);
    sqlite3_reset(insert);
  }
  std::size_t Find(const CacheKey& key) {
    sqlite3_bind_blob(select, 1, key.data(), key.size(), SQLITE_STATIC);
    sqlite3_step(select);
    const auto* data = static_cast<const std::uint8_t*>(sqlite3_column_blob(select, 0));
    // Copied before the reset, which ends the life of the column's memory.
    value.assign(data, data + sqlite3_column_bytes(select, 0));
    benchmark::DoNotOptimize(sqlite3_column_int64(select, 1));
    benchmark::DoNotOptimize(sqlite3_column_int64(select, 2));
    sqlite3_reset(select);
    return value.size();
  }

  sqlite3* db = nullptr;
  sqlite3_stmt* insert = nullptr;
  sqlite3_stmt* select = nullptr;
  qon::Blob value;  // the last that was found
};
