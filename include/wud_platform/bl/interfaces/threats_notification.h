// The untreated threats as the notification centre shows them. New threats join the present group;
// once the user acts on a group, later ones go to the next.
#pragma once

#include <vector>

#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/interfaces/threat_processing_context.h"

namespace bl::notification_center {

// Of a threat, or of a group by the threats in it.
enum class ThreatState : std::uint32_t { kUntreated = 0, kProcessing = 1, kGone = 2 };

struct IThreatsNotificationState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x903DD83A;
  virtual qon::result_t GetThreatState(std::uint64_t threatId, ThreatState& state) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetGroupState(std::uint32_t groupId, ThreatState& state) {
    return qon::eNotImplemented;
  }
};

struct IThreatGroupContents : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x63534A09;
  // Those in processing first, then the most severe.
  virtual qon::result_t GetThreatIds(std::uint32_t groupId, std::vector<std::uint64_t>& ids) {
    return qon::eNotImplemented;
  }
};

struct IThreatsNotificationEvents : qon::IEvents {
  virtual qon::result_t OnThreatChanged(std::uint64_t threatId, ThreatState state) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t OnGroupChanged(std::uint32_t groupId, ThreatState state) {
    return qon::eNotImplemented;
  }
};
struct IThreatsNotificationEventsSubscription : IEventsSubscription<IThreatsNotificationEvents> {
  static constexpr qon::InterfaceId iid = 0xA73ACEF0;
};

// These only begin the work. "Already done" while it goes on.
struct IThreatsNotificationActions : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x9FA81DCB;
  virtual qon::result_t ProcessThreat(std::uint64_t threatId,
                                      const ThreatProcessingContext& context) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t ProcessThreats(std::uint32_t groupId,
                                       const ThreatProcessingContext& context) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t DiscardThreat(std::uint64_t threatId) { return qon::eNotImplemented; }
  virtual qon::result_t DiscardThreats(std::uint32_t groupId) { return qon::eNotImplemented; }
  // The same for a user who has seen so many threats in the group. "Invalid state" when there are
  // more by now: none of them is discarded.
  virtual qon::result_t DiscardSeenThreats(std::uint32_t groupId, std::uint32_t seenCount) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl::notification_center
