// Tells the user once of what has come up while no user interface was there to show it.
#pragma once

#include <set>
#include <string>

#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/interfaces/init_mode_resetter.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ShowMissedBalloons final : public Logic<IInitModeEvents> {
 public:
  ShowMissedBalloons(LogicEnvironment& environment, qon::objptr_t<INotificationReporter> reporter,
                     qon::objptr_t<IProductStatesReader> productStates,
                     qon::objptr_t<IBasesInfo> bases, const qon::objptr_t<IBalloonQueue>& balloons);

  result_t FinalConstruct() override;
  result_t OnInitModeReset() override;

 private:
  using Items = std::set<std::string, std::less<>>;

  void OnGuiReady(std::uint32_t) { ShowMissedOnce(); }
  void OnBalloonShown(const BalloonData& balloon);
  void ShowMissedOnce();
  void ShowAll() { ShowAllExcept({}); }
  void ShowAllExcept(const Items& known);
  void ReportIfPresent(std::string_view item, const Items& known);

  const qon::objptr_t<INotificationReporter> m_reporter;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  const qon::objptr_t<IBasesInfo> m_bases;
  std::atomic<bool> m_isShown{false};
  Items m_known;  // what the user has been told of before; guarded by the component's lock
};

}  // namespace bl
