#include "connected_standby.h"

#include "platform/qon/host_control.h"
#include "platform/tessel/messages.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kMode = resource_saving_mode::kConnectedStandby;
constexpr result_t kInStandby = qon::Code(0xA1910008);
constexpr std::uint32_t kSlowCheckInterval = 60'000;

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ConnectedStandby, IResourceSavingTaskManager, INyqBackgroundActivityControl,
               IAMBackgroundActivitiesControl>(0xFB0F83BD);

ConnectedStandby::ConnectedStandby(
    LogicEnvironment& environment, qon::objptr_t<IResourceSavingTaskManager> taskManager,
    qon::objptr_t<INyqBackgroundActivityControl> nyqActivity,
    qon::objptr_t<IAMBackgroundActivitiesControl> antiMalwareActivity)
    : Logic(environment, "ConnectedStandby"),
      m_taskManager(std::move(taskManager)),
      m_nyqHold(GetServiceLocator(), std::move(nyqActivity)),
      m_antiMalwareHold(std::move(antiMalwareActivity)),
      m_checkInterval(kSlowCheckInterval) {
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent,
                   &ConnectedStandby::OnPowerEvent, MessageTarget::kMessageSource);
}

result_t ConnectedStandby::SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {
  return m_taskManager->SetModeTaskTypes(kMode, types, kInStandby);
}

void ConnectedStandby::OnPowerEvent(const tessel::cPowerEvent& event) {
  if (event.code == tessel::PowerEvent::kStandbyBegins) Begin();
  if (event.code == tessel::PowerEvent::kStandbyEnds) End();
}

void ConnectedStandby::Begin() {
  QON_TRACE(Tracer(), 600) << "begins";
  SetRemoteCalls(false);
  m_taskManager->EnableMode(kMode);
  m_nyqHold.Enter();
  m_antiMalwareHold.Enter();
  const auto scheduler = Environment().GetScheduler();
  m_checkInterval = scheduler->GetCheckInterval();
  scheduler->SetCheckInterval(kSlowCheckInterval);
}

// Whoever has changed the interval since wants it to stay.
void ConnectedStandby::End() {
  QON_TRACE(Tracer(), 600) << "has ended";
  SetRemoteCalls(true);
  m_taskManager->DisableMode(kMode);
  m_nyqHold.Leave();
  m_antiMalwareHold.Leave();
  const auto scheduler = Environment().GetScheduler();
  if (scheduler->GetCheckInterval() == kSlowCheckInterval) {
    scheduler->SetCheckInterval(m_checkInterval);
  }
}

void ConnectedStandby::SetRemoteCalls(bool on) const {
  if (const auto control = qon::TryGetInterface<qon::IRemoteCallsControl>(GetServiceLocator())) {
    control->SetState(on);
  } else {
    QON_TRACE(Tracer(), 300) << "failed to set remote calls state";
  }
}

}  // namespace bl
