// Memory can end at any allocation. Whatever fails then must not take the host with it.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <optional>

#include "common/sqlite_db.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/content_server.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_pipeline.h"
#include "wud_platform/bl/outside_calls.h"
#include "wud_platform/bl/pipelined_logic.h"
#include "wud_platform/src/bl_lib/logic/host/scheduler.h"
#include "wud_platform/src/bl_lib/logic/localization/eula.h"
#include "wud_platform/src/bl_lib/logic/notification_center/untreated_threats.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/threats/threats_state.h"
#include "wud_platform/src/bl_lib/settings_delivery.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"
#include "wud_platform/src/ipm/content_client.h"

namespace {
// How many allocations of this thread succeed before one fails. None does while it is negative.
thread_local int g_untilFailure = -1;
}  // namespace

void* operator new(std::size_t size) {
  if (g_untilFailure >= 0 && g_untilFailure-- == 0) throw std::bad_alloc();
  if (void* memory = std::malloc(size + !size)) return memory;
  throw std::bad_alloc();
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return std::malloc(size + !size);
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace bl {
namespace {

constexpr std::uint32_t kSessionClass = 0x5E550001;

struct IDoorEvents : qon::IEvents {
  static constexpr qon::InterfaceId iid = 0x5E550002;
  virtual result_t OnDoorOpened(const std::string& door) { return qon::eNotImplemented; }
};
struct IDoorEventsSubscription : IEventsSubscription<IDoorEvents> {
  static constexpr qon::InterfaceId iid = 0x5E550003;
};

class Listener final : public Logic<> {
 public:
  explicit Listener(LogicEnvironment& environment) : Logic(environment, "Listener") {
    Connect(Signals().OnGuiReady, &Listener::OnGuiReady);
    SubscribeMessage(kSessionClass, 7, &Listener::OnSessionChanged);
    SubscribeMessage(kSessionClass + 1, 7, &Listener::OnSessionChanged);
  }
  int messages = 0;

 private:
  void OnGuiReady(std::uint32_t) {}
  void OnSessionChanged() {
    ++messages;
    g_untilFailure = 0;
  }
};

TEST(OutOfMemory, AComponentThatCannotBeMadeLeavesNothing) {
  for (int successes = 0, isMade = false; !isMade; ++successes) {
    TestEnvironment host;
    const int before = qon::g_objectCount;
    try {
      g_untilFailure = successes;
      MakeLogic<Listener>(host.Environment());
      isMade = true;
    } catch (const std::bad_alloc&) {
    }
    g_untilFailure = -1;
    EXPECT_EQ(qon::g_objectCount, before) << successes;
  }
}

TEST(OutOfMemory, AComponentEndsAllTheSame) {
  class Busy final : public Logic<> {
   public:
    explicit Busy(LogicEnvironment& environment) : Logic(environment, "Busy") {
      CreatePipeline();
      RetryUntilDone(&Busy::Refuse);
      SubscribeEvents([] { return qon::sOk; }, [] { return qon::sOk; }, 0x53);
      SubscribeMessage(kSessionClass, 7, &Busy::OnSessionChanged);
    }
    result_t Refuse() { return qon::eLocked; }
    void OnSessionChanged() {}
  };
  TestEnvironment host;
  const int before = qon::g_objectCount;
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    auto component = MakeLogic<Busy>(host.Environment());
    g_untilFailure = successes;
    component = nullptr;
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
  }
  EXPECT_EQ(qon::g_objectCount, before);
}

TEST(OutOfMemory, AMessageReachesEveryoneAllTheSame) {
  TestEnvironment host;
  const auto first = MakeLogic<Listener>(host.Environment());
  const auto second = MakeLogic<Listener>(host.Environment());
  EXPECT_NO_THROW(host.tessel.Send(kSessionClass, 7));
  g_untilFailure = -1;
  EXPECT_EQ(first->messages + second->messages, 2);
}

// It would be heard by nobody as long as the product runs.
TEST(OutOfMemory, AClassOfMessagesIsHeardByWhoeverListensNext) {
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    TestEnvironment host;
    int calls = 0;
    const auto listen = [&] {
      host.dispatcher->Subscribe(
          tessel::ReceiverKind::kOrdinary, MessageTarget::kRoot, kSessionClass,
          [&](const tessel::Message&) { return ++calls, 0; }, std::nullopt);
    };
    g_untilFailure = successes;
    qon::Guard(nullptr, listen);
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    host.tessel.Send(kSessionClass, 7);
    const int heardByFirst = std::exchange(calls, 0);
    listen();
    host.tessel.Send(kSessionClass, 7);
    EXPECT_EQ(calls, heardByFirst + 1) << successes;
  }
}

TEST(OutOfMemory, AnEventReachesThoseWhoAreLeft) {
  Signal<void()> signal;
  auto gone = std::make_shared<int>();
  const auto alive = std::make_shared<int>();
  int calls = 0;
  for (int i = 0; i < 3; ++i) signal.Connect(std::weak_ptr<int>(gone), [] {});
  signal.Connect(std::weak_ptr<int>(alive), [&] { ++calls; });
  gone = nullptr;
  g_untilFailure = 0;
  signal();
  g_untilFailure = -1;
  EXPECT_EQ(calls, 1);
}

TEST(OutOfMemory, WhatIsToBeDoneIsDoneOnce) {
  struct Worker final : PipelinedLogic<> {
    explicit Worker(LogicEnvironment& environment) : PipelinedLogic(environment, "Worker") {}
    void Work() { ++runs; }
    void Repeat() { RetryUntilDone(&Worker::Work); }
    void Post() {
      PostTask([this, a = runs.load(), b = runs.load(), c = runs.load()] { Work(); });
    }
    void Fire() {
      FireAsync([this] { Work(); });
    }
    std::atomic<int> runs{0};
  };
  for (const auto hand : {&Worker::Repeat, &Worker::Post, &Worker::Fire}) {
    for (int successes = 0, isEnough = false; !isEnough; ++successes) {
      fake::StoppedClock clock;
      TestCore core;
      core.tracer->SetLevel(0);
      const auto worker = MakeLogic<Worker>(core.Environment());
      g_untilFailure = successes;
      EXPECT_NO_THROW((worker.Get()->*hand)());
      isEnough = g_untilFailure >= 0;
      g_untilFailure = -1;
      clock.Advance(1000);
      core.WaitForTasks();
      EXPECT_EQ(worker->runs, 1) << successes;
    }
  }
}

TEST(OutOfMemory, ASubscriptionThatFailsDoesNotReachTheSubscriberAsAnException) {
  const auto door = qon::MakeObject<qon::Object<EventsSubscriptionImpl<IDoorEventsSubscription>>>();
  const auto listener = qon::MakeObject<qon::Object<IDoorEvents>>();
  result_t subscribed = qon::eUnexpected;
  for (int successes = 0; subscribed != qon::sOk; ++successes) {
    g_untilFailure = successes;
    ASSERT_NO_THROW(subscribed = door->Subscribe(listener.Get())) << successes;
    g_untilFailure = -1;
  }
  EXPECT_EQ(door->Unsubscribe(listener.Get()), qon::sOk);
}

// SQLite knows no exceptions: one that passes through it leaves its locks behind.
TEST(OutOfMemory, ADatabaseCanBeUsedAllTheSame) {
  const fake::DriveRoot drives;
  const auto use = [] {
    sqlite_wrappers::SqliteDb db(u"C:\\a.db", nullptr);
    db.Exec("pragma synchronous=off; pragma journal_mode=wal; create table if not exists a(v);");
    db.Exec("pragma journal_mode=delete;");  // fails while anybody else uses it
  };
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    g_untilFailure = successes;
    try {
      use();
    } catch (const std::exception&) {
    }
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    ASSERT_NO_THROW(use()) << successes;
  }
}

// It would stay critical in the main window.
TEST(OutOfMemory, AThreatThatHasEndedIsForgottenAllTheSame) {
  const TestEnvironment host;
  std::recursive_mutex lock;
  notification_center::UntreatedThreats threats(
      host.Environment().GetServiceLocator(), nullptr, lock, [](auto...) {}, [] {});
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    host.Get<fake::Threats>().Set({{.id = 7}});
    result_t result = qon::sOk;
    g_untilFailure = successes;
    for (const std::uint32_t status : {0, 1}) {
      const auto update = [&] {
        return threats.Update({{product::ThreatChange{.threatId = 7, .status = status}}});
      };
      result = std::min(result, qon::Guard(nullptr, update));
    }
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    host.Get<fake::Threats>().Set({});
    if (result < 0) threats.Update();
    EXPECT_TRUE(threats.Groups().empty()) << successes;
  }
}

// Others would hear nothing of the change.
TEST(OutOfMemory, WhoIsToldOfAThreatThrowsNothing) {
  TestEnvironment host;
  host.tracer->SetLevel(0);
  host.Get<fake::Threats>().Refuse(qon::eLocked);
  const auto state = MakeLogic<ThreatsState>(host.Environment(), qon::objptr_t<IProductStates>());
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    g_untilFailure = successes;
    EXPECT_NO_THROW(state->OnThreatsChanged({})) << successes;
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
  }
}

TEST(OutOfMemory, WhatIsDelayedComesAllTheSame) {
  fake::StoppedClock clock;
  const TestEnvironment host;
  qon::IServiceLocator* const locator = host.Environment().GetServiceLocator();
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    int calls = 0;
    DelayedCall call(locator, [&calls] { ++calls; });
    g_untilFailure = successes;
    call.Start(1000);
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    DelayedCall(locator, [] {}).Start(1000);
    clock.Advance(1000);
    EXPECT_EQ(calls, 1) << successes;
  }
}

struct Sink final : qon::Object<IDoorEvents> {
  result_t OnDoorOpened(const std::string& door) override { return calls += door, qon::sOk; }
  std::string calls;
};

TEST(OutOfMemory, EverySinkHearsOfAnEventOnce) {
  struct Door final : Logic<EventsSubscriptionImpl<IDoorEventsSubscription>> {
    explicit Door(LogicEnvironment& environment) : Logic(environment, "Door") {}
    void Tell() { NotifySinks(&IDoorEvents::OnDoorOpened, std::string("front")); }
    void TellLater() {
      TellAsync(GetListeners(), &IDoorEvents::OnDoorOpened, std::string("front"));
    }
  };
  struct Guest final : Logic<IDoorEvents> {
    explicit Guest(LogicEnvironment& environment) : Logic(environment, "Guest") {}
    result_t OnDoorOpened(const std::string& door) override { return calls += door, qon::sOk; }
    std::string calls;
  };
  for (const auto tell : {&Door::Tell, &Door::TellLater}) {
    for (int successes = 0, isEnough = false; !isEnough; ++successes) {
      fake::StoppedClock clock;
      TestCore core;
      core.tracer->SetLevel(0);
      const auto door = MakeLogic<Door>(core.Environment());
      const auto inside = MakeLogic<Guest>(core.Environment());
      const auto outside = qon::MakeObject<Sink>();
      door->Subscribe(outside.Get());
      door->Subscribe(inside.Get());
      g_untilFailure = successes;
      EXPECT_NO_THROW((door.Get()->*tell)());
      isEnough = g_untilFailure >= 0;
      g_untilFailure = -1;
      clock.Advance(1000);
      core.WaitForTasks();
      EXPECT_EQ(inside->calls + ' ' + outside->calls, "front front") << successes;
    }
  }
}

// Nobody sets it a second time.
TEST(OutOfMemory, AScheduleIsSetAllTheSame) {
  TestCore core;
  core.tracer->SetLevel(0);
  core.tasks.SetCore(core.Core());
  const auto scheduler = MakeLogic<Scheduler>(core.Environment());
  core.Signals().OnStartup(false);
  for (std::uint32_t successes = 0, isEnough = false; !isEnough; ++successes) {
    g_untilFailure = static_cast<int>(successes);
    scheduler->SetSimpleSchedule(successes, {.period = 60, .name = "check of the databases"});
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    EXPECT_EQ(scheduler->GetSchedule(successes, {}), qon::sOk) << successes;
  }
}

// A user interface has reset the mode by then, and the product's own first steps are still due.
TEST(OutOfMemory, TheFirstStepsStayDueWhenTheStartFails) {
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    TestCore core;
    SettingsDelivery delivery(core.Environment());
    tessel::cProductSettings settings;
    for (const std::uint32_t mode : {std::uint32_t{tessel::BL_INITMODE_INIT}, 0u}) {
      settings.InitMode = mode;
      delivery.Set(settings);
    }
    std::uint32_t mode = 0;
    const auto begin = [&] { mode = delivery.Begin(); };
    g_untilFailure = successes;
    const result_t begun = qon::Guard(nullptr, begin);
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    if (begun != qon::sOk) begin();
    EXPECT_EQ(mode, tessel::BL_INITMODE_INIT) << successes;
  }
}

// Nobody accepts it a second time.
TEST(OutOfMemory, OthersHearOfAnAcceptedAgreement) {
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    const fake::Machine machine;
    TestCore core;
    core.tracer->SetLevel(0);
    const auto eula = MakeLogic<Eula>(core.Environment(), nullptr,
                                      MakeLogic<PersistentStorage>(core.Environment()),
                                      qon::MakeObject<FakeBalloonQueue>(core.calls), nullptr);
    bool isHeard = false, isAccepted = false;
    core.Signals().OnEulaAccepted.Connect([&] { isHeard = true; });
    g_untilFailure = successes;
    eula->Accept();
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    eula->IsAccepted(isAccepted);
    EXPECT_EQ(isHeard, isAccepted) << successes;
  }
}

// Whoever asks the server waits until there is an answer.
TEST(OutOfMemory, TheContentServersAnswerIsNeverAwaitedInVain) {
  struct Parameters final : qon::Object<ipm::IRequestParameters> {
    result_t FillRequestParameters(ipm::Request&) override { return qon::sOk; }
  };
  struct Observer final : qon::Object<ipm::IUpdateContentTaskObserver> {
    result_t CheckNotStopped() override { return qon::sOk; }
  };
  fake::Host host;
  host.tracer->SetLevel(0);
  host.Register<ipm::IRequestParameters>(qon::MakeObject<Parameters>());
  const ipm::Response answer{.content = {{"news of the year", "https://a/news.zip"}}};
  const auto observer = qon::MakeObject<Observer>();
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    host.Get<fake::ContentServer>().Answer(qon::anyptr_t(answer));
    ipm::ContentClient client{qon::objptr_t(host.Locator())};
    ipm::Response response;
    g_untilFailure = successes;
    const result_t result = client.SendRequestAndReceiveResponse({"en", "US"}, *observer, response);
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    EXPECT_TRUE(!qon::QON_SUCCEEDED(result) || response.content.size() == 1) << successes;
  }
}

class OutOfMemoryThreads : public ::testing::Test {
 protected:
  OutOfMemoryThreads() {
    qon::objptr_t<qon::IFrameworkThreadPool> pool;
    qon::GetInterface<qon::IThreadPoolFactory>(host.Environment().GetServiceLocator())
        ->Create({.workers = 100}, nullptr, pool.Ref());
    workers.emplace(std::move(pool));
  }

  TestEnvironment host;
  std::optional<OutsideWorkers> workers;
};

TEST_F(OutOfMemoryThreads, AUserInterfaceIsGivenBackAllTheSame) {
  const int before = qon::g_objectCount;
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    std::shared_ptr<void> hold = HoldOutside(*qon::MakeObject<qon::Object<qon::IObject>>());
    g_untilFailure = successes;
    hold = nullptr;
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    host.WaitForTasks();
    EXPECT_EQ(qon::g_objectCount, before) << successes;
  }
}

TEST_F(OutOfMemoryThreads, WhoCouldNotBeCalledIsCalledTheNextTime) {
  for (int successes = 0, isEnough = false; !isEnough; ++successes) {
    OutsideCalls calls;
    g_untilFailure = successes;
    try {
      calls.Add([] {});
    } catch (const std::bad_alloc&) {
    }
    isEnough = g_untilFailure >= 0;
    g_untilFailure = -1;
    std::atomic<bool> isCalled{false};
    calls.Add([&isCalled] { isCalled = true; });
    host.WaitForTasks();
    EXPECT_TRUE(isCalled) << successes;
    g_untilFailure = 0;
    EXPECT_NO_THROW(calls.Close());
    g_untilFailure = -1;
  }
}

}  // namespace
}  // namespace bl
