// Balloons: the short notes that the product shows beside the notification area. Components put
// them into one queue; each user interface takes those that are for it when it can show them.
//
//   m_balloons->ShowBalloon(eNtfBasesReduced, qon::anyptr_t(BasesReducedBalloonInfo()));
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "qon/variant.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/signal.h"

namespace bl {

enum class BalloonDisplayMode : std::uint32_t { kGhost = 0, kShow = 1, kForceShow = 2 };

struct BalloonOptions {
  std::string toastTag;             // by which balloons are taken back
  std::uint32_t ttl = 604'800'000;  // milliseconds
  BalloonDisplayMode displayMode = BalloonDisplayMode::kShow;
};

inline constexpr std::uint64_t kAnyUserInterface = ~std::uint64_t{1};

struct BalloonData : BalloonOptions {
  bool settingsFlag = false;  // the notification settings allow its sound
  bool option1 = true;
  bool option2 = true;
  std::uint64_t guiId = ~std::uint64_t{0};  // UiSessionInfo::sessionId, or kAnyUserInterface
  enNotification notificationId = eNtfNone;
  std::int32_t notificationNumber = 0;  // the id without its category
  std::uint32_t category = 0;
  qon::anyptr_t payload;  // a record of the sender's own, which tells the kind of balloon
};

// The user interface that asks for a balloon.
struct BalloonUiState {
  std::uint64_t guiId = 0;
  bool mainWindowActive = false;
};

// Mergers run under the lock of a queue: they only look at the two balloons. Deciders and handlers
// run without one, and may ask whom they like.
struct IBalloonQueue : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x3B24E030;
  // Shows nothing without a payload (senders that have nothing to say pass an empty record of their
  // own) or when the notification settings forbid it.
  virtual void ShowBalloon(enNotification id, const qon::anyptr_t& payload,
                           const BalloonOptions& options = {}) {}
  virtual qon::result_t RemoveBalloonsByToastTag(const std::string& tag) {
    return qon::eNotImplemented;
  }

  // True suppresses the balloon. The state is there when a user interface is about to show it.
  using Decider = std::function<bool(const BalloonData&, const std::optional<BalloonUiState>&)>;
  virtual Connection ConnectDecider(Decider decider) { return {}; }
  // True lets the newer balloon, which may be changed for it, stand for both.
  using Merger = std::function<bool(BalloonData& newer, const BalloonData& older)>;
  virtual Connection ConnectMerger(Merger merger) { return {}; }
  // Whether such a balloon would be shown now.
  virtual bool DecideCanShowBalloon(enNotification id, const qon::anyptr_t& payload,
                                    const std::optional<BalloonUiState>& state) {
    return false;
  }
  virtual Connection ConnectShownHandler(std::function<void(const BalloonData&)> handler) {
    return {};
  }
};

struct IBalloonQueueLimit : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5791C9A4;
  // Balloons for each user interface.
  virtual qon::result_t SetCapacity(std::int32_t count) { return qon::eNotImplemented; }
};

// For the user interfaces.
struct IBalloonQueueClient : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6B2D083F;
  // "Not found" when there is nothing to show, or not yet.
  virtual qon::result_t PopBalloon(const BalloonUiState& state, BalloonData& balloon) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t AddBalloon(const BalloonData& balloon) { return qon::eNotImplemented; }
  virtual qon::result_t RemoveBalloonsByToastTag(const std::string& tag) {
    return qon::eNotImplemented;
  }
};

struct IBalloonQueueEvents : qon::IEvents {
  virtual qon::result_t OnBalloonsAvailable() { return qon::eNotImplemented; }
  virtual qon::result_t OnBalloonsRemoved(const std::string& tag) { return qon::eNotImplemented; }
};
struct IBalloonQueueEventsSubscription : IEventsSubscription<IBalloonQueueEvents> {
  static constexpr qon::InterfaceId iid = 0xC3532A01;
};

}  // namespace bl
