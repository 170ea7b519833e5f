// Ends the mode in which the product waits, after its installation, for the first steps with the
// user. The first user interface that asks does them; the others wait until they are done. If it
// ends without that, or its user leaves the machine to another one, the next begins anew: to do
// them twice does no harm, but no guard runs before they are done.
#pragma once

#include <atomic>
#include <condition_variable>
#include <map>
#include <set>

#include "platform/qon/accounts.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class InitModeResetter final
    : public Logic<IInitModeResetter, EventsSubscriptionImpl<IInitModeEventsSubscription>,
                   qon::ISessionEvents> {
 public:
  explicit InitModeResetter(LogicEnvironment& environment);

  result_t ResetInitMode() override;
  result_t WaitForInitModeEnd() override;
  result_t OnSessionChange(qon::SessionChange) override;

 private:
  bool WaitForTurn();
  bool AreFirstStepsFree() const;
  void OnPerhapsLeft();
  std::size_t CountPresentInterfaces() const;
  result_t FindActiveSessions();
  void ReleaseAll();
  void OnGuiReady(std::uint32_t processId);
  void OnGuiDisconnected(std::uint32_t processId);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  bool IsRestartAwaited() const;
  bool ClearProductInitMode();
  result_t StartProduct();

  // Held while the host is asked for the sessions: an older answer would overtake a newer one.
  // Outside the component's lock.
  std::mutex m_findingSessions;

  // Guarded by the component's lock.
  std::condition_variable_any m_changed;
  std::map<std::uint32_t, std::optional<std::uint32_t>> m_userInterfaces;  // with their sessions
  std::optional<std::set<std::uint64_t>> m_activeSessions;  // empty until they can be had
  std::size_t m_waiting = 0;
  std::size_t m_new = 0;  // user interfaces that have come, but asked for nothing yet
  enum class FirstSteps {
    kFree,
    kTaken,
    kPerhapsLeft,  // whoever has taken them may not be at the machine any more
    kOver,         // by the reset, or by the product's end
  } m_firstSteps = FirstSteps::kFree;

  std::atomic<bool> m_isStartRefused{false};
  RetriedStep m_start;
  RetriedStep m_findActiveSessions;
};

}  // namespace bl
