// What the user can do about the databases.
#pragma once

#include "action_helpers.h"
#include "wud_platform/bl/interfaces/bases_notification.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

// All its work is done in the constructor; afterwards it exists to keep the registrations in
// place.
class BasesActionsRegistratorLogic final : public Logic<> {
 public:
  BasesActionsRegistratorLogic(LogicEnvironment& environment,
                               const qon::objptr_t<IBasesNotificationActions>& bases,
                               const qon::objptr_t<IActionRegistry>& registry);

 private:
  // Its destructor unregisters the actions, so they last as long as this object.
  ActionsRegistrator m_registrator;
};

}  // namespace bl::notification_center
