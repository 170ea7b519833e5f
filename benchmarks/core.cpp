// The paths of the host core that run for every event, each beside the plain way to do the same.
#include <benchmark/benchmark.h>

#include <boost/signals2.hpp>
#include <map>
#include <memory>
#include <mutex>

#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_factory.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace {

using bl::LogicFactory;

// Times component lookup, message dispatch, signals, events and reference counts, with a mutex and
// map, Boost signals and shared_ptr as yardsticks for some of them. Both lookup benchmarks share
// one fixture across all threads and runs, and Round picks the ids that each thread asks for. The
// others build their own objects before the loop, so the setup is not timed.
constexpr int kClasses = 158;

// As large as the smallest real one.
struct Component final : qon::Object<qon::IObject> {
  char members[sizeof(bl::Logic<>)];
};

struct FactoryFixture {
  FactoryFixture() {
    for (int i = 1; i <= kClasses; ++i) {
      // Multiplying by an odd number modulo 2^32 maps different i to different ids, so no class
      // replaces another in the map, and the ids do not come in rising order.
      const auto id = static_cast<std::uint32_t>(i * 0x9E3779B9u);
      factory.RegisterLogic(
          i, {id}, {},
          [](LogicFactory&) { return LogicFactory::Instance(qon::MakeObject<Component>()); }, true);
      ids.push_back(id);
      plain[id] = qon::MakeObject<Component>();
    }
    // Comes after all registrations, so the startup components exist before the first lookup is
    // timed.
    factory.CreateStartupLogics();
  }
  LogicFactory factory;
  std::vector<std::uint32_t> ids;
  std::mutex lock;
  std::map<std::uint32_t, qon::objptr_t<qon::IObject>> plain;
};
FactoryFixture& Fixture() {
  // The first caller makes it and threads that arrive meanwhile wait, as the language promises for
  // local statics. It is never deleted, so no component is torn down at exit.
  static auto* fixture = new FactoryFixture;
  return *fixture;
}

// The components that a thread asks for, one after another: a share of its own, as events of
// different kinds do, or all of them. Then the threads meet in the components' reference counts.
class Round {
 public:
  // A share is 158 / 8 = 19 classes. Thread 3 with its own share walks 57 to 75 and returns to 57.
  // With "all" it also starts at 57, but goes on to 157 and then to 0, so the threads start apart
  // and still use the same components.
  explicit Round(const benchmark::State& state)
      : m_begin(state.range(0) ? 0 : state.thread_index() * kShare),
        m_end(state.range(0) ? kClasses : m_begin + kShare),
        m_next(state.thread_index() * kShare) {}
  std::size_t Next() {
    const std::size_t next = m_next++;
    // m_end is exclusive, so the wrap comes right after the increment and the index returned stays
    // below it.
    if (m_next == m_end) m_next = m_begin;
    return next;
  }

 private:
  // The divisor is the largest thread count in ThreadRange below. A ninth thread would start at
  // 152 and run past the last id, 157.
  static constexpr std::size_t kShare = kClasses / 8;
  // m_end is computed from m_begin, and members are initialized in the order of declaration, so
  // m_begin has to stay first.
  const std::size_t m_begin, m_end;
  std::size_t m_next;
};

void InterfaceLookup(benchmark::State& state) {
  auto& fixture = Fixture();
  Round round(state);
  for (auto _ : state) {
    benchmark::DoNotOptimize(fixture.factory.GetInterface(fixture.ids[round.Next()]));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(InterfaceLookup)->ArgName("all")->Arg(0)->Arg(1)->ThreadRange(1, 8)->UseRealTime();

void MutexAndMapLookup(benchmark::State& state) {
  auto& fixture = Fixture();
  Round round(state);
  for (auto _ : state) {
    qon::objptr_t<qon::IObject> found;
    {
      std::scoped_lock lock(fixture.lock);
      // The reference is taken under the lock, and released after it. The result of find needs no
      // check, as the ids and the map are filled in the same loop.
      found = fixture.plain.find(fixture.ids[round.Next()])->second;
    }
    benchmark::DoNotOptimize(found);
  }
  state.SetItemsProcessed(state.iterations());
}
// Real time includes the waiting for the mutex, which processor time would leave out.
BENCHMARK(MutexAndMapLookup)->ArgName("all")->Arg(0)->Arg(1)->ThreadRange(1, 8)->UseRealTime();

// 60 message classes, of which four have a handler.
void MessageDispatch(benchmark::State& state) {
  bl::TestEnvironment host;
  host.tessel.Remember(false);
  std::uint64_t handled = 0;
  for (std::uint32_t messageClass = 0; messageClass < 4; ++messageClass) {
    // The handlers sit at 0x1000, 0x100F, 0x101E and 0x102D, spread evenly over the 60 classes
    // that the loop sends in turn. So 56 of 60 messages find no handler here.
    host.dispatcher->Subscribe(
        tessel::ReceiverKind::kOrdinary, bl::MessageTarget::kRoot, 0x1000 + 15 * messageClass,
        [&](const tessel::Message&) { return ++handled, 0; }, std::nullopt);
  }
  std::uint32_t i = 0;
  for (auto _ : state) {
    host.tessel.Root().SendMessage({.messageClass = 0x1000 + i, .messageId = 1});
    i = (i + 1) % 60;
  }
  benchmark::DoNotOptimize(handled);
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(MessageDispatch);

constexpr int kHandlers = 9;

void SignalFiring(benchmark::State& state) {
  bl::Signal<void(int)> signal;
  const auto tracked = std::make_shared<int>();
  int sum = 0;
  for (int i = 0; i < kHandlers; ++i) {
    signal.Connect(std::weak_ptr<int>(tracked), [&](int value) { sum += value; });
  }
  for (auto _ : state) signal(1);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(SignalFiring);

void BoostSignalFiring(benchmark::State& state) {
  using Inner = boost::signals2::signal<void(int)>;
  Inner signal;
  const auto tracked = std::make_shared<int>();
  int sum = 0;
  for (int i = 0; i < kHandlers; ++i) {
    // Boost locks the tracked object around each call and drops the slot once the object is gone.
    // The shared_ptr above lives through the loop, so all nine slots stay connected and every
    // firing pays for nine locks.
    signal.connect(Inner::slot_type([&](int value) {
                     sum += value;
                   }).track_foreign(std::weak_ptr<int>(tracked)));
  }
  for (auto _ : state) signal(1);
  benchmark::DoNotOptimize(sum);
}
BENCHMARK(BoostSignalFiring);

// What one event costs its source: told to a component, to somebody outside who is waited for, and
// to one who is not.
struct IEngineEvents : qon::IEvents {
  virtual qon::result_t OnScanned(const std::string& object) { return qon::eNotImplemented; }
};
struct IEngineEventsSubscription : bl::IEventsSubscription<IEngineEvents> {
  static constexpr qon::InterfaceId iid = 0x77E0C1A5;
};
struct Engine final : bl::EventsSubscriptionImpl<IEngineEventsSubscription> {
  // The engine lives on the stack of the benchmark, so its count is a constant and no Release can
  // delete it.
  std::uint32_t AddRef() override { return 1; }
  std::uint32_t Release() override { return 1; }
  qon::result_t QueryInterface(qon::InterfaceId, void**) override { return qon::eNoInterface; }
  using EventsSubscriptionImpl::GetListeners;
  using EventsSubscriptionImpl::NotifySinks;
};
struct InsideListener final : bl::Logic<IEngineEvents> {
  explicit InsideListener(bl::LogicEnvironment& environment) : Logic(environment, "Listener") {}
  qon::result_t OnScanned(const std::string&) override { return qon::sOk; }
};
struct OutsideListener final : qon::Object<IEngineEvents> {
  qon::result_t OnScanned(const std::string&) override { return qon::sOk; }
};

enum class Place { kInside, kOutside, kOutsideAsync };

void EventToOneListener(benchmark::State& state, Place place) {
  bl::TestCore core;
  const auto inside = bl::MakeLogic<InsideListener>(core.Environment());
  const auto outside = qon::MakeObject<OutsideListener>();
  Engine engine;
  // The cast gives both branches a common type; the two listener classes are not related to each
  // other. The outside listener serves both outside variants.
  engine.Subscribe(place == Place::kInside ? static_cast<IEngineEvents*>(inside.Get())
                                           : outside.Get());
  const std::string object = "C:\\Users\\somebody\\Downloads\\setup.exe";
  for (auto _ : state) {
    if (place == Place::kOutsideAsync) {
      for (const auto& listener : engine.GetListeners()) {
        // The loop times what the source spends on handing the event over; the answer goes to an
        // empty callback.
        listener.TellAsync([](auto) {}, &IEngineEvents::OnScanned, object);
      }
    } else {
      engine.NotifySinks(&IEngineEvents::OnScanned, object);
    }
  }
  // Lets pending tasks finish outside the timed loop, while the engine, the listeners and the core
  // still exist.
  core.WaitForTasks();
}
BENCHMARK_CAPTURE(EventToOneListener, inside, Place::kInside)->UseRealTime();
BENCHMARK_CAPTURE(EventToOneListener, outside, Place::kOutside)->UseRealTime();
BENCHMARK_CAPTURE(EventToOneListener, outside_async, Place::kOutsideAsync)->UseRealTime();

struct BareLogic final : bl::Logic<> {
  explicit BareLogic(bl::LogicEnvironment& environment) : Logic(environment, nullptr) {}
};

void LogicReferences(benchmark::State& state) {
  bl::TestEnvironment host;
  const auto logic = bl::MakeLogic<BareLogic>(host.Environment());
  for (auto _ : state) {
    // Each pass takes one reference and gives it back when the copy leaves the loop body.
    qon::objptr_t<BareLogic> copy = logic;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(LogicReferences);

void SharedPtrReferences(benchmark::State& state) {
  const auto object = std::make_shared<int>();
  for (auto _ : state) {
    std::shared_ptr<int> copy = object;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(SharedPtrReferences);

}  // namespace
