// Tells the system watcher, which belongs to the host, whether it may act and whether the user is
// asked.
#pragma once

#include "wud_platform/bl/interfaces/system_watcher.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class SystemWatcherLogic final : public Logic<ISystemWatcherSettings, ISystemWatcherPermissions> {
 public:
  explicit SystemWatcherLogic(LogicEnvironment& environment);
  result_t FinalConstruct() override;

  result_t GetInteractiveMode(bool& interactive) override;

  result_t CheckProfilePermission() override;
  result_t CheckPermission2() override { return kPermitted; }
  result_t CheckPermission3() override { return kPermitted; }

 private:
  static constexpr result_t kPermitted = 1;

  void OnStop();
  // Null withdraws what was published.
  result_t Publish(ISystemWatcherPermissions* permissions, std::uint32_t line) const;
};

}  // namespace bl
