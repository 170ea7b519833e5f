/*
 * Reports the items that are present in the product's state but of which the user may not have
 * heard. Balloons shown early are noted, and when the init mode ends ShowMissedOnce makes one
 * round over the present items, leaving out the noted ones. The reporter then decides whether and
 * how an item becomes a balloon.
 */
#include "show_missed_balloons.h"

#include "platform/tessel/messages.h"
#include "qon/sync.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/product_state_balloon.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

using namespace state_item;

// Reported in this order. The items about the bases are missing here because they depend on more
// than their presence, and ShowAllExcept treats them apart.
constexpr std::string_view kItems[] = {kProductNotProtected,
                                       kProductNotAutoRun,
                                       kProtectionSafeMode,
                                       kTasksMalfunction,
                                       kTasksDisabled,
                                       kHighRiskTasksDisabled,
                                       kThreatsRiskwareUntreated,
                                       kThreatsSuspiciousUntreated,
                                       kThreatsMalwareUntreated,
                                       kUpdateNeedReboot,
                                       kUpdateNotAuto,
                                       kProductNoEula,
                                       kSomeBasesNeedUpdate};

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ShowMissedBalloons, INotificationReporter, IProductStatesReader, IBasesInfo,
               IBalloonQueue>(0xAEA10D3D);

ShowMissedBalloons::ShowMissedBalloons(LogicEnvironment& environment,
                                       qon::objptr_t<INotificationReporter> reporter,
                                       qon::objptr_t<IProductStatesReader> productStates,
                                       qon::objptr_t<IBasesInfo> bases,
                                       const qon::objptr_t<IBalloonQueue>& balloons)
    : Logic(environment, "ShowMissedBalloons"),
      m_reporter(std::move(reporter)),
      m_productStates(std::move(productStates)),
      m_bases(std::move(bases)) {
  // Connected in the constructor, ahead of the subscriptions in FinalConstruct, so that no balloon
  // shown before the first round is missed.
  AddConnection(
      balloons->ConnectShownHandler(MakeTrackedHandler(&ShowMissedBalloons::OnBalloonShown)));
}

// Without the end of the init mode there is still the next user interface.
result_t ShowMissedBalloons::FinalConstruct() {
  Connect(Signals().OnGuiReady, &ShowMissedBalloons::OnGuiReady);
  SubscribeMessage(tessel::kBalloonClass, tessel::kShowMissedBalloons,
                   &ShowMissedBalloons::ShowAll);
  // A failure is only traced, so the object is still created and keeps its other subscriptions.
  qon::TraceFailedResult(Tracer(), "logic\\show_missed_balloons", 36,
                         "SubscribeEvents<IInitModeEventsSubscription>(this)",
                         SubscribeEvents<IInitModeEventsSubscription>(this));
  return qon::sOk;
}

result_t ShowMissedBalloons::OnInitModeReset() {
  return Guard([&] { ShowMissedOnce(); });
}

// As the first steps end, a component may tell of its item at once, and a user interface take that
// before it is looked at here. Ghosts don't pop up: the user has not seen them.
void ShowMissedBalloons::OnBalloonShown(const BalloonData& balloon) {
  const auto* info = balloon.payload.As<ProductStateBalloonInfo>();
  // Noting ends once the round has begun, as that takes the set away.
  if (m_isShown || !info || balloon.displayMode == BalloonDisplayMode::kGhost) return;
  std::scoped_lock lock(Lock());
  m_known.insert(qon::ToUtf8(info->stateName));
}

void ShowMissedBalloons::ShowMissedOnce() {
  // Leaves the flag alone in init mode. Were it set here, the reporter would skip every item and
  // the later call would find the round already done.
  if (!m_isShown && IsInitMode()) return;
  // Test and set are one step, so of two callers at the same time only one makes the round.
  if (m_isShown.exchange(true)) {
    QON_TRACE(Tracer(), 600) << "Balloons are already shown";
    return;
  }
  // The set is taken out first, so the lock need not be held while the reporter is called.
  ShowAllExcept(qon::TakeUnder(Lock(), m_known));
}

void ShowMissedBalloons::ShowAllExcept(const Items& known) {
  QON_TRACE(Tracer(), 700) << "Show all balloons";
  for (std::string_view item : kItems) ReportIfPresent(item, known);
  // The accessor lives only for this statement, so the shared data isn't held during the reports.
  // Corrupted bases are passed over while the updater runs.
  const bool isUpdating =
      ProductSyncDataAccessor(Environment().Core(), false).GetData().isUpdaterRunning;
  if (!isUpdating) ReportIfPresent(kBasesCorrupted, known);
  // The reduced bases are always old.
  product::BasesType type{};
  // If the type can't be read, the age of the bases isn't reported either, just as for the reduced
  // ones.
  if (!qon::QON_SUCCEEDED(m_bases->GetBasesType(type)) || type == product::BasesType::kReduced) {
    return;
  }
  ReportIfPresent(kBasesVeryOld, known);
  ReportIfPresent(kBasesOld, known);
}

void ShowMissedBalloons::ReportIfPresent(std::string_view item, const Items& known) {
  if (known.contains(item)) return;
  // Starts as false, so a query that leaves it untouched reports nothing.
  bool isPresent = false;
  m_productStates->IsItemPresent(item, isPresent);
  if (!isPresent) return;
  QON_TRACE(Tracer(), 700) << "Reporting missed balloon for state " << item;
  // Reported as missed, riskware pops up instead of being a ghost, and malware gets the critical
  // notification. The result isn't looked at, so an item that fails doesn't keep the next ones
  // from being reported.
  m_reporter->ReportMissedNotification(std::string(item));
}

}  // namespace bl
