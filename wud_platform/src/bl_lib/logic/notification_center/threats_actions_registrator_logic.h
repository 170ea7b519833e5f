// What the user can do about threats.
#pragma once

#include "action_helpers.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/threats_notification.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

// Registers the callbacks behind the threat actions while it is being constructed and has no
// further part in running them, since each callback keeps the pointers it needs; m_registrator
// must be set up before the three registering methods use it.
class ThreatsActionsRegistratorLogic final : public Logic<> {
 public:
  ThreatsActionsRegistratorLogic(LogicEnvironment& environment,
                                 const qon::objptr_t<IThreatsNotificationActions>& threats,
                                 const qon::objptr_t<IActionRegistry>& registry);

 private:
  void RegisterThreatActions(const qon::objptr_t<IThreatsNotificationActions>& threats);
  void RegisterGroupActions(const qon::objptr_t<IThreatsNotificationActions>& threats);
  void RegisterViews();

  ActionsRegistrator m_registrator;
};

}  // namespace bl::notification_center
