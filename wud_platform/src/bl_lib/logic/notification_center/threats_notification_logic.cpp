/*
 * Keeps the untreated threats up to date, publishes them as notifications and carries out what the
 * user decides. Changes of threats, product state or disinfection are noted under the lock and
 * passed to the limiter, whose callback takes a snapshot and posts a task that fetches details and
 * publishes. Decisions are checked under the lock and posted as tasks, and those that fail are
 * kept and repeated while their threats remain. Nothing is published until OnStartupDelayed or a
 * change of the product state has set m_needReboot.
 */
#include "threats_notification_logic.h"

#include <algorithm>

#include "platform/tessel/task_names.h"
#include "publish_notifications.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/active_disinfection_task.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "logic\\notification_center\\threats_notification_logic";
constexpr std::uint32_t kPublishingInterval = 1000;  // milliseconds

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ThreatsNotificationLogic, IBlNotificationsPublisher, IProductStatesReader>(
        0x1E1072F3, Inside<IThreatsNotificationActions>());

ThreatsNotificationLogic::ThreatsNotificationLogic(
    LogicEnvironment& environment, const qon::objptr_t<IBlNotificationsPublisher>& publisher,
    const qon::objptr_t<IProductStatesReader>& productStates)
    : PipelinedLogic(environment, "threats_notification"),
      m_publisher(publisher),
      m_productStates(productStates),
      m_threats(
          GetServiceLocator(), Tracer(), Lock(),
          [this](std::uint64_t threatId, ThreatState state) {
            // Tell only posts a task, so no listener is called from within an update of the list.
            Tell(&IThreatsNotificationEvents::OnThreatChanged, threatId, state);
          },
          [this] { PublishThreatNotifications(); }),
      m_notifications(GetServiceLocator(), Tracer(), m_threats),
      m_load(MakeRetriedStep([this] { return LoadThreats(); })) {
  QON_TRACE(Tracer(), 700) << "Start notification frequency limiter with duration: "
                           << kPublishingInterval << " and task name: " << m_name;
  m_limiter = CreateLimiter([this] { PublishThreatNotifications(); }, kPublishingInterval, m_name);
}

result_t ThreatsNotificationLogic::FinalConstruct() {
  Connect(Signals().OnStartupDelayed, &ThreatsNotificationLogic::OnStartupDelayed);
  Connect(Signals().OnProductStateChanged, &ThreatsNotificationLogic::OnProductStateChanged);
  Connect(Signals().OnTaskStateChanged, &ThreatsNotificationLogic::OnTaskStateChanged);
  // PostAction raises this signal for each new decision, so an older refused order for the same
  // threats is dropped and cannot be repeated over the new one.
  Connect(Signals().OnThreatsDecided, &ThreatsNotificationLogic::ForgetOrders);
  SubscribeEvents<product::IThreatsEventsSource>(this, nullptr, [this] { m_load.Take(); });
  SubscribeEvents<IActiveDisinfectionEventsSubscription>(this);
  return qon::sOk;
}

result_t ThreatsNotificationLogic::GetThreatState(std::uint64_t threatId, ThreatState& state) {
  std::scoped_lock lock(Lock());
  const ThreatRecord* threat = m_threats.Find(threatId);
  // Set before the check, so that the caller has a defined state along with eNotFound.
  state = ThreatState::kGone;
  if (!threat) return qon::eNotFound;
  state = threat->isProcessing ? ThreatState::kProcessing : ThreatState::kUntreated;
  return qon::sOk;
}

result_t ThreatsNotificationLogic::GetGroupState(std::uint32_t groupId, ThreatState& state) {
  std::scoped_lock lock(Lock());
  // Answers with the state published last, not with the present one, so it agrees with what the
  // listeners are told.
  const auto found = m_groupStates.find(groupId);
  state = found == m_groupStates.end() ? ThreatState::kGone : found->second;
  return found == m_groupStates.end() ? qon::eNotFound : qon::sOk;
}

result_t ThreatsNotificationLogic::GetThreatIds(std::uint32_t groupId, Ids& ids) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    TraceThreats();
    ids = m_threats.IdsOf(groupId);
  });
}

void ThreatsNotificationLogic::TraceThreats() const {
  for (const ThreatRecord& threat : m_threats.All()) {
    qon::TraceRecord record(Tracer(), 800);
    // Leaves at the first record that is not wanted, so a very long list is not walked for
    // nothing.
    if (!record) return;
    qon::TraceStream(record) << "Sorted - threat - " << threat.groupId
                             << ", processing: " << threat.isProcessing << ", severity - "
                             << threat.severity << ", id - " << threat.id;
  }
}

void ThreatsNotificationLogic::OnStartupDelayed() {
  // Stays false if the reading leaves it untouched, and publishing can begin all the same.
  bool needReboot = false;
  m_productStates->IsItemPresent(state_item::kThreatsNeedReboot, needReboot);
  {
    std::scoped_lock lock(Lock());
    // Asks whether the optional has a value, not whether it is false. OnProductStateChanged may
    // have set it since the reading above, and its newer value must stay.
    if (!m_needReboot) m_needReboot = needReboot;
  }
  // Comes last, because publishing does nothing as long as m_needReboot has no value.
  m_load.Take();
}

result_t ThreatsNotificationLogic::LoadThreats() {
  const result_t loaded = m_threats.Update();
  std::scoped_lock lock(Lock());
  if (m_threats.IsKnown()) {
    const std::uint32_t groupId = m_threats.CurrentGroup();
    const ThreatState state = m_threats.Group(groupId).State();
    // Entered with its present state, so UpdateGroupStates sees no change and reports none for a
    // group that was there at the start.
    m_groupStates.try_emplace(groupId, state);
    // Threats that come later must not join a group that is already being processed.
    if (state == ThreatState::kProcessing) m_threats.CloseGroup();
    QON_TRACE(Tracer(), 700) << "Threats notification logic is started up";
  }
  // Done even after a failed update. The lock is still held and is taken again inside, so this
  // rests on Lock() letting the same thread in twice.
  PublishThreatNotifications();
  return loaded;
}

result_t ThreatsNotificationLogic::OnThreatsChanged(
    const std::vector<product::ThreatChange>& changes) {
  const result_t result = Guard([&] {
    {
      std::scoped_lock lock(Lock());
      // Entered before the update: UpdateGroupStates looks only at groups in this map and would
      // otherwise pass over the changes of a new one.
      m_groupStates.try_emplace(m_threats.CurrentGroup(), ThreatState::kUntreated);
    }
    return m_threats.Update(changes);
  });
  // sFalse alone means that there is nothing new to show; a failure is followed by publishing,
  // too.
  if (result != qon::sFalse) NotifyLimiter();
  // The changes may be lost after a failure, so the threats are loaded again.
  if (!qon::QON_SUCCEEDED(result)) m_load.TakeLater();
  // Turns sFalse into sOk and passes errors on, which relies on errors comparing lower than sOk
  // and sFalse higher.
  return std::min(result, qon::sOk);
}

// A user interface that hangs must not keep others from what the component does for them.
template <class Id>
void ThreatsNotificationLogic::Tell(result_t (IThreatsNotificationEvents::*event)(Id, ThreatState),
                                    Id id, ThreatState state) {
  // The listeners are looked up when the task runs, not when the event occurs.
  PostTask([=, this] { TellAsync(GetListeners(), event, id, state); });
}

void ThreatsNotificationLogic::OnProductStateChanged(const ProductStateChange& change) {
  const bool needReboot = change.current.contains(state_item::kThreatsNeedReboot);
  if (needReboot == change.previous.contains(state_item::kThreatsNeedReboot)) return;
  TraceProductStates(Tracer(), change.current);
  {
    std::scoped_lock lock(Lock());
    m_needReboot = needReboot;
  }
  NotifyLimiter();
}

// The disinfection restarts the machine itself, unless it fails. Its start is told in a thread of
// its own, and may be heard after its end.
void ThreatsNotificationLogic::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (task.name != tessel::profile::kActiveDisinfection) return;
  const bool hasFailed = HasDisinfectionFailed(task);
  {
    std::scoped_lock lock(Lock());
    // The exchange stores the new value and yields the old one, so a task state that changes
    // nothing here leads to no publishing.
    if (std::exchange(m_hasAdvancedDisinfectionFailed, hasFailed) == hasFailed) return;
  }
  NotifyLimiter();
}

result_t ThreatsNotificationLogic::OnActiveDisinfectionStarted() {
  {
    std::scoped_lock lock(Lock());
    // Is never reset. Failure has its own flag, so a start that is heard after the failure does
    // not hide it.
    m_isAdvancedDisinfectionStarted = true;
  }
  NotifyLimiter();
  return qon::sOk;
}

void ThreatsNotificationLogic::NotifyLimiter() {
  QON_TRACE(Tracer(), 800) << "Limiter with task name : " << m_name << " notified";
  m_limiter->Notify();
}

// The lock keeps the sets in their order. The details of the threats are fetched without it.
void ThreatsNotificationLogic::PublishThreatNotifications() {
  std::scoped_lock lock(Lock());
  if (!m_needReboot) return;
  // Runs under the same lock as TakeSnapshot, so the states told to the listeners fit the threats
  // that are published.
  UpdateGroupStates();
  TraceThreats();
  PostTask([this, snapshot = TakeSnapshot()] {
    const result_t result = Guard([&] {
      std::vector<ThreatNotification> notifications;
      // A failed result does not stop the publishing, as the groups without details are in the
      // list by their number. It is returned only afterwards, to ask for a repetition.
      const result_t made = m_notifications.Make(snapshot, notifications);
      PublishNotifications(*m_publisher, BlNotificationType::kThreats, notifications);
      return made;
    });
    if (qon::QON_SUCCEEDED(result)) return m_missingDetails.Cancel();
    // One that is already waiting is left alone, since publishing may run several times in the
    // meantime for other reasons.
    if (!m_missingDetails.IsAwaited()) m_missingDetails.TakeLater();
  });
}

void ThreatsNotificationLogic::UpdateGroupStates() {
  // Entries are updated but never erased, so GetGroupState still finds a group whose threats are
  // all gone.
  for (auto& [groupId, state] : m_groupStates) {
    const ThreatState present = m_threats.Group(groupId).State();
    if (std::exchange(state, present) == present) continue;
    Tell(&IThreatsNotificationEvents::OnGroupChanged, groupId, present);
  }
}

ThreatsSnapshot ThreatsNotificationLogic::TakeSnapshot() const {
  // The optional must have a value here, which PublishThreatNotifications checks first. A
  // disinfection that was started and then failed gives isRebootSeenTo = false, so RebootOS is
  // offered again.
  ThreatsSnapshot snapshot{
      .isComplete = m_threats.IsKnown(),
      .needReboot = *m_needReboot,
      .isRebootSeenTo = m_isAdvancedDisinfectionStarted && !m_hasAdvancedDisinfectionFailed};
  for (const auto& [id, threats] : m_threats.Groups()) {
    // A group of 9 gets its ids and is shown threat by threat; one of 10 gets none and becomes a
    // single notification.
    const bool isSmall = threats.Count() <= ThreatsSnapshot::kMaxShownThreats;
    snapshot.groups.push_back({id, threats, isSmall ? m_threats.IdsOf(id) : Ids()});
  }
  return snapshot;
}

result_t ThreatsNotificationLogic::ProcessThreat(std::uint64_t threatId,
                                                 const ThreatProcessingContext& context) {
  QON_TRACE(Tracer(), 700) << "Action: process threat - 0x" << std::hex << threatId;
  return ActOnThreat(
      threatId,
      [context](product::IThreatsOperations& operations, const Ids& ids) {
        return operations.ProcessThreatsWithContextAsync(ids, context.ToPropertyBag().Get());
      },
      "m_threatsOperations->ProcessThreatsWithContextAsync(threatIDs, "
      "ThreatProcessingContext::ToPropertyBag(GetServiceLocator(), context))");
}

result_t ThreatsNotificationLogic::ProcessThreats(std::uint32_t groupId,
                                                  const ThreatProcessingContext& context) {
  QON_TRACE(Tracer(), 700) << "Action: process threats - 0x" << std::hex << groupId;
  return ActOnGroup(groupId, [context](product::IThreatsOperations& operations, const Ids& ids) {
    return operations.ProcessThreatsWithContextAsync(ids, context.ToPropertyBag().Get());
  });
}

result_t ThreatsNotificationLogic::DiscardThreat(std::uint64_t threatId) {
  QON_TRACE(Tracer(), 700) << "Action: discard threat - 0x" << std::hex << threatId;
  return ActOnThreat(threatId, std::mem_fn(&product::IThreatsOperations::DiscardThreats),
                     "m_threatsOperations->DiscardThreats(threatIDs)");
}

result_t ThreatsNotificationLogic::DiscardThreats(std::uint32_t groupId) {
  return DiscardSeenThreats(groupId, kAnyCount);
}

result_t ThreatsNotificationLogic::DiscardSeenThreats(std::uint32_t groupId,
                                                      std::uint32_t seenCount) {
  QON_TRACE(Tracer(), 700) << "Action: discard threats - 0x" << std::hex << groupId;
  return ActOnGroup(groupId, std::mem_fn(&product::IThreatsOperations::DiscardThreats), seenCount);
}

result_t ThreatsNotificationLogic::ActOnThreat(std::uint64_t threatId, Action action,
                                               const char* expression) {
  return Guard([&] {
    {
      std::scoped_lock lock(Lock());
      const ThreatRecord* threat = m_threats.Find(threatId);
      // A threat that is not in the list is let through, unlike an empty group in ActOnGroup: the
      // list may not be loaded yet.
      if (threat && threat->isProcessing) return qon::eAlreadyDone;
    }
    return PostAction({threatId}, std::move(action), expression);
  });
}

result_t ThreatsNotificationLogic::ActOnGroup(std::uint32_t groupId, Action action,
                                              std::uint32_t maxCount) {
  return Guard([&] {
    std::unique_lock lock(Lock());
    for (const ThreatRecord& threat : m_threats.All()) {
      qon::TraceRecord record(Tracer(), 700);
      if (!record) break;
      qon::TraceStream(record) << "Threat: group id: " << threat.groupId << "\tid: " << threat.id
                               << "\tisProcessing: " << threat.isProcessing;
    }
    Ids ids = m_threats.IdsOf(groupId);
    if (ids.empty()) return qon::eNotFound;
    // A group not entered so far counts as untreated, and from now on its changes are reported.
    // For one that is there, the state published last decides.
    const auto state = m_groupStates.try_emplace(groupId, ThreatState::kUntreated).first;
    if (state->second == ThreatState::kProcessing) return qon::eAlreadyDone;
    // With a limit of 12, 12 threats pass and 13 do not. The check stands before CloseGroup, so a
    // refused action leaves the group open.
    if (ids.size() > maxCount) return qon::eInvalidState;
    // Under the same lock as IdsOf, so no threat can join between the taking of the ids and the
    // closing.
    m_threats.CloseGroup();
    // PostAction raises a signal, and its handlers should not run under this lock.
    lock.unlock();
    return PostAction(std::move(ids), std::move(action), "threats_action_id(threatIDs)");
  });
}

result_t ThreatsNotificationLogic::PostAction(Ids ids, Action action, const char* expression) {
  // Must precede the posting: raised later, it could erase a refusal that the new task had just
  // stored.
  Signals().OnThreatsDecided(ids);
  const auto traced = [=, this](auto& operations, const Ids& ids) {
    return qon::TraceFailedResult(Tracer(), kSource, 0, expression, action(operations, ids));
  };
  // All threats of one decision share this object, and RepeatRefusedOrders uses the pointer to
  // bring them together again.
  const auto order = std::make_shared<const Action>(traced);
  return PostTask([this, ids = std::move(ids), order] {
    if (qon::QON_SUCCEEDED(CarryOut(*order, ids))) return;
    {
      std::scoped_lock lock(Lock());
      for (const std::uint64_t id : ids) m_refusedOrders[id] = order;
    }
    m_repeatOrders.TakeLater();
  });
}

result_t ThreatsNotificationLogic::CarryOut(const Action& order, const Ids& ids) {
  // At once, if need be: its user waits for it.
  const result_t result = TryThreeTimes([&] {
    return order(*qon::GetInterface<product::IThreatsOperations>(GetServiceLocator()), ids);
  });
  // Only success erases the entries. After a failed repetition they stay for the next one.
  if (qon::QON_SUCCEEDED(result)) ForgetOrders(ids);
  return result;
}

void ThreatsNotificationLogic::ForgetOrders(const Ids& ids) {
  std::scoped_lock lock(Lock());
  for (const std::uint64_t id : ids) m_refusedOrders.erase(id);
}

void ThreatsNotificationLogic::RepeatRefusedOrders() {
  // If threats 5 and 7 were refused in one order and 9 in another, this gives two calls, with {5,
  // 7} and {9}.
  std::map<OrderRef, Ids> orders;
  {
    std::scoped_lock lock(Lock());
    // Before they are loaded nobody can say which threats are left.
    std::erase_if(m_refusedOrders, [&](const auto& entry) {
      return m_threats.IsKnown() && !m_threats.Find(entry.first);
    });
    if (m_refusedOrders.empty()) return m_repeatOrders.Cancel();
    for (const auto& [id, order] : m_refusedOrders) {
      const ThreatRecord* threat = m_threats.Find(id);
      // A threat in processing is passed over but keeps its entry, so it is ordered again if it
      // returns to untreated.
      if (!threat || !threat->isProcessing) orders[order].push_back(id);
    }
  }
  // Outside the lock, as the calls may take long and CarryOut takes the lock itself to forget what
  // succeeded.
  for (const auto& [order, ids] : orders) CarryOut(*order, ids);
}

}  // namespace bl::notification_center
