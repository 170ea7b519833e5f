// Decides when the components hear of the product's settings: at the start, then of each change, in
// the order in which they were made.
#pragma once

#include <atomic>

#include "qon/record.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl {

class SettingsDelivery {
 public:
  explicit SettingsDelivery(LogicEnvironment& environment) : m_environment(environment) {}

  result_t Set(qon::RecordRef settings);
  // Comes back once everybody has the settings that the product starts with. Answers its init mode:
  // which steps after an installation are due.
  std::uint32_t Begin();

 private:
  struct Change {
    qon::anyptr_t old, now;
  };
  enum class State { kNobodyListens, kTellingFirst, kTellingChanges };

  void TellChanges();

  LogicEnvironment& m_environment;
  std::atomic<State> m_state{State::kNobodyListens};
  // Under the lock of the product's shared data, so that the changes keep their order.
  std::uint32_t m_dueInitMode = 0;  // whatever was set before the start
  DeliveryQueue<Change> m_changes;
};

}  // namespace bl
