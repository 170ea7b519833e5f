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

class SqliteCacheDb final : public SqliteRecordsDb<SqliteCacheRecord> {
 public:
  SqliteCacheDb(qon::IServiceLocator* locator, const ObjectsCacheSettings& settings);
  ~SqliteCacheDb() override { StopLimitsChecks(); }

  // After the clock was set back, nobody can tell how much is over of a life that began later than
  // now. It begins anew, and the file says so, or it would last for as long as the clock was ahead.
  void RenewLives();

 private:
  void DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                      std::optional<std::uint64_t> threshold) override;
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
