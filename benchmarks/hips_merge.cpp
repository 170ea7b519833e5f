// The merge of the settings of the host intrusion prevention, which runs at every start: the
// complexity is to be linear in the number of applications.
#include <benchmark/benchmark.h>

#include "qon/utf.h"
#include "wud_platform/src/bl_lib/logic/hips/settings_merge.h"

namespace {

using tessel::CHipsSettings;
using tessel::HipsApplication;

constexpr std::uint32_t kOwnNode = 0x40000000;

// Four rules for each application. Half of the applications are in both settings.
CHipsSettings MakeSettings(std::uint32_t applications, std::uint32_t firstId) {
  CHipsSettings settings;
  HipsApplication group{.id = HipsApplication::kGroup | 2, .parentId = HipsApplication::kRootId};
  group.name = u"trusted";
  for (std::uint32_t id = firstId; id < firstId + applications; ++id) {
    HipsApplication application{.id = id, .parentId = group.id};
    application.name =
        u"c:\\program files\\some program\\program" + qon::FromUtf8(std::to_string(id));
    group.children.push_back(std::move(application));
    for (std::uint32_t rule = 0; rule < 4; ++rule) {
      settings.rules.push_back(
          {.id = kOwnNode | (id * 4 + rule), .applicationId = id, .resourceId = 1});
    }
  }
  settings.applications.children.push_back(std::move(group));
  return settings;
}

void BM_HipsMerge(benchmark::State& state) {
  const auto applications = static_cast<std::uint32_t>(state.range(0));
  const CHipsSettings current = MakeSettings(applications, 1000);
  const CHipsSettings database = MakeSettings(applications, 1000 + applications / 2);
  for (auto _ : state) {
    state.PauseTiming();
    CHipsSettings updated = database;
    state.ResumeTiming();
    bl::hips::MergeSettings(nullptr, current, updated);
    benchmark::DoNotOptimize(updated);
  }
  state.SetComplexityN(applications);
}
BENCHMARK(BM_HipsMerge)
    ->Arg(5000)
    ->Arg(10000)
    ->Arg(20000)
    ->Arg(40000)
    ->Unit(benchmark::kMillisecond)
    ->Complexity();

}  // namespace
