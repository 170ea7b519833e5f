#include "self_defence_logic.h"

#include <optional>

#include "platform/qon/thread_pool.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "qon/query_interface_cast.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/notification_ids.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\self_defence";

// Nothing for a message that asks for none of these.
std::optional<result_t> CallFor(product::ISelfDefenceControl& control, std::uint32_t messageId,
                                std::uint32_t processId) {
  switch (messageId) {
    case tessel::kFsSyncOn:
      return control.SetProcessFsSync(processId, true);
    case tessel::kFsSyncOff:
      return control.SetProcessFsSync(processId, false);
    case tessel::kRegisterInvisible:
      return control.RegisterInvisibleProcess(processId);
    default:
      return std::nullopt;
  }
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<SelfDefenceLogic, ILegacyEventSink, INyqParticipation>(0xE524A168);

SelfDefenceLogic::SelfDefenceLogic(LogicEnvironment& environment,
                                   qon::objptr_t<ILegacyEventSink> eventSink,
                                   qon::objptr_t<INyqParticipation> nyqInfo)
    : Logic(environment, "SelfDefenceLogic"),
      m_eventSink(std::move(eventSink)),
      m_nyqInfo(std::move(nyqInfo)) {
  Connect(Signals().OnObjectInitDone, &SelfDefenceLogic::InitSelfDefenceControl);
  Connect(Signals().OnStartup, &SelfDefenceLogic::OnStartup);
  Connect(Signals().OnStop, &SelfDefenceLogic::OnStop);
  SubscribeMessage(tessel::kSelfDefenceClass, tessel::kProtectionNotify,
                   &SelfDefenceLogic::OnProtectionNotify);
  SubscribeMessages(
      tessel::kFsSyncClass, MessageTarget::kMessageSource,
      [this](const tessel::Message& message) { return OnFsSyncRequest(message); },
      tessel::ReceiverKind::kDecider);
}

// A driver that is gone by now must not keep the product from starting.
result_t SelfDefenceLogic::InitSelfDefenceControl() {
  if (!IsVarnAvailable()) return qon::sOk;
  qon::objptr_t<product::ISelfDefenceControl> control;
  TraceFailedResult(
      Tracer(), kSource, 0, "qon::GetInterface(GetServiceLocator(), m_selfDefenceControl.Ref())",
      qon::GetInterface(GetServiceLocator(), control), "Failed to create SelfDefenceControl");
  std::scoped_lock lock(Lock());
  m_selfDefenceControl = control;
  return qon::sOk;
}

void SelfDefenceLogic::OnStartup(bool) {
  StartEventProcessor();
  Connect(Signals().OnSettingsChanged, &SelfDefenceLogic::OnSettingsChanged);
  SubscribeEvents<INyqParticipationEventsSubscription>(this);
  if (IsSelfProtectionEnabled() && !IsNyqDisabled()) Enable();
}

void SelfDefenceLogic::StartEventProcessor() {
  if (!IsVarnAvailable()) return;
  const result_t result = RetryUntilDone(&SelfDefenceLogic::TryToStartEventProcessor);
  if (qon::QON_SUCCEEDED(result)) return;
  QON_TRACE(Tracer(), 300) << "StartEventProcessor failed, err = " << qon::Hex(result);
}

result_t SelfDefenceLogic::TryToStartEventProcessor() {
  const auto control = qon::TryGetInterface<product::ISelfDefenceControl>(GetServiceLocator());
  return control ? control->StartEventProcessor() : qon::sOk;
}

bool SelfDefenceLogic::IsSelfProtectionEnabled() const {
  return ReadProductSetting(Environment().Core(),
                            &tessel::cProductSettings::EnableSelfProtection) != 0;
}

bool SelfDefenceLogic::IsNyqDisabled() const { return m_nyqInfo->CheckMembership() != qon::sOk; }

void SelfDefenceLogic::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<tessel::cBLBaseSettings>();
  const auto* after = now.As<tessel::cBLBaseSettings>();
  if (!before || !after) return;
  if (!before->EnableSelfProtection == !after->EnableSelfProtection) return;
  after->EnableSelfProtection && !IsNyqDisabled() ? Enable() : Stop();
}

result_t SelfDefenceLogic::OnParticipationChanged(bool isParticipant) {
  return Guard([&] {
    const bool isWanted = isParticipant && IsSelfProtectionEnabled();
    isWanted ? Enable() : Stop();
  });
}

// What is stopped while it is created is not wanted any more.
result_t SelfDefenceLogic::CreateEventProcessor() {
  QON_TRACE(Tracer(), 700) << "Enabling...";
  using Processor = product::ISelfDefenceEventProcessor;
  qon::objptr_t<Processor> processor;
  const result_t result =
      qon::CreateObjectByClassId(GetServiceLocator(), Processor::clsid, processor);
  if (!qon::QON_SUCCEEDED(result) || !processor) {
    QON_TRACE(Tracer(), 300) << "Enable() failed: " << qon::Hex(result);
    return qon::eNotReady;
  }
  QON_TRACE(Tracer(), 600) << "Started";
  std::scoped_lock lock(Lock());
  if (m_enabling.IsAwaited()) std::swap(m_eventProcessor, processor);
  return qon::sOk;
}

void SelfDefenceLogic::Stop() {
  m_enabling.Cancel();
  qon::TakeUnder(Lock(), m_eventProcessor);
  QON_TRACE(Tracer(), 600) << "Stopped";
}

void SelfDefenceLogic::OnStop() {
  Stop();
  if (IsVarnAvailable()) {
    const auto control = qon::TryGetInterface<product::ISelfDefenceControl>(GetServiceLocator());
    if (const auto service = qon::TryQueryInterface<qon::IStoppable>(control.Get())) {
      service->Stop();
    }
  }
  qon::TakeUnder(Lock(), m_selfDefenceControl);
}

void SelfDefenceLogic::OnProtectionNotify(const tessel::cProtectionNotify& notification) {
  tessel::cProtectionNotify event = notification;
  event.m_sTaskType = event.m_sTaskName = u"selfprot";
  m_eventSink->Process(eNtfBlockedBySelfDefense, event);
}

result_t SelfDefenceLogic::OnFsSyncRequest(const tessel::Message& message) {
  const auto* request = message.As<tessel::cFSSyncRequest>();
  if (!TraceFailedCheck(Tracer(), kSource, 0, "request && request->isBasedOn(cFSSyncRequest::eIID)",
                        request)) {
    return qon::eInvalidArgument;
  }
  const auto control = qon::CopyUnder(Lock(), m_selfDefenceControl);
  if (!control) return qon::eInvalidState;
  const auto result = CallFor(*control, message.messageId, request->processId);
  if (!result) return qon::eUnexpected;
  if (qon::QON_SUCCEEDED(*result)) return 1;  // handled
  QON_TRACE(Tracer(), 300) << "Self defence error: " << qon::Hex(*result);
  return ts_qon::QonResultToTesselError(*result);
}

}  // namespace bl
