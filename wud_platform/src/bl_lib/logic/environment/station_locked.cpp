#include "station_locked.h"

#include "station_look.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<StationLocked>(0xBD34EE23, Inside<IStationLocked>());

StationLocked::StationLocked(LogicEnvironment& environment)
    : Logic(environment, "StationLocked"), m_look(MakeRetriedStep([this] {
        const std::uint32_t news = m_news;
        SetLocked(LooksLocked(GetServiceLocator(), Tracer()), news);
        return qon::sOk;
      })) {
  Connect(Signals().OnStartupDelayed, &StationLocked::OnStartupDelayed);
  Connect(Signals().OnStop, &StationLocked::OnStop);
  SubscribeEvents<qon::ISessionEventsSource>(this, &m_sessionEvents, [this] { LookAgain(); });
}

// A look that fails must not keep tasks waiting for ever, as a locked station would its user.
bool StationLocked::IsStationLocked() {
  const State state = m_state;
  if (state != State::kUnknown) return state == State::kLocked;
  bool isLocked = false;
  Guard([&] { isLocked = LooksLocked(GetServiceLocator(), Tracer()); });
  return isLocked;
}

Connection StationLocked::SubscribeLockStateChanged(std::function<void(bool isLocked)> handler) {
  return m_onLockStateChanged.Connect(std::move(handler));
}

void StationLocked::OnStartupDelayed() {
  if (m_state == State::kUnknown) LookAgain();
}

void StationLocked::OnStop() {
  if (m_sessionEvents != -1) UnsubscribeEvents(m_sessionEvents);
}

result_t StationLocked::OnSessionChange(qon::SessionChange change) {
  QON_TRACE(Tracer(), 700) << "Going to update mode";
  Guard([&] { Follow(change); });
  return qon::sOk;
}

void StationLocked::Follow(qon::SessionChange change) {
  switch (change) {
    case qon::SessionChange::kConsoleConnect:
      if (ReturnToConsole()) LookAgain();
      break;
    case qon::SessionChange::kRemoteConnect:
      m_remote = Remote::kConnected;
      LookAgain();
      break;
    case qon::SessionChange::kRemoteDisconnect:
      m_remote = Remote::kDisconnected;
      LookAgain();
      break;
    case qon::SessionChange::kLogon:
    case qon::SessionChange::kUnlock:
      Learn(false);
      break;
    case qon::SessionChange::kLogoff:
    case qon::SessionChange::kLock:
      Learn(true);
      // Nobody says who it was: another user may be working.
      if (DoSessionsTellTheirState()) m_look.TakeLater();
      break;
    case qon::SessionChange::kConsoleDisconnect:
      break;
  }
}

// False while somebody is connected from afar, and once the console is back.
bool StationLocked::ReturnToConsole() {
  Remote disconnected = Remote::kDisconnected;
  return m_remote.compare_exchange_strong(disconnected, Remote::kConsoleIsBack) ||
         disconnected == Remote::kNone;
}

void StationLocked::LookAgain() {
  ++m_news;
  m_look.Take();
}

// What the host tells is newer than a look that is still to come, or under way.
void StationLocked::Learn(bool isLocked) {
  m_look.Cancel();
  SetLocked(isLocked, ++m_news);
}

void StationLocked::SetLocked(bool isLocked, std::uint32_t news) {
  const State state = isLocked ? State::kLocked : State::kUnlocked;
  {
    std::scoped_lock lock(Lock());
    if (news != m_news || m_state.exchange(state) == state) return;
  }
  QON_TRACE(Tracer(), 600) << (isLocked ? "Station locked" : "Station unlocked");
  m_onLockStateChanged(isLocked);
}

}  // namespace bl
