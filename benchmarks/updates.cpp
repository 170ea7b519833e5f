// What the updater's questions cost in a product with many tasks: the filter with the ids of all
// components, and the table behind it.
#include <benchmark/benchmark.h>

#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/updates/components_updater.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

constexpr int kProfiles = 2'000, kIdsPerProfile = 20;

// Neighbours share half of their components, and every third profile depends on the next one.
tessel::cProfileTree MakeProduct() {
  tessel::cProfileTree product;
  product.name = u"Group";
  for (int i = 0; i < kProfiles; ++i) {
    tessel::cProfileTree task;
    task.name = u"Task" + qon::FromUtf8(std::to_string(i));
    task.m_cfg.enabled = 1;
    for (int id = 0; id < kIdsPerProfile; ++id) {
      task.components += u"component" + qon::FromUtf8(std::to_string(i * 10 + id)) + u";";
    }
    if (i % 3 == 0) task.dependencies = u"Task" + qon::FromUtf8(std::to_string(i + 1));
    product.children.push_back(std::move(task));
  }
  return product;
}

void ListComponents(benchmark::State& state) {
  const tessel::cProfileTree product = MakeProduct();
  for (auto _ : state) benchmark::DoNotOptimize(ListProfileComponents(product, kEnabledProfiles));
  state.SetItemsProcessed(state.iterations() * kProfiles * kIdsPerProfile);
}
BENCHMARK(ListComponents)->Unit(benchmark::kMillisecond);

void GetTaskFilters(benchmark::State& state) {
  TestCore core;
  core.tracer->SetLevel(0);
  core.tasks.AddProfile("Product", MakeProduct());
  const qon::objptr_t<IProductStatesReader> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  const auto updater = MakeLogic<ComponentsUpdater>(
      core.Environment(), states,
      qon::objptr_t<IUpdateHistory>(qon::MakeObject<qon::Object<IUpdateHistory>>()));
  std::u16string filters;
  for (auto _ : state) updater->GetTaskFilters(kEnabledProfiles, filters);
  state.SetItemsProcessed(state.iterations() * kProfiles * kIdsPerProfile);
}
BENCHMARK(GetTaskFilters)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl
