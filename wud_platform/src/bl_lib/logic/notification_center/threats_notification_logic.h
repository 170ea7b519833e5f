// Keeps the untreated threats as the anti-malware component reports them, shows them in the
// notification centre, and passes on what the user decides about them.
//
// New threats join the current group. It is closed when the user acts on it, so that the action
// concerns what he has seen and nothing else. Threats whose details cannot be had are shown, too:
// by their number, and as critical.
#pragma once

#include <limits>
#include <map>

#include "platform/product/threats.h"
#include "platform/tessel/records/profile.h"
#include "threat_notification_set.h"
#include "wud_platform/bl/delivery_queue.h"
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
  struct Order {
    Action action;
    const char* expression;
  };
  using OrderRef = std::shared_ptr<const Order>;

  void OnStartupDelayed();
  void OnProductStateChanged(const ProductStateChange& change);
  void OnTaskStateChanged(const tessel::cProfileBase& task);

  // The threats that were there before the component heard of any.
  result_t LoadThreats();
  bool BeginLoad();
  result_t ReadThreats();
  result_t LoadBatch(const Ids& ids);
  void AddLoaded(ThreatRecord threat);
  void FinishLoad(Ids ids);

  // These tell whether the list has changed.
  bool HandleThreatChange(const product::ThreatChange& change, Ids& unknown, result_t& result);
  bool ChangeProcessing(const product::ThreatChange& change);
  bool Reload(const product::ThreatChange& change, Ids& unknown, result_t& result);
  void DropThoseGone(const Ids& unknown);
  void Drop(std::uint64_t threatId);
  void TellThreatChanged(std::uint64_t threatId, ThreatState state);
  template <class Id>
  void Tell(result_t (IThreatsNotificationEvents::*event)(Id, ThreatState), Id id,
            ThreatState state);
  result_t ListUntreated(Ids& ids);
  result_t FetchThreats(const Ids& ids, std::vector<product::ThreatInfo>& threats);

  // Publishes soon, and not more than once a second.
  result_t NotifyLimiter();
  void OnLimiterFired();
  void PublishThreatNotifications();
  result_t AskForDetails();
  void UpdateGroupStates();
  ThreatsSnapshot TakeSnapshot() const;

  result_t ActOnThreat(std::uint64_t threatId, Action action, const char* expression);
  result_t ActOnGroup(std::uint32_t groupId, Action action, std::uint32_t maxCount = kAnyCount);
  result_t PostAction(Ids ids, Action action, const char* expression);
  result_t CarryOut(const Order& order, const Ids& ids);
  void ForgetOrders(const Ids& ids);
  // As long as the threats are there: the user was told that it will be done.
  result_t RepeatOrders();
  void RepeatRefusedOrders();
  void TraceThreats() const;

  const qon::objptr_t<IBlNotificationsPublisher> m_publisher;
  const qon::objptr_t<IProductStatesReader> m_productStates;
  DeliveryQueue<std::vector<product::ThreatChange>> m_changes;
  ThreatNotificationSet m_notifications;  // for the component's tasks
  qon::objptr_t<ILogicFrequencyLimiter> m_limiter;

  // Guarded by the component's lock.
  ThreatList m_threats;
  // What events have told while threats are loaded, which may be older: whether a threat is being
  // processed, or nothing for one that is dealt with.
  using News = std::map<std::uint64_t, std::optional<bool>>;
  std::optional<News> m_newsWhileLoading;
  bool m_isLoaded = false;  // once; without that nobody can say that there are no threats
  std::map<std::uint32_t, ThreatState> m_groupStates;  // as they were published last
  std::uint32_t m_currentGroupId = 0;
  std::optional<bool> m_needReboot;  // nothing is published until it is known
  bool m_isAdvancedDisinfectionStarted = false;
  bool m_hasAdvancedDisinfectionFailed = false;

  std::map<std::uint64_t, OrderRef> m_refusedOrders;  // the last one for each threat

  std::atomic<bool> m_isStarted{false};  // the product's start is over
  // These end first.
  RetriedStep m_load;
  RetriedStep m_details;  // of the threats that are shown one by one
  RetriedStep m_repeatOrders = MakeRetriedStep([this] { return RepeatOrders(); });
};

}  // namespace bl::notification_center
