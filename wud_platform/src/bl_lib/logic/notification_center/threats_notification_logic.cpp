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
constexpr std::size_t kBatchSize = 10'000;
constexpr std::uint32_t kUnknownSeverity = kCritical;  // until the contrary is known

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
      m_notifications(GetServiceLocator(), Tracer(),
                      [this](const Ids& ids, auto& threats) { return FetchThreats(ids, threats); }),
      m_load(MakeRetriedStep([this] { return LoadThreats(); })),
      m_details(MakeRetriedStep([this] { return AskForDetails(); })) {
  QON_TRACE(Tracer(), 700) << "Start notification frequency limiter with duration: "
                           << kPublishingInterval << " and task name: " << m_name;
  m_limiter = CreateLimiter([this] { OnLimiterFired(); }, kPublishingInterval, m_name);
}

result_t ThreatsNotificationLogic::FinalConstruct() {
  Connect(Signals().OnStartupDelayed, &ThreatsNotificationLogic::OnStartupDelayed);
  Connect(Signals().OnProductStateChanged, &ThreatsNotificationLogic::OnProductStateChanged);
  Connect(Signals().OnTaskStateChanged, &ThreatsNotificationLogic::OnTaskStateChanged);
  Connect(Signals().OnThreatsDecided, &ThreatsNotificationLogic::ForgetOrders);
  qon::TraceFailedResult(
      Tracer(), kSource, 0, "SubscribeEvents(threats)",
      SubscribeEvents<product::IThreatsEventsSource>(this, nullptr, [this] { m_load.Take(); }));
  qon::TraceFailedResult(Tracer(), kSource, 0, "SubscribeEvents(advanced disinfection)",
                         SubscribeEvents<IActiveDisinfectionEventsSubscription>(this));
  return qon::sOk;
}

result_t ThreatsNotificationLogic::GetThreatState(std::uint64_t threatId, ThreatState& state) {
  std::scoped_lock lock(Lock());
  const ThreatRecord* threat = m_threats.Find(threatId);
  state = ThreatState::kGone;
  if (!threat) return qon::eNotFound;
  state = threat->isProcessing ? ThreatState::kProcessing : ThreatState::kUntreated;
  return qon::sOk;
}

result_t ThreatsNotificationLogic::GetGroupState(std::uint32_t groupId, ThreatState& state) {
  std::scoped_lock lock(Lock());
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
    if (!record) return;
    qon::TraceStream(record) << "Sorted - threat - " << threat.groupId
                             << ", processing: " << threat.isProcessing << ", severity - "
                             << threat.severity << ", id - " << threat.id;
  }
}

void ThreatsNotificationLogic::OnStartupDelayed() {
  m_isStarted = true;
  m_load.Take();
}

// Before the start is over nobody is told, and all are loaded then. Whoever comes while others load
// tries again: they may have read too early for him.
result_t ThreatsNotificationLogic::LoadThreats() {
  if (!m_isStarted) return qon::sOk;
  if (!BeginLoad()) return qon::eLocked;
  const result_t loaded = Guard([this] { return ReadThreats(); });
  std::scoped_lock lock(Lock());
  m_newsWhileLoading.reset();
  PublishThreatNotifications();
  return loaded;
}

bool ThreatsNotificationLogic::BeginLoad() {
  bool needReboot = false;
  m_productStates->IsItemPresent(state_item::kThreatsNeedReboot, needReboot);
  std::scoped_lock lock(Lock());
  if (m_newsWhileLoading) return false;
  m_newsWhileLoading.emplace();
  if (!m_needReboot) m_needReboot = needReboot;
  return true;
}

result_t ThreatsNotificationLogic::ReadThreats() {
  Ids ids;
  result_t result = ListUntreated(ids);
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (std::size_t begin = 0;; begin += kBatchSize) {
    const std::size_t end = std::min(begin + kBatchSize, ids.size());
    const result_t loaded = LoadBatch(Ids(ids.begin() + begin, ids.begin() + end));
    if (!qon::QON_SUCCEEDED(loaded)) result = loaded;
    if (end == ids.size()) break;
    PublishThreatNotifications();
  }
  FinishLoad(std::move(ids));
  return result;
}

result_t ThreatsNotificationLogic::LoadBatch(const Ids& ids) {
  std::vector<product::ThreatInfo> threats;
  const result_t fetched = FetchThreats(ids, threats);
  std::scoped_lock lock(Lock());
  if (qon::QON_SUCCEEDED(fetched)) {
    for (const product::ThreatInfo& threat : threats) {
      AddLoaded({threat.id, m_currentGroupId, SeverityOf(threat), threat.isProcessing});
    }
  } else {
    for (const std::uint64_t id : ids) {
      if (!m_threats.Find(id)) AddLoaded({id, m_currentGroupId, kUnknownSeverity});
    }
  }
  return fetched;
}

void ThreatsNotificationLogic::AddLoaded(ThreatRecord threat) {
  if (const auto told = m_newsWhileLoading->find(threat.id); told != m_newsWhileLoading->end()) {
    if (!told->second) return;
    threat.isProcessing = *told->second;
  }
  if (const ThreatRecord* known = m_threats.Find(threat.id)) threat.groupId = known->groupId;
  m_threats.Set(threat);
}

// What is not there any more has ended while nobody told of it.
void ThreatsNotificationLogic::FinishLoad(Ids ids) {
  std::sort(ids.begin(), ids.end());
  std::scoped_lock lock(Lock());
  Ids ended;
  for (const ThreatRecord& threat : m_threats.All()) {
    const bool isThere = std::binary_search(ids.begin(), ids.end(), threat.id);
    if (!isThere && !m_newsWhileLoading->contains(threat.id)) ended.push_back(threat.id);
  }
  for (const std::uint64_t id : ended) Drop(id);

  const ThreatState state = m_threats.Group(m_currentGroupId).State();
  m_groupStates.try_emplace(m_currentGroupId, state);
  if (state == ThreatState::kProcessing) ++m_currentGroupId;
  m_isLoaded = true;
  QON_TRACE(Tracer(), 700) << "Threats notification logic is started up";
}

void ThreatsNotificationLogic::Drop(std::uint64_t threatId) {
  if (m_threats.Remove(threatId)) TellThreatChanged(threatId, ThreatState::kGone);
}

result_t ThreatsNotificationLogic::ListUntreated(Ids& ids) {
  const result_t result = Guard([&] {
    const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(GetServiceLocator());
    return provider->GetThreatsByFilter(product::ThreatFilter::kUntreated, ids);
  });
  return qon::TraceFailedResult(
      Tracer(), kSource, 0,
      "m_threatsInfoProvider->GetThreatsByFilter(antimalware::ThreatFilter::Untreated, threatIDs)",
      result, "Can't obtain untreated threats ids");
}

// All or none, as a part must not pass for the whole.
result_t ThreatsNotificationLogic::FetchThreats(const Ids& ids,
                                                std::vector<product::ThreatInfo>& threats) {
  const result_t result = Guard([&] {
    const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(GetServiceLocator());
    return provider->GetThreatsByIDs(ids, threats);
  });
  if (!qon::QON_SUCCEEDED(result)) threats.clear();
  return qon::TraceFailedResult(
      Tracer(), kSource, 0, "m_threatsInfoProvider->GetThreatsByIDs(threatIDs, threats)", result);
}

result_t ThreatsNotificationLogic::OnThreatsChanged(
    const std::vector<product::ThreatChange>& changes) {
  result_t result = qon::sOk;
  const result_t handled = Guard([&] {
    m_changes.Add(changes);
    m_changes.DeliverAll([&](const std::vector<product::ThreatChange>& next) {
      {
        std::scoped_lock lock(Lock());
        m_groupStates.try_emplace(m_currentGroupId, ThreatState::kUntreated);
      }
      bool isChanged = false;
      Ids unknown;
      for (const product::ThreatChange& change : next) {
        isChanged |= HandleThreatChange(change, unknown, result);
      }
      if (!unknown.empty()) DropThoseGone(unknown);
      if (isChanged) NotifyLimiter();
    });
  });
  return qon::QON_SUCCEEDED(handled) ? result : handled;
}

bool ThreatsNotificationLogic::HandleThreatChange(const product::ThreatChange& change, Ids& unknown,
                                                  result_t& result) {
  const bool isEnded = change.status != 0;
  std::unique_lock lock(Lock());
  const std::size_t groupSize = m_threats.Group(m_currentGroupId).Count();
  if (m_newsWhileLoading) {
    (*m_newsWhileLoading)[change.threatId] =
        isEnded ? std::nullopt : std::optional(change.isProcessed);
  }
  lock.unlock();
  QON_TRACE(Tracer(), 700) << "Threat changed: 0x" << std::hex << change.threatId << ", status - 0x"
                           << change.status << ", old status - 0x" << change.oldStatus
                           << ", was: " << change.wasProcessed << ", is: " << change.isProcessed
                           << ", current group size: " << std::dec << groupSize;
  if (isEnded) {
    TellThreatChanged(change.threatId, ThreatState::kGone);
    lock.lock();
    return m_threats.Remove(change.threatId);
  }
  const bool isSame = change.isProcessed == change.wasProcessed;
  TellThreatChanged(change.threatId, !isSame && change.isProcessed ? ThreatState::kProcessing
                                                                   : ThreatState::kUntreated);
  return isSame ? Reload(change, unknown, result) : ChangeProcessing(change);
}

void ThreatsNotificationLogic::TellThreatChanged(std::uint64_t threatId, ThreatState state) {
  PostTask([=, this] { Tell(&IThreatsNotificationEvents::OnThreatChanged, threatId, state); });
}

// A user interface that hangs must not keep others from what the component does for them.
template <class Id>
void ThreatsNotificationLogic::Tell(result_t (IThreatsNotificationEvents::*event)(Id, ThreatState),
                                    Id id, ThreatState state) {
  TellAsync(GetListeners(), event, id, state);
}

bool ThreatsNotificationLogic::ChangeProcessing(const product::ThreatChange& change) {
  std::unique_lock lock(Lock());
  if (const ThreatRecord* known = m_threats.Find(change.threatId)) {
    ThreatRecord threat = *known;
    threat.isProcessing = change.isProcessed;
    m_threats.Set(threat);
    return true;
  }
  if (m_newsWhileLoading) return false;
  lock.unlock();
  qon::TraceFailedCheck(Tracer(), kSource, 0, "threat != sortedList.end()", false);
  QON_TRACE(Tracer(), 300) << "Unexpected threat - 0x" << std::hex << change.threatId
                           << "status - 0x" << change.status;
  return false;
}

bool ThreatsNotificationLogic::Reload(const product::ThreatChange& change, Ids& unknown,
                                      result_t& result) {
  std::vector<product::ThreatInfo> threats;
  const result_t fetched = FetchThreats({change.threatId}, threats);
  if (!qon::QON_SUCCEEDED(fetched)) {
    result = fetched;
    m_load.TakeLater();
  } else if (threats.empty()) {
    unknown.push_back(change.threatId);
  }
  std::scoped_lock lock(Lock());
  ThreatRecord threat{change.threatId, m_currentGroupId, kUnknownSeverity, change.isProcessed};
  if (!threats.empty()) {
    threat.severity = SeverityOf(threats.front());
  } else if (const ThreatRecord* known = m_threats.Find(change.threatId)) {
    // An untreated threat is never lost: what is known of it stays.
    threat.groupId = known->groupId;
    threat.severity = known->severity;
  }
  m_threats.Set(threat);
  return true;
}

// A threat may have ended before its discovery was told, and nobody would tell of its end.
void ThreatsNotificationLogic::DropThoseGone(const Ids& unknown) {
  Ids untreated;
  if (!qon::QON_SUCCEEDED(ListUntreated(untreated))) return m_load.TakeLater();
  std::sort(untreated.begin(), untreated.end());
  std::scoped_lock lock(Lock());
  for (const std::uint64_t id : unknown) {
    if (std::binary_search(untreated.begin(), untreated.end(), id)) continue;
    if (m_newsWhileLoading) (*m_newsWhileLoading)[id] = std::nullopt;
    Drop(id);
  }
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
    if (std::exchange(m_hasAdvancedDisinfectionFailed, hasFailed) == hasFailed) return;
  }
  NotifyLimiter();
}

result_t ThreatsNotificationLogic::OnActiveDisinfectionStarted() {
  {
    std::scoped_lock lock(Lock());
    m_isAdvancedDisinfectionStarted = true;
  }
  NotifyLimiter();
  return qon::sOk;
}

result_t ThreatsNotificationLogic::NotifyLimiter() {
  QON_TRACE(Tracer(), 800) << "Limiter with task name : " << m_name << " notified";
  const result_t result = m_limiter->Notify();
  qon::TraceFailedCheck(Tracer(), kSource, 0, "QON_SUCCEEDED(result) || result == qon::eCancelled",
                        qon::QON_SUCCEEDED(result) || result == qon::eCancelled);
  return result;
}

void ThreatsNotificationLogic::OnLimiterFired() {
  std::scoped_lock lock(Lock());
  if (m_needReboot) PublishThreatNotifications();
}

// The lock keeps the sets in their order. The details of the threats are fetched without it.
void ThreatsNotificationLogic::PublishThreatNotifications() {
  std::scoped_lock lock(Lock());
  UpdateGroupStates();
  TraceThreats();
  PostTask([this, snapshot = TakeSnapshot()] {
    const result_t result = Guard([&] {
      std::vector<ThreatNotification> notifications;
      const result_t made = m_notifications.Make(snapshot, notifications);
      PublishNotifications(*m_publisher, BlNotificationType::kThreats, notifications);
      return made;
    });
    if (!qon::QON_SUCCEEDED(result)) m_details.TakeLater();
  });
}

// Succeeds when the present threats can be shown with all that belongs to them.
result_t ThreatsNotificationLogic::AskForDetails() {
  std::unique_lock lock(Lock());
  const ThreatsSnapshot snapshot = TakeSnapshot();
  lock.unlock();
  for (const ThreatsSnapshot::Group& group : snapshot.groups) {
    std::vector<product::ThreatInfo> threats;
    const result_t fetched = FetchThreats(group.ids, threats);
    if (!qon::QON_SUCCEEDED(fetched)) return fetched;
  }
  NotifyLimiter();
  return qon::sOk;
}

void ThreatsNotificationLogic::UpdateGroupStates() {
  for (auto& [groupId, state] : m_groupStates) {
    const ThreatState present = m_threats.Group(groupId).State();
    if (std::exchange(state, present) == present) continue;
    PostTask([this, groupId = groupId, present] {
      Tell(&IThreatsNotificationEvents::OnGroupChanged, groupId, present);
    });
  }
}

ThreatsSnapshot ThreatsNotificationLogic::TakeSnapshot() const {
  ThreatsSnapshot snapshot{
      .isComplete = m_isLoaded,
      .needReboot = m_needReboot.value_or(false),
      .isRebootSeenTo = m_isAdvancedDisinfectionStarted && !m_hasAdvancedDisinfectionFailed};
  for (const auto& [id, threats] : m_threats.Groups()) {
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
    const auto state = m_groupStates.try_emplace(groupId, ThreatState::kUntreated).first;
    if (state->second == ThreatState::kProcessing) return qon::eAlreadyDone;
    if (ids.size() > maxCount) return qon::eInvalidState;
    ++m_currentGroupId;
    lock.unlock();
    return PostAction(std::move(ids), std::move(action), "threats_action_id(threatIDs)");
  });
}

result_t ThreatsNotificationLogic::PostAction(Ids ids, Action action, const char* expression) {
  Signals().OnThreatsDecided(ids);
  const auto order = std::make_shared<const Order>(std::move(action), expression);
  return PostTask([this, ids = std::move(ids), order] {
    if (qon::QON_SUCCEEDED(CarryOut(*order, ids))) return;
    {
      std::scoped_lock lock(Lock());
      for (const std::uint64_t id : ids) m_refusedOrders[id] = order;
    }
    m_repeatOrders.TakeLater();
  });
}

result_t ThreatsNotificationLogic::CarryOut(const Order& order, const Ids& ids) {
  const result_t result = TryThreeTimes([&] {
    return order.action(*qon::GetInterface<product::IThreatsOperations>(GetServiceLocator()), ids);
  });
  if (qon::QON_SUCCEEDED(result)) ForgetOrders(ids);
  return qon::TraceFailedResult(Tracer(), kSource, 0, order.expression, result);
}

void ThreatsNotificationLogic::ForgetOrders(const Ids& ids) {
  std::scoped_lock lock(Lock());
  for (const std::uint64_t id : ids) m_refusedOrders.erase(id);
}

// By the component's tasks, so that no order overtakes a newer one.
result_t ThreatsNotificationLogic::RepeatOrders() {
  std::scoped_lock lock(Lock());
  if (m_refusedOrders.empty()) return qon::sOk;
  PostTask([this] { RepeatRefusedOrders(); });
  return qon::eNotReady;
}

void ThreatsNotificationLogic::RepeatRefusedOrders() {
  std::map<OrderRef, Ids> orders;
  {
    std::scoped_lock lock(Lock());
    // Before they are loaded nobody can say which threats are left.
    std::erase_if(m_refusedOrders,
                  [&](const auto& entry) { return m_isLoaded && !m_threats.Find(entry.first); });
    for (const auto& [id, order] : m_refusedOrders) {
      const ThreatRecord* threat = m_threats.Find(id);
      if (!threat || !threat->isProcessing) orders[order].push_back(id);
    }
  }
  for (const auto& [order, ids] : orders) CarryOut(*order, ids);
}

}  // namespace bl::notification_center
