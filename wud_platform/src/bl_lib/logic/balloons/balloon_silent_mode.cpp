#include "balloon_silent_mode.h"

#include "platform/tessel/messages.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

enum State : std::int32_t { kNeverStarted = 0, kSilent = 1, kOver = 2 };
constexpr std::int64_t kSilentSeconds = 3600;
// In turn, so that the next one is never set while the same one fires.
constexpr std::uint32_t kFirstSchedule = 0x9A003AAE;
constexpr std::uint32_t kSecondSchedule = 0x03096B14;

std::int64_t Now() { return static_cast<std::int64_t>(qon::GetCurrentUtcTime() / 10'000'000); }

}  // namespace

const LogicConstructor kConstructor =
    Constructs<BalloonSilentMode, IPersistentStorage, IBalloonQueue>(0x3F5FA45A,
                                                                     Inside<IBalloonSilentMode>());

BalloonSilentMode::BalloonSilentMode(LogicEnvironment& environment,
                                     const qon::objptr_t<IPersistentStorage>& storage,
                                     const qon::objptr_t<IBalloonQueue>& balloons)
    : Logic(environment, "bl\tBalloon silent"),
      m_state(storage, "", "IsSilent", kNeverStarted),
      m_startTime(storage, "", "SilentStartTime"),
      m_isStartTimeValid(storage, "", "IsStartTimeValid"),
      m_timeBeforePowerOff(storage, "", "TimeBeforePowerOff") {
  const auto state = m_state.Get();
  if (GetEnvironmentNumber(u"BalloonSilent", 0) != 1) {
    // Nobody would end the hour that an earlier version has begun.
    if (state == kSilent) m_state.Set(kOver);
    return;
  }
  if (state == kOver) return;
  if (state == kNeverStarted) {
    m_state.Set(kSilent);
    QON_TRACE(Tracer(), 700) << "mode on";
  }
  AddConnection(balloons->ConnectDecider(MakeTrackedHandler(&BalloonSilentMode::IsSuppressed)));
  Connect(Signals().OnStartup, &BalloonSilentMode::OnStartup);
  Connect(Signals().OnScheduledEvent, &BalloonSilentMode::OnScheduledEvent);
  Connect(Signals().OnStop, &BalloonSilentMode::OnPowerOff);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &BalloonSilentMode::OnPowerEvent);
}

bool BalloonSilentMode::IsSilent() { return m_state.Get() == kSilent; }

Connection BalloonSilentMode::ConnectModeOffHandler(std::function<void()> handler) {
  return m_modeOffHandlers.Connect(std::move(handler));
}

// A stop without a start, as an installation makes it, leaves a time that counts for nothing.
void BalloonSilentMode::OnStartup(bool) {
  if (!IsSilent()) return;
  if (!m_isStartTimeValid.Get()) {
    m_timeBeforePowerOff.Set(0);
    m_startTime.Set(Now());
    m_isStartTimeValid.Set(true);
  }
  OnPowerOn();
}

void BalloonSilentMode::OnPowerEvent(const tessel::cPowerEvent& event) {
  using enum tessel::PowerEvent;
  if (!m_isStartTimeValid.Get()) return;
  if (event.code == kSuspend || event.code == kStandbyBegins) OnPowerOff();
  if (event.code == kResume || event.code == kStandbyEnds) OnPowerOn();
}

void BalloonSilentMode::OnPowerOn() {
  QON_TRACE(Tracer(), 700) << "power on";
  const auto sleepStart = m_timeBeforePowerOff.Get();
  if (sleepStart != 0) {
    const auto start = m_startTime.Get();
    const std::int64_t now = Now();
    QON_TRACE(Tracer(), 700) << "resume, silent start: " << start << ", sleep start: " << sleepStart
                             << ", cur time: " << now;
    m_startTime.Set(start + (now - sleepStart));
    m_timeBeforePowerOff.Set(0);
  }
  CheckTimeout(kFirstSchedule);
}

void BalloonSilentMode::OnPowerOff() {
  QON_TRACE(Tracer(), 700) << "power off";
  const auto scheduler = Environment().GetScheduler();
  std::scoped_lock lock(Lock());
  m_timeBeforePowerOff.Set(Now());
  scheduler->DeleteSchedule(kFirstSchedule);
  scheduler->DeleteSchedule(kSecondSchedule);
}

void BalloonSilentMode::OnScheduledEvent(std::uint32_t id) {
  if (id == kFirstSchedule) CheckTimeout(kSecondSchedule);
  if (id == kSecondSchedule) CheckTimeout(kFirstSchedule);
}

// Also each time the machine wakes up, long after the hour. After the clock was set back nobody can
// tell how much of the hour is left, but the schedule has kept its delay.
void BalloonSilentMode::CheckTimeout(std::uint32_t nextSchedule) {
  if (!IsSilent()) return;
  const std::int64_t elapsed = Now() - m_startTime.Get();
  QON_TRACE(Tracer(), 700) << "seconds elapsed: " << elapsed;
  if (elapsed < 0 || elapsed >= kSilentSeconds) {
    QON_TRACE(Tracer(), 700) << "mode off by timeout";
    m_state.Set(kOver);
    m_modeOffHandlers();
    // What was suppressed is gone, but what it told of may still hold.
    Environment().SendMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons);
    return;
  }
  const auto scheduler = Environment().GetScheduler();
  std::scoped_lock lock(Lock());
  if (m_timeBeforePowerOff.Get() != 0) return;
  scheduler->SetSimpleSchedule(nextSchedule,
                               {.delay = static_cast<std::uint32_t>(kSilentSeconds - elapsed),
                                .name = "ResetBalloonSilentModeSchedule",
                                .flag = true});
}

}  // namespace bl
