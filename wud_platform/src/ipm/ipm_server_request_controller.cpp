#include "ipm_server_request_controller.h"

#include <algorithm>

#include "platform/tessel/records/schedule.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm_server_request_controller";
constexpr std::uint32_t kSchedule = 0x17E831DD;
// Whatever the server says, it is neither flooded nor forgotten.
constexpr std::uint32_t kShortestPeriod = qon::in_seconds::kMinute;
constexpr std::uint32_t kLongestPeriod = 7 * qon::in_seconds::kDay;

}  // namespace

const LogicConstructor kConstructor =
    Constructs<IPMServerRequestController, IIpmParametersConfigurator, IContentService>(
        0xF17F5EAF, Inside<IServerRequestStatus>());

IPMServerRequestController::IPMServerRequestController(
    LogicEnvironment& environment, qon::objptr_t<IIpmParametersConfigurator> parameters,
    qon::objptr_t<IContentService> content)
    : PipelinedLogic(environment, "IpmServerRequestController"),
      m_parameters(std::move(parameters)),
      m_content(std::move(content)) {
  m_startupDelay = GetEnvironmentNumber(u"IpmUpdateStartupDelay", m_startupDelay);
  m_period = GetEnvironmentNumber(u"IpmUpdatePeriod", m_period);
  QON_TRACE(Tracer(), 700) << "Load default schedule (firstRun " << m_startupDelay << ", period "
                           << m_period.load() << ")";
}

result_t IPMServerRequestController::FinalConstruct() {
  Connect(Signals().OnPostInstall, &IPMServerRequestController::OnFirstStart);
  Connect(Signals().OnStartup, &IPMServerRequestController::OnStartup);
  Connect(Signals().OnEulaAccepted, &IPMServerRequestController::OnEulaAccepted);
  Connect(Signals().OnScheduledEvent, &IPMServerRequestController::OnScheduledEvent);
  Connect(Signals().OnLocalizationChanged, &IPMServerRequestController::OnLocalizationChanged);
  // Without these events the status stays behind, but the content is still updated.
  qon::TraceFailedResult(
      Tracer(), kSource, 76,
      "SubscribeTo<ipm::notifications::IServerContentUpdateEventsSubscription>()",
      SubscribeEvents<IServerContentUpdateEventsSubscription>(this));
  return qon::sOk;
}

result_t IPMServerRequestController::PokeServerRequest(PokeReason reason) {
  return Guard([&] { return RequestUpdate(reason); });
}

result_t IPMServerRequestController::GetServerRequestStatus(std::uint32_t& status) {
  return Guard([&] {
    std::scoped_lock lock(m_requestLock);
    bool isChanged = false;
    const auto parameters = qon::GetInterface<IRequestParameters>(GetServiceLocator());
    qon::CheckResult(parameters->CheckRequestParametersChanged(isChanged, /*store=*/false), kSource,
                     93);
    if (isChanged) SetStatus(kRequested);
    status = m_status;
  });
}

result_t IPMServerRequestController::RequestUpdate(PokeReason reason) {
  std::scoped_lock lock(m_requestLock);
  const auto service = qon::TryGetInterface<IServerRequestInitiator>(GetServiceLocator());
  if (!service) {
    QON_TRACE(Tracer(), 700) << "Content updater not initialized";
    return qon::eUnspecified;
  }
  const bool isDue =
      reason == PokeReason::kScheduled || (reason == PokeReason::kFirstStart && !m_isRequested);
  if (isDue || AreParametersChanged()) return Poke(*service, reason);
  if (m_content->IsContentUpToDate() == qon::sFalse) {
    QON_TRACE(Tracer(), 700) << "Request already in process. Ignoring reason " << reason;
    return qon::eAlreadyDone;
  }
  QON_TRACE(Tracer(), 700) << "Request parameters unchanged. Ignoring reason " << reason;
  return qon::eCancelled;
}

result_t IPMServerRequestController::Poke(IServerRequestInitiator& service, PokeReason reason) {
  const result_t result = service.Poke(reason);
  if (result == qon::sOk) {
    SetStatus(kRequested);
    m_isRequested = true;
  } else if (result != qon::eAlreadyDone) {
    SetStatus(kIdle);
  }
  return result;
}

bool IPMServerRequestController::AreParametersChanged() {
  const auto parameters = qon::TryGetInterface<IRequestParameters>(GetServiceLocator());
  bool isChanged = false;
  return parameters &&
         qon::QON_SUCCEEDED(parameters->CheckRequestParametersChanged(isChanged, /*store=*/true)) &&
         isChanged;
}

void IPMServerRequestController::SetStatus(Status status) {
  if (status == m_status) return;
  m_status = status;
  QON_TRACE(Tracer(), 700) << "New ipm content status: " << status;
  PostTask([this, status] {
    NotifySinks(&IServerRequestStatusEvents::OnServerRequestStatusChanged, status);
  });
}

void IPMServerRequestController::OnFirstStart(PostInstallReason) {
  QON_TRACE(Tracer(), 700) << "Schedule content update at startup, reason: "
                           << PokeReason::kFirstStart;
  m_firstStartReason = PokeReason::kFirstStart;
  RequestUpdate(PokeReason::kFirstStart);
}

void IPMServerRequestController::OnStartup(bool) {
  const result_t result = SubscribeEvents<product::IMorvathFanSettingsEventsSource>(this);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Can not subscribe to morvath fan settings changed event, err = "
                             << qon::Hex(result);
  }
  if (!IsScheduled()) Schedule(FirstRunDelay());
  if (m_firstStartReason == PokeReason::kScheduled) return;
  QON_TRACE(Tracer(), 700) << "Check content due to first product start";
  RequestUpdate(m_firstStartReason);
}

bool IPMServerRequestController::IsScheduled() {
  tessel::cSimpleSchedule stored;
  return Environment().GetScheduler()->GetSchedule(kSchedule, stored) == qon::sOk &&
         stored.period >= kShortestPeriod && stored.period <= kLongestPeriod;
}

void IPMServerRequestController::Schedule(std::uint32_t delay) {
  const std::uint32_t period = m_period;
  QON_TRACE(Tracer(), 700) << "Next update in " << delay << " seconds (period " << period << ")";
  Environment().GetScheduler()->SetSimpleSchedule(
      kSchedule,
      {.period = period, .delay = delay, .value = 1, .name = "ipm_schedule", .flag = true});
}

std::uint32_t IPMServerRequestController::FirstRunDelay() {
  qon::variant_t isTest;
  m_parameters->GetParameter(IpmParameter::kTest, isTest);
  return isTest == qon::variant_t(true) ? 0 : m_startupDelay;
}

void IPMServerRequestController::OnScheduledEvent(std::uint32_t id) {
  if (id != kSchedule) return;
  QON_TRACE(Tracer(), 700) << "It is time to check content updates";
  RequestUpdate(PokeReason::kScheduled);
}

void IPMServerRequestController::OnLocalizationChanged(const std::string& before,
                                                       const std::string& now) {
  if (before == now) return;
  QON_TRACE(Tracer(), 700) << "Check content due to locale change (" << before << " -> " << now
                           << ")";
  RequestUpdate(PokeReason::kLocaleChanged);
}

result_t IPMServerRequestController::OnMorvathFanStatusChanged(bool isFan) {
  QON_TRACE(Tracer(), 700) << "Change morvath fan status, current status = "
                           << std::uint32_t{isFan};
  const result_t result = PokeServerRequest(PokeReason::kMorvathFanStatusChanged);
  return qon::QON_SUCCEEDED(result) ? qon::sOk : qon::eUnspecified;
}

result_t IPMServerRequestController::OnServerResponse(const Response& response) {
  QON_TRACE(Tracer(), 700) << "Response received (secondsTillNextRequest "
                           << response.secondsTillNextRequest << ")";
  m_period = std::clamp(response.secondsTillNextRequest, kShortestPeriod, kLongestPeriod);
  return Guard([this] { Schedule(m_period); });
}

result_t IPMServerRequestController::OnContentSynchronized(result_t) {
  return Guard([this] {
    std::scoped_lock lock(m_requestLock);
    SetStatus(kIdle);
  });
}

}  // namespace bl::ipm
