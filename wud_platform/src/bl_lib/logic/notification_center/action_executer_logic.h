// Carries out what the user chooses to do about a notification. Other components say what each
// action means; the restarts are known here.
#pragma once

#include <map>

#include "platform/qon/host_control.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/logic_base.h"

namespace bl::notification_center {

class ActionExecuterDispatcherLogic final : public Logic<IActionRegistry, IActionExecuter> {
 public:
  explicit ActionExecuterDispatcherLogic(LogicEnvironment& environment);

  result_t RegisterAction(const std::string& id, std::shared_ptr<IAction> action) override;
  result_t UnregisterAction(const std::string& id) override;
  result_t ExecuteAction(const std::string& id, qon::RecordRef notification, IUiExecuter* ui,
                         bool* flag) override;

 private:
  std::shared_ptr<IAction> FindAction(const std::string& id);
  result_t Restart(result_t (qon::IProductRestartControl::*restart)());

  // Guarded by the component's lock. A running action is held by its caller, too.
  std::map<std::string, std::shared_ptr<IAction>> m_actions;
};

}  // namespace bl::notification_center
