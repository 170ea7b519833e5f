/*
 * Turns the product states, the update and rollback tasks, the type of the databases and their
 * time of grace into at most one notification. Startup asks for these facts and events refresh
 * them; both store them in m_facts under the lock and then call Update. Update waits for the
 * states and both task facts, lets DecideOnBases choose and posts the result for publishing.
 * DecideOnBases works on its argument alone, so it can be tried without the component. The two
 * user commands go straight to the updater and leave the facts alone.
 */
#include "bases_notification_logic.h"

#include <algorithm>

#include "platform/tessel/task_manager.h"
#include "publish_notifications.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

using namespace state_item;
using Id = BasesNotificationId;
using Action = BasesActionId;
using Actions = std::vector<BasesActionId>;

constexpr const char* kSource = "logic\\notification_center\\bases_notification_logic";

// Any of these makes a running update or rollback one of obsolete databases, and keeps
// BasesRelevant from being shown. A state that is added here is also watched for changes.
constexpr std::string_view kProblems[] = {kBasesVeryOldGrace, kBasesVeryOld,
                                          kBasesOldGrace,     kBasesOld,
                                          kBasesCorrupted,    kSomeBasesNeedUpdate};
// These lead to a new decision when they change, but they are not problems: with an unknown type,
// UpdateNeedReboot alone still gives BasesRelevant.
constexpr std::string_view kOtherWatchedStates[] = {kUpdateNeedReboot, kProductNeedRestart};

const Actions kUpdateActions = {Action::UpdateBases, Action::ShowUpdaterSettings};
const Actions kAgeActions = {Action::UpdateBases, Action::ShowUpdaterSettings,
                             Action::ShowUpdaterReports};
const Actions kReducedActions = {Action::UpdateBases, Action::ShowUpdaterSettings,
                                 Action::ShowUpdaterReports, Action::ShowKnowledgeBase};
const Actions kInProgressActions = {Action::StopUpdate, Action::ShowUpdaterReports};

BasesNotification Make(Id id, std::uint32_t severity, const Actions& actions = {}) {
  return {.actions = actions, .id = id, .severity = severity};
}

BasesNotification DecideOnUpdate(bool isReduced, bool hasProblem) {
  // For reduced databases a problem makes no difference: BasesOld during an update still gives the
  // plain BasesUpdateInProgress, as a hint.
  if (isReduced) return Make(Id::BasesUpdateInProgress, kHint, kInProgressActions);
  return hasProblem ? Make(Id::ObsoletteBasesUpdateInProgress, kHint, kInProgressActions)
                    : Make(Id::BasesUpdateInProgress, kInformation, kInProgressActions);
}

BasesNotification DecideOnRollback(bool hasProblem) {
  const Actions actions = {Action::ShowUpdaterReports};
  return hasProblem ? Make(Id::ObsoletteBasesRollbackInProgress, kCritical, actions)
                    : Make(Id::BasesRollbackInProgress, kInformation, actions);
}

// For full databases: the first state that is there counts.
std::optional<BasesNotification> DecideOnStates(const BasesFacts& facts) {
  // The order of the rows is their priority. With BasesOld and ProductNeedRestart both active, the
  // restart row comes first and BasesUpdatedAndRestartNeeded is returned.
  const struct {
    std::string_view state;
    BasesNotification notification;
  } rules[] = {
      {kBasesVeryOld, Make(Id::BasesVeryOld, kCritical, kAgeActions)},
      {kUpdateNeedReboot, Make(Id::BasesUpdatedAndRebootNeeded, kWarning, {Action::Reboot})},
      {kProductNeedRestart,
       Make(Id::BasesUpdatedAndRestartNeeded, kWarning, {Action::RestartApplication})},
      {kBasesOld, Make(Id::BasesOld, kWarning, kAgeActions)},
      {kBasesVeryOldGrace, Make(Id::BasesVeryOldGrace, kHint, kAgeActions)},
      {kBasesOldGrace, Make(Id::BasesOldGrace, kHint, kAgeActions)},
      {kSomeBasesNeedUpdate, Make(Id::SomeBasesNeedUpdate, kHint, kUpdateActions)},
  };
  for (const auto& rule : rules) {
    if (facts.activeStates->contains(rule.state)) return rule.notification;
  }
  return std::nullopt;
}

bool IsUpdate(const tessel::cProfileBase& task) { return task.type == tessel::task_type::kUpdater; }

}  // namespace

const LogicConstructor kConstructor =
    Constructs<BasesNotificationLogic, IBlNotificationsPublisher, IProductStates, IBasesInfo,
               IBasesState, IUpdaterControl>(0x5C4D9C59, Inside<IBasesNotificationActions>());

// The states and both task facts must be set, because they are dereferenced unchecked; Update sees
// to that. The type and the grace period may be missing. The order of the tests is the priority:
// update, rollback, corruption, reduced databases, other states, and last that all is well.
std::optional<BasesNotification> DecideOnBases(const BasesFacts& facts) {
  const auto isActive = [&](std::string_view state) { return facts.activeStates->contains(state); };
  const bool hasProblem = std::any_of(std::begin(kProblems), std::end(kProblems), isActive);
  if (*facts.isUpdating) return DecideOnUpdate(facts.isReduced.value_or(false), hasProblem);
  if (*facts.isRollingBack) return DecideOnRollback(hasProblem);
  if (isActive(kBasesCorrupted)) return Make(Id::BasesCorrupted, kCritical, kUpdateActions);
  // An unknown type is not taken for reduced, and an unknown grace period is taken for none.
  // Reduced databases without an answer on grace are therefore shown as critical BasesLimited.
  if (facts.isReduced.value_or(false)) {
    return facts.isInGracePeriod.value_or(false)
               ? Make(Id::BasesLimitedGrace, kHint, kReducedActions)
               : Make(Id::BasesLimited, kCritical, kReducedActions);
  }
  // The type is known here and is not reduced, so the databases are full. With an unknown type the
  // states are skipped.
  if (facts.isReduced) {
    if (auto notification = DecideOnStates(facts)) return notification;
  }
  // Reached with a problem when the type is unknown, as with BasesOld alone. Saying that all is
  // well would be wrong then, so nothing is shown.
  if (hasProblem) return std::nullopt;
  return Make(Id::BasesRelevant, kInformation);
}

BasesNotificationLogic::BasesNotificationLogic(
    LogicEnvironment& environment, const qon::objptr_t<IBlNotificationsPublisher>& publisher,
    const qon::objptr_t<IProductStates>& productStates, const qon::objptr_t<IBasesInfo>& basesInfo,
    const qon::objptr_t<IBasesState>& basesState, const qon::objptr_t<IUpdaterControl>& updater)
    : PipelinedLogic(environment, "bases_notification"),
      m_publisher(publisher),
      m_productStates(productStates),
      m_basesInfo(basesInfo),
      m_basesState(basesState),
      m_updater(updater) {}

result_t BasesNotificationLogic::FinalConstruct() {
  Connect(Signals().OnStartup, &BasesNotificationLogic::OnStartup);
  Connect(Signals().OnProductStateChanged, &BasesNotificationLogic::OnProductStateChanged);
  Connect(Signals().OnTaskStateChanged, &BasesNotificationLogic::OnTaskStateChanged);
  // Without one of these the rest is still worth to be told.
  qon::TraceFailedResult(Tracer(), kSource, 73, "SubscribeEvents(bases load)",
                         SubscribeEvents<IBasesInfoEventsSubscription>(this));
  qon::TraceFailedResult(Tracer(), kSource, 74, "SubscribeEvents(bases state)",
                         SubscribeEvents<IBasesStateEventsSubscription>(this));
  return qon::sOk;
}

result_t BasesNotificationLogic::RunBasesUpdate() {
  QON_TRACE(Tracer(), 700) << "Action: run bases update";
  return m_updater->StartUpdater(UpdateStartLevel::kUser);
}

result_t BasesNotificationLogic::StopBasesUpdate() {
  QON_TRACE(Tracer(), 700) << "Action: stop bases update";
  return m_updater->StopUpdater();
}

// What events have told in the meantime is newer than the answers. What they told before on the
// databases' type and time of grace is not.
void BasesNotificationLogic::OnStartup(bool) {
  {
    // The lock is held for the reset alone. The questions below are asked without it, so that an
    // event arriving during them can take it and store its fact.
    std::scoped_lock lock(Lock());
    m_facts.isReduced.reset();
    m_facts.isInGracePeriod.reset();
  }
  std::vector<std::string> states;
  m_productStates->GetItems(states);
  const std::optional<bool> isReduced = AskIsReduced();
  const std::optional<bool> isInGracePeriod = AskIsInGracePeriod();
  const bool isUpdating = AskIsRunning(tessel::profile::kUpdater);
  const bool isRollingBack = AskIsRunning(tessel::profile::kRollbackUpdate);

  std::scoped_lock lock(Lock());
  // An answer fills a gap and does not replace a fact. If the type was asked as reduced and an
  // event then reported full databases, isReduced is already false and stays so.
  if (!m_facts.activeStates) m_facts.activeStates.emplace(states.begin(), states.end());
  if (!m_facts.isUpdating) m_facts.isUpdating = isUpdating;
  if (!m_facts.isRollingBack) m_facts.isRollingBack = isRollingBack;
  if (!m_facts.isReduced) m_facts.isReduced = isReduced;
  if (!m_facts.isInGracePeriod) m_facts.isInGracePeriod = isInGracePeriod;
  QON_TRACE(Tracer(), 700) << "Bases notification logic is started up";
  Update();
}

std::optional<bool> BasesNotificationLogic::AskIsReduced() {
  product::BasesType type{};
  if (qon::QON_SUCCEEDED(m_basesInfo->GetBasesType(type))) {
    // A failed question gives an empty value instead of false, since false would mean full
    // databases and let the states decide.
    return type == product::BasesType::kReduced;
  }
  QON_TRACE(Tracer(), 700) << "Can't get bases type";
  return std::nullopt;
}

std::optional<bool> BasesNotificationLogic::AskIsInGracePeriod() {
  bool grace = false;
  if (qon::QON_SUCCEEDED(m_basesState->IsInGracePeriod(grace))) return grace;
  QON_TRACE(Tracer(), 700) << "Can't get bases grace period state";
  return std::nullopt;
}

// A task that cannot be asked after will tell when it runs. Until then old databases must be shown.
bool BasesNotificationLogic::AskIsRunning(std::string_view profile) {
  tessel::cProfileBase task;
  const result_t result =
      Environment().GetTM().GetProfileInfo(profile, task, tessel::ITaskManager::kWithoutSettings);
  qon::TraceFailedResult(Tracer(), kSource, 423, "GetProfileInfo", result);
  // The state is read after a success only, and a single bit of the mask is enough to count as
  // running.
  return qon::QON_SUCCEEDED(result) && (task.state & tessel::kTaskStateAlive);
}

void BasesNotificationLogic::OnProductStateChanged(const ProductStateChange& change) {
  // A state counts as changed when it came or went between the two sets.
  const auto hasChanged = [&](std::string_view state) {
    return change.current.contains(state) != change.previous.contains(state);
  };
  // Changes of other states end here, so they cause neither a trace nor a new publication.
  if (std::none_of(std::begin(kProblems), std::end(kProblems), hasChanged) &&
      std::none_of(std::begin(kOtherWatchedStates), std::end(kOtherWatchedStates), hasChanged)) {
    return;
  }
  TraceProductStates(Tracer(), change.current);
  std::scoped_lock lock(Lock());
  // Replaces the whole set, so states that have gone disappear from the facts too.
  m_facts.activeStates.emplace(change.current.begin(), change.current.end());
  Update();
}

void BasesNotificationLogic::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (!IsUpdate(task) && task.type != tessel::task_type::kRollbackUpdate) return;
  const bool isRunning = task.state & tessel::kTaskStateAlive;
  std::scoped_lock lock(Lock());
  // The conditional yields a reference to one of the two facts, and Learn writes into it. A
  // repeated report changes nothing and stops here.
  if (!Learn(IsUpdate(task) ? m_facts.isUpdating : m_facts.isRollingBack, isRunning)) return;
  QON_TRACE(Tracer(), 700) << task.type << " task state changed - task is "
                           << (isRunning ? "running" : "not running");
  Update();
}

result_t BasesNotificationLogic::OnBasesInfoChanged(const product::BasesInfo&,
                                                    product::BasesType type,
                                                    BasesInfoEventReason reason) {
  // Rejected databases are not in use, so their type must not replace the known one.
  if (reason == BasesInfoEventReason::kRejected) return qon::sOk;
  return Guard([&] {
    std::scoped_lock lock(Lock());
    if (Learn(m_facts.isReduced, type == product::BasesType::kReduced)) Update();
  });
}

result_t BasesNotificationLogic::OnGracePeriodChanged(bool grace) {
  return Guard([&] {
    std::scoped_lock lock(Lock());
    if (Learn(m_facts.isInGracePeriod, grace)) Update();
  });
}

bool BasesNotificationLogic::Learn(std::optional<bool>& fact, bool value) {
  // The old value is compared after the new one is stored. An empty fact differs from either
  // value: empty then false gives true, false then false gives false.
  return std::exchange(fact, value) != value;
}

// Called under the lock, so that the notifications are published in their order.
void BasesNotificationLogic::Update() {
  // Events may come before startup has filled the gaps. Their facts are kept, but nothing is
  // decided until these three are known.
  if (!m_facts.activeStates || !m_facts.isUpdating || !m_facts.isRollingBack) return;
  // Stays empty when nothing applies and is published all the same, so the publisher hears of that
  // as well.
  std::vector<BasesNotification> notifications;
  if (const auto notification = DecideOnBases(m_facts)) {
    QON_TRACE(Tracer(), 700) << "Current bases notification is " << ToString(notification->id);
    notifications.push_back(*notification);
  } else {
    QON_TRACE(Tracer(), 700) << "There is no bases notifications";
  }
  // The task owns its list and does not read m_facts, so later changes cannot alter what it
  // publishes. The publisher is called from the task and not under this lock.
  PostTask([this, notifications = std::move(notifications)] {
    PublishNotifications(*m_publisher, BlNotificationType::kBases, notifications);
  });
}

}  // namespace bl::notification_center
