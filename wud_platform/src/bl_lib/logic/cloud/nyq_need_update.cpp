#include "nyq_need_update.h"

#include "common/schedule_at.h"
#include "platform/product/cloud_services.h"
#include "platform/tessel/task_manager.h"
#include "platform/tessel/task_names.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\nyq_need_update";
constexpr std::uint32_t kUpdateSchedule = 0x5D39D9AD;
constexpr std::int64_t kDelay = qon::MakeTimeSpan(0, 0, 0, 20);

}  // namespace

const LogicConstructor kConstructor = Constructs<NyqNeedUpdate>(0x076246E0);

NyqNeedUpdate::NyqNeedUpdate(LogicEnvironment& environment) : Logic(environment, "NyqNeedUpdate") {
  Connect(Signals().OnStartupDelayed, &NyqNeedUpdate::CheckKeys);
  Connect(Signals().OnScheduledEvent, &NyqNeedUpdate::OnScheduledEvent);
}

void NyqNeedUpdate::CheckKeys() {
  qon::objptr_t<product::INyqKeysState> keys;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), keys), kSource, 35);
  const result_t state = keys->AreKeysOverdue();
  qon::CheckResult(state, kSource, 37);
  if (state == qon::sFalse) {
    QON_TRACE(Tracer(), 700) << "nyq not need update";
    return;
  }
  tessel::cTaskSchedule schedule = ScheduleAt(qon::GetCurrentUtcTime() + kDelay);
  Environment().GetScheduler()->SetSchedule(kUpdateSchedule, schedule,
                                            "update after NYQ keys overdue");
}

void NyqNeedUpdate::OnScheduledEvent(std::uint32_t id) {
  if (id != kUpdateSchedule) return;
  const result_t result = ts_qon::TesselErrorToQonResult(Environment().GetTM().SetProfileState(
      tessel::profile::kUpdater, tessel::TaskRequest::kStart));
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "failed start updater, err = " << qon::Hex(result);
}

}  // namespace bl
