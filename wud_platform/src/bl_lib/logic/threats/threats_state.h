// Shows in the product's state which kind of threats is untreated, the worst one alone. While scans
// run the state changes silently; when the last one ends or pauses, the user is told what is left.
#pragma once

#include <optional>
#include <set>
#include <variant>

#include "platform/product/threats.h"
#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/delivery_queue.h"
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
  result_t UpdateInTurn();
  // The user hears of old threats again only if there are others than before the scans.
  result_t UpdateItems();
  void SetItems(const product::ThreatStatistics& statistics, ItemNotificationMode mode);

  const qon::objptr_t<IProductStates> m_productStates;
  qon::objptr_t<product::IThreatsOperations> m_threatsOperations;  // keeps the component loaded

  // Guarded by the component's lock.
  std::set<std::uint32_t> m_runningScans;  // by the ids of their tasks
  // Nothing once threats have gone since: as many as before are others then.
  std::optional<product::ThreatStatistics> m_beforeScans;
  bool m_isScanResultDue = false;  // the user is still to be told what scans have left

  // Several threads report threats: each time they are read only once what was read before is
  // shown.
  DeliveryQueue<std::monostate> m_updates;
  RetriedStep m_retry = MakeRetriedStep([this] { return UpdateInTurn(); });
};

}  // namespace bl
