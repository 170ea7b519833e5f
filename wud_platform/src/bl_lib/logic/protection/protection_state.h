// Shows in the product's state whether protection is there, enabled and running, and which kind of
// its tasks gives the most reason to worry. Every change of a task makes it look at all of them
// anew.
#pragma once

#include <string>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/protection_state.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ProtectionState final
    : public Logic<IInterceptorState, INotImportantTasks, INotImportantTasksRegistrar> {
 public:
  ProtectionState(LogicEnvironment& environment, const qon::objptr_t<ILegacyEventSink>& eventSink,
                  const qon::objptr_t<IProductStates>& productStates,
                  const qon::objptr_t<IProtectionTaskFilter>& taskFilter);

  result_t IsInterceptorAvailable() override;
  bool IsNotImportantTask(const std::string& name) override;
  result_t GetNotImportantTasks(std::vector<std::string>& names) override;
  result_t AddNotImportantTask(const std::string& name) override;

 private:
  void OnStartup(bool) { m_update.Take(); }
  void OnTaskEvent(const tessel::cProfileBase& task);

  result_t UpdateProtectionState();
  // Whether protection has just come to run.
  bool UpdateItems(const tessel::cProfileTree& protection, std::uint64_t turn);

  const qon::objptr_t<ILegacyEventSink> m_eventSink;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<IProtectionTaskFilter> m_taskFilter;  // may be empty

  std::vector<std::string> m_notImportantTasks;  // guarded by the component's lock

  // Profiles that were read earlier than those that are shown already are out of date.
  std::atomic<std::uint64_t> m_lastTurn{0};
  // Guarded by the lock of the product's state.
  std::uint64_t m_shownTurn = 0;
  bool m_isRunning = false;

  RetriedStep m_update = MakeRetriedStep([this] { return UpdateProtectionState(); });
};

}  // namespace bl
