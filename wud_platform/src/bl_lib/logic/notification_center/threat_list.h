// The untreated threats in the order in which they are shown, by groups: those in processing first,
// then the most severe, then the latest. What is asked of a whole group is kept ready, as there may
// be hundreds of thousands of threats.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "wud_platform/bl/interfaces/threats_notification.h"

namespace bl::notification_center {

struct ThreatRecord {
  std::uint64_t id = 0;
  std::uint32_t groupId = 0;
  std::uint32_t severity = 0;
  bool isProcessing = false;
};

class ThreatGroup {
 public:
  std::size_t Count() const { return m_count; }
  bool IsProcessing() const { return m_processing != 0; }
  std::uint32_t Severity() const;  // the largest
  ThreatState State() const;

 private:
  friend class ThreatList;
  void Count(const ThreatRecord& threat, int change);

  std::size_t m_count = 0;
  std::size_t m_processing = 0;
  std::array<std::size_t, 4> m_severities{};  // how many threats have each
};

class ThreatList {
 public:
  struct DisplayOrder {
    bool operator()(const ThreatRecord& a, const ThreatRecord& b) const;
  };
  using Sorted = std::set<ThreatRecord, DisplayOrder>;

  // Null for a threat that is not there.
  const ThreatRecord* Find(std::uint64_t id) const;
  const Sorted& All() const { return m_sorted; }
  // Those with threats, by their ids.
  const std::map<std::uint32_t, ThreatGroup>& Groups() const { return m_groups; }
  // An empty one for an id that no threat has.
  ThreatGroup Group(std::uint32_t groupId) const;
  std::vector<std::uint64_t> IdsOf(std::uint32_t groupId) const;

 protected:
  // Replaces the threat's former record.
  void Set(const ThreatRecord& threat);
  bool Remove(std::uint64_t id);

 private:
  Sorted m_sorted;
  std::unordered_map<std::uint64_t, Sorted::iterator> m_byId;
  std::map<std::uint32_t, ThreatGroup> m_groups;
};

}  // namespace bl::notification_center
