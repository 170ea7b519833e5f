// Governs the update of the databases and its rollback: starts and stops the updater, keeps the two
// from running at the same time, tells the updater before each run what to do and how, and passes
// on what it reports.
#pragma once

#include <atomic>
#include <optional>
#include <set>

#include "platform/product/updater_events.h"
#include "platform/tessel/records/updater_settings.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/interfaces/updater_filters.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/updates/update_task.h"

namespace bl {

class UpdateController final
    : public Logic<IUpdatePatchesSwitch, IUpdaterControl, product::IUpdateProcessEvents,
                   product::IComponentEvents> {
 public:
  UpdateController(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                   qon::objptr_t<IUpdaterFilters> componentsUpdater,
                   qon::objptr_t<IProductStatesReader> productStates);
  result_t FinalConstruct() override;

  result_t EnableAp(bool enable) override;

  result_t StartUpdater(UpdateStartLevel level) override;
  result_t StartUpdaterEx(UpdateStartLevel level) override;
  result_t StopUpdater() override;

  result_t OnUpdateStarted() override;
  result_t OnUpdateReport(const product::UpdateReport& report) override;
  result_t OnUpdateFinished(std::uint32_t result) override;

  result_t ComponentInstalling(const std::u16string& name) override;
  result_t CheckComponentUpdate(const std::u16string& name) override;
  result_t ComponentInstalled(const std::u16string& name) override;

 private:
  // Starts and ends of the two tasks.
  result_t StartWithLevel(UpdateStartLevel level, std::uint32_t timeout);
  result_t ChangeUpdaterState(tessel::TaskRequest request, std::uint32_t timeout);
  result_t OnTaskStart(const tessel::cProfileBase& task, qon::RecordRef parameters);
  bool Admit(UpdateTaskType type);
  void LearnStartLevel(qon::RecordRef parameters);
  void OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef parameters,
                          result_t result);
  void OnTaskStateChanged(const tessel::cProfileBase& task);

  // What the next update has to know.
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);
  void OnProductStateChanged(const ProductStateChange& change);
  void OnCollectStatistics(qon::RecordRef statistics);
  bool IsBasesCorrupted() const;
  void AllowLiteConsistencyCheck(bool allow);

  void OnCustomizeSettings(const std::string& task, qon::RecordRef settings, std::uint32_t value,
                           std::uint32_t direction, std::uint32_t* extra);
  void FillSettings(const std::string& task, tessel::cUpdaterSettings& settings);
  bool IsVerifyLocalFilesNeeded();
  bool IsCrashAfterLastSuccessfulUpdate() const;
  bool IsLowIoModeNeeded();
  void OnConfigureService(const std::string& service, qon::anyptr_t& settings);

  const qon::objptr_t<IUpdaterFilters> m_componentsUpdater;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  const StoredValue<bool> m_rollbackAllowed;
  const StoredValue<bool> m_liteConsistencyCheck;
  const StoredValue<std::uint64_t> m_lastSuccessfulUpdate;
  const StoredValue<std::uint64_t> m_lastCrash;  // another component of the product sets it

  std::atomic<bool> m_isSelfProtectionEnabled{false};
  std::atomic<bool> m_arePatchesEnabled{true};

  // The component's lock guards all that follows.
  UpdateTaskType m_admittedTask = UpdateTaskType::kNone;
  std::optional<UpdateStartLevel> m_startLevel;  // of the present run
  std::set<std::u16string> m_pendingComponents;  // changed by the present update
};

}  // namespace bl
