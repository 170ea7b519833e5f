// Actions from functions, and their registration for the life of a component:
//
//   m_registrator.Register("UpdateBases", MakeActionFor<Notification>(
//       false, [bases](const Notification&, IUiExecuter*) { return bases->RunBasesUpdate(); }));
#pragma once

#include <functional>
#include <vector>

#include "platform/qon/service_locator.h"
#include "qon/anyptr_helpers.h"
#include "wud_platform/bl/interfaces/notification_actions.h"

namespace bl::notification_center {

// The flag is given back to the user interface. The notification may be missing.
std::shared_ptr<IAction> MakeAction(bool flag, std::function<qon::result_t(IUiExecuter*)> act);

// Refuses to act with a notification of any other type.
std::shared_ptr<IAction> MakeTypedAction(
    qon::SerialId notificationType, bool flag,
    std::function<qon::result_t(qon::RecordRef, IUiExecuter*)> act);
template <class Notification, class Act>
std::shared_ptr<IAction> MakeActionFor(bool flag, Act act) {
  return MakeTypedAction(Notification::serid, flag,
                         [act = std::move(act)](qon::RecordRef notification, IUiExecuter* ui) {
                           return act(*static_cast<const Notification*>(notification.Value()), ui);
                         });
}

// "Invalid argument" without a user interface.
template <class Command>
qon::result_t SendToUi(qon::IServiceLocator* locator, IUiExecuter* ui, const Command& command) {
  return ui ? ui->Execute(qon::MakeTypedPointer(locator, command)) : qon::eInvalidArgument;
}

// Actions whose names are taken are left out.
class ActionsRegistrator {
 public:
  explicit ActionsRegistrator(qon::objptr_t<IActionRegistry> registry);
  ~ActionsRegistrator();
  ActionsRegistrator(const ActionsRegistrator&) = delete;

  qon::result_t Register(const std::string& id, std::shared_ptr<IAction> action);

 private:
  const qon::objptr_t<IActionRegistry> m_registry;
  std::vector<std::string> m_registered;
};

}  // namespace bl::notification_center
