/*
 * Keeps a map from action names to actions and runs the one that is asked for by name. Other
 * components add and remove entries, and ExecuteAction looks one up under the lock and invokes it
 * after the lock is released. The constructor enters the two restarts itself, and both of them go
 * through Restart. The map is the state these calls share.
 */
#include "action_executer_logic.h"

#include "action_helpers.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {

const LogicConstructor kConstructor =
    Constructs<ActionExecuterDispatcherLogic>(0x2EB22B49, Inside<IActionRegistry>());

ActionExecuterDispatcherLogic::ActionExecuterDispatcherLogic(LogicEnvironment& environment)
    : Logic(environment, "ActionExecuterDispatcherLogic") {
  using Control = qon::IProductRestartControl;
  RegisterAction("Reboot", MakeAction(false, [this](IUiExecuter*) {
                   return Restart(&Control::RebootComputer);
                 }));
  RegisterAction("RestartApplication", MakeAction(false, [this](IUiExecuter*) {
                   return Restart(&Control::RestartProduct);
                 }));
}

result_t ActionExecuterDispatcherLogic::Restart(
    result_t (qon::IProductRestartControl::*restart)()) {
  // The member pointer picks reboot or product restart, so both share the preparation, which has
  // to come before the chosen call.
  const auto control = qon::GetInterface<qon::IProductRestartControl>(GetServiceLocator());
  control->PrepareRestart(true);
  return ((*control).*restart)();
}

result_t ActionExecuterDispatcherLogic::RegisterAction(const std::string& id,
                                                       std::shared_ptr<IAction> action) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    // A taken name keeps its first action, and the second caller gets eAlreadyExists.
    return m_actions.emplace(id, std::move(action)).second ? qon::sOk : qon::eAlreadyExists;
  });
}

result_t ActionExecuterDispatcherLogic::UnregisterAction(const std::string& id) {
  // Declared before the lock, so it is destroyed after it: an action's destructor may then call
  // back into this registry without meeting a held lock.
  std::shared_ptr<IAction> ended;  // let go outside the lock
  std::scoped_lock lock(Lock());
  if (const auto found = m_actions.find(id); found != m_actions.end()) {
    ended = std::move(found->second);
    m_actions.erase(found);
  }
  // An unknown name is a success too, so removing twice does no harm.
  return qon::sOk;
}

result_t ActionExecuterDispatcherLogic::ExecuteAction(const std::string& id,
                                                      qon::RecordRef notification, IUiExecuter* ui,
                                                      bool* flag) {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Execute action " << id;
    // The returned shared_ptr lives until Invoke returns, so an action that is unregistered
    // meanwhile stays alive, and a slow one does not block the registry.
    return FindAction(id)->Invoke(notification, ui, flag);
  });
}

std::shared_ptr<IAction> ActionExecuterDispatcherLogic::FindAction(const std::string& id) {
  std::scoped_lock lock(Lock());
  const auto found = m_actions.find(id);
  // The iterator is dereferenced right below, so a missing name must not get past this check.
  qon::Check(found != m_actions.end(), "logic\\notification_center\\action_executer_logic", 116);
  return found->second;
}

}  // namespace bl::notification_center
