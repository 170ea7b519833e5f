#include "user_activities.h"

#include "platform/windows/clock.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

// Ticks have 32 bits: their difference is right across their end, too.
qon::FileTime TimeOfTick(std::uint32_t tickCount) {
  const auto age = static_cast<std::uint32_t>(windows::GetTickCount64()) - tickCount;
  return qon::GetCurrentUtcTime() - age * qon::in_file_time::kMillisecond;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<UserActivities>(0x66F5F11A, Inside<IUserActivityEvents>());

UserActivities::UserActivities(LogicEnvironment& environment)
    : Logic(environment, "UserActivities") {}

result_t UserActivities::ReportUserActivity(std::uint32_t, std::uint32_t, std::uint32_t tickCount) {
  return Guard([&] {
    m_isReported = true;
    m_reports.Add(TimeOfTick(tickCount));
    m_reports.DeliverAll([this](qon::FileTime time) { OnActivity(time); });
  });
}

void UserActivities::OnActivity(qon::FileTime time) {
  {
    std::scoped_lock lock(Lock());
    // A time that lies ahead was told before the clock was set back.
    if (time <= m_lastActivity && m_lastActivity <= qon::GetCurrentUtcTime()) return;
    m_lastActivity = time;
  }
  m_onActivity(time);
}

result_t UserActivities::GetLastActivityTime(qon::FileTime& time) {
  std::scoped_lock lock(Lock());
  time = m_lastActivity;
  return qon::sOk;
}

Connection UserActivities::SubscribeActivity(std::function<void(qon::FileTime time)> handler) {
  return m_onActivity.Connect(std::move(handler));
}

}  // namespace bl
