/*
 * Carries the user's wish for autostart to the service control, to the offline control of programs
 * and to the product's states. The start and a changed setting only set a schedule. Its event runs
 * the update and comes back until one succeeds, and the stop runs what is still due. The schedule
 * itself is the record of pending work, so it is deleted when an update has succeeded or the last
 * one is made. The offline control goes its own way, with its own flag, lock and retries.
 */
#include "startup_mode.h"

#include "platform/product/application_control.h"
#include "platform/qon/service_hooks.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\startup_mode";
constexpr std::uint32_t kUpdateSchedule = 0x84A7B93E;
// An event that is not cancelled comes back after this time, which makes up the retry after a
// failure.
constexpr std::uint32_t kRetrySeconds = 60;

}  // namespace

const LogicConstructor kConstructor = Constructs<StartupMode, IProductStates>(0xCE747BC1);

StartupMode::StartupMode(LogicEnvironment& environment, qon::objptr_t<IProductStates> productStates)
    : Logic(environment, "StartupMode"), m_productStates(std::move(productStates)) {
  Connect(Signals().OnStartup, &StartupMode::OnStartup);
  Connect(Signals().OnStop, &StartupMode::PerformScheduledUpdate);
  Connect(Signals().OnSettingsApplied, &StartupMode::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &StartupMode::OnSettingsChanged);
  Connect(Signals().OnScheduledEvent, &StartupMode::OnScheduledEvent);
}

void StartupMode::OnStartup(bool) {
  // Tells the stop how to read a missing schedule: after a start it means that the update is done.
  m_isStarted = true;
  // While the service control refuses, the updates come 120, 180, 240 seconds after the start and
  // so on.
  ScheduleUpdate(120);
}

void StartupMode::OnScheduledEvent(std::uint32_t id) {
  if (id != kUpdateSchedule) return;
  // Read once before the call and compared afterwards, as the setting can change while the service
  // control is at work.
  const bool autoStart = IsAutostartWanted();
  const result_t result = UpdateStartupMode(autoStart);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Updating startup mode failed (" << qon::Hex(result)
                             << "), waiting another minute ...";
    // The schedule stays in place, and its period brings the next attempt.
    return;
  }
  CancelUpdate();
  // Who has switched it meanwhile has relied on the schedule that is gone now.
  if (IsAutostartWanted() != autoStart) ScheduleUpdate(1);
}

// A product that never started up has not updated the mode either.
void StartupMode::PerformScheduledUpdate() {
  QON_TRACE(Tracer(), 700) << "PerformScheduledUpdate";
  if (m_isStarted && !IsUpdateScheduled()) return;
  QON_TRACE(Tracer(), 700) << "Call UpdateStartupMode on StartupMode::PerformScheduledUpdate";
  // This is the last attempt. Without the schedule no event follows it, and a failure is only
  // traced.
  CancelUpdate();
  const result_t result = UpdateStartupMode(IsAutostartWanted());
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "Updating startup mode failed (" << qon::Hex(result) << ")";
}

// Adds the item but does not remove it; that happens in OnSettingsChanged. The service is left to
// the schedule.
void StartupMode::OnSettingsApplied(qon::RecordRef settings) {
  const auto* now = settings.As<tessel::cBLBaseSettings>();
  if (!now) return;
  if (!now->EnableAutostart) {
    ProductStateWriterGuard(m_productStates.Get())
        ->AddItem(state_item::kProductNotAutoRun, NotifyIfNew);
  }
  ControlProgramsOffline(now->EnableAutostart != 0);
}

void StartupMode::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<tessel::cBLBaseSettings>();
  const auto* after = now.As<tessel::cBLBaseSettings>();
  // The negations reduce both numbers to yes or no, so a change from 1 to 2 is no change here.
  if (!before || !after || !before->EnableAutostart == !after->EnableAutostart) return;
  // A pending update reads the setting when it runs, so it covers this change too. If the one from
  // the start has 100 seconds left, the change waits for it.
  if (!IsUpdateScheduled()) ScheduleUpdate(1);
  const bool autoStart = after->EnableAutostart != 0;
  {
    // The block ends the writer's life before the offline control is switched.
    ProductStateWriterGuard writer(m_productStates.Get());
    autoStart ? writer->RemoveItem(state_item::kProductNotAutoRun)
              : writer->AddItem(state_item::kProductNotAutoRun, NotifyIfNew);
  }
  ControlProgramsOffline(autoStart);
}

bool StartupMode::IsAutostartWanted() const {
  return ReadProductSetting(Environment().Core(), &tessel::cProductSettings::EnableAutostart) != 0;
}

// The wish is passed in and not read here, so that OnScheduledEvent knows which value was set.
// Guard turns what is thrown into a result, and callers have one kind of failure to deal with.
result_t StartupMode::UpdateStartupMode(bool autoStart) {
  return Guard([&] {
    QON_TRACE(Tracer(), 600) << "Updating startup mode (" << autoStart << ")";
    qon::objptr_t<qon::IServiceControl> serviceControl;
    const result_t found = TraceFailedResult(
        Tracer(), kSource, 163, "qon::GetInterface(GetServiceLocator(), serviceControl.Ref())",
        qon::GetInterface(GetServiceLocator(), serviceControl));
    if (!qon::QON_SUCCEEDED(found)) return found;
    const result_t result =
        TraceFailedResult(Tracer(), kSource, 164, "serviceControl->SetAutoStartMode(autoStart)",
                          serviceControl->SetAutostart(autoStart));
    if (!qon::QON_SUCCEEDED(result)) return result;
    QON_TRACE(Tracer(), 600) << "Updating startup mode succeeded";
    return qon::sOk;
  });
}

bool StartupMode::IsUpdateScheduled() const {
  return qon::QON_SUCCEEDED(Environment().GetScheduler()->GetSchedule(kUpdateSchedule));
}

void StartupMode::ScheduleUpdate(std::uint32_t delaySeconds) const {
  Environment().GetScheduler()->SetSimpleSchedule(
      kUpdateSchedule, {.period = kRetrySeconds, .delay = delaySeconds, .name = "UpdStartup"});
}

void StartupMode::CancelUpdate() const {
  Environment().GetScheduler()->DeleteSchedule(kUpdateSchedule);
}

// Programs are to be controlled also while the product is off, if it comes back by itself.
void StartupMode::ControlProgramsOffline(bool isWanted) {
  // Stored before the attempt: a retry that comes late then finds the newest wish.
  m_isOfflineControlWanted = isWanted;
  RetryUntilDone(&StartupMode::SetHipsOfflineControl);
}

void StartupMode::SetHipsOfflineControl() {
  std::scoped_lock switching(m_offlineControlLock);
  // Read under the lock, so that of two threads the later one to switch does so with the wish that
  // holds by then.
  const bool on = m_isOfflineControlWanted;
  qon::objptr_t<product::IHipsServiceStateController> hips;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), hips), kSource, 176);
  // An error is thrown so that RetryUntilDone tries again, as it does when the interface is not
  // there yet.
  qon::CheckResult(hips->SetOfflineControl(on), kSource, 177);
  QON_TRACE(Tracer(), 700) << "Hips offline control is set to " << (on ? 1 : 0);
}

}  // namespace bl
