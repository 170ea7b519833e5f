/*
 * Offers the "NavigateToNews" action, which sends a NewsCommand to the user interface that runs
 * it.
 */
#include "ipm_news_action_registrator_logic.h"

#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor =
    Constructs<IpmNewsActionRegistratorLogic, IActionRegistry>(0x337EA873);

IpmNewsActionRegistratorLogic::IpmNewsActionRegistratorLogic(
    LogicEnvironment& environment, const qon::objptr_t<IActionRegistry>& registry)
    : Logic(environment, "IpmNewsActionRegistratorLogic"), m_registrator(registry) {
  // The action captures its own reference to the locator and not the component, so running it
  // touches no member of this object.
  const qon::objptr_t<qon::IServiceLocator> locator(GetServiceLocator());
  m_registrator.Register("NavigateToNews", MakeAction(false, [locator](IUiExecuter* ui) {
                           return SendToUi(locator.Get(), ui, NewsCommand());
                         }));
}

}  // namespace bl::notification_center
