/*
 * Puts each balloon into one queue per user interface and hands it out when that user interface
 * pops it. ShowBalloon and AddBalloon check the settings and append one shared object to the
 * queues; listeners then get a bare notice and fetch the balloon through PopBalloon, where
 * deciders may suppress it and shown handlers hear of it. Session events add and remove queues
 * under the component's lock, while the content of each queue has its own lock, taken after the
 * component's is released. Startup and power events steer m_isReady, without which nothing is
 * popped or announced as available.
 */
#include "balloon_queue.h"

#include <algorithm>

#include "common/notification_settings.h"
#include "platform/tessel/messages.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\balloon_queue";
constexpr std::uint64_t kSettlingTime = 900'000'000;  // 90 seconds in 100-nanosecond units

// A type of its own lets the trace print kAnyUserInterface as a word instead of a number.
struct GuiName {
  std::uint64_t guiId;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, GuiName gui) {
  return gui.guiId == kAnyUserInterface ? stream << "any" : stream << gui.guiId;
}

// "eNtfInfected:ScanFinishedBalloonData"
struct Name {
  const BalloonData& balloon;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, Name name) {
  const std::uint32_t id = name.balloon.notificationId;
  const std::string_view known = ToString(enNotification{id});
  if (!known.empty()) {
    stream << known;
  } else {
    // An id without a name is split: 0x30013 gives the name of 0x30000, its category, followed by
    // the low half 0x13.
    stream << "{" << ToString(enNotification{id & 0xFFFF0000}) << ":" << (id & 0xFFFF) << "}";
  }
  // A payload without a type adds no suffix.
  if (const auto* type = name.balloon.payload.Type()) stream << ":" << type->name;
  return stream;
}

struct Details {
  const BalloonData& balloon;
};
qon::TraceStream& operator<<(qon::TraceStream& stream, Details details) {
  static constexpr const char* kModes[] = {"Ghost", "Show", "ForceShow"};
  const BalloonData& balloon = details.balloon;
  stream << Name{balloon} << " (toast: ";
  if (!balloon.toastTag.empty()) stream << balloon.toastTag << ", ";
  stream << "ttl=" << balloon.ttl << ", ";
  const auto mode = static_cast<std::uint32_t>(balloon.displayMode);
  // The mode indexes kModes, so a value beyond its end is printed as a number instead of being
  // looked up.
  if (mode < std::size(kModes)) return stream << kModes[mode] << ")";
  return stream << "<unknown display mode> (" << mode << "))";
}

// The copy has a payload of its own.
BalloonData Copy(const BalloonData& balloon) {
  BalloonData copy = balloon;
  // Mergers write into the payload of the balloon they are given, and one queued balloon can stand
  // in several queues. With a shared payload such a change would show in all of them.
  copy.payload = qon::RecordRef(balloon.payload).Copy();
  return copy;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<BalloonQueue, IUiSessionsProvider>(
    0x84607B0F, Inside<IBalloonQueue, IBalloonQueueLimit>());

BalloonQueue::BalloonQueue(LogicEnvironment& environment,
                           qon::objptr_t<IUiSessionsProvider> sessionsProvider)
    : Logic(environment, "BalloonQueue"),
      m_sessionsProvider(std::move(sessionsProvider)),
      m_delay(GetServiceLocator(), MakeTrackedHandler(&BalloonQueue::ShowBalloonsNow)) {}

// Failing to subscribe throws, because without the session events the queues would not follow the
// user interfaces that come and go. m_isReady is still false here: OnStartup, a resume or a new
// session opens the queue later.
result_t BalloonQueue::FinalConstruct() {
  const result_t result = SubscribeEvents<IUiSessionEventsSubscription>(this);
  if (!qon::QON_SUCCEEDED(result)) {
    throw qon::ResultCodeException(kSource, 270, result,
                                   u"Can't subscribe on IUiSessionEventsSubscription");
  }
  Connect(Signals().OnStartup, &BalloonQueue::OnStartup);
  SubscribeMessage(tessel::kMachineEventsClass, tessel::kPowerEvent, &BalloonQueue::OnPowerEvent);
  return qon::sOk;
}

void BalloonQueue::ShowBalloon(enNotification id, const qon::anyptr_t& payload,
                               const BalloonOptions& options) {
  Guard([&] {
    std::optional<BalloonData> balloon = Create(id, payload);
    if (!balloon) return;
    // Assigns just the BalloonOptions part and leaves the fields that Create has filled in.
    static_cast<BalloonOptions&>(*balloon) = options;
    Add(*balloon);
  });
}

// Takes a balloon that is already filled in, so unlike Create it keeps the caller's guiId and
// category and sets only the sound flag. The answer is sOk also when the settings refuse the
// balloon.
result_t BalloonQueue::AddBalloon(const BalloonData& balloon) {
  Guard([&] {
    BalloonData copy = Copy(balloon);
    if (ApplySettings(copy)) Add(copy);
  });
  return qon::sOk;
}

// Splits the id into its halves: 0x10001 gives category 1 and number 1. Nothing comes back when
// there is no payload or when the settings refuse the notification.
std::optional<BalloonData> BalloonQueue::Create(enNotification id, const qon::anyptr_t& payload) {
  if (!payload) return std::nullopt;
  const std::uint32_t category = id >> 16;
  BalloonData balloon;
  balloon.guiId = kAnyUserInterface;
  balloon.notificationId = id;
  balloon.notificationNumber = static_cast<std::int16_t>(id);
  // A category above 4 is stored as 0. ApplySettings is not affected, as it takes the category
  // from the id again.
  balloon.category = category <= 4 ? category : 0;
  // The settings come first, so that a refused balloon costs no copy of its payload.
  if (!ApplySettings(balloon)) return std::nullopt;
  balloon.payload = qon::RecordRef(payload).Copy();
  return balloon;
}

// Gives the balloon its sound. False when the user does not want to see it.
bool BalloonQueue::ApplySettings(BalloonData& balloon) {
  const std::uint32_t id = balloon.notificationId;
  // Has to live until the end of the method, since settings, all and own refer to data reached
  // through it.
  const ProductSyncDataAccessor data(Environment().Core(), false);
  const tessel::cProductSettings& settings = data.GetData().GetStateData().Settings();
  const tessel::cNotificationSettings& all = settings.m_NotificationSettings;
  const tessel::cNotificationSettings* own = FindNotification(all, id >> 16, id & 0xFFFF);
  if (!own) {
    QON_TRACE(Tracer(), 300) << "Can't get notification settings";
    return false;
  }
  if (!own->m_bTray) {
    QON_TRACE(Tracer(), 700) << "Tray notification is turned off";
    return false;
  }
  // Sound needs both the general switch and the one of this notification.
  balloon.settingsFlag = settings.m_bSoundsEnabled && own->m_bSound;
  // The general tray switch can still refuse a balloon whose own switch is on.
  return all.m_bTray;
}

// All queues get the same object, not copies: isTaken set through one queue is seen through the
// others, and LeaveToOthers can recognise the balloon by its pointer.
void BalloonQueue::Add(const BalloonData& balloon) {
  const auto shared = std::make_shared<const QueuedBalloon>(balloon);
  bool isFirstOfAny = false;
  // The |= does not short-circuit, so Append runs for every queue even after one has answered
  // true.
  for (const ClientQueuePtr& queue : GetClientQueues()) isFirstOfAny |= Append(*queue, shared);
  // A notice goes out only when some queue was empty before; a user interface is expected to pop
  // until nothing is found. Before m_isReady is set the balloon just waits, and ShowBalloonsNow
  // gives the notice.
  if (m_isReady && isFirstOfAny) NotifyClients();
}

// Answers whether the balloon is the only one there.
bool BalloonQueue::Append(ClientQueue& queue, const Balloon& balloon) {
  std::scoped_lock lock(queue.lock);
  queue.balloons.push_back(balloon);
  // Taken before the reduction, so the trace may name one more than the capacity. A size of 1 is
  // never reduced, because the capacity is at least 1.
  const std::size_t size = queue.balloons.size();
  QON_TRACE(Tracer(), 700) << "Balloon " << Details{*balloon} << " for UI '"
                           << GuiName{balloon->guiId} << "' added to the queue,"
                           << " there are " << size << " balloons in the queue now.";
  ReduceToCapacity(queue.balloons);
  return size == 1;
}

// Goes through the whole queue merging what can be merged, and drops balloons only if that was not
// enough. With a capacity of 3 and a merger that joins 1 and 11, the queue 1, 2, 11, 3 becomes 2,
// merged 11, 3 and nothing is dropped.
void BalloonQueue::ReduceToCapacity(Balloons& balloons) {
  if (balloons.size() <= m_capacity) return;
  for (std::size_t index = 0; index < balloons.size();) {
    // Holds the balloon for the trace below, as a merge takes it out of the queue.
    const Balloon balloon = balloons[index];
    // After a merge the next balloon has moved to this index, so the index advances only when
    // nothing was merged.
    if (!MergeWithNewer(balloons, index)) {
      ++index;
      continue;
    }
    QON_TRACE(Tracer(), 700) << "Balloon " << Name{*balloon} << " was merged with newer one.";
  }
  if (balloons.size() <= m_capacity) {
    QON_TRACE(Tracer(), 700) << "Balloon merged on overflow";
  }
  while (balloons.size() > m_capacity) {
    const auto dispensable = FindMostDispensable(balloons);
    QON_TRACE(Tracer(), 500) << "Balloon " << Name{**dispensable} << " removed on overflow";
    balloons.erase(dispensable);
  }
}

// The oldest one of the notification that has the most: anybody in the network can cause many of
// one kind, and must not hide what else the user has to know.
BalloonQueue::Balloons::iterator BalloonQueue::FindMostDispensable(Balloons& balloons) {
  std::map<std::uint32_t, std::size_t> counts;
  for (const Balloon& balloon : balloons) ++counts[balloon->notificationId];
  // max_element gives the first of equal elements, and the oldest stands first. For one balloon of
  // kind A followed by three of kind B the first B goes; when all kinds differ, the front goes.
  return std::ranges::max_element(
      balloons, {}, [&](const Balloon& balloon) { return counts[balloon->notificationId]; });
}

// Removes a balloon for which a newer one stands as well. Who merged them may have changed that.
bool BalloonQueue::MergeWithNewer(Balloons& balloons, std::size_t index) {
  // Saves copying every newer balloon when nobody could merge them.
  if (m_mergers.IsEmpty()) return false;
  for (std::size_t newer = index + 1; newer < balloons.size(); ++newer) {
    // The merger works on a copy, since the queued balloon is const and may stand in other queues,
    // which keep it unmerged.
    BalloonData merged = Copy(*balloons[newer]);
    if (!m_mergers(merged, *balloons[index])) continue;
    // The merged balloon takes the place of the newer one. This has to come before the erase,
    // which shifts everything behind index by one and would make newer point past its balloon.
    balloons[newer] = std::make_shared<const QueuedBalloon>(std::move(merged));
    balloons.erase(balloons.begin() + index);
    return true;
  }
  return false;
}

// A capacity below 1 is refused, as ReduceToCapacity would then empty each queue, new balloons
// included. A smaller capacity takes effect at once on the balloons that already wait.
result_t BalloonQueue::SetCapacity(std::int32_t count) {
  if (count < 1) return qon::eInvalidArgument;
  return Guard([&] {
    m_capacity = count;
    for (const ClientQueuePtr& queue : GetClientQueues()) {
      std::scoped_lock lock(queue->lock);
      ReduceToCapacity(queue->balloons);
    }
  });
}

result_t BalloonQueue::RemoveBalloonsByToastTag(const std::string& tag) {
  return Guard([&] {
    for (const ClientQueuePtr& queue : GetClientQueues()) {
      std::scoped_lock lock(queue->lock);
      std::erase_if(queue->balloons, [&](const Balloon& b) { return b->toastTag == tag; });
    }
    QON_TRACE(Tracer(), 700) << "Removed balloons with toast tag '" << tag << "', notifying UI.";
    // Sent even if no queue held the tag: a balloon that was popped before is no longer here to be
    // found, but its user interface can still react.
    TellAsync(GetListeners(), &IBalloonQueueEvents::OnBalloonsRemoved, tag);
  });
}

// Deciders ask other components, which may be about to show a balloon: no lock is held meanwhile.
result_t BalloonQueue::PopBalloon(const BalloonUiState& state, BalloonData& balloon) {
  // The candidate stays in the queue while the deciders look at it and is removed afterwards. Each
  // round removes a balloon or finds it already gone, and the loop ends with the first one
  // delivered or with no candidate left.
  return Guard([&]() -> result_t {
    // The same answer as for an empty queue, so a user interface that pops early learns nothing of
    // what waits.
    if (!m_isReady) return qon::eNotFound;
    const ClientQueuePtr queue = FindClient(state.guiId);
    if (!queue) {
      QON_TRACE(Tracer(), 500) << "Unknown client. GUI id: " << state.guiId;
      return qon::eNotFound;
    }
    while (const Balloon candidate = FindCandidate(*queue, state.guiId)) {
      const bool isSuppressed = m_deciders(*candidate, state);
      const std::optional<std::size_t> left = Remove(*queue, candidate);
      if (!left) continue;  // taken back, or taken by another, in the meantime
      // Set for suppressed balloons too, so that LeaveToOthers does not pass on one that has
      // already been decided.
      candidate->isTaken = true;
      if (isSuppressed) {
        QON_TRACE(Tracer(), 700) << "Balloon " << Name{*candidate} << " is dropped by BL";
        continue;
      }
      // The caller gets a payload of its own, because the queued object may still stand in other
      // queues.
      balloon = Copy(*candidate);
      QON_TRACE(Tracer(), 700) << "UI#" << state.guiId << " pops balloon " << Details{*candidate}
                               << ", " << *left << " balloons left in the queue.";
      // Reached only for a balloon that is really handed out, and again without a queue lock, so a
      // handler may call back into this class.
      m_shownHandlers(*candidate);
      return qon::sOk;
    }
    QON_TRACE(Tracer(), 700) << "UI#" << state.guiId
                             << " pops balloon but no balloons for it has been found.";
    return qon::eNotFound;
  });
}

// The oldest balloon that is for this user interface. Those on the way to it are dropped.
BalloonQueue::Balloon BalloonQueue::FindCandidate(ClientQueue& queue, std::uint64_t guiId) {
  std::scoped_lock lock(queue.lock);
  while (!queue.balloons.empty()) {
    const Balloon oldest = queue.balloons.front();
    // The merged balloon may be for another user interface, so the loop starts again with the new
    // front before guiId is checked.
    if (MergeWithNewer(queue.balloons, 0)) {
      QON_TRACE(Tracer(), 700) << "Balloon " << Name{*oldest} << " is merged with newer";
      continue;
    }
    // The balloon is only looked at here; PopBalloon takes it out through Remove once the deciders
    // have answered.
    if (oldest->guiId == kAnyUserInterface || oldest->guiId == guiId) return oldest;
    QON_TRACE(Tracer(), 700) << "Balloon " << Name{*oldest} << " is dropped, it was for another UI#"
                             << oldest->guiId;
    // Add puts a balloon into every queue whatever its guiId, so dropping it here does not take it
    // from the queue of the one it is for.
    queue.balloons.pop_front();
  }
  return nullptr;
}

// Answers how many are left; nothing when it was not there any more.
std::optional<std::size_t> BalloonQueue::Remove(ClientQueue& queue, const Balloon& balloon) {
  std::scoped_lock lock(queue.lock);
  // Compares pointers, so an equal balloon that is another object stays. Zero removals tell
  // PopBalloon that its candidate has gone while the deciders ran.
  if (std::erase(queue.balloons, balloon) == 0) return std::nullopt;
  return queue.balloons.size();
}

Connection BalloonQueue::ConnectDecider(Decider decider) {
  return m_deciders.Connect(std::move(decider));
}
Connection BalloonQueue::ConnectMerger(Merger merger) {
  return m_mergers.Connect(std::move(merger));
}
Connection BalloonQueue::ConnectShownHandler(std::function<void(const BalloonData&)> handler) {
  return m_shownHandlers.Connect(std::move(handler));
}

// Runs the same settings check and deciders as a real balloon would meet, but queues nothing and
// tells no shown handler. An exception counts as a refusal.
bool BalloonQueue::DecideCanShowBalloon(enNotification id, const qon::anyptr_t& payload,
                                        const std::optional<BalloonUiState>& state) {
  try {
    const std::optional<BalloonData> balloon = Create(id, payload);
    return balloon && !m_deciders(*balloon, state);
  } catch (...) {
    qon::ManageException(Tracer(), 300, "bl::BalloonQueue::DecideCanShowBalloon: ");
    return false;
  }
}

// The sessions are asked under the lock, so that one which ends meanwhile is not added for good.
std::vector<BalloonQueue::ClientQueuePtr> BalloonQueue::GetClientQueues() {
  // Callers get shared pointers and lock the queues after this lock is released. A queue whose
  // user interface goes meanwhile stays alive until they are done with it.
  std::scoped_lock lock(Lock());
  // Only while no user interface is known is the provider asked, which finds sessions that no
  // start event has announced here.
  if (m_clients.empty()) {
    std::vector<UiSessionInfo> sessions;
    qon::CheckResult(m_sessionsProvider->GetSessions(sessions), kSource, 723);
    for (const UiSessionInfo& session : sessions) AddClient(session.sessionId);
  }
  // With nobody there the balloons gather in the default queue, which AddClient later gives to the
  // first user interface.
  if (m_clients.empty()) return {m_defaultQueue};
  std::vector<ClientQueuePtr> queues;
  for (const auto& [guiId, queue] : m_clients) queues.push_back(queue);
  return queues;
}

BalloonQueue::ClientQueuePtr BalloonQueue::FindClient(std::uint64_t guiId) {
  std::scoped_lock lock(Lock());
  const auto found = m_clients.find(guiId);
  return found == m_clients.end() ? nullptr : found->second;
}

// The first one gets what has waited for it.
void BalloonQueue::AddClient(std::uint64_t guiId) {
  auto queue = std::make_shared<ClientQueue>();
  // The swap leaves a new empty queue as the default, so m_defaultQueue is never null and the
  // first client gets the waiting balloons without copying.
  if (m_clients.empty()) std::swap(queue, m_defaultQueue);
  // A session that is already known keeps its queue, since emplace does not replace an existing
  // entry.
  m_clients.emplace(guiId, std::move(queue));
}

result_t BalloonQueue::OnUiSessionStarted(const UiSessionInfo& session) {
  return Guard([&] {
    {
      // The block releases the lock before ShowBalloonsNow, which takes it by itself in
      // GetClientQueues.
      std::scoped_lock lock(Lock());
      QON_TRACE(Tracer(), 700) << "Ui connected " << session.sessionId;
      AddClient(session.sessionId);
    }
    // A new user interface ends the settling time at once, as this sets m_isReady.
    ShowBalloonsNow();
  });
}

// After a crash the next user interface of the session may be there before the old one is reported
// gone: the queue is its own then.
result_t BalloonQueue::OnUiSessionStopped(const UiSessionInfo& session) {
  return Guard([&] {
    std::unique_lock lock(Lock());
    QON_TRACE(Tracer(), 700) << "Ui disconnected " << session.sessionId;
    std::vector<UiSessionInfo> present;
    m_sessionsProvider->GetSessions(present);
    // Only the session id is compared. If a new process already serves the session, its queue must
    // stay.
    if (std::ranges::find(present, session.sessionId, &UiSessionInfo::sessionId) != present.end()) {
      return;
    }
    const ClientQueuePtr former = RemoveClient(session.sessionId);
    // LeaveToOthers takes this lock again through GetClientQueues and also the locks of the
    // queues, so it must be released first.
    lock.unlock();
    if (former) LeaveToOthers(*former);
  });
}

// What the last one has not taken waits for the next: it may have died before it could show it.
// Answers the queue of one that leaves others behind.
BalloonQueue::ClientQueuePtr BalloonQueue::RemoveClient(std::uint64_t guiId) {
  const auto client = m_clients.extract(guiId);
  if (!client) return nullptr;
  if (!m_clients.empty()) return client.mapped();
  // Overwriting loses nothing: while there are clients, the default queue is the empty one that
  // AddClient left there.
  m_defaultQueue = client.mapped();
  return nullptr;
}

// They may have come after a balloon that nobody has shown yet.
void BalloonQueue::LeaveToOthers(ClientQueue& former) {
  // The balloons are gathered first and the lock of the former queue is released before others are
  // locked, so no two queue locks are held together.
  Balloons left;
  {
    std::scoped_lock lock(former.lock);
    std::ranges::copy_if(former.balloons, std::back_inserter(left),
                         [](const Balloon& balloon) { return !balloon->isTaken; });
  }
  for (const ClientQueuePtr& queue : GetClientQueues()) {
    for (const Balloon& balloon : left) {
      // Add has put most balloons into the other queues as well; without this check they would be
      // shown twice.
      if (!Contains(*queue, balloon)) Append(*queue, balloon);
    }
  }
  if (m_isReady && !left.empty()) NotifyClients();
}

bool BalloonQueue::Contains(ClientQueue& queue, const Balloon& balloon) {
  std::scoped_lock lock(queue.lock);
  return std::ranges::find(queue.balloons, balloon) != queue.balloons.end();
}

void BalloonQueue::OnStartup(bool) {
  ScheduleBalloons(GetUptime(&system_services::ISystemUptime::GetUptimeFromBoot,
                             "Failed to get uptime from boot"));
}

void BalloonQueue::OnPowerEvent(const tessel::cPowerEvent& event) {
  using enum tessel::PowerEvent;
  if (event.code == kSuspend || event.code == kStandbyBegins) {
    // A pending delay would otherwise set m_isReady again during the sleep. Balloons are still
    // queued in the meantime.
    m_delay.Cancel();
    m_isReady = false;
    QON_TRACE(Tracer(), 700) << "Entering power save mode";
  } else if (event.code == kResume || event.code == kStandbyEnds) {
    QON_TRACE(Tracer(), 700) << "Leave power save mode";
    ScheduleBalloons(GetUptime(&system_services::ISystemUptime::GetUptimeFromWakeup,
                               "Failed to get uptime from wakeup"));
  }
}

// The member pointer chooses between the time since boot and the time since wakeup. Any failure is
// traced and gives nullopt, which ScheduleBalloons treats as no time passed.
std::optional<std::uint64_t> BalloonQueue::GetUptime(UptimeQuery query, const char* failure) {
  qon::objptr_t<system_services::ISystemUptime> service;
  const result_t found = qon::TraceFailedResult(Tracer(), kSource, 560,
                                                "GetInterface(GetServiceLocator(), uptimeService)",
                                                qon::GetInterface(GetServiceLocator(), service),
                                                "Failed to get system_services::ISystemUptime");
  if (!qon::QON_SUCCEEDED(found)) return std::nullopt;
  std::uint64_t uptime = 0;
  const result_t answered =
      qon::TraceFailedResult(Tracer(), kSource, 565, "uptimeService->GetUptime(uptime)",
                             (service.Get()->*query)(uptime), failure);
  if (!qon::QON_SUCCEEDED(answered)) return std::nullopt;
  return uptime;
}

// Waits for what is left of the settling time. 30 seconds after boot 300,000,000 units have passed
// and 600,000,000 are left, which gives 60,000 milliseconds. An unknown uptime means the full 90
// seconds.
void BalloonQueue::ScheduleBalloons(std::optional<std::uint64_t> uptime) {
  m_delay.Cancel();
  const std::uint64_t passed = uptime.value_or(0);
  // Must precede the subtraction, which is unsigned and would wrap around for a longer uptime.
  if (passed >= kSettlingTime) return ShowBalloonsNow();
  const std::uint64_t delay = kSettlingTime - passed;
  QON_TRACE(Tracer(), 700) << "Set balloons delay schedule for "
                           << delay / qon::in_file_time::kSecond << " seconds";
  m_delay.Start(static_cast<std::uint32_t>(delay / qon::in_file_time::kMillisecond));
}

void BalloonQueue::ShowBalloonsNow() {
  QON_TRACE(Tracer(), 700) << "Show balloons event received";
  // Set before the queues are looked at. A balloon added at the same time is then either seen
  // below or finds the flag set and gives the notice itself; the other way round it could be
  // missed by both.
  m_isReady = true;
  const std::vector<ClientQueuePtr> queues = GetClientQueues();
  const bool isAnyWaiting = std::any_of(queues.begin(), queues.end(), [](const auto& queue) {
    std::scoped_lock lock(queue->lock);
    return !queue->balloons.empty();
  });
  if (isAnyWaiting) return NotifyClients();
  QON_TRACE(Tracer(), 700) << "Balloon queue is empty, don't need to notify";
}

// Without waiting for them: who shows a balloon may hold a lock that the popping of it needs.
void BalloonQueue::NotifyClients() {
  QON_TRACE(Tracer(), 700) << "Balloon queue is not empty, notifying UI.";
  // The notice names no queue, so it also reaches user interfaces with nothing to pop; they get
  // eNotFound.
  TellAsync(GetListeners(), &IBalloonQueueEvents::OnBalloonsAvailable);
}

}  // namespace bl
