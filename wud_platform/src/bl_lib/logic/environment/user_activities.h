// Remembers when the user last touched the machine, and tells who asked whenever that moves on.
#pragma once

#include <atomic>

#include "wud_platform/bl/delivery_queue.h"
#include "wud_platform/bl/interfaces/user_activities.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class UserActivities final : public Logic<IUserActivities, IUserActivityEvents> {
 public:
  explicit UserActivities(LogicEnvironment& environment);

  result_t ReportUserActivity(std::uint32_t value1, std::uint32_t value2,
                              std::uint32_t tickCount) override;
  result_t GetLastActivityTime(qon::FileTime& time) override;
  bool IsActivityUnreported() override { return !m_isReported; }
  Connection SubscribeActivity(std::function<void(qon::FileTime time)> handler) override;

 private:
  void OnActivity(qon::FileTime time);

  std::atomic<bool> m_isReported{false};
  qon::FileTime m_lastActivity = qon::GetCurrentUtcTime();  // guarded by the component's lock

  DeliveryQueue<qon::FileTime> m_reports;
  Signal<void(qon::FileTime time)> m_onActivity;
};

}  // namespace bl
