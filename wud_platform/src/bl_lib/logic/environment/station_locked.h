// Knows whether the machine's station is locked, that is, whether nobody works at it, and tells who
// asked when that changes. The host's session events keep it up to date; before the first of them
// it looks by itself.
#pragma once

#include <atomic>

#include "platform/qon/accounts.h"
#include "wud_platform/bl/interfaces/station_locked.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class StationLocked final : public Logic<IStationLocked, qon::ISessionEvents> {
 public:
  explicit StationLocked(LogicEnvironment& environment);

  // What it finds out for one caller is not kept: only events and the start change the state.
  bool IsStationLocked() override;
  Connection SubscribeLockStateChanged(std::function<void(bool isLocked)> handler) override;

  result_t OnSessionChange(qon::SessionChange change) override;

 private:
  enum class State { kUnknown, kLocked, kUnlocked };
  enum class Remote { kNone, kConsoleIsBack, kConnected, kDisconnected };

  void OnStartupDelayed();
  void OnStop();
  void Follow(qon::SessionChange change);
  bool ReturnToConsole();
  void LookAgain();
  void Learn(bool isLocked);
  void SetLocked(bool isLocked, std::uint32_t news);

  std::atomic<State> m_state{State::kUnknown};
  std::atomic<std::uint32_t> m_news{0};  // how often there was something newer than any look before
  std::atomic<Remote> m_remote{Remote::kNone};
  int m_sessionEvents = -1;
  Signal<void(bool isLocked)> m_onLockStateChanged;
  RetriedStep m_look;
};

}  // namespace bl
