// Tells the user of the items of the product's state by balloons, and takes a balloon back when its
// item goes. An item has one balloon at most: a newer one stands for the older ones.
#pragma once

#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/notification_reporter.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class NotificationReporter final : public Logic<INotificationReporter> {
 public:
  NotificationReporter(LogicEnvironment& environment,
                       qon::objptr_t<IProductStateNotificationMap> notifications,
                       qon::objptr_t<IBalloonQueue> balloons,
                       qon::objptr_t<IProductStatesReader> productStates);

  result_t ReportNotification(const std::string& item) override;
  result_t ReportMissedNotification(const std::string& item) override;

 private:
  void Report(const std::string& item, bool isMissed);
  enNotification FindNotification(const std::string& item, bool isMissed);
  bool IsStateBalloonOutdated(const BalloonData& balloon, const std::optional<BalloonUiState>&);
  bool IsSameStateBalloon(BalloonData& newer, const BalloonData& older);
  void OnProductStateChanged(const ProductStateChange& change);

  const qon::objptr_t<IProductStateNotificationMap> m_notifications;
  const qon::objptr_t<IBalloonQueue> m_balloons;
  const qon::objptr_t<IProductStatesReader> m_productStates;
};

}  // namespace bl
