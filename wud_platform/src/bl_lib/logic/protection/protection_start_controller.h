// Tells when the two stages in which protection starts are complete. It waits for the tasks that
// the product's start will start: each must run, fail or be refused. When protection as a whole
// fails, or a task has reported nothing for ten minutes, nobody waits any longer.
#pragma once

#include <array>
#include <map>
#include <string>

#include "platform/tessel/records/profile.h"
#include "qon/record.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/protection_stages.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProtectionStartController final
    : public Logic<IProtectionStages, EventsSubscriptionImpl<IProtectionStageEventsSubscription>> {
 public:
  explicit ProtectionStartController(LogicEnvironment& environment);

  result_t GetCompletedStage(std::uint32_t& stage) override;

 private:
  using Tasks = std::map<std::u16string, bool>;  // by name; whether the start was processed

  result_t Initialize();
  void OnStartup(bool isFirstStart);
  void StopWaiting();
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef, result_t result);

  // These expect the lock to be held.
  void TakeUnderControl(const tessel::cProfileTree& task);
  bool IsUnderControl(const std::u16string& name) const;
  void MarkProcessed(const std::u16string& name);
  bool IsStageWaiting(std::uint32_t stage) const;
  void CompleteStage(std::uint32_t stage);
  void CompleteSettledStages();

  void Announce();

  // Guarded by the component's lock.
  std::array<Tasks, LastStage> m_tasks;
  std::uint32_t m_completedStage = NullStage;
  bool m_isAborted = false;

  DeliveryQueue<std::uint32_t> m_announcements;
  DelayedCall m_longestWait;  // ends first
};

}  // namespace bl
