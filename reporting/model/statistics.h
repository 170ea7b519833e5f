// Counts by key that grow in memory and are added to the database at the end of each batch. Keys
// hold texts of other programs: a database that takes nothing must not let them fill the memory,
// so that beyond a limit new keys are not counted.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "qon/datetime.h"
#include "qon/sync.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {

// `Counts` are added with +=. Publishers never wait for the disk: the lock only guards the
// counting.
template <class Key, class Counts>
class CountsByKey final : public StatisticsWriter {
 public:
  using WriteCounts =
      std::function<void(sqlite_wrappers::SqliteDb&, const Key& key, const Counts& counts)>;

  explicit CountsByKey(WriteCounts write) : m_write(std::move(write)) {}

  void Add(const Key& key, const Counts& counts) {
    std::scoped_lock lock(m_lock);
    AddTo(m_counted, key, counts);
  }

  void Write(sqlite_wrappers::SqliteDb& db) override {
    auto counted = qon::TakeUnder(m_lock, m_counted);
    for (const auto& [key, counts] : counted) AddTo(m_written, key, counts);
    m_withoutRow.clear();
    for (const auto& [key, counts] : m_written) {
      m_write(db, key, counts);
      if (db.GetChanges() == 0) m_withoutRow.insert(key);
    }
  }
  // The event that makes a row may still be queued, behind as many batches as a full queue holds.
  // Until then counts without one are written again. Some rows never come.
  void Forget() override {
    constexpr int kMostBatches = 20;
    std::map<Key, int> tries;
    for (const Key& key : m_withoutRow) {
      const int done = m_tries[key] + 1;
      if (done <= kMostBatches) tries[key] = done;
    }
    std::erase_if(m_written, [&](const auto& written) { return !tries.contains(written.first); });
    m_tries = std::move(tries);
  }
  void Clear() override {
    {
      std::scoped_lock lock(m_lock);
      m_counted.clear();
    }
    m_written.clear();
    m_tries.clear();
  }

 private:
  static void AddTo(std::map<Key, Counts>& all, const Key& key, const Counts& counts) {
    constexpr std::size_t kMostKeys = 10'000;
    const auto found = all.find(key);
    if (found != all.end()) {
      found->second += counts;
    } else if (all.size() < kMostKeys) {
      all.emplace(key, counts);
    }
  }

  const WriteCounts m_write;
  std::mutex m_lock;
  std::map<Key, Counts> m_counted;
  // Used by one thread at a time, as the database is.
  std::map<Key, Counts> m_written;
  std::set<Key> m_withoutRow;
  std::map<Key, int> m_tries;  // of those without a row
};

// The start of the quarter of an hour or of the day (UTC) that a time lies in.
constexpr qon::FileTime QuarterOfHour(qon::FileTime time) { return time - time % 9'000'000'000; }
constexpr qon::FileTime DayOf(qon::FileTime time) { return time - time % qon::in_file_time::kDay; }

}  // namespace bl::reporting
