// Looks every ten seconds whether the machine runs on battery, and keeps tasks from running while
// it does: those of the types that it is told, as long as the user wants to save the battery, and
// those whose own schedule says so.
#pragma once

#include <atomic>

#include "flagged_tasks.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/power_saving_mode.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class PowerSavingMode final : public Logic<IPowerSavingMode> {
 public:
  PowerSavingMode(LogicEnvironment& environment,
                  qon::objptr_t<IResourceSavingTaskManager> taskManager);

  result_t SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) override;
  bool IsPowerSavingModeActive() override;
  Connection SubscribeStateChanged(std::function<void(bool isOnBattery)> handler) override;

 private:
  enum class Power { kUnknown, kBattery, kMains };

  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef before, qon::RecordRef now);
  void OnStartup(bool isFirstStart);
  void OnStop();
  void OnScheduledEvent(std::uint32_t id);
  void OnProfileModified(const tessel::cProfileBase& profile);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);

  void CheckPower();
  result_t ReadProfiles();
  void ApplySetting(bool savesBattery);
  std::vector<SuppressedTaskType> GetSuppressedTypes();
  result_t FlagSuppressedTasks();
  result_t FlagTasks(const std::vector<SuppressedTaskType>& types);
  void SetFlag(tessel::cTaskSchedule& schedule) const;
  result_t Read(const tessel::ProfileName& profile, qon::RecordRef record) const;

  const qon::objptr_t<IResourceSavingTaskManager> m_taskManager;
  const FlaggedTasks m_flaggedTasks;
  std::atomic<Power> m_power{Power::kUnknown};
  std::atomic<bool> m_savesBattery{true};
  std::vector<SuppressedTaskType> m_suppressedTypes;  // guarded by the component's lock
  Signal<void(bool isOnBattery)> m_onStateChanged;
  RetriedStep m_scanFlags;
};

}  // namespace bl
