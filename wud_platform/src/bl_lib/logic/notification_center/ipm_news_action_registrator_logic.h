// What the user can do about news.
#pragma once

#include "action_helpers.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

class IpmNewsActionRegistratorLogic final : public Logic<> {
 public:
  IpmNewsActionRegistratorLogic(LogicEnvironment& environment,
                                const qon::objptr_t<IActionRegistry>& registry);

 private:
  ActionsRegistrator m_registrator;
};

}  // namespace bl::notification_center
