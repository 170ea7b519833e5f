// Remembers in which state protection came up, and tells it once.
#pragma once

#include <atomic>

#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/protection_startup_state.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProductStateWatcher final
    : public Logic<IProtectionStartupState,
                   EventsSubscriptionImpl<IProtectionStartupEventsSubscription>> {
 public:
  explicit ProductStateWatcher(LogicEnvironment& environment);

  result_t GetState(ProtectionStartupState& state) override;

 private:
  void OnTaskStateMessage(const tessel::cProfileBase& task);
  void SetState(ProtectionStartupState state);

  std::atomic<ProtectionStartupState> m_state{ProtectionStartupState::kUnknown};
};

}  // namespace bl
