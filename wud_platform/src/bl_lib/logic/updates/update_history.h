// Remembers whether the databases have been updated since the product was installed. It is kept
// where only the product can change it.
#pragma once

#include "platform/qon/service_hooks.h"
#include "wud_platform/bl/interfaces/update_history.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/signal_hub.h"

namespace bl {

class UpdateHistory final : public Logic<IUpdateHistory, IUpdatePerformed> {
 public:
  explicit UpdateHistory(LogicEnvironment& environment);

  result_t GetUpdateHistoryValue(UpdateHistoryValue& value) override;
  Connection SubscribeUpdateHistoryChanged(Changed handler) override;
  result_t IsUpdatePerformed(bool& performed) override;

 private:
  using UpdateHistoryValue = IUpdateHistory::UpdateHistoryValue;

  void ReadStoredValue();
  void OnPostInstall(PostInstallReason) { OnNewVersion(); }
  void OnNewVersion();
  void OnTaskFinished(const tessel::cProfileBase& task);

  void ChangeValue(UpdateHistoryValue now);
  result_t Store();

  const qon::objptr_t<qon::ISecureStorage> m_secureStorage;
  // The component's lock guards the value and keeps the stored one in step with it.
  UpdateHistoryValue m_value = UpdateHistoryValue::kNever;
  Signal<void(UpdateHistoryValue old, UpdateHistoryValue now)> m_changed;
};

}  // namespace bl
