/*
 * Turns two product states, a new version available and a restart needed, into recommendations
 * published under one source name. The constructor registers that source and connects the signals.
 * OnStartup reads the states from the reader, while OnProductStateChanged takes them from the
 * change itself. Both end in Update, which drops an input equal to the last one and publishes the
 * rest.
 */
#include "force_update_recommendations_logic.h"

#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

using Id = RecommendationNotificationId;
using Action = RecommendationActionId;
using Records = std::vector<RecommendationsNotification>;

constexpr const char* kSourceName = "ForceUpdate";

// At most one record comes out, and the new version wins: (true, true) gives only
// NewVersionAvailable, (false, true) gives UpgradeNeedReboot, and (false, false) gives an empty
// list, which Update still publishes.
Records MakeRecords(bool isNewVersionAvailable, bool needReboot) {
  if (isNewVersionAvailable) {
    return {{.actions = {Action::LaunchVersionUpdate},
             .id = Id::NewVersionAvailable,
             .severity = kHint}};
  }
  if (!needReboot) return {};
  return {{.actions = {Action::RestartOs}, .id = Id::UpgradeNeedReboot, .severity = kHint}};
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ForceUpdateRecommendationsLogic, IProductStatesReader, IRecommendationSources>(
        0x2AD01F89);

ForceUpdateRecommendationsLogic::ForceUpdateRecommendationsLogic(
    LogicEnvironment& environment, const qon::objptr_t<IProductStatesReader>& productStates,
    const qon::objptr_t<IRecommendationSources>& recommendations)
    : Logic(environment, "ForceUpdateRecommendationsLogic"),
      m_productStates(productStates),
      m_recommendations(recommendations) {
  m_recommendations->AddNotificationsSource(kSourceName);
  Connect(Signals().OnStartup, &ForceUpdateRecommendationsLogic::OnStartup);
  Connect(Signals().OnProductStateChanged, &ForceUpdateRecommendationsLogic::OnProductStateChanged);
}

void ForceUpdateRecommendationsLogic::OnStartup(bool) {
  // Both start as false, so an item whose read leaves its output alone counts as absent.
  bool isNewVersionAvailable = false, needReboot = false;
  m_productStates->IsItemPresent(state_item::kNewVersionAvailable, isNewVersionAvailable);
  m_productStates->IsItemPresent(state_item::kProductForceUpdateNeedReboot, needReboot);
  Update(isNewVersionAvailable, needReboot);
}

void ForceUpdateRecommendationsLogic::OnProductStateChanged(const ProductStateChange& change) {
  Update(change.current.contains(state_item::kNewVersionAvailable),
         change.current.contains(state_item::kProductForceUpdateNeedReboot));
}

void ForceUpdateRecommendationsLogic::Update(bool isNewVersionAvailable, bool needReboot) {
  const std::pair input(isNewVersionAvailable, needReboot);
  {
    std::scoped_lock lock(Lock());
    // The optional is empty at first, so the first input differs from it even when it is (false,
    // false). The lock covers only this exchange and is released before the publishing call.
    if (std::exchange(m_lastInput, input) == input) return;
  }
  const Records records = MakeRecords(isNewVersionAvailable, needReboot);
  for (const RecommendationsNotification& record : records) {
    QON_TRACE(Tracer(), 700) << "Recommendations notification id: " << record.id << ", severity - "
                             << record.severity << '\n';
  }
  const result_t result = m_recommendations->OnNotificationsChanged(kSourceName, records);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 300) << "Failed to publish notifications, res=" << qon::ResultText{result};
  }
}

}  // namespace bl::notification_center
