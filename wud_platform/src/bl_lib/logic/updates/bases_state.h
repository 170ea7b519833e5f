// Judges the age and the health of the databases, and says so in the product's state. While the
// updater works as it should, databases that are out of date have a period of grace: the user is
// warned only when the next automatic update, too, has not come.
#pragma once

#include <atomic>
#include <optional>

#include "platform/product/updater_events.h"
#include "platform/tessel/records/schedule.h"
#include "wud_platform/bl/interfaces/auto_update.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/bases_info.h"
#include "wud_platform/bl/interfaces/bases_state.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/update_state.h"
#include "wud_platform/bl/interfaces/updater_control.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class BasesState final
    : public PipelinedLogic<IBasesState, EventsSubscriptionImpl<IBasesStateEventsSubscription>,
                            product::IUpdateProcessEvents, IBasesInfoEvents> {
 public:
  BasesState(LogicEnvironment& environment, qon::objptr_t<IEula> eula,
             qon::objptr_t<IUpdateState> updateState, qon::objptr_t<IAutoUpdate> autoUpdate,
             qon::objptr_t<IProductStates> productStates,
             const qon::objptr_t<IPersistentStorage>& storage, qon::objptr_t<IBasesInfo> basesInfo,
             qon::objptr_t<IBalloonQueue> balloons, qon::objptr_t<IUpdaterControl> updaterControl);
  result_t FinalConstruct() override;

  result_t IsInGracePeriod(bool& grace) override;

  result_t OnUpdateStarted() override { return qon::sOk; }
  result_t OnUpdateReport(const product::UpdateReport&) override { return qon::sOk; }
  result_t OnUpdateFinished(std::uint32_t result) override;

  result_t OnBasesInfoChanged(const product::BasesInfo& info, product::BasesType type,
                              BasesInfoEventReason reason) override;

 private:
  struct Age {
    bool isOld = false;
    bool isVeryOld = false;
  };

  void OnStartupDelayed();
  void OnScheduledEvent(std::uint32_t id);
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnProductStateChanged(const ProductStateChange& change);
  void OnSystemTimeChanged();

  // One after another, away from whoever tells of a change.
  void UpdateBasesStateAsync(bool isUpdateFinished = false);
  result_t UpdateBasesState(bool isUpdateFinished = false);
  Age JudgeAge(const product::BasesInfo& info) const;
  // Judgements may overlap: their numbers tell which began last. False when a later one has spoken.
  bool PublishBasesState(std::uint32_t judgement, Age age, bool isReduced, bool grace,
                         std::optional<ItemNotificationMode> corrupted);
  // How the user is to be told of corrupted databases. Starts the updater if it may.
  ItemNotificationMode HandleCorruptedBases(bool isUpdateFinished);
  void TryRepair();
  void HandleReducedBases(bool grace);

  bool DecideGracePeriod(bool isOutOfDate, const product::BasesInfo& info);
  bool IsGracePeriodAllowed() const;
  bool IsGracePeriodRunning() const;
  void StartGracePeriod();
  void ClearGracePeriod();
  void RestoreGracePeriodTimer();
  void ScheduleEndOfGracePeriod(std::uint32_t seconds);
  void NotifyGracePeriodChanged(bool grace);
  std::uint32_t GetGracePeriodLength() const;  // seconds
  std::optional<tessel::cTaskSchedule> GetUpdaterSchedule(std::uint32_t line) const;

  const qon::objptr_t<IEula> m_eula;
  const qon::objptr_t<IUpdateState> m_updateState;
  const qon::objptr_t<IAutoUpdate> m_autoUpdate;
  const qon::objptr_t<IProductStates> m_productStates;
  const qon::objptr_t<IBasesInfo> m_basesInfo;
  const qon::objptr_t<IBalloonQueue> m_balloons;
  const qon::objptr_t<IUpdaterControl> m_updaterControl;
  const StoredValue<std::uint64_t> m_graceStart;  // a file time, 0 for none

  std::atomic<std::uint32_t> m_judgements{0};
  std::uint32_t m_latestSpoken = 0;            // guarded by the lock of the product's state
  std::atomic<bool> m_isRepairStarted{false};  // of databases that are corrupted now
  // As the user was last told, or not, of reduced ones.
  std::atomic<std::optional<bool>> m_reducedBasesGrace;
  std::atomic<std::optional<bool>> m_inGracePeriod;  // empty until the databases have been judged
};

}  // namespace bl
