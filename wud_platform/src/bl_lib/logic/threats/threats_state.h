// Shows in the product's state which kind of threats is untreated, the worst one alone. While scans
// run the state changes silently; when the last one ends, the user is told what is left.
#pragma once

#include "platform/product/threats.h"
#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class ThreatsState final : public Logic<product::IThreatsEvents> {
 public:
  ThreatsState(LogicEnvironment& environment, const qon::objptr_t<IProductStates>& productStates);
  result_t FinalConstruct() override;

  result_t OnThreatsChanged(const std::vector<product::ThreatChange>& changes) override;

 private:
  void OnStartup(bool);
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnScanStarted();
  void OnScanFinished();

  result_t ReadStatistics(product::ThreatStatistics& statistics) const;
  void UpdateItems(ItemNotificationMode mode);
  void SetItems(const product::ThreatStatistics& statistics, ItemNotificationMode mode);

  const qon::objptr_t<IProductStates> m_productStates;
  qon::objptr_t<product::IThreatsOperations> m_threatsOperations;  // keeps the component loaded

  // Guarded by the component's lock.
  int m_runningScans = 0;
  product::ThreatStatistics m_beforeScans;
};

}  // namespace bl
