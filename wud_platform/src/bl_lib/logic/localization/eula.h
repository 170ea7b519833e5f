// Knows whether the user has accepted the licence agreement. Until then no balloon is shown.
#pragma once

#include "common/product_event_log.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// The stored flag is the single source of truth: it is read anew for every balloon, statistics
// record and log entry, so no copy has to be kept in step with it.
class Eula final : public Logic<IEula> {
 public:
  Eula(LogicEnvironment& environment, qon::objptr_t<INotificationReporter> reporter,
       const qon::objptr_t<IPersistentStorage>& storage,
       const qon::objptr_t<IBalloonQueue>& balloons,
       qon::objptr_t<IProductStatesReader> productStates);

  result_t Accept() override;
  result_t AcceptSilently() override;
  // Always succeeds; the answer is in the argument.
  result_t IsAccepted(bool& accepted) override;

 private:
  bool IsAccepted() const { return m_isAccepted.Get(); }
  // Gives sOk when the flag was set just now, sFalse when it was set before, and a failure when it
  // could not be written.
  result_t StoreAcceptance();
  // Appends the present state to the prefix, so it has to be called after the flag is stored.
  void LogAcceptance(const char16_t* prefix);

  void OnStartup(bool);
  void OnGuiReady(std::uint32_t);
  void OnScheduledEvent(std::uint32_t id);
  void OnCollectStatistics(qon::RecordRef statistics);
  bool IsBalloonSuppressed(const BalloonData&, const std::optional<BalloonUiState>&);

  // The reporter and the product states are kept for the periodic check. Storage and balloons are
  // needed in the constructor alone.
  const qon::objptr_t<INotificationReporter> m_reporter;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  const StoredValue<bool> m_isAccepted;
  ProductEventLog m_eventLog;
};

}  // namespace bl
