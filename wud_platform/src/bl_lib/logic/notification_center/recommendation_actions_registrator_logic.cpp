/*
 * Registers, on construction, the action "LaunchVersionUpdate", which sends the version update
 * command to the user interface that is passed to it.
 */
#include "recommendation_actions_registrator_logic.h"

#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor =
    Constructs<RecommendationActionsRegistratorLogic, IActionRegistry>(0x4DB2DA14);

RecommendationActionsRegistratorLogic::RecommendationActionsRegistratorLogic(
    LogicEnvironment& environment, const qon::objptr_t<IActionRegistry>& registry)
    : Logic(environment, "RecommendationActionsRegistratorLogic"), m_registrator(registry) {
  // The action holds its own copy of this pointer instead of capturing this object, so running it
  // touches no member here.
  const qon::objptr_t<qon::IServiceLocator> locator(GetServiceLocator());
  m_registrator.Register(
      "LaunchVersionUpdate",
      MakeActionFor<Notification>(false, [locator](const Notification&, IUiExecuter* ui) {
        return SendToUi(locator.Get(), ui, LaunchVersionUpdateCommand());
      }));
}

}  // namespace bl::notification_center
