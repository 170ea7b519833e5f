// Whatever other component of the product is missing or comes too late, this one starts: protection
// must not wait for it. This covers all components, those to come included.
#include <gmock/gmock.h>

#include <algorithm>

#include "ferrin/src/bl_fe/testing/life_apart.h"
#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/qon/root_locator.h"
#include "platform/qon/service_hooks.h"
#include "platform/qon/storage.h"
#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "platform/testing/disinfection_events.h"
#include "platform/testing/refusals.h"
#include "platform/testing/scan_engine.h"
#include "platform/testing/threats.h"
#include "platform/testing/update_events.h"

namespace bl {
namespace {

// What the framework itself provides; no host is without it.
constexpr qon::InterfaceId kFramework[] = {
    qon::IAllocator::iid,         qon::ITracer::iid,
    qon::IEnvironment::iid,       qon::ITimer::iid,
    qon::IThreadPoolFactory::iid, qon::ISchedulingSupport::iid,
    qon::ISettingsHook::iid,      qon::IRegistryStorageFactory::iid,
    qon::ISerializerFactory::iid, qon::IBinarySerializerFactory::iid};

TEST(HostileHost, NoOtherComponentIsNeededToStart) {
  fake::StoppedClock clock;
  TestProduct product;
  auto& host = dynamic_cast<fake::RootLocator&>(*product.Locator());
  for (const auto& [id, clsid] : host.OwnServiceIds()) {
    if (std::ranges::count(kFramework, id) == 0) host.SetOwnService(id, clsid, nullptr);
  }
  ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
  EXPECT_EQ(product.SendStartup(), qon::sOk) << product.tracer->Text();
  product.Core().GetStateProvider()->OnStartupDelayedEvent();
  clock.Advance(24 * 60 * 60 * 1000);
  product.SendPrepareToStop();
  product.Unload();
}

void LiveWithout(const std::set<qon::InterfaceId>& broken, const Tell& tell) {
  fake::StoppedClock clock;
  fake::Refusals refusals;
  TestProduct product;
  refusals.StandBefore(product);
  refusals.FailAlways(broken, fake::Refusals::Failure::kException);
  if (product.Load() != qon::sOk || product.SendStartup() != qon::sOk) {
    return tell("It has not started:\n" + product.tracer->Text());
  }
  product.Core().GetStateProvider()->OnStartupDelayedEvent();
  clock.Advance(24 * 60 * 60 * 1000);
  product.SendPrepareToStop();
  product.Unload();
}

// A component that fails at every call is no worse than none.
TEST(HostileHost, NoOtherComponentThatThrowsKeepsThisOneFromStarting) {
  std::set<qon::InterfaceId> others;
  for (const auto& [id, clsid] :
       dynamic_cast<fake::RootLocator&>(*TestProduct().Locator()).OwnServiceIds()) {
    if (std::ranges::count(kFramework, id) == 0) others.insert(id);
  }
  std::vector<std::set<qon::InterfaceId>> cases = {others};
  if (std::getenv("SLOW_TESTS")) {
    for (const qon::InterfaceId id : others) cases.push_back({id});
  }
  for (const auto& broken : cases) {
    const auto told = LiveApart([&](const Tell& tell) { LiveWithout(broken, tell); });
    EXPECT_THAT(told, ::testing::IsEmpty()) << "Without service 0x" << std::hex << *broken.begin();
  }
}

TEST(HostileHost, NoWorkIsLostForWhichAThreadIsRefusedOnce) {
  constexpr fake::Refusals::Operation kSubmit{qon::IFrameworkThreadPool::iid, 3};
  for (int call = 1; call <= 4; ++call) {
    fake::Refusals refusals;
    TestProduct product;
    refusals.StandBefore(product);
    refusals.FailOnce(kSubmit, call, fake::Refusals::Failure::kException);
    EXPECT_EQ(product.Load(), qon::sOk) << call;
  }
}

TEST(HostileHost, NoThreadPoolThatThrowsOnceKeepsThisOneFromEnding) {
  constexpr fake::Refusals::Operation kStop{qon::IFrameworkThreadPool::iid, 4};
  const auto end = [&](int call) {
    return LiveApart([&](const Tell& tell) {
      fake::Refusals refusals;
      TestProduct product;
      refusals.StandBefore(product);
      product.Load();
      refusals.FailOnce(kStop, call, fake::Refusals::Failure::kException);
      product.Unload();
      if (call == 0) tell(std::to_string(refusals.TakeCalls()[kStop]));
    });
  };
  const int calls = std::stoi(end(0).at(0));
  for (int call = 1; call <= calls; ++call) EXPECT_THAT(end(call), ::testing::IsEmpty()) << call;
}

TEST(HostileHost, NoTaskManagerThatThrowsOnceKeepsThisOneFromStarting) {
  const auto load = [](fake::Refusals::Operation operation, int call) {
    fake::Refusals refusals;
    TestProduct product;
    refusals.StandBefore(product);
    refusals.FailOnce(operation, call, fake::Refusals::Failure::kException);
    EXPECT_EQ(product.Load(), qon::sOk) << "slot " << operation.slot << ", call " << call;
    return refusals.TakeCalls();
  };
  for (const auto& [operation, calls] : load({}, 0)) {
    if (operation.service != fake::Refusals::kTaskManager) continue;
    for (int call = 1; call <= calls; ++call) load(operation, call);
  }
}

TEST(HostileHost, WhoCannotBeToldToForgetTheProductFindsItThere) {
  struct StubbornHook final : qon::Object<qon::IServiceSettingsHook> {
    qon::result_t Register(qon::IServiceSettingsSink*) override { return qon::sOk; }
    qon::result_t Unregister(qon::IServiceSettingsSink*) override { return qon::eLocked; }
  };
  const auto told = LiveApart([](const Tell& tell) {
    TestProduct product;
    product.Register<qon::IServiceSettingsHook>(qon::MakeObject<StubbornHook>());
    const int before = qon::g_objectCount;
    product.Load();
    product.Unload();
    tell(qon::g_objectCount > before ? "there" : "gone");
  });
  EXPECT_THAT(told, ::testing::ElementsAre("there"));
}

TEST(HostileHost, NoRegistrarThatThrowsKeepsThisOneFromEnding) {
  const auto told = LiveApart([](const Tell&) {
    fake::Refusals refusals;
    TestProduct product;
    refusals.StandBefore(product);
    product.Load();
    refusals.FailAlways({qon::IServiceLocatorRegistrar::iid, qon::IServiceRegistry::iid,
                         qon::ISettingsHookRegistrar::iid, qon::IUnusedServiceCollector::iid},
                        fake::Refusals::Failure::kException);
    product.Unload();
  });
  EXPECT_THAT(told, ::testing::IsEmpty());
}

TEST(HostileHost, NoLocatorThatThrowsKeepsThisOneFromEnding) {
  struct Locator final : qon::Object<qon::IServiceLocator> {
    explicit Locator(qon::IServiceLocator* hosts) : host(hosts) {}
    qon::result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override {
      if (isBroken) throw std::runtime_error("The locator fails");
      return host->GetService(id, clsid, out);
    }
    qon::IServiceLocator* const host;
    std::atomic<bool> isBroken{false};
  };
  const auto told = LiveApart([](const Tell&) {
    TestProduct product;
    const auto locator = qon::MakeObject<Locator>(product.Locator());
    product.tessel.SetLocator(locator.Get());
    product.Load();
    locator->isBroken = true;
    product.Unload();
  });
  EXPECT_THAT(told, ::testing::IsEmpty());
}

TEST(HostileHost, NoDamagedNameInTheEnvironmentIsNeededToStart) {
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"Localization", u"\u0440\u0443"}, {u"Report", u""}, {u"ProductVersion", u""}};
  for (const auto& [name, value] : cases) {
    SCOPED_TRACE(qon::ToUtf8(name));
    TestProduct product;
    product.environment->Set(name, value);
    ASSERT_EQ(product.Load(), qon::sOk) << product.tracer->Text();
    EXPECT_EQ(product.SendStartup(), qon::sOk);
  }
}

// The sources of events that other components of the product offer, by name.
template <class Visit>
void ForEachSource(TestProduct& product, Visit visit) {
  visit("threats", product.Get<fake::ThreatsEvents>());
  visit("loaded databases", product.Get<fake::BasesLoadEvents>());
  visit("updates", product.Get<fake::UpdateEvents>());
  visit("components", product.Get<fake::ComponentEvents>());
  visit("disinfection", product.Get<fake::DisinfectionEvents>());
  visit("processed objects", product.Get<fake::ObjectProcessingEvents>());
  visit("rollback", product.Get<fake::RollbackEvents>());
  visit("advanced disinfection", product.Get<fake::AdvancedDisinfectionEvents>());
  visit("scan level", product.Get<fake::ScanLevelEvents>());
}

TEST(HostileHost, ComponentsThatComeLateAreHeardLikeOthers) {
  const auto countListeners = [](qon::result_t untilStarted) {
    TestProduct product;
    const auto answer = [&](qon::result_t result) {
      ForEachSource(product, [&](const char*, auto& source) { source.Refuse(result); });
    };
    answer(untilStarted);
    EXPECT_EQ(product.Load(), qon::sOk);
    product.SendStartup();
    answer(qon::sOk);
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    product.WaitForTasks();
    std::map<std::string, std::size_t> listeners;
    ForEachSource(product,
                  [&](const char* name, auto& source) { listeners[name] = source.CountSinks(); });
    return listeners;
  };
  EXPECT_EQ(countListeners(qon::eNotReady), countListeners(qon::sOk));
}

}  // namespace
}  // namespace bl
