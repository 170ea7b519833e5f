/*
 * Decides when a connected user interface is announced as ready. While the boot counts as in
 * progress, its process id waits in m_heldProcesses; FireOnReadyBootCompleted lets the held ones
 * go. That method is reached when the wait runs out, when the current session logs off, through
 * Run(), or when no wait can be worked out or started. State changes under the component's lock,
 * whereas sinks and signals are called after it is released.
 */
#include "ui_load_control.h"

#include "platform/qon/system_info.h"
#include "platform/tessel/messages.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\ui_load_control";
constexpr std::uint32_t kSettlingSeconds = 90;

}  // namespace

const LogicConstructor kConstructor = Constructs<UiLoadControl>(0xAE3DD5CF, Inside<qon::ITask>());

UiLoadControl::UiLoadControl(LogicEnvironment& environment)
    : Logic(environment, "UiLoadControl"),
      m_wait(GetServiceLocator(), MakeTrackedHandler(&UiLoadControl::FireOnReadyBootCompleted)) {}

result_t UiLoadControl::FinalConstruct() {
  // Whichever of these signals comes first does the work, and Initialize ignores the rest. The
  // lambda takes any arguments because the signals pass different ones.
  const auto initialize = [this](auto...) { Initialize(); };
  AddConnection(Signals().OnPostInstall.Connect(GetTrackingPtr(), initialize));
  AddConnection(Signals().OnPostOsUpgrade.Connect(GetTrackingPtr(), initialize));
  AddConnection(Signals().OnPostMigrate.Connect(GetTrackingPtr(), initialize));
  AddConnection(Signals().OnStartup.Connect(GetTrackingPtr(), initialize));
  Connect(Signals().OnStop, &UiLoadControl::OnStop);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kUserSessionEvent,
                   &UiLoadControl::OnUserSession);
  SubscribeMessage(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected,
                   &UiLoadControl::OnGuiConnected);
  SubscribeMessage(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected,
                   &UiLoadControl::OnGuiDisconnected);
  return qon::sOk;
}

void UiLoadControl::Initialize() {
  // Test and set in one step, so that two signals on different threads cannot both go on.
  if (m_isInitialised.exchange(true)) {
    QON_TRACE(Tracer(), 700) << "Already initialized";
    return;
  }
  // Stays true when something in the guarded part throws: without the sessions or a timer, the
  // boot is completed at once instead of holding user interfaces with nobody to let them go.
  bool fireNow = true;
  Guard([&] {
    const std::uint32_t remaining = GetRemainingSeconds();
    if (remaining) StartWait(remaining);
    fireNow = !remaining;
  });
  if (fireNow) FireOnReadyBootCompleted();
}

// 0 when the last logon is long ago, or nobody is logged on.
std::uint32_t UiLoadControl::GetRemainingSeconds() {
  qon::objptr_t<qon::ISystemInfo> systemInfo;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), systemInfo), kSource, 210);
  std::vector<qon::SessionRecord> sessions;
  qon::CheckResult(systemInfo->GetActiveSessions(sessions), kSource, 213);
  // The latest logon of the active sessions counts; 0 is left when there is none.
  qon::FileTime lastLogon = 0;
  for (const qon::SessionRecord& session : sessions) {
    lastLogon = std::max(lastLogon, session.logonTime);
  }
  if (lastLogon == 0) return 0;

  // File times count units of 100 nanoseconds, hence the divisor. The signed type lets a logon
  // that lies ahead of the clock come out negative: 600 seconds ahead gives -600.
  const std::int64_t uptime =
      static_cast<std::int64_t>(qon::GetCurrentUtcTime() - lastLogon) / 10'000'000;
  QON_TRACE(Tracer(), 700) << "Uptime from last session logon is " << uptime << " second(s)";
  if (uptime < 0) {
    QON_TRACE(Tracer(), 700) << "System time change detected";
    // Such a logon time does not tell how long ago it was, so the whole time is waited.
    return kSettlingSeconds;
  }
  // A logon 30 seconds ago leaves 60, one 89.9 seconds ago is cut to 89 and leaves 1, and from 90
  // on nothing is left.
  return uptime < kSettlingSeconds ? static_cast<std::uint32_t>(kSettlingSeconds - uptime) : 0;
}

// More than a query: when holding back is pointless it marks the boot as completed, without
// telling the sinks. The lock is not held during the questions to the outside, hence the two
// locked parts. If they throw, the boot counts as still in progress.
bool UiLoadControl::IsBootInProgress() {
  {
    std::scoped_lock lock(Lock());
    if (m_isBootCompleted) return false;
  }
  bool isHoldingPointless = false;
  Guard([&] { isHoldingPointless = IsInitMode() || IsAdaptationRequired(); });
  if (!isHoldingPointless) return true;
  std::scoped_lock lock(Lock());
  m_isBootCompleted = true;
  return false;
}

bool UiLoadControl::IsAdaptationRequired() {
  const auto systemInfo = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  bool isRequired = false;
  // Without system information, or when the call fails, no adaptation is assumed.
  return systemInfo &&
         qon::QON_SUCCEEDED(systemInfo->IsOsVerChangedAndAdaptationRequired(isRequired)) &&
         isRequired;
}

void UiLoadControl::OnUserSession(const tessel::cBLUserSessionMessage& message) {
  constexpr std::uint32_t kLogon = 5, kLogoff = 6;
  if (message.code == kLogon) OnLogon(message.sessionId);
  if (message.code == kLogoff) OnLogoff(message.sessionId);
}

// A repeated logon of the current session changes nothing, while one of another session starts the
// 90 seconds again. The boot is reopened only if no session was current and the product is not in
// init mode.
void UiLoadControl::OnLogon(std::uint32_t session) {
  QON_TRACE(Tracer(), 700) << "Session " << session << " logon";
  const result_t result = Guard([&] {
    const bool isInitMode = IsInitMode();
    std::scoped_lock lock(Lock());
    if (session == m_currentSession) return;
    const std::uint32_t previous = std::exchange(m_currentSession, session);
    if (previous == kNoSession && !isInitMode) m_isBootCompleted = false;
    // Takes the lock a second time on this thread, so the component's lock has to be a recursive
    // one.
    StartWait(kSettlingSeconds);
  });
  // No wait is running then, so nothing else would end the boot.
  if (!qon::QON_SUCCEEDED(result)) FireOnReadyBootCompleted();
}

void UiLoadControl::OnLogoff(std::uint32_t session) {
  QON_TRACE(Tracer(), 700) << "Session " << session << " logoff";
  {
    std::scoped_lock lock(Lock());
    // Only the session that logged on last ends the wait: after a logon of 5, a logoff of 4 is
    // ignored.
    if (session != m_currentSession) return;
  }
  FireOnReadyBootCompleted();
}

void UiLoadControl::OnGuiConnected(const tessel::Message& message) {
  const std::uint32_t processId = m_userInterfaces.OnConnected(message, Tracer());
  // 0 means that the process could not be determined, which leaves nothing to hold or announce.
  if (!processId) return;
  QON_TRACE(Tracer(), 700) << "GUI (" << ProcessText{processId} << ") connected";
  const bool isHeld = IsBootInProgress();
  {
    std::scoped_lock lock(Lock());
    // It may have completed since: nobody would let the process go then.
    if (isHeld && !m_isBootCompleted) {
      m_heldProcesses.push_back(processId);
      return;
    }
    m_announcements.Add({processId, true});
  }
  Announce();
}

void UiLoadControl::OnGuiDisconnected(const tessel::Message& message) {
  const std::uint32_t processId = m_userInterfaces.OnDisconnected(message, Tracer());
  if (!processId) return;
  QON_TRACE(Tracer(), 700) << "GUI (" << ProcessText{processId} << ") disconnected";
  {
    std::scoped_lock lock(Lock());
    // Taken off the list so that the end of the boot does not announce a process that has left.
    // Its departure is reported even if it was never announced as ready.
    const auto held = std::find(m_heldProcesses.begin(), m_heldProcesses.end(), processId);
    if (held != m_heldProcesses.end()) m_heldProcesses.erase(held);
    m_announcements.Add({processId, false});
  }
  Announce();
}

// Must be called without the lock, because the listeners run in here. The order was fixed when the
// entries were added under the lock.
void UiLoadControl::Announce() {
  m_announcements.DeliverAll([this](const Announcement& announcement) {
    const auto [processId, isReady] = announcement;
    if (!isReady) return Signals().OnGuiDisconnected(processId);
    QON_TRACE(Tracer(), 700) << "Firing OnGuiReady(" << ProcessText{processId} << ")";
    Signals().OnGuiReady(processId);
  });
}

// Instead of a wait that has begun. Started and cancelled under the lock, so that neither undoes
// the other.
void UiLoadControl::StartWait(std::uint32_t seconds) {
  std::scoped_lock lock(Lock());
  // Not an error: a logon after the stop must not lead to OnReadyBootCompleted.
  if (m_isStopped) return;
  m_wait.Cancel();
  qon::Check(m_wait.Start(seconds * 1000), kSource, 303);
}

void UiLoadControl::OnStop() {
  {
    std::scoped_lock lock(Lock());
    // Set under the lock before the wait is stopped, so that no StartWait can begin another one
    // afterwards. Stop() itself is called without the lock, which the handler of the wait needs.
    m_isStopped = true;
  }
  m_wait.Stop();
}

result_t UiLoadControl::Run() {
  return Guard([this] { FireOnReadyBootCompleted(); });
}

void UiLoadControl::FireOnReadyBootCompleted() {
  bool wasCompleted = false;
  {
    std::scoped_lock lock(Lock());
    // The next logon thereby counts as the first one and reopens the boot.
    m_currentSession = kNoSession;
    // Of several callers at once, such as timer and logoff, one finds false here and notifies the
    // sinks.
    wasCompleted = std::exchange(m_isBootCompleted, true);
    if (!wasCompleted) m_wait.Cancel();
  }
  if (!wasCompleted) {
    QON_TRACE(Tracer(), 100) << "FireOnReadyBootCompleted";
    NotifySinks(&IUiLoadEvents::OnReadyBootCompleted);
  }
  {
    // Some may be held although it was completed: IsBootInProgress completes it without a word.
    std::scoped_lock lock(Lock());
    // List and queue change in one locked step: a process that disconnects is either still held or
    // already queued as ready ahead of its departure.
    for (const std::uint32_t processId : std::exchange(m_heldProcesses, {})) {
      m_announcements.Add({processId, true});
    }
  }
  Announce();
}

}  // namespace bl
