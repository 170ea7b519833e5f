/*
 * Drives a ToyCore against a fake host and checks its beginning, its end and what remains usable
 * afterwards. The fake host and LifeCycle write to one shared call log, so a test can compare the
 * order of steps across both; Take empties it between the phases. The components are Counters made
 * by the factory that Register fills. The BlCoreThreads tests run other threads against a core
 * that is beginning, closing or being destroyed.
 */
#include "wud_platform/bl/bl_core.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "exports.h"
#include "platform/qon/service_hooks.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/task_manager.h"
#include "platform/testing/host.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/configuration_helpers.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

constexpr qon::ClassId kService = 0xC1, kSecondService = 0xC2;

struct ICounter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x51;
  virtual std::uint32_t Count() { return 0; }
};
// Registered together with ICounter for 0xA1, though Counter does not implement it, which lets a
// lookup succeed in the factory and fail at the query.
struct ILister : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x52;
};
struct IUnknown : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x53;
};

// Counts the user interfaces that get ready.
class Counter final : public Logic<ICounter> {
 public:
  explicit Counter(LogicEnvironment& environment) : Logic(environment, "Counter") {
    Connect(Signals().OnGuiReady, &Counter::OnGuiReady);
    SubscribeMessage(0x5E550001, 1, &Counter::OnMessage);
  }
  std::uint32_t Count() override { return m_count; }
  bool HasCore() const { return Environment().Core() != nullptr; }

 private:
  void OnGuiReady(std::uint32_t) { ++m_count; }
  void OnMessage() {
    // The count goes up in a task that may still be pending when the message has returned; hence
    // the atomic counter and the WaitForTasks in the threaded test.
    FireAsync([this] { ++m_count; });
  }

  std::atomic<std::uint32_t> m_count{0};
};

LogicFactory::Instance MakeCounter(LogicFactory& factory) {
  // Needs the environment to be registered in the same factory. Once that is gone, the call throws
  // and no Counter is made, which tests rely on after the end of a core.
  const auto environment = GetLogic<ILogicEnvironment>(factory);
  return AsObject(MakeLogic<Counter>(static_cast<LogicEnvironment&>(*environment)));
}

// Notes what the core asks of it, among the calls of the host.
struct LifeCycle final : qon::Object<IBlImpl>, tessel::ILegacyBlService {
  explicit LifeCycle(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}

  qon::result_t ObjectInitDone() override {
    if (whileItBegins) whileItBegins();
    return Note("init");
  }
  qon::result_t MsgReceive(const tessel::Message&) override { return Note("message"); }
  qon::result_t Deinit() override {
    if (whileItEnds) whileItEnds();
    return Note("deinit");
  }
  tessel::ILegacyBlService& LegacyService() override { return *this; }
  qon::result_t GetStatistics(qon::RecordRef) override {
    throw std::runtime_error("no statistics");
  }

  const std::shared_ptr<fake::CallLog> calls;
  std::function<void()> whileItBegins, whileItEnds;

 private:
  qon::result_t Note(const char* step) {
    calls->Add(step);
    return qon::sOk;
  }
};

class BlCoreTest : public ::testing::Test {
 protected:
  qon::result_t Init(std::initializer_list<tessel::PropertyId> properties = {
                         BlCore::kMessageSource, BlCore::kTaskManager, BlCore::kProductStates}) {
    // One object stands for the three that the host supplies, and a property left out stays unset,
    // which makes Init fail.
    for (const tessel::PropertyId id : properties) tessel::SetValue(*core, id, &hostObject);
    return core->Init();
  }
  qon::objptr_t<qon::IObjectFactory> GetFactory(qon::ClassId clsid) {
    qon::objptr_t<qon::IObjectFactory> factory;
    factoryResult = qonGetObjectFactory(nullptr, clsid, factory.Ref());
    return factory;
  }

  static void Register(LogicFactory& factory) {
    RegisterThreadPool(factory);
    factory.RegisterLogic(0xA1, {ICounter::iid, ILister::iid}, {}, &MakeCounter, false);
    factory.RegisterService(kService, {}, &MakeCounter, false);
    factory.RegisterService(kSecondService, {}, &MakeCounter, false);
  }

  // Members are destroyed in reverse, so the core goes before the host, the message system and the
  // life cycle that it uses; keep it below them.
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
  tessel::ITaskManager hostObject;
  const qon::objptr_t<LifeCycle> lifeCycle = qon::MakeObject<LifeCycle>(host.calls);
  std::unique_ptr<BlCore> core = std::make_unique<ToyCore>(&Register, lifeCycle);
  qon::result_t factoryResult = 0;
};

class BlCoreThreads : public BlCoreTest {};

TEST_F(BlCoreTest, NeedsAllObjectsOfTheHost) {
  using Ids = std::initializer_list<tessel::PropertyId>;
  // One object is left out each time. Without the message source Deinit returns at once and logs
  // nothing; the other two rounds log FreeUnusedServices, and no round gets as far as the hook or
  // init.
  for (const Ids properties : {Ids{BlCore::kTaskManager, BlCore::kProductStates},
                               Ids{BlCore::kMessageSource, BlCore::kProductStates},
                               Ids{BlCore::kMessageSource, BlCore::kTaskManager}}) {
    core = std::make_unique<ToyCore>(&Register, lifeCycle);
    EXPECT_EQ(Init(properties), qon::eUnknownException);
    EXPECT_THAT(host.tracer->Text(), HasSubstr("300 blCore\tCheckFailedException"));
    EXPECT_FALSE(core->GetLogicFactory());
    EXPECT_EQ(core->MsgReceive({}), qon::eUnexpected);
    EXPECT_EQ(core->Close(), qon::sOk);
  }
  EXPECT_THAT(host.calls->Take(), Each("FreeUnusedServices"));
  EXPECT_EQ(tessel::SetValue(*core, 0x23201002, &hostObject), qon::Code(0x80000188));
}

TEST_F(BlCoreTest, EndsOnceAndLetsNothingInMeanwhile) {
  ASSERT_EQ(Init(), qon::sOk) << host.tracer->Text();
  EXPECT_EQ(GetTracer(), core->Tracer());
  core->MsgReceive({});
  EXPECT_THAT(host.calls->Take(), ElementsAre("RegisterSettingsHook", "init", "message"));
  // Runs inside Deinit after the gate has been drained, so a message gets 0 instead of reaching
  // the implementation.
  lifeCycle->whileItEnds = [this] {
    EXPECT_EQ(core->MsgReceive({}), 0);
    EXPECT_EQ(core->GetBlService()->FilterTaskMessage(0, 0, 0, 0, {}), 0);
    EXPECT_EQ(core->GetBlService()->GetStatistics({}), qon::eUnexpected);
  };
  tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
  tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
  EXPECT_THAT(host.calls->Take(), ElementsAre("deinit", "FreeUnusedServices"));
  core->Close();
  core->Close();
  // The hook is given back by Close, not by the message, and by the first Close alone.
  EXPECT_THAT(host.calls->Take(), ElementsAre("UnregisterSettingsHook"));
  core = nullptr;
  EXPECT_EQ(GetTracer(), nullptr);
}

TEST_F(BlCoreThreads, EndsAfterItsBeginning) {
  std::thread end;
  // Runs while Init holds the life-cycle lock. The latch shows that the other thread has started
  // and the yields give it time to reach the lock; if Deinit did not wait there, deinit could be
  // logged ahead of init.
  lifeCycle->whileItBegins = [&] {
    std::latch isAboutToEnd{1};
    end = std::thread([&] {
      isAboutToEnd.count_down();
      tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
    });
    isAboutToEnd.wait();
    for (int i = 0; i < 1000; ++i) std::this_thread::yield();
  };
  EXPECT_EQ(Init(), qon::sOk);
  end.join();
  EXPECT_THAT(host.calls->Take(),
              ElementsAre("RegisterSettingsHook", "init", "deinit", "FreeUnusedServices"));
}

struct AskedSwitches final : qon::Object<qon::IDiagnosticsSwitches> {
  explicit AskedSwitches(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  qon::result_t Query(std::uint32_t, std::uint32_t&, bool&) override {
    return calls->Add("watch"), qon::eNotFound;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

TEST_F(BlCoreTest, IsWatchedWhileItEnds) {
  ASSERT_EQ(Init(), qon::sOk);
  host.calls->Take();
  // Registered after Init, so the watch entry stems from the ending. It precedes deinit because
  // the watchdog is created before Deinit starts its work.
  host.Register<qon::IDiagnosticsSwitches>(qon::MakeObject<AskedSwitches>(host.calls));
  core->Close();
  EXPECT_THAT(host.calls->Take(),
              ElementsAre("watch", "deinit", "FreeUnusedServices", "UnregisterSettingsHook"));
}

TEST_F(BlCoreTest, TurnsExceptionsOfItsLegacyServiceIntoResults) {
  ASSERT_EQ(Init(), qon::sOk);
  EXPECT_EQ(core->GetBlService()->GetStatistics({}), qon::eUnknownException);
  EXPECT_THAT(host.tracer->Text(), HasSubstr("no statistics"));
}

TEST_F(BlCoreTest, HandsOutServicesUntilItsEnd) {
  ASSERT_EQ(Init(), qon::sOk);
  EXPECT_TRUE(core->IsServiceLocatorAvailable());
  EXPECT_EQ(core->GetService<ICounter>(), core->QueryService<ICounter>());
  // The component was registered for an interface that it does not answer.
  const auto fails = [](qon::result_t result, const char16_t* message) {
    return ::testing::Throws<qon::CheckResultFailedException>(::testing::AllOf(
        ::testing::Property(&qon::CheckResultFailedException::Result, result),
        ::testing::Property(&qon::CheckResultFailedException::Message, std::u16string(message))));
  };
  // 0x52 is 82 in decimal, the form that GetService puts in its message; QueryService writes the
  // same number as 0x00000052.
  EXPECT_THAT([&] { core->GetService<ILister>(); },
              fails(qon::eUnexpected, u"Service not available: 82"));
  EXPECT_THAT([&] { core->QueryService<ILister>(); },
              fails(qon::eNoInterface, u"Can't query interface 0x00000052"));
  // An unknown interface is an exception from GetService but null and a trace from QueryService.
  // After Close both return null, since the factory is no longer asked.
  EXPECT_THAT([&] { core->GetService<IUnknown>(); },
              ThrowsMessage<std::runtime_error>("unknown iid: 0x53"));
  EXPECT_FALSE(core->QueryService<IUnknown>());
  EXPECT_THAT(host.tracer->Text(), HasSubstr("unknown iid: 0x53"));

  core->Close();
  EXPECT_FALSE(core->IsServiceLocatorAvailable());
  EXPECT_FALSE(core->GetService<ICounter>());
  EXPECT_FALSE(core->QueryService<IUnknown>());
}

TEST_F(BlCoreTest, MayBeOutlivedByAFactoryThatTheHostKeeps) {
  GetFactory(kService);
  EXPECT_EQ(factoryResult, qon::eInvalidState);
  ASSERT_EQ(Init(), qon::sOk);
  GetFactory(0xA1);  // no service
  EXPECT_EQ(factoryResult, qon::eNotSupported);
  auto factory = GetFactory(kService);
  auto second = GetFactory(kSecondService);
  qon::objptr_t<ICounter> counter, same;
  ASSERT_EQ(factory->CreateInstance(nullptr, ICounter::iid, counter.RefVoid()), qon::sOk);
  core = nullptr;

  // Nothing that the core has left behind reaches for it.
  tessel.Send(tessel::kLifeCycleClass, tessel::kDeinitialise);
  EXPECT_FALSE(static_cast<Counter&>(*counter).HasCore());
  // kService has its Counter already and returns the same one; kSecondService has made none yet
  // and would need the environment.
  EXPECT_EQ(factory->CreateInstance(nullptr, ICounter::iid, same.RefVoid()), qon::sOk);
  EXPECT_EQ(counter, same);
  EXPECT_THROW(second->CreateInstance(nullptr, ICounter::iid, same.RefVoid()),
               qon::CheckResultFailedException);  // its environment is gone
  counter = same = nullptr;
  factory = second = nullptr;
  GetFactory(kService);
  EXPECT_EQ(factoryResult, qon::eInvalidState);
  EXPECT_EQ(qon::g_objectCount, 1);  // the life cycle, which is the test's own
}

// Stands in place of a service of the host without being one.
struct Impostor final : qon::Object<IUnknown> {};

TEST_F(BlCoreTest, FailsWithoutTheHostsRegistrars) {
  // An impostor under a service's identifier makes the lookup fail, and the four cases stop Init
  // at successively later steps: building the locator, finding its registrar, and two lookups for
  // the settings hook.
  const struct {
    qon::InterfaceId service;
    const char* check;
  } cases[] = {{qon::IServiceRegistry::iid, "bl_service_locator(30)"},
               {qon::IServiceLocatorRegistrar::iid, "bl_core(441)"},
               {qon::IServiceRegistration::iid, "bl_core(257)"},
               {qon::ISettingsHook::iid, "bl_core(260)"}};
  const auto impostor = qon::MakeObject<Impostor>();
  for (const auto& [service, check] : cases) {
    host.tracer->Clear();
    host.Register(service, impostor.Get());
    core = std::make_unique<ToyCore>(&Register, lifeCycle);
    EXPECT_LT(Init(), 0);
    EXPECT_THAT(host.tracer->Text(), HasSubstr(check));
    core = nullptr;
    // The host got back what it had taken.
    qon::objptr_t<qon::IObject> left;
    EXPECT_EQ(host.Locator()->GetService(0xF59ACDC2, 0, left.RefVoid()), qon::eNoInterface);
    host.Register(service, nullptr);
  }
}

TEST_F(BlCoreTest, IsForgottenByItsLocatorWhateverTheHostDoes) {
  ASSERT_EQ(Init(), qon::sOk);
  const auto impostor = qon::MakeObject<Impostor>();
  // Replaced after Init, so the locator was registered but can no longer be withdrawn. The host
  // goes on asking it, and after Stop it must answer eNoInterface without touching the destroyed
  // core.
  host.Register(qon::IServiceLocatorRegistrar::iid, impostor.Get());
  core = nullptr;
  EXPECT_THAT(host.tracer->Text(), HasSubstr("bl_core:460"));
  qon::objptr_t<qon::IObject> found;
  EXPECT_EQ(host.Locator()->GetService(0x5555, 0, found.RefVoid()), qon::eNoInterface);
  EXPECT_THAT(host.tracer->Text(),
              HasSubstr("for iid: 0x00005555, clsid: 0x00000000, err = 0x8000006a"));
}

TEST_F(BlCoreThreads, MayWorkOnWhileTheCoreEnds) {
  host.tracer->SetLevel(0);
  tessel.Remember(false);
  // The close falls at a different point depending on the round: round % 5 gives 0 to 4, so it
  // starts after at least 0, 10, 20, 30 or 40 turns, four rounds for each.
  for (int round = 0; round < 20; ++round) {
    core = std::make_unique<ToyCore>(
        [](LogicFactory& factory) {
          Register(factory);
          for (qon::ClassId clsid = 1; clsid <= 40; ++clsid) {
            factory.RegisterLogic(clsid, {0x100 + clsid}, {}, &MakeCounter, false);
          }
        },
        lifeCycle);
    ASSERT_EQ(Init(), qon::sOk);
    const auto environment = GetLogic<ILogicEnvironment>(*core->GetLogicFactory());
    auto& logicEnvironment = static_cast<LogicEnvironment&>(*environment);
    std::atomic<int> turns{0};
    std::atomic<bool> ended{false};
    {
      std::vector<std::jthread> threads;
      for (std::uint32_t i = 0; i < 8; ++i) {
        threads.emplace_back([&, i] {
          for (std::uint32_t turn = i; !ended; ++turn) {
            if (const auto factory = core->GetLogicFactory()) {
              try {
                // turn % 40 runs from 0 to 39, so this asks for 0x101 to 0x128, exactly those
                // registered above. Eight threads starting at different turns can meet components
                // already made and ones still to be made.
                factory->GetInterface(0x101 + turn % 40);
              } catch (const qon::CheckResultFailedException&) {
                // Its creator finds no environment any more.
              }
            }
            core->QueryService<ICounter>();
            MakeLogic<Counter>(logicEnvironment);
            core->Signals().OnGuiReady(i);
            tessel.Send(0x5E550001, 1);
            core->MsgReceive({});
            ++turns;
          }
        });
      }
      while (turns < 10 * (round % 5)) std::this_thread::yield();
      core->Close();
      // Eight further turns after Close has returned, so calls into a core that is closed but
      // still exists are covered too.
      const int atEnd = turns;
      while (turns < atEnd + 8) std::this_thread::yield();
      ended = true;
    }
    // Tasks fired by the messages may still be pending; the next round must not start among them.
    host.WaitForTasks();
    host.calls->Take();
  }
}

TEST_F(BlCoreThreads, MayCallTheCoreWhileItIsDestroyed) {
  host.tracer->SetLevel(0);
  for (int round = 0; round < 100; ++round) {
    core = std::make_unique<ToyCore>(&Register, lifeCycle);
    ASSERT_EQ(Init(), qon::sOk);
    // Declared before the threads, which are joined first on leaving the scope, so the environment
    // outlives their calls to kept.Core().
    const auto environment = GetLogic<ILogicEnvironment>(*core->GetLogicFactory());
    const auto& kept = static_cast<LogicEnvironment&>(*environment);
    std::atomic<int> calls{0};
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        // The result of Core() is held for the whole turn, and the destructor waits for it through
        // WaitForUsersOfCore. The loop ends when ForgetCore makes Core() return null, so no stop
        // flag is needed; destroying the core is what stops the threads.
        while (const auto used = kept.Core()) {
          used->QueryService<ICounter>();
          ++calls;
        }
      });
    }
    while (calls < 10) std::this_thread::yield();
    core = nullptr;
  }
}

}  // namespace
}  // namespace bl
