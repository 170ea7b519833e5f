#include "threats_notification_logic.h"

#include "publish_notifications.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "logic\\notification_center\\threats_notification_logic";
constexpr std::uint32_t kPublishingInterval = 1000;  // milliseconds
constexpr std::uint32_t kLoadAgainIn = 60'000;       // milliseconds
constexpr std::size_t kBatchSize = 10'000;

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ThreatsNotificationLogic, IBlNotificationsPublisher, IProductStatesReader>(
        0x1E1072F3);

ThreatsNotificationLogic::ThreatsNotificationLogic(
    LogicEnvironment& environment, const qon::objptr_t<IBlNotificationsPublisher>& publisher,
    const qon::objptr_t<IProductStatesReader>& productStates)
    : PipelinedLogic(environment, "threats_notification"),
      m_publisher(publisher),
      m_productStates(productStates),
      m_notifications(GetServiceLocator(), Tracer()),
      m_nextLoad(GetServiceLocator(),
                 MakeTrackedHandler(&ThreatsNotificationLogic::OnStartupDelayed)) {
  QON_TRACE(Tracer(), 700) << "Start notification frequency limiter with duration: "
                           << kPublishingInterval << " and task name: " << m_name;
  m_limiter = CreateLimiter([this] { OnLimiterFired(); }, kPublishingInterval, m_name);
}

result_t ThreatsNotificationLogic::FinalConstruct() {
  Connect(Signals().OnStartupDelayed, &ThreatsNotificationLogic::OnStartupDelayed);
  Connect(Signals().OnProductStateChanged, &ThreatsNotificationLogic::OnProductStateChanged);
  qon::TraceFailedResult(Tracer(), kSource, 0, "SubscribeEvents(threats)",
                         SubscribeEvents<product::IThreatsEventsSource>(this));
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

// Until the threats are there nothing is published, and the user would believe that all is well.
// The host may ask for the delayed start again while they are loaded: one load serves both.
void ThreatsNotificationLogic::OnStartupDelayed() {
  {
    std::scoped_lock lock(Lock());
    if (m_newsWhileLoading) return;
    m_newsWhileLoading.emplace();
  }
  const result_t loaded = Guard([this] { LoadThreats(); });
  {
    std::scoped_lock lock(Lock());
    m_newsWhileLoading.reset();
  }
  if (!qon::QON_SUCCEEDED(loaded)) m_nextLoad.Start(kLoadAgainIn);
}

void ThreatsNotificationLogic::LoadThreats() {
  const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(GetServiceLocator());
  Ids ids;
  qon::RequireResult(Tracer(), kSource, 0,
                     "m_threatsInfoProvider->GetThreatsByFilter("
                     "antimalware::ThreatFilter::Untreated, threatIDs)",
                     provider->GetThreatsByFilter(product::ThreatFilter::kUntreated, ids),
                     "Can't obtain untreated threats ids");
  bool needReboot = false;
  bool isAnyProcessing = false;
  for (std::size_t begin = 0;; begin += kBatchSize) {
    const std::size_t end = std::min(begin + kBatchSize, ids.size());
    const Ids batch(ids.begin() + begin, ids.begin() + end);
    LoadBatch(batch, needReboot, isAnyProcessing);
    if (end == ids.size()) break;
    PublishThreatNotifications();
  }
  FinishLoad(ids.empty(), needReboot, isAnyProcessing);
}

void ThreatsNotificationLogic::LoadBatch(const Ids& ids, bool& needReboot, bool& isAnyProcessing) {
  std::vector<product::ThreatInfo> threats;
  const result_t fetched = FetchThreats(ids, threats);
  if (!qon::QON_SUCCEEDED(fetched)) {
    throw qon::ResultCodeException(kSource, 0, fetched, u"Can't obtain untreated threats by ids");
  }
  needReboot = false;
  m_productStates->IsItemPresent(state_item::kThreatsNeedReboot, needReboot);
  std::scoped_lock lock(Lock());
  for (const product::ThreatInfo& threat : threats) {
    const auto told = m_newsWhileLoading->find(threat.id);
    const auto isProcessing =
        told == m_newsWhileLoading->end() ? std::optional(threat.isProcessing) : told->second;
    if (!isProcessing) continue;
    if (!m_threats.Find(threat.id)) {
      m_threats.Set({threat.id, m_currentGroupId, SeverityOf(threat), *isProcessing});
    }
    isAnyProcessing |= m_threats.Find(threat.id)->isProcessing;
  }
}

void ThreatsNotificationLogic::FinishLoad(bool isEmpty, bool needReboot, bool isAnyProcessing) {
  std::scoped_lock lock(Lock());
  const ThreatState state = isAnyProcessing ? ThreatState::kProcessing : ThreatState::kUntreated;
  m_groupStates[m_currentGroupId] = isEmpty ? ThreatState::kGone : state;
  if (isAnyProcessing) ++m_currentGroupId;
  if (!m_needReboot) m_needReboot = needReboot;
  PublishThreatNotifications();
  QON_TRACE(Tracer(), 700) << "Threats notification logic is started up";
}

result_t ThreatsNotificationLogic::FetchThreats(const Ids& ids,
                                                std::vector<product::ThreatInfo>& threats) {
  const auto provider = qon::TryGetInterface<product::IThreatsInfoProvider>(GetServiceLocator());
  return qon::TraceFailedResult(
      Tracer(), kSource, 0, "m_threatsInfoProvider->GetThreatsByIDs(threatIDs, threats)",
      provider ? provider->GetThreatsByIDs(ids, threats) : qon::eNotReady);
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
      for (const product::ThreatChange& change : next) {
        isChanged |= HandleThreatChange(change, result);
      }
      if (isChanged) NotifyLimiter();
    });
  });
  return qon::QON_SUCCEEDED(handled) ? result : handled;
}

bool ThreatsNotificationLogic::HandleThreatChange(const product::ThreatChange& change,
                                                  result_t& result) {
  std::unique_lock lock(Lock());
  const std::size_t groupSize = m_threats.Group(m_currentGroupId).Count();
  lock.unlock();
  QON_TRACE(Tracer(), 700) << "Threat changed: 0x" << std::hex << change.threatId << ", status - 0x"
                           << change.status << ", old status - 0x" << change.oldStatus
                           << ", was: " << change.wasProcessed << ", is: " << change.isProcessed
                           << ", current group size: " << std::dec << groupSize;
  if (change.status != 0) {
    TellThreatChanged(change.threatId, ThreatState::kGone);
    lock.lock();
    if (m_newsWhileLoading) (*m_newsWhileLoading)[change.threatId] = std::nullopt;
    return m_threats.Remove(change.threatId);
  }
  const bool isSame = change.isProcessed == change.wasProcessed;
  TellThreatChanged(change.threatId, !isSame && change.isProcessed ? ThreatState::kProcessing
                                                                   : ThreatState::kUntreated);
  return isSame ? Reload(change, result) : ChangeProcessing(change);
}

void ThreatsNotificationLogic::TellThreatChanged(std::uint64_t threatId, ThreatState state) {
  PostTask([=, this] { Tell(&IThreatsNotificationEvents::OnThreatChanged, threatId, state); });
}

// A user interface that hangs must not keep others from what the component does for them.
template <class Id>
void ThreatsNotificationLogic::Tell(result_t (IThreatsNotificationEvents::*event)(Id, ThreatState),
                                    Id id, ThreatState state) {
  NotifySinksAsync([this](auto task) { FireAsync(std::move(task)); }, event, id, state);
}

bool ThreatsNotificationLogic::ChangeProcessing(const product::ThreatChange& change) {
  std::unique_lock lock(Lock());
  if (const ThreatRecord* known = m_threats.Find(change.threatId)) {
    ThreatRecord threat = *known;
    threat.isProcessing = change.isProcessed;
    m_threats.Set(threat);
    return true;
  }
  if (m_newsWhileLoading) {
    (*m_newsWhileLoading)[change.threatId] = change.isProcessed;
    return false;
  }
  lock.unlock();
  qon::TraceFailedCheck(Tracer(), kSource, 0, "threat != sortedList.end()", false);
  QON_TRACE(Tracer(), 300) << "Unexpected threat - 0x" << std::hex << change.threatId
                           << "status - 0x" << change.status;
  return false;
}

bool ThreatsNotificationLogic::Reload(const product::ThreatChange& change, result_t& result) {
  std::vector<product::ThreatInfo> threats;
  const result_t fetched = FetchThreats({change.threatId}, threats);
  std::scoped_lock lock(Lock());
  ThreatRecord threat{change.threatId, m_currentGroupId,
                      threats.empty() ? 0 : SeverityOf(threats.front()), change.isProcessed};
  if (!qon::QON_SUCCEEDED(fetched)) {
    // An untreated threat is never lost: what is known of it stays.
    result = fetched;
    if (const ThreatRecord* known = m_threats.Find(change.threatId)) {
      threat.groupId = known->groupId;
      threat.severity = known->severity;
    }
  }
  m_threats.Set(threat);
  return true;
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
      const std::vector<ThreatNotification> notifications = m_notifications.Make(snapshot);
      PublishNotifications(*m_publisher, BlNotificationType::kThreats, notifications);
    });
    // The user goes on to see the earlier set.
    if (!qon::QON_SUCCEEDED(result)) NotifyLimiter();
  });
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
  ThreatsSnapshot snapshot{.needReboot = m_needReboot,
                           .isAdvancedDisinfectionStarted = m_isAdvancedDisinfectionStarted};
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
  QON_TRACE(Tracer(), 700) << "Action: discard threats - 0x" << std::hex << groupId;
  return ActOnGroup(groupId, std::mem_fn(&product::IThreatsOperations::DiscardThreats));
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
                                              std::size_t maxCount) {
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
  return PostTask([this, ids = std::move(ids), action = std::move(action), expression] {
    const auto operations = qon::GetInterface<product::IThreatsOperations>(GetServiceLocator());
    qon::TraceFailedResult(Tracer(), kSource, 0, expression, action(*operations, ids));
  });
}

}  // namespace bl::notification_center
