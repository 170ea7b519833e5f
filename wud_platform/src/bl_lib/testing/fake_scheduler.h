// The scheduler on the clock that a test holds: what is due comes through
// SignalHub::OnScheduledEvent while the clock is moved.
//
//   fake::StoppedClock clock;
//   TestCore core;
//   core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
//   ...
//   EXPECT_THAT(core.calls->Take(), ElementsAre("SetSimpleSchedule 0x6b1953bd 0 60"));
//   clock.Advance(60'000);
//
// The numbers are the period and the delay, in seconds.
#pragma once

#include "platform/tessel/scheduler_service.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {

class FakeScheduler final : public qon::Object<IScheduler> {
 public:
  explicit FakeScheduler(TestCore& core);
  ~FakeScheduler() override;

  std::uint32_t MakeScheduleId(const char* name) override;
  qon::result_t GetSchedule(std::uint32_t id, qon::RecordRef schedule = {}) override;
  qon::result_t SetSimpleSchedule(std::uint32_t id, const SimpleSchedule& schedule) override;
  qon::result_t SetSchedule(std::uint32_t id, qon::RecordRef schedule,
                            const char* name = nullptr) override;
  qon::result_t DeleteSchedule(std::uint32_t id) override;
  qon::result_t EnableScheduler(bool enable) override;
  std::uint32_t GetCheckInterval() override;
  qon::result_t SetCheckInterval(std::uint32_t milliseconds) override;

 private:
  const std::shared_ptr<fake::CallLog> m_calls;
  tessel::SchedulerService m_service;
  tessel::Alarms m_alarms;  // ends first
};

}  // namespace bl
