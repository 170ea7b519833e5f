// Keeps the product quiet while the machine is in connected standby: its screen is off, its network
// is not.
#pragma once

#include <atomic>

#include "background_holds.h"
#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/interfaces/connected_standby.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ConnectedStandby final : public Logic<IConnectedStandby> {
 public:
  ConnectedStandby(LogicEnvironment& environment,
                   qon::objptr_t<IResourceSavingTaskManager> taskManager,
                   qon::objptr_t<INyqBackgroundActivityControl> nyqActivity,
                   qon::objptr_t<IAMBackgroundActivitiesControl> antiMalwareActivity);

  result_t SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) override;

 private:
  void OnPowerEvent(const tessel::cPowerEvent& event);
  void Begin();
  void End();
  result_t SetRemoteCalls() const;

  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
  NyqExecutionModeHolder m_nyqHold;
  ExecutionHold m_antiMalwareHold;
  std::atomic<bool> m_isInStandby{false};
  std::atomic<std::uint32_t> m_checkInterval;  // of the scheduler, in other times
  RetriedStep m_remoteCalls;
};

}  // namespace bl
