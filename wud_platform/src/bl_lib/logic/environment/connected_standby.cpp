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
constexpr std::uint32_t kUnknownInterval = 0;  // the scheduler has refused to tell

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
      m_checkInterval(kSlowCheckInterval),
      m_remoteCalls(MakeRetriedStep([this] { return SetRemoteCalls(); })) {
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

// Standby may be announced twice: the slow interval is not the usual one.
void ConnectedStandby::Begin() {
  QON_TRACE(Tracer(), 600) << "begins";
  m_isInStandby = true;
  m_remoteCalls.Take();
  m_taskManager->EnableMode(kMode);
  m_nyqHold.Enter();
  m_antiMalwareHold.Enter();
  const auto scheduler = Environment().GetScheduler();
  const std::uint32_t interval = scheduler->GetCheckInterval();
  if (interval != kUnknownInterval && interval != kSlowCheckInterval) m_checkInterval = interval;
  scheduler->SetCheckInterval(kSlowCheckInterval);
}

void ConnectedStandby::End() {
  QON_TRACE(Tracer(), 600) << "has ended";
  m_isInStandby = false;
  m_remoteCalls.Take();
  m_taskManager->DisableMode(kMode);
  m_nyqHold.Leave();
  m_antiMalwareHold.Leave();
  // Whoever has changed the interval since wants it to stay.
  const auto scheduler = Environment().GetScheduler();
  const std::uint32_t interval = scheduler->GetCheckInterval();
  if (interval == kSlowCheckInterval || interval == kUnknownInterval) {
    scheduler->SetCheckInterval(m_checkInterval);
  }
}

// Standby may begin or end during a call that is made for the other state.
result_t ConnectedStandby::SetRemoteCalls() const {
  const auto control = qon::TryGetInterface<qon::IRemoteCallsControl>(GetServiceLocator());
  result_t result = qon::eNotFound;
  bool isInStandby = false;
  do {
    isInStandby = m_isInStandby;
    if (control) result = control->SetState(!isInStandby);
  } while (isInStandby != m_isInStandby);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "failed to set remote calls state";
  }
  return result;
}

}  // namespace bl
