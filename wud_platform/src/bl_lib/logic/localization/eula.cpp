/*
 * Holds one stored flag, the acceptance of the agreement, and lets several parts of the product
 * depend on it. While it is unset, balloons are suppressed and a periodic check reports the
 * missing agreement if the product state has that item. Accept stores the flag first and then
 * logs, signals, asks for the missed balloons and ends the check. AcceptSilently stores and logs
 * without telling anybody.
 */
#include "eula.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/records/statistics.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/scheduler.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\eula";
constexpr std::uint32_t kAcceptanceEvent = 0x40021235;
constexpr std::uint32_t kCheckSchedule = 0x84A7B951;
// The first check comes 3630 seconds after the interface is ready, the second at 7230.
constexpr std::uint32_t kCheckPeriod = 3600, kFirstCheck = 3630;  // seconds

}  // namespace

const LogicConstructor kConstructor = Constructs<Eula, INotificationReporter, IPersistentStorage,
                                                 IBalloonQueue, IProductStatesReader>(0x8D8FAB27);

Eula::Eula(LogicEnvironment& environment, qon::objptr_t<INotificationReporter> reporter,
           const qon::objptr_t<IPersistentStorage>& storage,
           const qon::objptr_t<IBalloonQueue>& balloons,
           qon::objptr_t<IProductStatesReader> productStates)
    : Logic(environment, "Eula"),
      m_reporter(std::move(reporter)),
      m_productStates(std::move(productStates)),
      m_isAccepted(storage, "", "EulaVerified") {
  Connect(Signals().OnStartup, &Eula::OnStartup);
  Connect(Signals().OnGuiReady, &Eula::OnGuiReady);
  Connect(Signals().OnScheduledEvent, &Eula::OnScheduledEvent);
  Connect(Signals().CollectStatistics, &Eula::OnCollectStatistics);
  // Asked about a balloon, IsBalloonSuppressed answers true to hold it back.
  AddConnection(balloons->ConnectDecider(MakeTrackedHandler(&Eula::IsBalloonSuppressed)));
}

// "False" when it was accepted already.
result_t Eula::StoreAcceptance() {
  // A write that fails leaves the flag unset and is not made up for later, so the next Accept
  // starts afresh and can still announce.
  return qon::TraceFailedResult(Tracer(), kSource, 92, "m_isEulaVerified.Set(true)",
                                m_isAccepted.SetNowOrNever(true));
}

result_t Eula::Accept() {
  return Guard([&]() -> result_t {
    const result_t stored = StoreAcceptance();
    // Leaves on failure and also on sFalse, so a second acceptance sends neither the signal nor
    // the message again.
    if (stored != qon::sOk) return stored;
    LogAcceptance(u"Change of EULA acceptance in product: ");
    QON_TRACE(Tracer(), 600) << "EULA accepted";
    Signals().OnEulaAccepted();
    // The balloons that were suppressed are gone, but what they told of may still hold.
    Environment().SendMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons);
    // Has a Guard of its own: the acceptance is stored and announced by now, and a scheduler that
    // fails must not turn it into an error.
    Guard([&] { Environment().GetScheduler()->DeleteSchedule(kCheckSchedule); });
    return qon::sOk;
  });
}

result_t Eula::AcceptSilently() {
  return Guard([&]() -> result_t {
    const result_t stored = StoreAcceptance();
    // Unlike in Accept, sFalse goes on from here: a repeated silent acceptance is logged again and
    // gives sOk.
    if (!qon::QON_SUCCEEDED(stored)) return stored;
    LogAcceptance(u"Change of EULA acceptance in product (silently): ");
    return qon::sOk;
  });
}

result_t Eula::IsAccepted(bool& accepted) {
  accepted = IsAccepted();
  return qon::sOk;
}

void Eula::OnStartup(bool) {
  m_eventLog.Open(GetServiceLocator(), Tracer(), kSource, 60);
  LogAcceptance(u"Current EULA acceptance: ");
}

// Whoever waits for the acceptance is told of it once, whether there is a log or not.
void Eula::LogAcceptance(const char16_t* prefix) {
  Guard([&] {
    m_eventLog.Write(kAcceptanceEvent,
                     std::u16string(prefix) + (IsAccepted() ? u"ACCEPTED" : u"NOT ACCEPTED"));
  });
}

void Eula::OnGuiReady(std::uint32_t) {
  if (IsStopping() || IsAccepted()) return;
  const auto scheduler = Environment().GetScheduler();
  // A schedule that exists is left alone, so a second interface that gets ready does not put off
  // the check.
  if (qon::QON_SUCCEEDED(scheduler->GetSchedule(kCheckSchedule))) return;
  scheduler->SetSimpleSchedule(
      kCheckSchedule,
      {.period = kCheckPeriod, .delay = kFirstCheck, .name = "CheckEula", .flag = true});
}

void Eula::OnScheduledEvent(std::uint32_t id) {
  // The signal brings the events of other schedules too.
  if (id != kCheckSchedule || IsStopping()) return;
  // Stays false when the state cannot be read, and then nothing is reported. True means that the
  // item is present, that is, the agreement is missing.
  bool isMissing = false;
  m_productStates->IsItemPresent(state_item::kProductNoEula, isMissing);
  if (isMissing) m_reporter->ReportNotification(std::string(state_item::kProductNoEula));
}

void Eula::OnCollectStatistics(qon::RecordRef statistics) {
  auto* counters = statistics.As<tessel::cBLBaseStatistics>();
  // The signal passes records of several kinds, and the cast gives null for those that are not
  // this one.
  if (counters) counters->agreementAccepted = IsAccepted();
}

bool Eula::IsBalloonSuppressed(const BalloonData&, const std::optional<BalloonUiState>&) {
  if (IsAccepted()) return false;
  QON_TRACE(Tracer(), 500) << "Balloon is suppressed because there is no EULA";
  return true;
}

}  // namespace bl
