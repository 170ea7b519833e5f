// The power fails at many moments while a database is at work, and what each time is left of it can
// be looked at afterwards.
#pragma once

#include <optional>
#include <random>

#include "platform/testing/database.h"
#include "platform/testing/disk_cache.h"
#include "platform/windows/path.h"
#include "qon/utf.h"

namespace fake {

class PowerCuts {
 public:
  // Each flush is such a moment.
  PowerCuts(std::u16string folder, unsigned seed) : m_folder(std::move(folder)), m_random(seed) {
    m_cache.emplace(windows::NativePath(m_folder), [this] { Cut(); });
  }

  // This is one.
  void Cut() {
    constexpr int kWays = 3;  // to lose something at one moment
    for (int i = 0; i < kWays; ++i)
      m_cache->CutPower(m_random, windows::NativePath(Left(m_count++)));
  }
  int Count() const { return m_count; }
  // After how many of them a query in the database doesn't give the expected answer. From then on
  // there are no more.
  int CountOthers(std::u16string_view database, const std::string& query,
                  const std::string& expected) {
    m_cache.reset();
    int others = 0;
    for (int cut = 0; cut < m_count; ++cut) {
      others += QueryDatabase(Left(cut).append(database), query) != expected;
    }
    return others;
  }

 private:
  std::u16string Left(int cut) const {
    return m_folder + u" after cut " + qon::FromUtf8(std::to_string(cut)) + u"\\";
  }

  const std::u16string m_folder;
  std::mt19937 m_random;
  int m_count = 0;
  std::optional<DiskCache> m_cache;
};

}  // namespace fake
