// Tells the updater which components the product needs, and looks after the tasks that depend on
// what it has updated: those that malfunction are started again when the update is done.
#pragma once

#include <atomic>
#include <set>

#include "platform/product/updater_events.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/update_history.h"
#include "wud_platform/bl/interfaces/updater_components.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/src/bl_lib/logic/updates/profile_components.h"

namespace bl {

class ComponentsUpdater final
    : public Logic<IComponentIdProviders, IUpdaterFilters, IComponentIdList,
                   IComponentsUpdatePolicy, IProductFaultState, product::IUpdateProcessEvents> {
 public:
  ComponentsUpdater(LogicEnvironment& environment,
                    qon::objptr_t<IProductStatesReader> productStates,
                    qon::objptr_t<IUpdateHistory> updateHistory);
  result_t FinalConstruct() override;

  Connection ConnectComponentIdProvider(Provider provider) override;
  result_t GetTaskFilters(std::uint32_t whichProfiles, std::u16string& filters) override;
  result_t GetServiceFilters(std::u16string& filters) override;
  result_t GetComponentIds(std::uint32_t whichProfiles, std::vector<std::u16string>& ids) override;

  result_t ShouldUpdate() override;
  // The product takes every component that the updater offers.
  result_t ShouldDownloadComponent(qon::RecordRef, IPropertyBag*) override { return qon::sOk; }
  result_t ShouldInstallComponent(qon::RecordRef, IPropertyBag*) override { return qon::sOk; }

  result_t IsProductFaulty() override;

  result_t OnUpdateStarted() override { return qon::sOk; }
  result_t OnUpdateReport(const product::UpdateReport& report) override;
  result_t OnUpdateFinished(std::uint32_t) override { return qon::sOk; }

 private:
  void OnProductStateChanged(const ProductStateChange& change);
  void OnTaskFinished(const tessel::cProfileBase& task);

  std::vector<ProfileComponents> ReadProfileComponents(WhichProfiles which) const;
  // The product has a component of its own beside those of its tasks.
  bool IsProductComponentNeeded(WhichProfiles which) const;
  void RestartPendingProfiles();
  result_t RestartIfMalfunctioning(const std::u16string& profile);

  const qon::objptr_t<IProductStatesReader> m_productStates;
  const qon::objptr_t<IUpdateHistory> m_updateHistory;
  Signal<void(std::uint32_t whichProfiles, std::vector<std::u16string>& ids)> m_idProviders;
  std::atomic<bool> m_isProductFaulty{false};

  // The component's lock guards these.
  std::vector<ProfileComponents> m_profileComponents;  // as of the last update
  std::set<std::u16string> m_pendingRestarts;
};

}  // namespace bl
