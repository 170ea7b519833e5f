/*
 * Registers three actions for database notifications: showing the updater's reports, stopping an
 * update and starting one. The first sends a command to the user interface, and the other two call
 * the databases' component. Each is made for the Notification type, so a notification of another
 * type is refused before the lambda runs.
 */
#include "bases_actions_registrator_logic.h"

#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor =
    Constructs<BasesActionsRegistratorLogic, IBasesNotificationActions, IActionRegistry>(
        0x0F45364C);

BasesActionsRegistratorLogic::BasesActionsRegistratorLogic(
    LogicEnvironment& environment, const qon::objptr_t<IBasesNotificationActions>& bases,
    const qon::objptr_t<IActionRegistry>& registry)
    : Logic(environment, "BasesActionsRegistratorLogic"), m_registrator(registry) {
  // The lambda captures this pointer by value and so does not depend on this object's address.
  const qon::objptr_t<qon::IServiceLocator> locator(GetServiceLocator());
  m_registrator.Register(
      "ShowUpdaterReports",
      MakeActionFor<Notification>(true, [locator](const Notification&, IUiExecuter* ui) {
        return SendToUi(locator.Get(), ui, ReportCommand{.argument = "Updater"});
      }));
  m_registrator.Register(
      "StopUpdate", MakeActionFor<Notification>(false, [bases](const Notification&, IUiExecuter*) {
        return bases->StopBasesUpdate();
      }));
  m_registrator.Register(
      "UpdateBases", MakeActionFor<Notification>(false, [bases](const Notification&, IUiExecuter*) {
        return bases->RunBasesUpdate();
      }));
}

}  // namespace bl::notification_center
