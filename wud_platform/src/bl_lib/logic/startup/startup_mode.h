// Has Windows start the product's service as the user wants it: with the system or not. The service
// control may refuse for a while, so it is asked again every minute, and a last time at the end.
#pragma once

#include <atomic>
#include <mutex>

#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class StartupMode final : public Logic<> {
 public:
  StartupMode(LogicEnvironment& environment, qon::objptr_t<IProductStates> productStates);

 private:
  void OnStartup(bool);
  void PerformScheduledUpdate();
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  void OnScheduledEvent(std::uint32_t id);

  bool IsAutostartWanted() const;
  result_t UpdateStartupMode(bool autoStart);
  bool IsUpdateScheduled() const;
  void ScheduleUpdate(std::uint32_t delaySeconds) const;
  void CancelUpdate() const;
  void ControlProgramsOffline(bool isWanted);
  void SetHipsOfflineControl();

  const qon::objptr_t<IProductStates> m_productStates;
  std::atomic<bool> m_isStarted{false};
  // Held while the control is switched, so that the last wish stands.
  std::recursive_mutex m_offlineControlLock;
  std::atomic<bool> m_isOfflineControlWanted{false};
};

}  // namespace bl
