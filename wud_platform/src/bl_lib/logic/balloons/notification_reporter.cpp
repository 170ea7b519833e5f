/*
 * Turns an item of the product's state into a balloon and keeps the queue in step with that state.
 * Both report methods lead to Report, which drops the item in init mode, when it has no
 * notification or when the product hides it, and otherwise queues a balloon. The payload and the
 * toast tag given to it there are what the decider, the merger and the state handler later know it
 * by.
 */
#include "notification_reporter.h"

#include "qon/text.h"
#include "wud_platform/bl/interfaces/product_state_balloon.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using namespace state_item;

// Showing and removing must build the same tag, since a balloon is taken back by it alone:
// BasesOld gives "ProductState:BasesOld".
std::string ToastTag(std::string_view item) { return "ProductState:" + std::string(item); }

// The id is a checksum of the item's bytes, so equal items get equal ids without a table, and the
// merger compares only these. The name is needed as well, because the decider has to get back from
// a balloon to its item.
ProductStateBalloonInfo Describe(const std::string& item) {
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(item.data()), item.size());
  return {.stateId = qon::Crc32Update(bytes, 0), .stateName = qon::FromUtf8(item)};
}

// Ghosts are kept by the user interface, but don't pop up.
BalloonDisplayMode GetDisplayMode(std::string_view item, bool isMissed) {
  // Riskware and suspicious objects are ghosts when reported at once but pop up when reported as
  // missed. Unread news stay a ghost both ways.
  const bool isMinorThreat =
      item == kThreatsRiskwareUntreated || item == kThreatsSuspiciousUntreated;
  return item == kProductHasUnreadNews || (isMinorThreat && !isMissed) ? BalloonDisplayMode::kGhost
                                                                       : BalloonDisplayMode::kShow;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<NotificationReporter, IProductStateNotificationMap, IBalloonQueue,
               IProductStatesReader>(0x80F2ED81, Inside<INotificationReporter>());

NotificationReporter::NotificationReporter(
    LogicEnvironment& environment, qon::objptr_t<IProductStateNotificationMap> notifications,
    qon::objptr_t<IBalloonQueue> balloons, qon::objptr_t<IProductStatesReader> productStates)
    : Logic(environment, "NotificationReporter"),
      m_notifications(std::move(notifications)),
      m_balloons(std::move(balloons)),
      m_productStates(std::move(productStates)) {
  Connect(Signals().OnProductStateChanged, &NotificationReporter::OnProductStateChanged);
  AddConnection(m_balloons->ConnectDecider(
      MakeTrackedHandler(&NotificationReporter::IsStateBalloonOutdated)));
  AddConnection(
      m_balloons->ConnectMerger(MakeTrackedHandler(&NotificationReporter::IsSameStateBalloon)));
}

// A skipped or hidden item is still a success. An item that the map doesn't know makes the lookup
// fail, and Guard hands that back as a failed result.
result_t NotificationReporter::ReportNotification(const std::string& item) {
  return Guard([&] { Report(item, false); });
}
result_t NotificationReporter::ReportMissedNotification(const std::string& item) {
  return Guard([&] { Report(item, true); });
}

void NotificationReporter::Report(const std::string& item, bool isMissed) {
  QON_TRACE(Tracer(), 700) << "ReportNotification " << item << ", is missed " << isMissed;
  if (IsInitMode()) {
    QON_TRACE(Tracer(), 700) << "Skip " << item << " in init mode";
    return;
  }
  const enNotification id = FindNotification(item, isMissed);
  // Having no notification is a regular answer of the map, as for ProductNoEula, and no error.
  if (id == eNtfNone) {
    QON_TRACE(Tracer(), 700) << "No notification should be reported for state " << item;
    return;
  }
  const auto product = GetStateProvider();
  // Without a state provider nothing is hidden.
  const bool isHidden = product && product->IsNeedToHideBaloon(id, item);
  QON_TRACE(Tracer(), 700) << "IsNeedToHideBaloon(0x" << std::hex << std::uint32_t{id} << std::dec
                           << ", " << item << ") = " << isHidden;
  if (isHidden) return;
  m_balloons->ShowBalloon(
      id, qon::anyptr_t(Describe(item)),
      {.toastTag = ToastTag(item), .displayMode = GetDisplayMode(item, isMissed)});
}

// Only untreated malware changes its notification when missed, to the critical one. The map is
// asked in either case, so an unknown item fails both ways.
enNotification NotificationReporter::FindNotification(const std::string& item, bool isMissed) {
  enNotification id = eNtfNone;
  qon::CheckResult(m_notifications->Map(item, id), "logic\\notification_reporter", 60);
  return isMissed && item == kThreatsMalwareUntreated ? eNtfThreatsUntreatedCritical : id;
}

// True suppresses the balloon. One without a state payload belongs to somebody else and is left
// alone.
bool NotificationReporter::IsStateBalloonOutdated(const BalloonData& balloon,
                                                  const std::optional<BalloonUiState>&) {
  const auto* info = balloon.payload.As<ProductStateBalloonInfo>();
  if (!info) return false;
  const std::string item = qon::ToUtf8(info->stateName);
  // Starts as true so that a query that leaves it untouched doesn't suppress the balloon.
  bool isPresent = true;
  m_productStates->IsItemPresent(item, isPresent);
  if (isPresent) return false;
  QON_TRACE(Tracer(), 700) << "Balloon is suppressed because product state " << item
                           << " not actual now";
  return true;
}

// Only says whether both tell of the same item, and leaves the newer one as it is. Balloons
// without a state payload never match.
bool NotificationReporter::IsSameStateBalloon(BalloonData& newer, const BalloonData& older) {
  const auto* newInfo = newer.payload.As<ProductStateBalloonInfo>();
  const auto* oldInfo = older.payload.As<ProductStateBalloonInfo>();
  return newInfo && oldInfo && newInfo->stateId == oldInfo->stateId;
}

// Looks only for items that went: from BasesOld and TasksDisabled to TasksDisabled alone, it
// removes the balloons of BasesOld. A new item gets no balloon here, as that takes a report.
void NotificationReporter::OnProductStateChanged(const ProductStateChange& change) {
  for (const std::string_view item : change.previous) {
    if (!change.current.contains(item)) m_balloons->RemoveBalloonsByToastTag(ToastTag(item));
  }
}

}  // namespace bl
