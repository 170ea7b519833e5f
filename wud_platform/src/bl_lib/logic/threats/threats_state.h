// Shows in the product's state which kind of threats is untreated, the worst one alone. While scans
// run the state changes silently; when the last one ends or pauses, the user is told what is left.
#pragma once

#include <atomic>
#include <optional>
#include <set>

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
  void OnStartupDelayed() { Update(); }
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnScanRuns(std::uint32_t taskId);
  void OnScanRests(std::uint32_t taskId);

  result_t ReadStatistics(product::ThreatStatistics& statistics) const;
  // Now, and again when the engine is busy.
  void Update();
  result_t UpdateItems();
  // The user hears of old threats again only if there are others than before.
  result_t UpdateItems(ItemNotificationMode mode,
                       const std::optional<product::ThreatStatistics>& before);
  void NoteDuringScans(const product::ThreatStatistics& statistics);
  // False when later statistics are shown already.
  bool SetItems(const product::ThreatStatistics& statistics, ItemNotificationMode mode,
                std::uint64_t turn);

  const qon::objptr_t<IProductStates> m_productStates;
  qon::objptr_t<product::IThreatsOperations> m_threatsOperations;  // keeps the component loaded

  // Guarded by the component's lock.
  std::set<std::uint32_t> m_runningScans;  // by the ids of their tasks
  // Nothing once threats have gone since: as many as before are others then.
  std::optional<product::ThreatStatistics> m_beforeScans;
  bool m_isScanResultDue = false;  // the user is still to be told what scans have left

  // Several threads report threats: what one has read may be out of date when it comes to show it.
  std::atomic<std::uint64_t> m_lastTurn{0};
  std::uint64_t m_shownTurn = 0;  // guarded by the lock of the product's state

  RetriedStep m_retry = MakeRetriedStep([this] { return UpdateItems(); });
};

}  // namespace bl
