// Protection starts in two stages. Work that can wait for one of them subscribes to its end.
#pragma once

#include "wud_platform/bl/events_subscription.h"

namespace bl {

enum ProtectionStage : std::uint32_t { NullStage = 0, FirstStage = 1, LastStage = 2 };

struct IProtectionStages : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x4DC285EB;
  // The last one that is complete.
  virtual qon::result_t GetCompletedStage(std::uint32_t& stage) { return qon::eNotImplemented; }
};

struct IProtectionStageEvents : qon::IEvents {
  virtual qon::result_t OnStageComplete(std::uint32_t stage) { return qon::eNotImplemented; }
};

struct IProtectionStageEventsSubscription : IEventsSubscription<IProtectionStageEvents> {
  static constexpr qon::InterfaceId iid = 0x3CD94217;
};

}  // namespace bl
