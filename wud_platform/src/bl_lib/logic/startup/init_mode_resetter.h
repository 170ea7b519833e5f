// Ends the mode in which the product waits, after its installation, for the first steps with the
// user. The first user interface that asks does them; the others wait until they are done. Once all
// have ended without that, the next one begins anew.
#pragma once

#include <atomic>
#include <set>

#include "qon/sync.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class InitModeResetter final
    : public Logic<IInitModeResetter, EventsSubscriptionImpl<IInitModeEventsSubscription>> {
 public:
  explicit InitModeResetter(LogicEnvironment& environment);

  result_t ResetInitMode() override;
  result_t WaitForInitModeEnd() override;

 private:
  void OnStop();
  void OnGuiReady(std::uint32_t processId);
  void OnGuiDisconnected(std::uint32_t processId);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  bool IsRestartAwaited() const;
  std::uint32_t GetProductInitMode() const;
  bool ClearProductInitMode();

  qon::Event m_initModeResetEvent;  // set for good by the reset or the product's end
  std::atomic<bool> m_isFirstCaller{true};
  std::set<std::uint32_t> m_userInterfaces;  // guarded by the component's lock
};

}  // namespace bl
