/*
 * Drives a BalloonQueue through its public methods, with a fake session provider, a listener that
 * logs events and a stopped clock. Balloons carry a number as payload, so a test shows some, pops
 * them for a given user interface and compares the numbers. Notices arrive asynchronously and are
 * collected through Events, which waits for pending tasks first. The last test runs real threads
 * to show that showing and popping do not block each other.
 */
#include "balloon_queue.h"

#include <gmock/gmock.h>

#include <thread>

#include "common/notification_settings.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/task_names.h"
#include "platform/testing/clock.h"
#include "platform/testing/system_uptime.h"
#include "platform/windows/clock.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// The payload of the test balloons; its number tells them apart after the copies that the queue
// makes.
struct Note {
  static constexpr qon::SerialId serid = 0x7B3E0001;
  std::uint32_t number = 0;
  QON_FIELDS(Note, number)
};
QON_RECORD(Note)

std::uint32_t NumberOf(const BalloonData& balloon) { return balloon.payload.As<Note>()->number; }

// Stores no subscriber, so tests call the session methods of the queue directly. What list holds
// matters when the queue asks who is present: it is empty by default, so a stopped session counts
// as gone.
struct Sessions final : qon::Object<IUiSessionsProvider, IUiSessionEventsSubscription> {
  result_t GetSessions(std::vector<UiSessionInfo>& out) override { return out = list, qon::sOk; }
  result_t Subscribe(IUiSessionEvents*) override { return qon::sOk; }
  result_t Unsubscribe(IUiSessionEvents*) override { return qon::sOk; }
  std::vector<UiSessionInfo> list;
};

struct Listener final : qon::Object<IBalloonQueueEvents> {
  result_t OnBalloonsAvailable() override { return Note("available"); }
  result_t OnBalloonsRemoved(const std::string& tag) override { return Note("removed " + tag); }
  result_t Note(std::string event) { return log.push_back(std::move(event)), qon::sOk; }
  std::vector<std::string> log;
};

class BalloonQueueTest : public ::testing::Test {
 protected:
  BalloonQueueTest() {
    // Has to come before MakeLogic, as the queue subscribes to these events while it is
    // constructed and throws if it can't.
    core.Register<IUiSessionEventsSubscription>(sessions);
    queue = MakeLogic<BalloonQueue>(core.Environment(), sessions);
    queue->Subscribe(listener.Get());
    tessel::cProductSettings settings;
    // Loads the product's settings, because a notification without an entry there would be
    // refused.
    EXPECT_EQ(core.tasks.GetProfileInfo(tessel::profile::kProduct, settings), 0);
    Set(settings);
  }
  // Notices may still be on their way to the listener, so they must be finished before the members
  // are destroyed.
  ~BalloonQueueTest() override { core.WaitForTasks(); }

  void Set(const tessel::cProductSettings& settings) {
    ProductSyncDataAccessor(core.Core(), true).GetData().GetStateData().Assign(settings);
  }
  tessel::cProductSettings Settings() {
    return ProductSyncDataAccessor(core.Core(), false).GetData().GetStateData().Settings();
  }
  void Connect(std::uint64_t guiId) { queue->OnUiSessionStarted({.sessionId = guiId}); }
  void Show(std::uint32_t number, const std::string& tag = "", enNotification id = eNtfInfected) {
    queue->ShowBalloon(id, qon::anyptr_t(Note{number}), {.toastTag = tag});
  }
  // The numbers of all balloons that a user interface gets.
  std::vector<std::uint32_t> PopAll(std::uint64_t guiId) {
    std::vector<std::uint32_t> numbers;
    BalloonData balloon;
    while (queue->PopBalloon({.guiId = guiId}, balloon) == qon::sOk) {
      numbers.push_back(NumberOf(balloon));
    }
    return numbers;
  }
  std::vector<std::string> Events() {
    // Without the wait the log could be read before the notices have come. It is emptied as well,
    // so each check sees only what is new since the last one.
    core.WaitForTasks();
    return std::exchange(listener->log, {});
  }
  void Send(tessel::PowerEvent code) {
    core.tessel.Send(tessel::kMachineEventsClass, tessel::kPowerEvent, tessel::cPowerEvent{code});
  }

  // Members are destroyed in reverse order: the queue goes first, while the clock and the core it
  // uses still exist.
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Sessions> sessions = qon::MakeObject<Sessions>();
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  qon::objptr_t<BalloonQueue> queue;
};

TEST_F(BalloonQueueTest, GivesTheFirstUserInterfaceWhatHasWaited) {
  Show(1);
  Show(2);
  EXPECT_THAT(PopAll(1), IsEmpty());
  EXPECT_THAT(Events(), IsEmpty());
  Connect(1);
  Connect(2);
  // One notice per connection: the second user interface has an empty queue, but the first has not
  // popped yet.
  EXPECT_THAT(Events(), ElementsAre("available", "available"));
  Show(3);
  EXPECT_THAT(PopAll(1), ElementsAre(1, 2, 3));
  EXPECT_THAT(PopAll(2), ElementsAre(3));
  EXPECT_THAT(Events(), ElementsAre("available"));  // for the second one, whose queue was empty
  queue->OnUiSessionStopped({.sessionId = 2});
  EXPECT_THAT(PopAll(2), IsEmpty());
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Unknown client. GUI id: 2"));
}

TEST_F(BalloonQueueTest, TheLastUserInterfaceToGoLeavesItsBalloonsToTheNext) {
  Connect(1);
  Connect(2);
  Show(1);
  Show(2);
  // The second queue already holds both balloons, so nothing is added to it. When the second goes
  // too, its queue becomes the default one and takes number 3.
  queue->OnUiSessionStopped({.sessionId = 1});
  queue->OnUiSessionStopped({.sessionId = 2});
  Show(3);
  Events();
  Connect(3);
  EXPECT_THAT(Events(), ElementsAre("available"));
  EXPECT_THAT(PopAll(3), ElementsAre(1, 2, 3));
}

TEST_F(BalloonQueueTest, WhatNobodyHasTakenGoesToTheUserInterfacesThatStay) {
  Show(1);
  Connect(1);
  Connect(2);
  Show(2);
  EXPECT_THAT(PopAll(2), ElementsAre(2));
  Events();
  // The first queue still holds 1 and 2. Number 2 was taken by the other user interface, so only 1
  // is passed on.
  queue->OnUiSessionStopped({.sessionId = 1});
  EXPECT_THAT(Events(), ElementsAre("available"));
  EXPECT_THAT(PopAll(2), ElementsAre(1));

  // Both start anew, one after the other.
  Connect(1);
  // Stands in both queues. It survives in the second while the first restarts with an empty one,
  // then returns to the first when the second goes.
  Show(3);
  for (const std::uint64_t guiId : {1, 2}) {
    queue->OnUiSessionStopped({.sessionId = guiId});
    Connect(guiId);
  }
  EXPECT_THAT(PopAll(1), ElementsAre(3));
}

TEST_F(BalloonQueueTest, AUserInterfaceThatWasReplacedTakesNothingWithIt) {
  Connect(1);
  Connect(2);
  sessions->list = {{.processId = 30, .sessionId = 1}, {.processId = 20, .sessionId = 2}};
  // Process 10 stops while the list already has process 30 for the same session, so the queue has
  // to stay.
  queue->OnUiSessionStopped({.processId = 10, .sessionId = 1});
  Show(1);
  EXPECT_THAT(PopAll(1), ElementsAre(1));
}

TEST_F(BalloonQueueTest, ShowsWhatTheSettingsAllow) {
  Connect(1);
  // Refused for its missing payload, before any settings are read.
  queue->ShowBalloon(eNtfInfected, {});
  // Category 3, number 0x13: an id for which the settings have no entry.
  Show(1, "", enNotification{0x30013});
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Can't get notification settings"));

  tessel::cProductSettings settings = Settings();
  const auto own = [&]() -> tessel::cNotificationSettings& {
    // FindNotification returns a pointer to const, but the local settings object itself is not
    // const, so it may be changed through the cast.
    return const_cast<tessel::cNotificationSettings&>(
        *FindNotification(settings.m_NotificationSettings, 1, 1));
  };
  own().m_bSound = 0;
  Set(settings);
  BalloonData balloon;
  Show(2);
  EXPECT_EQ(queue->PopBalloon({.guiId = 1}, balloon), qon::sOk);
  EXPECT_FALSE(balloon.settingsFlag);
  EXPECT_EQ(balloon.category, 1u);

  own().m_bTray = 0;
  Set(settings);
  Show(3);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Tray notification is turned off"));
  EXPECT_FALSE(queue->DecideCanShowBalloon(eNtfInfected, qon::anyptr_t(Note{3}), {}));
  EXPECT_TRUE(queue->DecideCanShowBalloon(eNtfSuspicious, qon::anyptr_t(Note{3}), {}));

  // The notification's own switch is still on here; the general one alone has to stop the balloon.
  settings.m_NotificationSettings.m_bTray = 0;
  Set(settings);
  Show(4, "", eNtfSuspicious);
  EXPECT_THAT(PopAll(1), IsEmpty());
}

TEST_F(BalloonQueueTest, AnInstalledProductShowsEveryNotification) {
  const tessel::cProductSettings settings = Settings();
  for (std::uint32_t id = 0; id < 0x50000; ++id) {
    // A low half of 0 is a category and not a notification, and ids without a name are skipped
    // too.
    if ((id & 0xFFFF) == 0 || ToString(enNotification{id}).empty()) continue;
    EXPECT_TRUE(FindNotification(settings.m_NotificationSettings, id >> 16, id & 0xFFFF)) << id;
  }
}

TEST_F(BalloonQueueTest, MergesBeforeItDropsTheOldest) {
  Connect(1);
  EXPECT_EQ(queue->SetCapacity(0), qon::eInvalidArgument);
  EXPECT_EQ(queue->SetCapacity(3), qon::sOk);
  // Numbers that end alike are the same matter; the newer one takes over 100 from the older one.
  queue->ConnectMerger([](BalloonData& newer, const BalloonData& older) {
    if (NumberOf(newer) % 10 != NumberOf(older) % 10) return false;
    newer.payload.As<Note>()->number += 100;
    return true;
  });
  for (const std::uint32_t number : {1, 2, 11}) Show(number);
  // Four balloons exceed 3, and 1 merges into 11: the queue is 2, 111, 3.
  Show(3);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Balloon merged on overflow"));
  // Nothing ends alike in 2, 111, 3, 4, and all are of one notification, so the oldest, 2, is
  // dropped.
  Show(4);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Balloon eNtfInfected:Note removed on overflow"));
  // 3 merges into 13, which leaves 111, 4, 113.
  Show(13);
  EXPECT_THAT(PopAll(1), ElementsAre(111, 4, 113));
}

TEST_F(BalloonQueueTest, ManyOfOneNotificationHideNoOther) {
  Connect(1);
  queue->SetCapacity(3);
  Show(1);
  // At number 4 the queue has three suspicious ones against one infected, so 2 goes; at number 5
  // it is 3 that goes. The older 1 stays.
  for (const std::uint32_t number : {2, 3, 4, 5}) Show(number, "", eNtfSuspicious);
  EXPECT_THAT(PopAll(1), ElementsAre(1, 4, 5));
}

TEST_F(BalloonQueueTest, AsksDecidersAndTellsHandlers) {
  Connect(1);
  std::vector<std::uint32_t> shown;
  queue->ConnectDecider([&](const BalloonData& balloon, const std::optional<BalloonUiState>& ui) {
    // Takes the balloon away while it is being decided on. This would lock the queue a second time
    // if PopBalloon still held its lock.
    if (NumberOf(balloon) == 3) queue->RemoveBalloonsByToastTag("late");
    return ui && ui->mainWindowActive == false && NumberOf(balloon) == 1;
  });
  queue->ConnectShownHandler([&](const auto& balloon) { shown.push_back(NumberOf(balloon)); });
  Show(1);
  Show(2, "early");
  Show(3, "late");
  Show(4);
  BalloonData foreign;
  foreign.notificationId = eNtfInfected;
  foreign.guiId = 7;
  foreign.payload = qon::anyptr_t(Note{5});
  EXPECT_EQ(queue->AddBalloon(foreign), qon::sOk);
  EXPECT_EQ(queue->RemoveBalloonsByToastTag("early"), qon::sOk);
  // 1 is suppressed, 2 was removed by its tag, 3 vanishes during the decision, and the foreign one
  // is for another user interface.
  EXPECT_THAT(PopAll(1), ElementsAre(4));
  EXPECT_THAT(shown, ElementsAre(4));
  EXPECT_THAT(core.tracer->Text(), HasSubstr("is dropped, it was for another UI#7"));
  EXPECT_THAT(Events(), ElementsAre("available", "removed early", "removed late"));
}

TEST_F(BalloonQueueTest, HoldsBalloonsBackWhileTheMachineSettles) {
  // The session is found through the provider and not by Connect, which would end the waiting at
  // once.
  sessions->list = {{.sessionId = 1}};
  auto& uptime = core.Get<fake::SystemUptime>();
  uptime.bootTick = windows::GetTickCount64() - 30'000;
  core.Signals().OnStartup(true);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Set balloons delay schedule for 60 seconds"));
  Show(1);
  // One millisecond short of the 60 seconds.
  clock.Advance(59'999);
  EXPECT_THAT(PopAll(1), IsEmpty());
  Send(tessel::PowerEvent::kSuspend);
  // Goes past the end of the first delay, which the suspend must have cancelled.
  clock.Advance(10'000);
  EXPECT_THAT(PopAll(1), IsEmpty());

  // With the uptime unknown, the full 90 seconds start again at the resume.
  uptime.result = qon::eNotReady;
  Send(tessel::PowerEvent::kResume);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Failed to get uptime from wakeup"));
  clock.Advance(89'999);
  EXPECT_THAT(Events(), IsEmpty());
  clock.Advance(1);
  EXPECT_THAT(Events(), ElementsAre("available"));
  EXPECT_THAT(PopAll(1), ElementsAre(1));
}

// Components show balloons while they change the product's state, and deciders look at it.
TEST_F(BalloonQueueTest, ThreadsNeverWaitForEachOthersLocks) {
  Connect(1);
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  // The decider reads the product state, whose writer may at that moment be waiting in Show. If a
  // queue lock were held during the decision, the two threads would wait for each other.
  queue->ConnectDecider([&](const auto&, const auto&) {
    bool isOld = false;
    states->IsItemPresent("BasesOld", isOld);
    return false;
  });
  // Far more than the default capacity of 32, so balloons may be dropped when the popping is slow.
  // Being all of one notification, the oldest go first and the last number still arrives.
  constexpr std::uint32_t kBalloons = 500;
  std::jthread component([&] {
    for (std::uint32_t number = 0; number < kBalloons; ++number) {
      ProductStateWriterGuard writer(states.Get());
      writer->AddItem("BasesOld", NotifyNone);
      Show(number);
    }
  });
  std::uint32_t last = 0;
  while (last != kBalloons - 1) {
    for (const std::uint32_t number : PopAll(1)) {
      // Gaps are allowed, but the order must hold.
      EXPECT_GE(number, last);
      last = number;
    }
  }
}

}  // namespace
}  // namespace bl
