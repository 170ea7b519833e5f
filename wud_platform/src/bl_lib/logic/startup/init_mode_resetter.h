// Ends the mode in which the product waits, after its installation, for the first steps with the
// user. The first user interface that asks does them; the others wait until they are done. If it
// ends without that, another one begins anew.
#pragma once

#include <condition_variable>
#include <set>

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
  bool WaitForTurn();
  bool AreFirstStepsFree() const;
  void ReleaseAll();
  void OnGuiReady(std::uint32_t processId);
  void OnGuiDisconnected(std::uint32_t processId);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  bool IsRestartAwaited() const;
  std::uint32_t GetProductInitMode() const;
  bool ClearProductInitMode();

  // Guarded by the component's lock.
  std::condition_variable_any m_changed;
  std::set<std::uint32_t> m_userInterfaces;
  std::size_t m_waiting = 0;
  bool m_isBegun = false;
  bool m_hasAnyEnded = false;  // since the first steps were begun
  bool m_isOver = false;       // by the reset, or by the product's end
};

}  // namespace bl
