// Tells the user once of what has come up while no user interface was there to show it.
#pragma once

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
                     qon::objptr_t<IBasesInfo> bases);

  result_t FinalConstruct() override;
  result_t OnInitModeReset() override;

 private:
  void OnGuiReady(std::uint32_t) { ShowMissedOnce(); }
  void ShowMissedOnce();
  void ShowAll();
  void ReportIfPresent(std::string_view item);

  const qon::objptr_t<INotificationReporter> m_reporter;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  const qon::objptr_t<IBasesInfo> m_bases;
  std::atomic<bool> m_isShown{false};
};

}  // namespace bl
