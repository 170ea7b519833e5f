// An object cache in a file of its own. Values whose time is over are still given, until the file's
// limits remove them.
#pragma once

#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/objects_cache.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/sqlite_data_db.h"

namespace bl {

struct SqliteCacheRecord {
  CacheBytes key;  // the caller's
  qon::Blob value;
  qon::FileTime expirationTime = 0;
  qon::FileTime insertionTime = 0;
};

// After the clock was set back, nobody can tell how much is over of a life that began later than
// now. It begins anew when that is noticed, and the file keeps this moment: no life must last for
// as long as the clock was ahead.
//
// The records themselves change only when the clock can be trusted. Some machines start each day in
// the year 2000, and what began anew then would be too old as soon as their clock is set.
class SqliteCacheDb final : public SqliteRecordsDb<SqliteCacheRecord> {
 public:
  SqliteCacheDb(qon::IServiceLocator* locator, const ObjectsCacheSettings& settings);
  ~SqliteCacheDb() override { StopLimitsChecks(); }

  // In milliseconds.
  std::uint32_t GetRemainingTime(const SqliteCacheRecord& record);

 private:
  void DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                      std::optional<std::uint64_t> threshold) override;
  void RenewLives(SqliteDb& db);
};

class SqliteCache final : public qon::Object<IObjectsCache> {
 public:
  // Throws when the file cannot be had.
  SqliteCache(qon::IServiceLocator* locator, const ObjectsCacheSettings& settings);

  qon::result_t SetMany(std::span<const ObjectsCacheEntry> entries) override;
  qon::result_t Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) override;
  qon::result_t Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) override;
  qon::result_t Delete(CacheBytes key) override;
  qon::result_t Count(std::uint64_t& count) override;

 private:
  const qon::objptr_t<qon::ITracer> m_tracer;
  SqliteCacheDb m_db;
};

}  // namespace bl
