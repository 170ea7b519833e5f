// The way of a version 13 configuration to version 16, with three values a key: beside reading the
// file alone, and with ten times as many keys each time.
#include <benchmark/benchmark.h>

#include "platform/tessel/records/product_settings.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/host.h"
#include "platform/testing/task_manager.h"
#include "platform/testing/task_services.h"
#include "platform/testing/tessel.h"
#include "upgrade/profile_context.h"
#include "upgrade/settings_upgrader.h"
#include "upgrade/testing/old_settings.h"
#include "upgrade/version_chain.h"

namespace {

using namespace bl::upgrade;
using tessel::RegistryKey;

// Times three stretches of the same way: loading the old file, loading it and running the version
// chain into a profile tree in memory, and the complete upgrader working against a task manager.
// Each benchmark sets up the machine first, writes a file with the asked number of keys once, and
// then repeats its stretch on that file. The times are fitted to a linear growth over 1,000,
// 10,000 and 100,000 keys.
constexpr const char16_t* kFile = u"C:\\install.cfg";

// Half of the keys stand in one long row, the others in groups of ten; the rules have to look into
// neither of them, nor past any.
void WriteSettings(std::size_t keys) {
  RegistryKey top = MakeOldSettings(13);
  RegistryKey& row = top.Create(u"Product\\settings\\row");
  RegistryKey& groups = top.Create(u"Product\\profiles\\Hips\\settings\\groups");
  for (std::size_t i = 0; i < keys; ++i) {
    // Even numbers go to the row, odd ones to the groups. Twenty numbers in a row hold ten odd
    // ones, so keys 1, 3 up to 19 share the group made from 0, and key 21 opens the next.
    RegistryKey& parent = i % 2 == 0 ? row : groups.Create(u"group" + tessel::ElementName(i / 20));
    RegistryKey& key = parent.Create(u"key" + tessel::ElementName(i));
    key.SetValue(u"name", SettingsValue::Text(u"C:\\Program Files\\Program"));
    key.SetValue(u"enabled", SettingsValue::Number(1));
    key.SetValue(u"level", SettingsValue::Number(i));
  }
  WriteTesselSettings(kFile, top);
}

struct Machine {
  Machine() {
    host.tracer->SetLevel(0);
    InstallDefaults(u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Data");
  }
  // The order of the members matters: the drives and the host come first, because the tessel is
  // built from the host's locator.
  fake::DriveRoot drives;
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
};

void ReadOldSettings(benchmark::State& state) {
  Machine machine;
  // Written outside the loop, so that the writing is not timed.
  WriteSettings(state.range(0));
  for (auto _ : state) {
    std::shared_ptr<FregContext> settings;
    if (LoadConfiguration(kFile, settings) < 0) state.SkipWithError("not loaded");
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(ReadOldSettings)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->Unit(benchmark::kMillisecond)
    ->Complexity(benchmark::oN);

void UpgradeOldSettings(benchmark::State& state) {
  Machine machine;
  WriteSettings(state.range(0));
  for (auto _ : state) {
    // A new tree for each pass, or later passes would upgrade into what an earlier one had left.
    // It is declared before the context that is loaded from its address, and so outlives it.
    tessel::cProfileTree product;
    product.name = u"Product";
    product.m_cfg.m_settings = qon::anyptr_t(tessel::cProductSettings());
    product.children.resize(1);
    product.children[0].name = u"Protection";
    const auto target = std::make_shared<ProfileContext>();
    target->LoadFromProfile(&product);
    std::shared_ptr<FregContext> settings;
    if (LoadConfiguration(kFile, settings) < 0) state.SkipWithError("not loaded");
    // The chain takes the source by its interface. Moving the pointer hands over the ownership, so
    // no second owner keeps the old settings alive.
    std::shared_ptr<IUpgradeContext> source = std::move(settings);
    RunVersionChain(source, target);
    benchmark::DoNotOptimize(product);
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(UpgradeOldSettings)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->Unit(benchmark::kMillisecond)
    ->Complexity(benchmark::oN);

// All the way to the running product.
void UpgradeProduct(benchmark::State& state) {
  Machine machine;
  // One task manager serves the whole run and is made known to the host before the first upgrade,
  // while the upgrader is created anew in each pass.
  fake::TaskManager tasks(machine.tessel);
  fake::ServeTasks(machine.host, tasks);
  WriteSettings(state.range(0));
  for (auto _ : state) {
    if (CreateSettingsUpgrader(&tasks)->Upgrade(nullptr, kFile, 0) < 0) {
      state.SkipWithError("not upgraded");
    }
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(UpgradeProduct)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->Unit(benchmark::kMillisecond)
    ->Complexity(benchmark::oN);

}  // namespace
