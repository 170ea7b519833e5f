// Keeps the balloons quiet in the first hour of a new product, where the product wants that. Only
// time in which the machine and the product run counts; after that hour it is over for good.
#pragma once

#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/balloon_silent_mode.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class BalloonSilentMode final : public Logic<IBalloonSilentMode, IBalloonsAllowed> {
 public:
  BalloonSilentMode(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage,
                    const qon::objptr_t<IBalloonQueue>& balloons);

  bool IsSilent() override;
  Connection ConnectModeOffHandler(std::function<void()> handler) override;
  bool AreBalloonsAllowed() override { return !IsSilent(); }

 private:
  bool IsSuppressed(const BalloonData&, const std::optional<BalloonUiState>&) { return IsSilent(); }
  void OnStartup(bool);
  void OnPowerEvent(const tessel::cPowerEvent& event);
  void OnPowerOn();
  void OnPowerOff();
  void OnScheduledEvent(std::uint32_t id);
  void CheckTimeout(std::uint32_t nextSchedule);

  // Times are in seconds.
  const StoredValue<std::int32_t> m_state;
  const StoredValue<std::int64_t> m_startTime;
  const StoredValue<bool> m_isStartTimeValid;
  const StoredValue<std::int64_t> m_timeBeforePowerOff;  // 0 while the product runs
  Signal<void()> m_modeOffHandlers;
};

}  // namespace bl
