// Counts by key that grow in memory and are added to the database at the end of each batch. Keys
// hold texts of other programs: a database that takes nothing must not let them fill the memory,
// so that beyond a limit new keys are not counted.
#pragma once

#include <map>
#include <mutex>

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
    for (const auto& [key, entry] : counted) AddTo(m_written, key, entry.counts);
    for (auto& [key, entry] : m_written) {
      entry.lacksRow = false;
      m_write(db, key, entry.counts);
      entry.lacksRow = db.GetChanges() == 0;
    }
  }
  // The event that makes a row may still be queued, behind as many batches as a full queue holds.
  // Until then counts without one are written again. Some rows never come.
  void Forget() override {
    for (auto& [key, entry] : m_written) ++entry.batches;
    std::erase_if(m_written, [](const auto& written) {
      return !written.second.lacksRow || written.second.batches > kMostBatches;
    });
  }
  void Clear() override {
    {
      std::scoped_lock lock(m_lock);
      m_counted.clear();
    }
    m_written.clear();
  }

 private:
  struct Entry {
    Counts counts;
    bool lacksRow = false;
    int batches = 0;  // that have written it
  };
  using Entries = std::map<Key, Entry>;
  static constexpr int kMostBatches = 20;

  static void AddTo(Entries& all, const Key& key, const Counts& counts) {
    constexpr std::size_t kMostKeys = 10'000;
    const auto found = all.find(key);
    if (found != all.end()) {
      found->second.counts += counts;
    } else if (all.size() < kMostKeys) {
      all.emplace(key, Entry{counts});
    }
  }

  const WriteCounts m_write;
  std::mutex m_lock;
  Entries m_counted;
  Entries m_written;  // used by one thread at a time, as the database is
};

// The start of the quarter of an hour or of the day (UTC) that a time lies in.
constexpr qon::FileTime QuarterOfHour(qon::FileTime time) { return time - time % 9'000'000'000; }
constexpr qon::FileTime DayOf(qon::FileTime time) { return time - time % qon::in_file_time::kDay; }

}  // namespace bl::reporting
