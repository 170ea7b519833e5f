// Decides what the notification centre shows of the untreated threats, and passes on what the user
// decides about them.
//
// New threats join the current group. It is closed when the user acts on a group, so that the
// action concerns what he has seen and nothing else. Threats whose details cannot be had are shown,
// too: by their number, and as critical.
#pragma once

#include <limits>
#include <map>

#include "platform/tessel/records/profile.h"
#include "threat_notification_set.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/bl/interfaces/threats_notification.h"
#include "wud_platform/bl/logic_frequency_limiter.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::notification_center {

class ThreatsNotificationLogic final
    : public PipelinedLogic<IThreatsNotificationState, IThreatGroupContents,
                            EventsSubscriptionImpl<IThreatsNotificationEventsSubscription>,
                            IThreatsNotificationActions, product::IThreatsEvents,
                            IActiveDisinfectionEvents> {
 public:
  ThreatsNotificationLogic(LogicEnvironment& environment,
                           const qon::objptr_t<IBlNotificationsPublisher>& publisher,
                           const qon::objptr_t<IProductStatesReader>& productStates);
  result_t FinalConstruct() override;

  result_t GetThreatState(std::uint64_t threatId, ThreatState& state) override;
  result_t GetGroupState(std::uint32_t groupId, ThreatState& state) override;
  result_t GetThreatIds(std::uint32_t groupId, std::vector<std::uint64_t>& ids) override;

  result_t ProcessThreat(std::uint64_t threatId, const ThreatProcessingContext& context) override;
  result_t ProcessThreats(std::uint32_t groupId, const ThreatProcessingContext& context) override;
  result_t DiscardThreat(std::uint64_t threatId) override;
  result_t DiscardThreats(std::uint32_t groupId) override;
  result_t DiscardSeenThreats(std::uint32_t groupId, std::uint32_t seenCount) override;

  result_t OnThreatsChanged(const std::vector<product::ThreatChange>& changes) override;
  result_t OnActiveDisinfectionStarted() override;

 private:
  static constexpr std::uint32_t kAnyCount = std::numeric_limits<std::uint32_t>::max();

  using Ids = std::vector<std::uint64_t>;
  using Action = std::function<result_t(product::IThreatsOperations&, const Ids&)>;
  using OrderRef = std::shared_ptr<const Action>;

  void OnStartupDelayed();
  void OnProductStateChanged(const ProductStateChange& change);
  void OnTaskStateChanged(const tessel::cProfileBase& task);

  result_t LoadThreats();
  template <class Id>
  void Tell(result_t (IThreatsNotificationEvents::*event)(Id, ThreatState), Id id,
            ThreatState state);

  // Publishes soon, and not more than once a second.
  void NotifyLimiter();
  void PublishThreatNotifications();
  void UpdateGroupStates();
  ThreatsSnapshot TakeSnapshot() const;

  result_t ActOnThreat(std::uint64_t threatId, Action action, const char* expression);
  result_t ActOnGroup(std::uint32_t groupId, Action action, std::uint32_t maxCount = kAnyCount);
  result_t PostAction(Ids ids, Action action, const char* expression);
  result_t CarryOut(const Action& order, const Ids& ids);
  void ForgetOrders(const Ids& ids);
  // As long as the threats are there: the user was told that it will be done.
  void RepeatRefusedOrders();
  void TraceThreats() const;

  const qon::objptr_t<IBlNotificationsPublisher> m_publisher;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  UntreatedThreats m_threats;
  ThreatNotificationSet m_notifications;  // for the component's tasks
  qon::objptr_t<ILogicFrequencyLimiter> m_limiter;

  // Guarded by the component's lock.
  std::map<std::uint32_t, ThreatState> m_groupStates;  // as they were published last
  std::optional<bool> m_needReboot;                    // nothing is published until it is known
  bool m_isAdvancedDisinfectionStarted = false;
  bool m_hasAdvancedDisinfectionFailed = false;

  std::map<std::uint64_t, OrderRef> m_refusedOrders;  // the last one for each threat

  // These end first.
  RetriedStep m_load;
  // Shows the threats again until all details of them can be had. It never succeeds itself: whoever
  // has them cancels it.
  RetriedStep m_missingDetails = MakeRetriedStep([this] {
    NotifyLimiter();
    return qon::eNotReady;
  });
  // By the component's tasks, so that no order overtakes a newer one.
  RetriedStep m_repeatOrders = MakeRetriedStep([this] {
    PostTask([this] { RepeatRefusedOrders(); });
    return qon::eNotReady;
  });
};

}  // namespace bl::notification_center
