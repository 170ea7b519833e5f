#include "fake_scheduler.h"

#include <functional>

#include "qon/datetime.h"
#include "qon/number_text.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/message_dispatcher.h"

namespace bl {
namespace {

constexpr std::uint32_t kMessageClass = 0x66A39C45;
using qon::in_file_time::kSecond;

}  // namespace

FakeScheduler::FakeScheduler(TestCore& core)
    : m_calls(core.calls), m_service(core.tessel.Root(), m_alarms) {
  core.Environment().Dispatcher().Subscribe(
      tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, kMessageClass,
      [&signals = core.Signals()](const tessel::Message& message) {
        signals.OnScheduledEvent(message.messageId);
        return qon::sOk;
      },
      std::nullopt);
}
FakeScheduler::~FakeScheduler() = default;

// Any number will do that a name has for itself.
std::uint32_t FakeScheduler::MakeScheduleId(const char* name) {
  return static_cast<std::uint32_t>(std::hash<std::string_view>()(name));
}

qon::result_t FakeScheduler::GetSchedule(std::uint32_t id, qon::RecordRef schedule) {
  return ts_qon::TesselErrorToQonResult(m_service.GetSchedule(kMessageClass, id, schedule));
}

qon::result_t FakeScheduler::SetSimpleSchedule(std::uint32_t id, const SimpleSchedule& simple) {
  m_calls->Add("SetSimpleSchedule", qon::HexText16(id), simple.period, simple.delay);
  tessel::cSimpleSchedule schedule;
  schedule.firstRunTime =
      qon::FileTimeToDatetime(qon::GetCurrentUtcTime() + simple.delay * kSecond).value;
  schedule.period = simple.period;
  schedule.value = simple.value;
  schedule.flag = simple.flag;
  return m_service.SetSchedule(kMessageClass, id, schedule, {});
}

qon::result_t FakeScheduler::SetSchedule(std::uint32_t id, qon::RecordRef schedule, const char*) {
  m_calls->Add("SetSchedule", qon::HexText16(id));
  return m_service.SetSchedule(kMessageClass, id, schedule, {});
}

qon::result_t FakeScheduler::DeleteSchedule(std::uint32_t id) {
  m_calls->Add("DeleteSchedule", qon::HexText16(id));
  return ts_qon::TesselErrorToQonResult(m_service.DeleteSchedule(kMessageClass, id));
}

qon::result_t FakeScheduler::EnableScheduler(bool enable) {
  m_calls->Add("EnableScheduler", enable);
  m_alarms.Enable(enable);
  return qon::sOk;
}

std::uint32_t FakeScheduler::GetCheckInterval() { return m_alarms.Interval(); }

qon::result_t FakeScheduler::SetCheckInterval(std::uint32_t milliseconds) {
  m_calls->Add("SetCheckInterval", milliseconds);
  m_alarms.SetInterval(milliseconds);
  return qon::sOk;
}

}  // namespace bl
