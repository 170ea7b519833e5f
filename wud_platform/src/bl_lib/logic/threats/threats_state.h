// Shows in the product's state which kind of threats is untreated, the worst one alone. While scans
// run the state changes silently; when the last one ends, the user is told what is left.
#pragma once

#include <atomic>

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
  void OnStartupDelayed() { UpdateItems(NotifyIfNew); }
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnScanStarted();
  void OnScanFinished();

  result_t ReadStatistics(product::ThreatStatistics& statistics) const;
  // Nothing happens while the statistics are as they were.
  void UpdateItems(ItemNotificationMode mode, const product::ThreatStatistics* before = nullptr);
  // False when later statistics are shown already.
  bool SetItems(const product::ThreatStatistics& statistics, ItemNotificationMode mode,
                std::uint64_t turn);

  const qon::objptr_t<IProductStates> m_productStates;
  qon::objptr_t<product::IThreatsOperations> m_threatsOperations;  // keeps the component loaded

  // Guarded by the component's lock.
  int m_runningScans = 0;
  product::ThreatStatistics m_beforeScans;

  // Several threads report threats: what one has read may be out of date when it comes to show it.
  std::atomic<std::uint64_t> m_lastTurn{0};
  std::uint64_t m_shownTurn = 0;  // guarded by the lock of the product's state
};

}  // namespace bl
