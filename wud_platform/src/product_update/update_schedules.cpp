#include "wud_platform/src/product_update/update_schedules.h"

#include "common/unix_time.h"
#include "qon/exception.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/src/product_update/product_update_detail.h"

namespace bl::product_update {
namespace {

using qon::result_t;

using qon::in_file_time::kDay;
using qon::in_file_time::kMinute;
using qon::in_file_time::kSecond;

qon::DateTime After(std::uint64_t span) {
  return qon::FileTimeToDatetime(qon::GetCurrentUtcTime() + span);
}

tessel::cSimpleSchedule MakeSchedule(const char* name, qon::DateTime firstRun) {
  tessel::cSimpleSchedule schedule;
  schedule.name = qon::FromUtf8(name);
  schedule.flag = 1;
  schedule.firstRunTime = firstRun.value;
  schedule.minutes = 1;
  return schedule;
}

}  // namespace

UpdateSchedules::UpdateSchedules(LogicEnvironment& environment, qon::objptr_t<qon::ITracer> tracer)
    : m_environment(environment), m_tracer(std::move(tracer)) {}

bool UpdateSchedules::IsTest() const {
  return IsProductUpdateTest(m_environment.GetServiceLocator());
}

void UpdateSchedules::ScheduleFirstNotification(std::uint32_t loadBalance,
                                                std::int32_t firstStartupTime) {
  DeleteAllSchedules();
  const std::uint32_t days = CalculateShiftDays(loadBalance);
  qon::DateTime time = After(days * kDay);

  const qon::DateTime firstStart = UnixSecondsToDatetime(firstStartupTime);
  QON_TRACE(m_tracer, 700) << "First start time: " << qon::FormatDatetimeUtc(firstStart)
                           << ", first ntf time: " << qon::FormatDatetimeUtc(time);
  const qon::DateTime earliest{firstStart.value + 10 * kDay};  // in its finer units
  if (earliest > time) {
    time = earliest;
    QON_TRACE(m_tracer, 700) << "Shifted due to first start time, new time: "
                             << qon::FormatDatetimeUtc(time);
  }
  QON_TRACE(m_tracer, 700) << "load balance: " << loadBalance
                           << ", calculated shift days: " << days;
  SetOnce(kFirstNotification, "ProductUpdateFirstNotificationSchedule", time);
}

std::uint32_t UpdateSchedules::CalculateShiftDays(std::uint32_t loadBalance) const {
  if (loadBalance <= 1) return 0;
  return GetPcidHash(m_environment.GetServiceLocator()) % loadBalance;
}

void UpdateSchedules::ScheduleRemindLater(std::uint32_t days) {
  DeleteAllSchedules();
  SetOnce(kRemindLater, "ProductUpdateRemindMeLaterSchedule",
          After(IsTest() ? kMinute : days * kDay));
}

void UpdateSchedules::ScheduleReloadDistributive() {
  SetOnce(kReloadDistributive, "ProductUpdateReloadDistributiveSchedule",
          After((IsTest() ? 1 : 180) * kMinute));
}

void UpdateSchedules::ScheduleDownloadAnew() {
  SetOnce(kReloadDistributive, "ProductUpdateReloadDistributiveSchedule", After(kDay));
}

void UpdateSchedules::ScheduleStartInstall() { ScheduleInstall(30 * kMinute); }
void UpdateSchedules::ScheduleNextInstall() { ScheduleInstall(kDay); }

void UpdateSchedules::ScheduleInstall(std::uint64_t wait) {
  DeleteAllSchedules();
  SetOnce(kStartInstall, "ProductUpdateStartInstallScheduleName", After(wait));
}

void UpdateSchedules::ScheduleUpdSysState() {
  SetRepeated(kUpdateSystemState, "ProductUpdateUpdSysStateSchedule", IsTest() ? 1 : 60);
}

void UpdateSchedules::ScheduleSetupResult() {
  SetRepeated(kSetupResult, "ProductUpdateSetupResultSchedule", IsTest() ? 1 : 5);
}

void UpdateSchedules::SetRepeated(ScheduleId id, const char* name, std::uint32_t minutes) {
  tessel::cSimpleSchedule schedule = MakeSchedule(name, After(minutes * kMinute));
  schedule.minutes = minutes;
  m_environment.GetScheduler()->SetSchedule(id, schedule);
}

void UpdateSchedules::SetOnce(ScheduleId id, const char* name, qon::DateTime time) {
  tessel::cSimpleSchedule schedule = MakeSchedule(name, time);
  // Its step comes also without an answer of the host.
  qon::Guard(m_tracer.Get(), [&] {
    schedule.value = GetProductUpdateStartDelay(m_environment.GetServiceLocator());
  });
  schedule.once = 1;
  m_environment.GetScheduler()->SetSchedule(id, schedule);
}

bool UpdateSchedules::ScheduleExists(ScheduleId id) const {
  const bool exists = qon::QON_SUCCEEDED(m_environment.GetScheduler()->GetSchedule(id));
  QON_TRACE(m_tracer, 700) << "Schedule " << std::hex << id << " exists: " << exists;
  return exists;
}

void UpdateSchedules::DeleteSchedule(ScheduleId id) {
  m_environment.GetScheduler()->DeleteSchedule(id);
}

void UpdateSchedules::DeleteAllSchedules() {
  for (const ScheduleId id : kSchedules) DeleteSchedule(id);
}

}  // namespace bl::product_update
