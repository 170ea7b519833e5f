/*
 * Drives components through fake hosts and checks what they hear, how long they live and what they
 * repeat. Small components stand on the base: some take signals, messages or sink events, others
 * throw or open up protected functions. A test typically builds a host, makes a component on its
 * environment, fires something at it and reads a counter or the trace. Lifetime is observed from
 * outside, by a flag set in a destructor, the module's object count, or the use count of a shared
 * pointer that the component's callback holds. Repetitions run on a stopped clock that the test
 * advances, and the last two tests race real threads.
 */
#include "wud_platform/bl/logic_base.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/testing/event_source.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/thread_pool.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr std::uint32_t kSessionClass = 0x5E550001;

// Travels with a message. A handler that takes a reference to it is called only if the message
// really carries such a record.
struct SessionChanged {
  static constexpr qon::SerialId serid = 0x0E570011;
  bool locked = false;
  QON_FIELDS(SessionChanged, locked)
};
QON_RECORD(SessionChanged)

struct IStationState : qon::IObject {
  // The ids of the two interfaces must differ, since a query tells them apart by nothing else.
  static constexpr qon::InterfaceId iid = 0x50;
  virtual result_t IsLocked(bool& locked) { return qon::eNotImplemented; }
};
struct IGuiCounter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x51;
  virtual int CountGuis() { return 0; }
};

// All that a component writes: what it answers, what it listens to, what it does then.
class StationLocked final : public Logic<IStationState, IGuiCounter> {
 public:
  // The members below are initialised before this body runs, so a signal that arrives right after
  // Connect already finds them whole.
  explicit StationLocked(LogicEnvironment& environment) : Logic(environment, "StationLocked") {
    Connect(Signals().OnGuiReady, &StationLocked::OnGuiReady);
    SubscribeMessage(kSessionClass, 7, &StationLocked::OnSessionChanged);
  }

  result_t IsLocked(bool& locked) override {
    locked = m_locked;
    return qon::sOk;
  }
  int CountGuis() override { return m_guis; }

 private:
  void OnGuiReady(std::uint32_t) { ++m_guis; }
  void OnSessionChanged(const SessionChanged& change) { m_locked = change.locked; }

  // Handlers run on whichever thread fires the event and take no lock here, so both values are
  // atomic. One of the thread tests fires OnGuiReady from four threads at once.
  std::atomic<bool> m_locked{false};
  std::atomic<int> m_guis{0};
};

TEST(Logic, HearsSignalsAndMessages) {
  TestEnvironment host;
  const auto station = MakeLogic<StationLocked>(host.Environment());
  host.signals->OnGuiReady(1);
  EXPECT_EQ(station->CountGuis(), 1);

  bool locked = false;
  SessionChanged change;
  change.locked = true;
  host.tessel.Send(kSessionClass, 8, qon::RecordRef(change));  // another message
  host.tessel.Send(kSessionClass, 7);                          // without its record
  // The record sent with id 8 said locked, so false here shows that the wrong id was filtered out,
  // and that id 7 without its record did not reach the handler either.
  station->IsLocked(locked);
  EXPECT_FALSE(locked);
  host.tessel.Send(kSessionClass, 7, qon::RecordRef(change));
  station->IsLocked(locked);
  EXPECT_TRUE(locked);
}

TEST(Logic, AnswersItsInterfaces) {
  TestEnvironment host;
  const auto station = MakeLogic<StationLocked>(host.Environment());
  const auto counter = qon::query_interface_cast<IGuiCounter>(station.Get());
  // Goes from the second interface back to the first and must arrive at the same object, whichever
  // interface the question starts from.
  EXPECT_EQ(qon::query_interface_cast<IStationState>(counter).Get(), station.Get());
  // Starts with a value that is not null, so that a refused query which wrote to the out pointer
  // would be noticed.
  void* untouched = &host;
  EXPECT_EQ(station->QueryInterface(0x12345678, &untouched), qon::eNoInterface);
  EXPECT_EQ(untouched, &host);
}

// Shows its protected parts, and when it ends.
class Bare final : public Logic<> {
 public:
  explicit Bare(LogicEnvironment& environment, bool* ended = nullptr, const char* name = "Bare")
      : Logic(environment, name), m_ended(ended) {}
  // The flag is set when the object is really destroyed, not when it is disconnected. It has to
  // outlive the component.
  ~Bare() override {
    if (m_ended) *m_ended = true;
  }
  using LogicBase::AddCleanupAction;
  using LogicBase::Connect;
  using LogicBase::FireAsync;
  using LogicBase::GetTrackingPtr;
  using LogicBase::IsSubscribed;
  using LogicBase::RetryUntilDone;
  using LogicBase::SubscribeEvents;
  using LogicBase::Tracer;
  using LogicBase::UnsubscribeEvents;

 private:
  bool* const m_ended;
};

// The count starts at 1 for the creator. AddRef makes 2, and the internal reference makes 3 in
// total. Two outside releases leave 1 and then 0 outside references, while one internal reference
// remains. Only its release destroys the object.
TEST(LogicBase, CountsOutsideReferencesApart) {
  TestEnvironment host;
  bool ended = false;
  auto* logic = new Bare(host.Environment(), &ended);
  EXPECT_EQ(logic->AddRef(), 2u);
  EXPECT_EQ(logic->AddRefInternal(), 3u);
  EXPECT_EQ(logic->Release(), 1u);
  EXPECT_EQ(logic->Release(), 0u);
  EXPECT_FALSE(ended);  // the internal reference holds it
  EXPECT_EQ(logic->ReleaseInternal(), 0u);
  EXPECT_TRUE(ended);
}

// There are two separate moments: subscriptions end with the last outside reference, clean-up
// actions run with the last reference of any kind. The locked tracking pointer keeps the two
// apart, so that the order can be checked between them.
TEST(LogicBase, IsDisconnectedWithItsLastOutsideReferenceAndLivesOnForItsCallbacks) {
  TestEnvironment host;
  bool ended = false;
  std::vector<std::string> order;
  auto logic = MakeLogic<Bare>(host.Environment(), &ended);
  logic->SubscribeEvents([] { return qon::sOk; },
                         [&] {
                           order.push_back("unsubscribed");
                           return qon::sOk;
                         },
                         0x51);
  logic->AddCleanupAction([&]() -> result_t {
    order.push_back("clean-up");
    // An exception from one action must neither leave the release nor keep the later actions from
    // running.
    throw std::runtime_error("does not stop the next");
  });
  logic->AddCleanupAction([&] {
    order.push_back("second clean-up");
    return qon::sOk;
  });
  const auto tracked = logic->GetTrackingPtr();
  auto callback = tracked.lock();
  EXPECT_TRUE(callback);
  logic = nullptr;
  EXPECT_TRUE(tracked.lock());  // the callback that runs still holds it
  EXPECT_THAT(order, ElementsAre("unsubscribed"));
  EXPECT_FALSE(ended);
  callback.reset();
  EXPECT_TRUE(ended);
  EXPECT_THAT(order, ElementsAre("unsubscribed", "clean-up", "second clean-up"));
}

TEST(LogicBase, TakesNoSubscriptionAlongIntoItsEnd) {
  TestEnvironment host;
  auto logic = MakeLogic<Bare>(host.Environment());
  // The raw pointer stays usable after the outside reference has gone only because the callback
  // below holds an internal one.
  Bare* const self = logic.Get();
  const auto callback = logic->GetTrackingPtr().lock();
  logic = nullptr;
  int subscribed = 0;
  // The component is already disconnected. The subscription is made and taken back at once, so the
  // counter goes to 1 and returns to 0, and the caller gets a failure instead of a cookie.
  EXPECT_EQ(self->SubscribeEvents([&] { return ++subscribed, qon::sOk; },
                                  [&] { return --subscribed, qon::sOk; }, 0x51),
            qon::eInvalidState);
  EXPECT_EQ(subscribed, 0);
}

TEST(LogicBase, EndsOnceWhoeverTakesAReferenceMeanwhile) {
  TestEnvironment host;
  int ends = 0;
  auto logic = MakeLogic<Bare>(host.Environment());
  // While the component ends, its count is already 0. This reference raises it and drops it to 0
  // again, which must not start the end a second time: that would run the action again and destroy
  // the object twice.
  logic->AddCleanupAction([&ends, self = logic.Get()] {
    qon::objptr_t<Bare> reference(self);
    return ++ends, qon::sOk;
  });
  logic = nullptr;
  EXPECT_EQ(ends, 1);
}

TEST(LogicBase, KeepsEventSubscriptionsByCookie) {
  TestEnvironment host;
  const auto logic = MakeLogic<Bare>(host.Environment());
  const auto works = [] { return qon::sOk; };
  const auto fails = [] { return qon::eNotFound; };
  int first, second;
  EXPECT_EQ(logic->SubscribeEvents(works, works, 0x51, &first), qon::sOk);
  EXPECT_EQ(logic->SubscribeEvents(works, fails, 0x52, &second), qon::sOk);
  EXPECT_EQ(first, 0);
  EXPECT_EQ(second, 1);
  // A failing unsubscribe action still removes the entry and resets the cookie. The caller learns
  // of the failure but has nothing left to undo.
  EXPECT_EQ(logic->UnsubscribeEvents(second), qon::eNotFound);  // the action's own failure
  EXPECT_EQ(second, -1);
  EXPECT_FALSE(logic->IsSubscribed(0x52));
  EXPECT_EQ(logic->SubscribeEvents(works, works, 0x54, &second), qon::sOk);
  // Cookie 1 became free above, so it is given out again, while 0 is still taken.
  EXPECT_EQ(second, 1);
}

TEST(LogicBase, SubscribesToASourceThatComesLate) {
  TestEnvironment host;
  const auto logic = MakeLogic<Bare>(host.Environment());
  result_t answer = qon::eNotFound;
  // The cookie starts at 5, so that the -1 checked below must have been written by the failed
  // call.
  int subscriptions = 0, refused = 5;
  const auto subscribe = [&] { return ++subscriptions, answer; };
  EXPECT_EQ(logic->SubscribeEvents(
                subscribe, [] { return qon::sOk; }, 0x53, &refused),
            qon::eNotFound);
  EXPECT_EQ(refused, -1);
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("bl\t[Bare]\tFailed to subscribe events 0x00000053, error = 0x8000004c"));
  EXPECT_FALSE(logic->IsSubscribed(0x53));

  // Each signal brings one more try as long as the source refuses: the first call and five signals
  // make 6.
  for (int i = 0; i < 5; ++i) host.Environment().Signals().OnStartupDelayed();
  EXPECT_EQ(subscriptions, 6);

  answer = qon::sOk;
  // The first of these signals succeeds and makes 7. The second finds the repetition finished and
  // asks no more.
  for (int i = 0; i < 2; ++i) host.Environment().Signals().OnStartupDelayed();
  EXPECT_TRUE(logic->IsSubscribed(0x53));
  EXPECT_EQ(subscriptions, 7);
}

TEST(LogicBase, GoesOnAskingASourceThatComesDaysLater) {
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto logic = MakeLogic<Bare>(host.Environment());
  bool isThere = false;
  int missed = 0;
  const auto subscribe = [&]() -> result_t {
    if (!isThere) throw std::runtime_error("not loaded");
    return qon::sOk;
  };
  // The late-success callback fails once as well. It has to be repeated by itself, without
  // subscribing anew.
  const auto catchUp = [&] {
    if (++missed == 1) throw std::runtime_error("not ready yet");
  };
  logic->SubscribeEvents(
      subscribe, [] { return qon::sOk; }, 0x53, nullptr, 0, catchUp);
  host.Environment().Signals().OnStartupDelayed();
  host.tracer->Clear();
  // This is a day in milliseconds. The source is asked again all the while, but the further
  // failures leave no records, so that a source that never comes does not fill the trace.
  clock.Advance(86'400'000);
  EXPECT_EQ(host.tracer->Text(), "");
  isThere = true;
  // Tries are at most 600,000 apart by now, so one such step is sure to contain one. The next step
  // does the same for the callback that failed.
  clock.Advance(600'000);
  EXPECT_TRUE(logic->IsSubscribed(0x53));
  clock.Advance(600'000);
  EXPECT_EQ(missed, 2);
}

TEST(LogicBase, StaysForASourceThatWillNotLetGo) {
  TestEnvironment host;
  const int before = qon::g_objectCount;
  // For each answer to the unsubscribe action, tells whether the component must stay alive. With
  // eLocked the source may still hold the sink, so destroying the object would leave it a dangling
  // pointer. The other answers let the component go after a single question.
  for (const auto& [answer, stays] : {std::pair(qon::eLocked, true),
                                      {qon::eNotFound, false},
                                      {qon::Code(0x80020012), false},
                                      {qon::sFalse, false}}) {
    int asked = 0;
    auto logic = MakeLogic<Bare>(host.Environment());
    logic->SubscribeEvents([] { return qon::sOk; }, [&] { return ++asked, answer; }, 0x53);
    Bare* const self = logic.Get();
    logic = nullptr;
    EXPECT_EQ(qon::g_objectCount > before, stays) << answer;
    EXPECT_EQ(asked, stays ? 3 : 1);
    // Gives back the reference that was kept for the source. Otherwise the object would remain and
    // upset the count in the next round.
    if (stays) self->ReleaseInternal();
  }
}

TEST(LogicBase, TracesUnderItsNameOrTheTagThatTheNameBrings) {
  TestEnvironment host;
  const struct {
    const char* name;
    const char* record;
  } cases[] = {{"ThreadPool", "bl\t[ThreadPool]\tx"},
               {"kelmo\tshortcut", "kelmo\t[shortcut]\tx"},
               {"", "x"},
               {nullptr, "x"}};
  for (const auto& [name, record] : cases) {
    // Cleared before the component is made, so that the first line read below belongs to this
    // case.
    host.tracer->Clear();
    const auto logic = MakeLogic<Bare>(host.Environment(), nullptr, name);
    QON_TRACE(logic->Tracer(), 700) << "x";
    EXPECT_EQ(host.tracer->Lines().at(0).text, record);
  }
}

// Deriving from IEvents makes this an interface that a component hears: references taken through
// it count as internal ones, and SubscribeEvents accepts it as a sink.
struct IAlarmEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x0E5700F1;
  virtual result_t OnAlarm() { return qon::eNotImplemented; }
};
struct IAlarmEventsSubscription : IEventsSubscription<IAlarmEvents> {
  static constexpr qon::InterfaceId iid = 0x0E5700F2;
};

struct Alarm final : qon::Object<EventsSubscriptionImpl<IAlarmEventsSubscription>> {
  void Ring() { NotifySinks(&IAlarmEvents::OnAlarm); }
};

// Hears one interface and offers another, so that both kinds of reference meet in one object.
class AlarmListener final : public Logic<IAlarmEvents, IGuiCounter> {
 public:
  AlarmListener(LogicEnvironment& environment, std::function<void()> onAlarm)
      : Logic(environment, "AlarmListener"), m_onAlarm(std::move(onAlarm)) {}
  result_t OnAlarm() override { return m_onAlarm(), qon::sOk; }
  using LogicBase::SubscribeEvents;

 private:
  const std::function<void()> m_onAlarm;
};

TEST(Logic, IsNotOwnedByThoseWhoTellItEvents) {
  TestEnvironment host;
  using Source = fake::EventSource<IAlarmEventsSubscription, IAlarmEvents>;
  const auto alarm = qon::MakeObject<Source>();
  host.Register<IAlarmEventsSubscription>(alarm);
  // The listener's callback holds a copy of this pointer. A use count of 1 at the end therefore
  // proves that the callback, and with it the component, has been destroyed.
  const auto alarms = std::make_shared<int>(0);
  qon::objptr_t<AlarmListener> listener;
  listener = MakeLogic<AlarmListener>(host.Environment(), [&, alarms] {
    ++*alarms;
    // Drops the last outside reference from inside the component's own handler. The object, and
    // this lambda within it, must survive until the handler returns, which the reference held by
    // the teller ensures.
    listener = nullptr;
    EXPECT_EQ(alarm->CountSinks(), 0u);  // disconnected already, although it is still being told
  });
  EXPECT_EQ(listener->SubscribeEvents<IAlarmEventsSubscription>(listener.Get()), qon::sOk);
  EXPECT_EQ(alarm->CountSinks(), 1u);
  alarm->Fire(&IAlarmEvents::OnAlarm);
  EXPECT_EQ(*alarms, 1);
  EXPECT_EQ(alarms.use_count(), 1);  // the component is gone
}

TEST(Logic, NeedsNotUnsubscribeFromTheModulesOwnEvents) {
  TestEnvironment host;
  const auto alarm = qon::MakeObject<Alarm>();
  const auto alarms = std::make_shared<int>(0);
  auto listener = MakeLogic<AlarmListener>(host.Environment(), [alarms] { ++*alarms; });
  // Subscribes directly, not through SubscribeEvents, so the component keeps no entry to undo at
  // its end. Alarm must notice by itself that the listener has gone.
  alarm->Subscribe(listener.Get());
  alarm->Ring();
  listener = nullptr;
  EXPECT_EQ(alarms.use_count(), 1);  // the component is gone
  alarm->Ring();
  EXPECT_EQ(*alarms, 1);
}

TEST(Logic, GivesNothingElseByWayOfWhatItHears) {
  TestEnvironment host;
  const auto listener = MakeLogic<AlarmListener>(host.Environment(), [] {});
  const auto sink = qon::query_interface_cast<IAlarmEvents>(listener.Get());
  EXPECT_EQ(sink.Get(), listener.Get());
  void* untouched = &host;
  // Even the sink's own id and that of IObject are refused. Otherwise a source could turn its
  // internal reference into an outside one and so become an owner.
  for (const qon::InterfaceId id : {qon::IObject::iid, IAlarmEvents::iid, IGuiCounter::iid}) {
    EXPECT_EQ(sink->QueryInterface(id, &untouched), qon::eUnexpected);
  }
  EXPECT_EQ(untouched, &host);
}

// Whatever it hears, it fails.
class Thrower final : public Logic<IAlarmEvents> {
 public:
  explicit Thrower(LogicEnvironment& environment) : Logic(environment, "Thrower") {
    Connect(Signals().OnGuiReady, &Thrower::OnGuiReady);
    // This handler never touches the component, yet its failure must still be traced under the
    // component's name, which comes from the tracking pointer given to Connect.
    AddConnection(Signals().OnStop.Connect(GetTrackingPtr(), [] { Fail("stop"); }));
    SubscribeMessage(kSessionClass, 7, &Thrower::OnMessage);
  }
  // Fail throws, so the value after the comma is never returned.
  result_t OnAlarm() override { return Fail("alarm"), qon::sOk; }
  std::function<void()> MakeCallback() { return MakeTrackedHandler(&Thrower::OnTimer); }

 private:
  static void Fail(const char* event) { throw std::runtime_error(event); }
  void OnGuiReady(std::uint32_t) { Fail("interface"); }
  void OnMessage() { Fail("message"); }
  void OnTimer() { Fail("timer"); }
};

// Takes five ways into a component: signal, plain connection, message, sink and tracked callback.
// On each one the exception must stop before the caller and leave one record, in the order of
// firing.
TEST(Logic, FailsUnderItsOwnName) {
  TestEnvironment host;
  const auto alarm = qon::MakeObject<Alarm>();
  const auto thrower = MakeLogic<Thrower>(host.Environment());
  alarm->Subscribe(thrower.Get());
  host.tracer->Clear();
  host.signals->OnGuiReady(1);
  host.signals->OnStop();
  host.tessel.Send(kSessionClass, 7);
  alarm->Ring();
  thrower->MakeCallback()();
  std::string expected;
  for (const char* event : {"interface", "stop", "message", "alarm", "timer"}) {
    expected += std::string("300 bl\t[Thrower]\tEvent handler failed: ") + event + "\n";
  }
  EXPECT_EQ(host.tracer->Text(), expected);
}

// Its constructor fails after it has subscribed.
class HalfBuilt final : public Logic<> {
 public:
  // When a constructor throws, C++ does not run the destructor of that class but does run those of
  // its finished bases. The connection made here must therefore be ended by the base.
  explicit HalfBuilt(LogicEnvironment& environment) : Logic(environment, "HalfBuilt") {
    Connect(Signals().OnStop, &HalfBuilt::OnStop);
    throw std::runtime_error("no disk");
  }

 private:
  void OnStop() { ADD_FAILURE() << "called without being built"; }
};

TEST(LogicBase, IsDisconnectedWhenItsConstructionFails) {
  TestEnvironment host;
  const int before = qon::g_objectCount;
  EXPECT_THROW(MakeLogic<HalfBuilt>(host.Environment()), std::runtime_error);
  host.signals->OnStop();
  EXPECT_EQ(qon::g_objectCount, before);
}

TEST(LogicBase, LosesNoWorkForWhichItGetsNoThread) {
  struct BusyPool final : qon::Object<IThreadPool> {
    result_t RunAsync(qon::ITask* task, std::uint32_t) override {
      // Runs the task on the calling thread, so that the test needs no waiting.
      return isBusy ? qon::eOutOfMemory : task->Run();
    }
    bool isBusy = true;
  };
  fake::StoppedClock clock;
  TestCore core;
  const auto pool = core.Provide<IThreadPool>(qon::MakeObject<BusyPool>());
  const auto logic = MakeLogic<Bare>(core.Environment());
  int runs = 0;
  logic->FireAsync([&] { ++runs; });
  clock.Advance(3'600'000);
  pool->isBusy = false;
  clock.Advance(3'600'000);
  // Exactly 1: the refused task was kept and tried again, and the repetition ended once the pool
  // had taken it.
  EXPECT_EQ(runs, 1);
}

// A guard that cannot start is restarted after each update, for weeks.
TEST(LogicBase, RepeatsOneStepForEachThingHoweverOftenItIsTaken) {
  class Restarts final : public Logic<> {
   public:
    explicit Restarts(LogicEnvironment& environment) : Logic(environment, "Restarts") {}
    void Restart(const std::string& guard, int update) {
      // Both guards come through this one place, so only the name keeps their repetitions apart.
      // The captured update shows which of the steps is the one being repeated.
      RetryUntilDone(guard,
                     [this, guard, update] { return tries[guard].push_back(update), answer; });
    }
    // Has no thing, so the place alone identifies the step.
    void Look() { RetryUntilDone(&Restarts::Count); }
    result_t Count() { return ++looks, answer; }

    result_t answer = qon::eLocked;
    std::map<std::string, std::vector<int>> tries;
    int looks = 0;
  };
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto restarts = MakeLogic<Restarts>(host.Environment());
  for (int update = 1; update <= 500; ++update) {
    restarts->Restart("mail", update);
    restarts->Restart("web", update);
    restarts->Look();
    clock.Advance(1);
  }
  clock.Advance(3'600'000);  // until the longest interval, which all have now
  restarts->tries.clear();
  restarts->looks = 0;
  // Six of the longest intervals give six tries for each step. Had every call left a repetition of
  // its own, there would be 500 times as many. The value 500 shows that the newest step replaced
  // the earlier ones.
  clock.Advance(6 * 600'000);
  EXPECT_EQ(restarts->looks, 6);
  EXPECT_EQ(restarts->tries["mail"], std::vector(6, 500));
  EXPECT_EQ(restarts->tries["web"], std::vector(6, 500));
  restarts->answer = qon::sOk;
  // One interval lets each pending try run and succeed. The ten intervals after it must then stay
  // silent.
  clock.Advance(600'000);
  restarts->looks = 0;
  clock.Advance(6'000'000);
  EXPECT_EQ(restarts->looks, 0);
}

TEST(LogicBase, TriesNothingAgainForWhoKeepsItLongerThanTheProduct) {
  fake::StoppedClock clock;
  TestEnvironment host;
  const auto logic = MakeLogic<Bare>(host.Environment());
  int tries = 0;
  logic->RetryUntilDone("thing", [&] { return ++tries, qon::eLocked; });
  // The component is still held and connected here, so only the end of the core can stop the
  // repetition. The single try is the one made at once by the call.
  host.Environment().ForgetCore();
  clock.Advance(10'000);
  EXPECT_EQ(tries, 1);
}

TEST(LogicThreads, MayLeaveWhileEventsArrive) {
  TestEnvironment host;
  std::atomic<bool> done{false};
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      while (!done) host.signals->OnGuiReady(1);
    });
  }
  // Each component is a temporary that dies at the end of the statement, while four threads may be
  // inside its handler.
  for (int i = 0; i < 300; ++i) MakeLogic<StationLocked>(host.Environment());
  // Must come before the end of the scope, where the threads are joined: they loop until they see
  // it.
  done = true;
}

// The end of the start and the next try may come at the same time.
TEST(LogicThreads, SubscribeOnceToASourceThatComesLate) {
  fake::StoppedClock clock;
  TestEnvironment host;
  constexpr int kRounds = 10000;
  int doubled = 0;
  std::atomic<int> begun{0}, done{0};
  // Waits for begun to reach its round and reports through done. This keeps the two threads in
  // step, so that a signal never meets the variables of a round that is over.
  std::jthread starter([&] {
    for (int i = 1; i <= kRounds; ++i) {
      while (begun != i) std::this_thread::yield();
      for (int j = 0; j < 3; ++j) host.signals->OnStartupDelayed();
      done = i;
    }
  });
  for (int i = 1; i <= kRounds; ++i) {
    const auto logic = MakeLogic<Bare>(host.Environment());
    std::atomic<bool> isThere{false};
    std::atomic<int> subscriptions{0};
    logic->SubscribeEvents([&] { return isThere ? (++subscriptions, qon::sOk) : qon::eLocked; },
                           [] { return qon::sOk; }, 0x53);
    isThere = true;
    begun = i;
    // Delays by 0 to 288 steps, depending on the round, so that the clock's try and the signal's
    // try meet at shifting points.
    for (std::atomic<int> delay{0}; delay < i % 97 * 3;) ++delay;
    clock.Advance(1'000);
    while (done != i) std::this_thread::yield();
    // Counts a round as wrong if the source was subscribed twice, but also if it was not
    // subscribed at all.
    doubled += subscriptions != 1;
  }
  EXPECT_EQ(doubled, 0);
}

}  // namespace
}  // namespace bl
