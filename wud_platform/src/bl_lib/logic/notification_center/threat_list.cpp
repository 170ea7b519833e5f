/*
 * Keeps threats in display order, with a lookup by id and counts for each group, so that a group's
 * state and severity need no walk through its threats. The lookup holds iterators into the sorted
 * set, which stay valid while other entries come and go. Setting a threat removes its former entry
 * first and then enters it anew.
 */
#include "threat_list.h"

#include <limits>
#include <tuple>

namespace bl::notification_center {

std::uint32_t ThreatGroup::Severity() const {
  // Goes down from the highest severity to the first one in use: with counts {0, 2, 1, 0} the
  // result is 2. The decrement inside the condition lets the unsigned index reach 0 without
  // wrapping in the body.
  for (std::size_t severity = m_severities.size(); severity-- > 0;) {
    if (m_severities[severity]) return static_cast<std::uint32_t>(severity);
  }
  return 0;
}

ThreatState ThreatGroup::State() const {
  if (m_count == 0) return ThreatState::kGone;
  return IsProcessing() ? ThreatState::kProcessing : ThreatState::kUntreated;
}

void ThreatGroup::Count(const ThreatRecord& threat, int change) {
  m_count += change;
  m_severities.at(threat.severity) += change;
  if (threat.isProcessing) m_processing += change;
}

bool ThreatList::DisplayOrder::operator()(const ThreatRecord& a, const ThreatRecord& b) const {
  // Swapping a and b reverses a field's order: within a group, processing threats come first, then
  // higher severities, then larger ids.
  return std::tie(a.groupId, b.isProcessing, b.severity, b.id) <
         std::tie(b.groupId, a.isProcessing, a.severity, a.id);
}

const ThreatRecord* ThreatList::Find(std::uint64_t id) const {
  const auto found = m_byId.find(id);
  return found == m_byId.end() ? nullptr : &*found->second;
}

void ThreatList::Set(const ThreatRecord& threat) {
  // The sort key may have changed, and an entry in the set cannot be altered in place. This also
  // takes the threat out of its old group.
  Remove(threat.id);
  const auto place = m_sorted.insert(threat).first;
  try {
    m_byId[threat.id] = place;
    m_groups[threat.groupId].Count(threat, 1);
  } catch (...) {  // nobody could remove what is left of it
    m_byId.erase(threat.id);
    m_sorted.erase(place);
    throw;
  }
}

bool ThreatList::Remove(std::uint64_t id) {
  const auto found = m_byId.find(id);
  if (found == m_byId.end()) return false;
  const auto group = m_groups.find(found->second->groupId);
  // Must come before the erasures below, since the record is read through the stored iterator.
  group->second.Count(*found->second, -1);
  if (group->second.Count() == 0) m_groups.erase(group);
  m_sorted.erase(found->second);
  m_byId.erase(found);
  return true;
}

ThreatGroup ThreatList::Group(std::uint32_t groupId) const {
  const auto found = m_groups.find(groupId);
  return found == m_groups.end() ? ThreatGroup() : found->second;
}

std::vector<std::uint64_t> ThreatList::IdsOf(std::uint32_t groupId) const {
  constexpr std::uint32_t kLargest = std::numeric_limits<std::uint32_t>::max();
  // Sorts before any other possible entry of the group, because true and the largest numbers come
  // first there. The search thus lands on the group's first threat, or past it if the group is
  // empty.
  const ThreatRecord first{std::numeric_limits<std::uint64_t>::max(), groupId, kLargest, true};
  std::vector<std::uint64_t> ids;
  for (auto threat = m_sorted.lower_bound(first);
       threat != m_sorted.end() && threat->groupId == groupId; ++threat) {
    ids.push_back(threat->id);
  }
  return ids;
}

}  // namespace bl::notification_center
