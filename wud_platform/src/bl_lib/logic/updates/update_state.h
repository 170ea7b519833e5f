// Remembers how the last update of the databases ended, and sees to it that the databases of all
// tasks that are switched on are up to date: it starts the updater, or says that somebody should.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/update_state.h"
#include "wud_platform/bl/interfaces/updater_components.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UpdateState final : public Logic<IUpdateState> {
 public:
  UpdateState(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
              qon::objptr_t<IComponentIdList> componentsUpdater,
              qon::objptr_t<IProductStates> productStates,
              qon::objptr_t<IUpdaterControl> updaterControl);

  bool IsLastUpdateFailed() override;
  std::uint64_t GetLastUpdateTime() override;

 private:
  using Ids = std::vector<std::u16string>;

  result_t OnObjectInitDone();
  void OnStop();
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnMigrationStateChanged(std::uint32_t old, std::uint32_t now);
  void OnProfileSettingsChanging(const std::string& profile, qon::RecordRef current,
                                 qon::RecordRef settings);

  void OnUpdaterTaskStarted();
  void OnUpdaterTaskFinished(std::uint32_t state);
  void CheckComponentsUpToDate();
  // Whether there is one, and the sorted ids of what it brings.
  std::pair<bool, Ids> GetRunningUpdate() const;
  // Nothing when the updater's schedule cannot be read.
  std::optional<bool> IsUpdateAutomatic() const;
  void RunUpdate();

  const StoredValue<bool> m_lastUpdateFailed;
  const StoredValue<std::uint64_t> m_lastUpdate;
  const StoredValue<std::u16string> m_upToDateIds;  // of components
  const qon::objptr_t<IComponentIdList> m_componentsUpdater;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<IUpdaterControl> m_updaterControl;
  DelayedCall m_runUpdate;
  DelayedCall m_checkComponents;
};

}  // namespace bl
