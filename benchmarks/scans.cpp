// What a change of a task's state costs when all components of the product hear of it, and what
// each further component adds that does not care.
#include <benchmark/benchmark.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_names.h"
#include "wud_platform/bl/signal_hub.h"

namespace {

// 200 profiles take turns.
void TaskStateChange(benchmark::State& state, const char16_t* type) {
  bl::TestProduct product;
  product.tracer->SetLevel(0);
  product.tessel.Remember(false);
  product.Load();
  product.SendStartup();
  std::vector<tessel::cProfileTree> profiles(200);
  for (std::size_t i = 0; i < profiles.size(); ++i) {
    profiles[i].type = type;
    profiles[i].name = u"Profile" + qon::FromUtf8(std::to_string(i));
    product.tasks.AddProfile("Product", profiles[i]);
    product.tasks.StartTask(profiles[i].name);
    // The runtime id is read back after the start, so that the copy sent in the loop carries the
    // id under which the task manager knows the task.
    profiles[i].m_nRuntimeId = product.tasks.Profile(profiles[i].name).m_nRuntimeId;
  }
  constexpr std::uint32_t kStates[] = {tessel::kTaskStarting, tessel::kTaskRunning,
                                       tessel::kTaskPaused, tessel::kTaskCompleted};
  bl::SignalHub& signals = product.Core().Signals();
  // The additional listeners do no more than compare the type, which leaves the cost of calling
  // them.
  for (int i = 0; i < state.range(0); ++i) {
    signals.OnTaskStateChanged.Connect([](const tessel::cProfileBase& task) {
      benchmark::DoNotOptimize(task.type == tessel::task_type::kUpdater);
    });
  }
  std::size_t change = 0;
  for (auto _ : state) {
    tessel::cProfileBase& task = profiles[change % profiles.size()];
    // The profile turns with each change, the state after a full round of 200: changes 0 to 199
    // send starting, 200 to 399 running, then paused and completed, and change 800 begins again
    // with starting.
    task.state = kStates[change++ / profiles.size() % std::size(kStates)];
    signals.OnTaskStateChanged(task);
  }
  state.SetItemsProcessed(state.iterations());
}
// 100,000 changes are 125 full cycles of 800. The run with 0 listeners is the base from which the
// price of 100 more is read.
BENCHMARK_CAPTURE(TaskStateChange, guard, u"oas")->Arg(0)->Arg(100)->Iterations(100'000);
BENCHMARK_CAPTURE(TaskStateChange, scan, u"ods")->Arg(0)->Arg(100)->Iterations(100'000);

}  // namespace
