// The threats behind the notifications. Time is to grow with the number of changes, whatever the
// number of threats that are there.
#include <benchmark/benchmark.h>

#include "platform/product/threats.h"
#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/logic/notification_center/threats_notification_logic.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using Ids = std::vector<std::uint64_t>;

// Knows the threats from 1 to their number, and every other that it is asked for.
class ManyThreats final : public qon::Object<product::IThreatsInfoProvider> {
 public:
  explicit ManyThreats(std::uint64_t count) : m_count(count) {}
  result_t GetThreatsByFilter(product::ThreatFilter, Ids& ids) override {
    for (std::uint64_t id = 1; id <= m_count; ++id) ids.push_back(id);
    return qon::sOk;
  }
  result_t GetThreatsByIDs(const Ids& ids, std::vector<product::ThreatInfo>& threats) override {
    // Answers for ids above m_count too. PublishFrozenGroups needs this: it makes a Product with 0
    // threats and then reports changes of ids from 1 on.
    for (const std::uint64_t id : ids) threats.push_back({.id = id, .category = 1});
    return qon::sOk;
  }

 private:
  const std::uint64_t m_count;
};

struct Product {
  explicit Product(std::uint64_t threats) {
    core.tracer->SetLevel(0);
    core.tessel.Remember(false);
    // Registered before the logic is made, so that the logic finds the provider however early it
    // asks.
    core.Register<product::IThreatsInfoProvider>(qon::MakeObject<ManyThreats>(threats));
    logic = MakeLogic<ThreatsNotificationLogic>(
        core.Environment(), qon::MakeObject<qon::Object<IBlNotificationsPublisher>>(),
        qon::MakeObject<qon::Object<IProductStatesReader>>());
  }
  void Load() {
    core.Signals().OnStartupDelayed();
    // Without the wait, the loading could still be running when a benchmark starts its own loop.
    core.WaitForTasks();
  }

  // The members depend on those above them and go in reverse order: the logic is released before
  // the core, and the core before the clock.
  fake::StoppedClock clock;
  TestCore core;
  qon::objptr_t<ThreatsNotificationLogic> logic;
};

void LoadThreats(benchmark::State& state) {
  for (auto _ : state) {
    // Made anew in each iteration, because a load is wanted each time; making and dropping the
    // product is therefore in the time.
    Product product(state.range(0));
    product.Load();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(LoadThreats)->Arg(20'000)->Arg(200'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void ChangeThreats(benchmark::State& state) {
  constexpr std::uint64_t kChanges = 100'000;
  Product product(state.range(0));
  product.Load();
  for (auto _ : state) {
    for (std::uint64_t i = 0; i < kChanges; ++i) {
      // The ids go round from 1: with 20,000 threats, i = 19,999 gives 20,000 and i = 20,000 gives
      // 1 again, so each threat changes five times. With 200,000 only the first half changes, once
      // each. The number of changes is the same for both.
      product.logic->OnThreatsChanged({{.threatId = 1 + i % state.range(0)}});
    }
    product.core.WaitForTasks();
  }
  state.SetItemsProcessed(state.iterations() * kChanges);
}
BENCHMARK(ChangeThreats)->Arg(20'000)->Arg(200'000)->Unit(benchmark::kMillisecond)->UseRealTime();

void PublishFrozenGroups(benchmark::State& state) {
  Product product(0);
  product.Load();
  std::uint64_t id = 0;
  for (std::uint32_t group = 0; group < state.range(0); ++group) {
    for (int i = 0; i < 9; ++i) product.logic->OnThreatsChanged({{.threatId = ++id}});
    product.logic->DiscardThreats(group);
  }
  for (auto _ : state) {
    // The clock stands still unless it is advanced, so without this step all iterations would fall
    // on the same moment.
    product.clock.Advance(1001);
    product.logic->OnActiveDisinfectionStarted();
    product.core.WaitForTasks();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(PublishFrozenGroups)->Arg(100)->Arg(1000)->Unit(benchmark::kMillisecond)->UseRealTime();

void AskForStates(benchmark::State& state) {
  // All eight threads run this function. The first to arrive makes and loads the product while the
  // others wait at the static, and then they share it.
  static const auto product = [] {
    auto made = std::make_unique<Product>(200'000);
    made->Load();
    return made;
  }();
  std::uint64_t id = state.thread_index();
  ThreatState answer{};
  for (auto _ : state) {
    // 7919 has no factor in common with 200,000, so a thread meets every id before one comes
    // again. Thread 0 asks for 7920, then 15839. The remainder is at most 199,999, which keeps id
    // + 1 among the known threats.
    id = (id + 7919) % 200'000;
    benchmark::DoNotOptimize(product->logic->GetThreatState(id + 1, answer));
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(AskForStates)->Iterations(125'000)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace bl::notification_center
