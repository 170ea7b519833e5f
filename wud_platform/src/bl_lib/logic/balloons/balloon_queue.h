// Keeps the balloons until the user interfaces take them, each from a queue of its own. What comes
// while there is no user interface, and what the last one has left, goes to the next one; what
// nobody has taken when another one goes, to those that are still there. After a start or a sleep
// of the machine nothing is shown for a while, unless a user interface appears.
#pragma once

#include <deque>
#include <map>

#include "platform/qon/system_uptime.h"
#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/ui_sessions.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class BalloonQueue final
    : public Logic<IBalloonQueue, IBalloonQueueLimit, IBalloonQueueClient,
                   EventsSubscriptionImpl<IBalloonQueueEventsSubscription>, IUiSessionEvents> {
 public:
  BalloonQueue(LogicEnvironment& environment, qon::objptr_t<IUiSessionsProvider> sessionsProvider);

  result_t FinalConstruct() override;

  void ShowBalloon(enNotification id, const qon::anyptr_t& payload,
                   const BalloonOptions& options = {}) override;
  result_t RemoveBalloonsByToastTag(const std::string& tag) override;
  Connection ConnectDecider(Decider decider) override;
  Connection ConnectMerger(Merger merger) override;
  bool DecideCanShowBalloon(enNotification id, const qon::anyptr_t& payload,
                            const std::optional<BalloonUiState>& state) override;
  Connection ConnectShownHandler(std::function<void(const BalloonData&)> handler) override;

  result_t SetCapacity(std::int32_t count) override;

  result_t PopBalloon(const BalloonUiState& state, BalloonData& balloon) override;
  result_t AddBalloon(const BalloonData& balloon) override;

  result_t OnUiSessionStarted(const UiSessionInfo& session) override;
  result_t OnUiSessionStopped(const UiSessionInfo& session) override;

 private:
  struct QueuedBalloon : BalloonData {
    explicit QueuedBalloon(BalloonData data) : BalloonData(std::move(data)) {}
    mutable std::atomic<bool> isTaken{false};  // by any user interface
  };
  using Balloon = std::shared_ptr<const QueuedBalloon>;  // may stand in several queues
  using Balloons = std::deque<Balloon>;                  // the oldest first
  struct ClientQueue {
    std::mutex lock;  // never held while the component's lock is taken
    Balloons balloons;
  };
  using ClientQueuePtr = std::shared_ptr<ClientQueue>;
  using UptimeQuery = result_t (system_services::ISystemUptime::*)(std::uint64_t&);

  std::optional<BalloonData> Create(enNotification id, const qon::anyptr_t& payload);
  bool ApplySettings(BalloonData& balloon);
  void Add(const BalloonData& balloon);
  bool Append(ClientQueue& queue, const Balloon& balloon);

  void AddClient(std::uint64_t guiId);
  ClientQueuePtr RemoveClient(std::uint64_t guiId);
  void LeaveToOthers(ClientQueue& former);
  static bool Contains(ClientQueue& queue, const Balloon& balloon);
  ClientQueuePtr FindClient(std::uint64_t guiId);
  std::vector<ClientQueuePtr> GetClientQueues();

  // With the lock of their queue held.
  bool MergeWithNewer(Balloons& balloons, std::size_t index);
  void ReduceToCapacity(Balloons& balloons);
  static Balloons::iterator FindMostDispensable(Balloons& balloons);

  Balloon FindCandidate(ClientQueue& queue, std::uint64_t guiId);
  std::optional<std::size_t> Remove(ClientQueue& queue, const Balloon& balloon);

  void OnStartup(bool);
  void OnPowerEvent(const tessel::cPowerEvent& event);
  std::optional<std::uint64_t> GetUptime(UptimeQuery query, const char* failure);
  void ScheduleBalloons(std::optional<std::uint64_t> uptime);
  void ShowBalloonsNow();
  void NotifyClients();

  const qon::objptr_t<IUiSessionsProvider> m_sessionsProvider;
  Signal<bool(const BalloonData&, const std::optional<BalloonUiState>&), AnyTrue> m_deciders;
  Signal<bool(BalloonData&, const BalloonData&), AnyTrue> m_mergers;
  Signal<void(const BalloonData&)> m_shownHandlers;
  std::atomic<bool> m_isReady{false};
  std::atomic<std::size_t> m_capacity{32};

  // Guarded by the component's lock.
  std::map<std::uint64_t, ClientQueuePtr> m_clients;
  ClientQueuePtr m_defaultQueue = std::make_shared<ClientQueue>();

  DelayedCall m_delay;  // ends first
};

}  // namespace bl
