/*
 * Stores values with a lifetime under their keys in one SQLite table and tells how much of a
 * lifetime is left. SqliteCache turns its calls into records and exceptions into result codes;
 * SqliteCacheDb beneath it corrects lives that began later than the present clock. A read corrects
 * only the answer and keeps the moment of the setback in the SetBack table. The limits check
 * writes corrected times into the records, once the clock counts as right.
 */
#include "sqlite_cache.h"

#include "qon/exception.h"
#include "qon/trace.h"
#include "wud_platform/src/bl_lib/logic/objects_cache/time_to_live.h"

namespace bl {

using qon::result_t;
using sqlite_wrappers::InsertConflict;
using sqlite_wrappers::SqliteDb;
using sqlite_wrappers::SqliteError;
using sqlite_wrappers::Statement;

namespace {

// Older files lack it.
constexpr const char* kCreateSetBack =
    "create table if not exists SetBack (time integer not null);";

SqliteRecordsDb<SqliteCacheRecord>::Schema MakeSchema() {
  SqliteRecordsDb<SqliteCacheRecord>::Schema schema("Data");
  schema.AddColumn("key", &SqliteCacheRecord::key)
      .AddColumn("value", &SqliteCacheRecord::value)
      .AddColumn("expirationTime", &SqliteCacheRecord::expirationTime)
      .AddColumn("insertionTime", &SqliteCacheRecord::insertionTime)
      .SetKeyColumn("key")
      .SetTimeColumn("insertionTime");
  return schema;
}

// The end comes before the beginning, in the order of the record's fields. The key still points to
// the entry's bytes, so the record must not outlive them.
SqliteCacheRecord MakeRecord(const ObjectsCacheEntry& entry) {
  const Lifetime life = BeginLife(entry.timeToLive);
  return {entry.key, {entry.value.begin(), entry.value.end()}, life.end, life.begin};
}

// When it was noticed that the clock had been set back.
qon::FileTime KeepSetBack(SqliteDb& db) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  db.Exec(kCreateSetBack);
  {
    // A kept moment later than now comes from before yet another setback and is replaced. With 400
    // kept, a call at 450 returns 400, but one at 300 keeps and returns 300.
    Statement kept = db.Prepare("select time from SetBack where time<=?;");
    if (kept.Bind(now).Step().HasRow()) return kept.GetInt64(0);
  }
  db.Exec("delete from SetBack;");
  db.Prepare("insert into SetBack values (?);").Bind(now).StepDone();
  return now;
}

}  // namespace

SqliteCacheDb::SqliteCacheDb(qon::IServiceLocator* locator, const ObjectsCacheSettings& settings)
    : SqliteRecordsDb(locator, settings.path,
                      {settings.sizeLimit, settings.ageLimit, settings.recordsLimit},
                      settings.journal, MakeSchema()) {}

// A life from 1000 to 1300 that is first read at 400 becomes one from 400 to 700. Read again at
// 500 it still ends at 700, because 400 was kept. The record itself is not changed.
std::uint32_t SqliteCacheDb::GetRemainingTime(const SqliteCacheRecord& record) {
  Lifetime life{record.insertionTime, record.expirationTime};
  if (life.begin <= qon::GetCurrentUtcTime()) return RemainingTime(life);
  const auto beginAnew = [&](SqliteDb& db) {
    const qon::FileTime begin = KeepSetBack(db);
    // After a repair RunTransaction may run this a second time. The length stays the same, so that
    // does no harm.
    life = {begin, begin + (life.end - life.begin)};
    return qon::sOk;
  };
  try {
    RunTransaction(beginAnew, {});
  } catch (const SqliteError&) {
    // It begins anew once more, the next time.
  }
  return RemainingTime(life);
}

void SqliteCacheDb::DeleteByLimits(SqliteDb& db, std::optional<std::uint32_t> count,
                                   std::optional<std::uint64_t> threshold) {
  // insertionTime is the time column of the schema, so times ahead of the clock are corrected
  // before anything is chosen for deletion.
  RenewLives(db);
  SqliteRecordsDb::DeleteByLimits(db, count, threshold);
}

void SqliteCacheDb::RenewLives(SqliteDb& db) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  const bool isAnyAhead =
      db.Prepare("select 1 from Data where insertionTime>? limit 1;").Bind(now).Step().HasRow();
  // Kept even while the clock is not trusted, so that the lives later begin at this moment and not
  // at that of the correction.
  const qon::FileTime begin = isAnyAhead ? KeepSetBack(db) : now;
  if (!IsClockRight(db)) return;
  if (isAnyAhead) {
    // SQLite computes both new values from the old row, so the length survives: with begin 400, a
    // life from 1000 to 1300 becomes 400 to 700.
    db.Prepare(
          "update Data set expirationTime=expirationTime-insertionTime+?1,insertionTime=?1 "
          "where insertionTime>?2;")
        .Bind(begin)
        .Bind(now)
        .StepDone();
  }
  // No record is ahead any more, and the next setback needs a moment of its own. The table may
  // still be missing when nothing was ahead.
  db.Exec(kCreateSetBack);
  db.Exec("delete from SetBack;");
}

SqliteCache::SqliteCache(qon::IServiceLocator* locator, const ObjectsCacheSettings& settings)
    : m_tracer(qon::CreatePrefixedTracer(locator, "SqliteCache")), m_db(locator, settings) {
  const result_t opened = settings.path.empty() ? qon::eInvalidArgument : m_db.Initialize();
  qon::CheckResult(opened, "logic\\sqlite_cache_impl", 91);
}

result_t SqliteCache::SetMany(std::span<const ObjectsCacheEntry> entries) {
  try {
    std::vector<SqliteCacheRecord> records;
    records.reserve(entries.size());
    for (const ObjectsCacheEntry& entry : entries) records.push_back(MakeRecord(entry));
    // When a key occurs twice in the entries, the later one wins.
    return m_db.SetMany(records, InsertConflict::Replace) ? qon::sOk : qon::eUnspecified;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to Set records");
  }
}

result_t SqliteCache::Set(CacheBytes key, CacheBytes value, std::uint32_t timeToLive) {
  const ObjectsCacheEntry entry{key, value, timeToLive};
  return SetMany({&entry, 1});
}

result_t SqliteCache::Get(CacheBytes key, qon::Blob& value, std::uint32_t& remaining) {
  try {
    std::vector<SqliteCacheRecord> found = m_db.Get(key);
    if (found.empty()) {
      QON_TRACE(m_tracer, 700) << "Value not found in cache";
      return qon::eNotFound;
    }
    SqliteCacheRecord& record = found.front();
    value = std::move(record.value);
    remaining = m_db.GetRemainingTime(record);
    QON_TRACE(m_tracer, 700) << "Value found in cache, ttl: " << remaining << " ms";
    return qon::sOk;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to Get records");
  }
}

result_t SqliteCache::Delete(CacheBytes key) {
  try {
    return m_db.Delete(key) ? qon::sOk : qon::eNotFound;
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to delete records");
  }
}

result_t SqliteCache::Count(std::uint64_t& count) {
  try {
    return m_db.GetRecordsCount(count);
  } catch (...) {
    return qon::ManageException(m_tracer.Get(), 300, "Failed to get count of records");
  }
}

}  // namespace bl
