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
      m_state(OpenPersistentValue<std::int32_t>(storage, "", "IsSilent", kNeverStarted)),
      m_startTime(OpenPersistentValue<std::int64_t>(storage, "", "SilentStartTime", 0)),
      m_isStartTimeValid(OpenPersistentValue<bool>(storage, "", "IsStartTimeValid", false)),
      m_timeBeforePowerOff(
          OpenPersistentValue<std::int64_t>(storage, "", "TimeBeforePowerOff", 0)) {
  const auto state = GetPersistentValue<std::int32_t>(m_state);
  if (GetEnvironmentNumber(u"BalloonSilent", 0) != 1) {
    // Nobody would end the hour that an earlier version has begun.
    if (state == kSilent) SetPersistentValue(m_state, std::int32_t{kOver});
    return;
  }
  if (state == kOver) return;
  if (state == kNeverStarted) {
    SetPersistentValue(m_state, std::int32_t{kSilent});
    QON_TRACE(Tracer(), 700) << "mode on";
  }
  AddConnection(balloons->ConnectDecider(MakeTrackedHandler(&BalloonSilentMode::IsSuppressed)));
  Connect(Signals().OnStartup, &BalloonSilentMode::OnStartup);
  Connect(Signals().OnScheduledEvent, &BalloonSilentMode::OnScheduledEvent);
  Connect(Signals().OnStop, &BalloonSilentMode::OnPowerOff);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &BalloonSilentMode::OnPowerEvent);
}

bool BalloonSilentMode::IsSilent() { return GetPersistentValue<std::int32_t>(m_state) == kSilent; }

Connection BalloonSilentMode::ConnectModeOffHandler(std::function<void()> handler) {
  return m_modeOffHandlers.Connect(std::move(handler));
}

// A stop without a start, as an installation makes it, leaves a time that counts for nothing.
void BalloonSilentMode::OnStartup(bool) {
  if (!IsSilent()) return;
  if (!GetPersistentValue<bool>(m_isStartTimeValid)) {
    SetPersistentValue(m_timeBeforePowerOff, std::int64_t{0});
    SetPersistentValue(m_startTime, Now());
    SetPersistentValue(m_isStartTimeValid, true);
  }
  OnPowerOn();
}

void BalloonSilentMode::OnPowerEvent(const tessel::cPowerEvent& event) {
  using enum tessel::PowerEvent;
  if (!GetPersistentValue<bool>(m_isStartTimeValid)) return;
  if (event.code == kSuspend || event.code == kStandbyBegins) OnPowerOff();
  if (event.code == kResume || event.code == kStandbyEnds) OnPowerOn();
}

void BalloonSilentMode::OnPowerOn() {
  QON_TRACE(Tracer(), 700) << "power on";
  const auto sleepStart = GetPersistentValue<std::int64_t>(m_timeBeforePowerOff);
  if (sleepStart != 0) {
    const auto start = GetPersistentValue<std::int64_t>(m_startTime);
    const std::int64_t now = Now();
    QON_TRACE(Tracer(), 700) << "resume, silent start: " << start << ", sleep start: " << sleepStart
                             << ", cur time: " << now;
    SetPersistentValue(m_startTime, start + (now - sleepStart));
    SetPersistentValue(m_timeBeforePowerOff, std::int64_t{0});
  }
  CheckTimeout(kFirstSchedule);
}

void BalloonSilentMode::OnPowerOff() {
  QON_TRACE(Tracer(), 700) << "power off";
  const auto scheduler = Environment().GetScheduler();
  std::scoped_lock lock(Lock());
  SetPersistentValue(m_timeBeforePowerOff, Now());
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
  const std::int64_t elapsed = Now() - GetPersistentValue<std::int64_t>(m_startTime);
  QON_TRACE(Tracer(), 700) << "seconds elapsed: " << elapsed;
  if (elapsed < 0 || elapsed >= kSilentSeconds) {
    QON_TRACE(Tracer(), 700) << "mode off by timeout";
    SetPersistentValue(m_state, std::int32_t{kOver});
    m_modeOffHandlers();
    // What was suppressed is gone, but what it told of may still hold.
    Environment().SendMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons);
    return;
  }
  const auto scheduler = Environment().GetScheduler();
  std::scoped_lock lock(Lock());
  if (GetPersistentValue<std::int64_t>(m_timeBeforePowerOff) != 0) return;
  scheduler->SetSimpleSchedule(nextSchedule,
                               {.delay = static_cast<std::uint32_t>(kSilentSeconds - elapsed),
                                .name = "ResetBalloonSilentModeSchedule",
                                .flag = true});
}

}  // namespace bl
