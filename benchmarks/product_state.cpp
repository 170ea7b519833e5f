// Changes of the product's state, and what they cost the components that follow protection.
//
// A component removes its family of items and adds those that hold, whatever has changed. Beside it
// stands the plain way: sets that are copied when a scope begins and when it ends.
#include <benchmark/benchmark.h>

#include "wud_platform/bl/interfaces/legacy_event_sink.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/protection/protection_state.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

// Sets the cost of changing the product's state in ProductStatesProvider beside the same changes
// on copied sets, with 100,000 scopes in an iteration and the same 30 names. A read through
// ProductSyncDataAccessor stands beside a bare recursive lock. At the end one task of a made
// profile fails and recovers, once with ProtectionState present and once with the task manager
// alone, which is then also asked for the profile.
constexpr int kScopes = 100'000;

constexpr std::string_view kNames[] = {"BasesCorrupted",
                                       "BasesOld",
                                       "BasesVeryOld",
                                       "SomeBasesNeedUpdate",
                                       "TasksMalfunction",
                                       "ThreatsNeedReboot",
                                       "UpdateNotAuto",
                                       "TasksDisabled",
                                       "ThreatsMalwareUntreated",
                                       "HighRiskTasksNotRunning",
                                       "HighRiskTasksDisabled",
                                       "BasesVeryOldGrace",
                                       "BasesOldGrace",
                                       "TasksNotRunning",
                                       "ProtectionNotRunning",
                                       "ProtectionDisabled",
                                       "ProtectionSafeMode",
                                       "ProductNotAutoRun",
                                       "UpdateNeedReboot",
                                       "ThreatsSuspiciousUntreated",
                                       "ThreatsRiskwareUntreated",
                                       "ProductNoEula",
                                       "NotImportantTasksDisabled",
                                       "NewVersionAvailable",
                                       "ProtectionNotInstalled",
                                       "ProductNotProtected",
                                       "TasksDisabledByPolicy",
                                       "BasesGracePeriod",
                                       "ProductNeedRestart",
                                       "ProductForceUpdateNeedReboot"};
// The loops below end at a literal 30, so a change in the number of names has to be made there as
// well.
static_assert(std::size(kNames) == 30);

class QuietCore : public TestCore {
 public:
  QuietCore() {
    tracer->SetLevel(0);
    tessel.Remember(false);
  }
};

// One item comes or goes in each scope.
void WriterScopes(benchmark::State& state) {
  QuietCore core;
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  for (auto _ : state) {
    for (int scope = 0; scope < kScopes; ++scope) {
      // Lives for one round of the loop, so what the guard does at its end is timed with the
      // scope.
      ProductStateWriterGuard writer(states.Get());
      for (std::string_view name : kNames) writer->RemoveItem(name);
      // Even scopes add all 30 names, odd ones start at 1 and add 29. So only the first name comes
      // and goes; the others are removed and added again with no change in the end.
      for (std::size_t i = scope % 2; i < 30; ++i) writer->AddItem(kNames[i], NotifyNone);
    }
  }
  state.SetItemsProcessed(state.iterations() * kScopes);
}
BENCHMARK(WriterScopes)->Unit(benchmark::kMillisecond);

// The same work on sets that are copied for the comparison and for the announcement.
void CopiedSets(benchmark::State& state) {
  // No other thread takes this lock. It is there so that the plain way pays for locking too.
  std::recursive_mutex lock;
  std::set<std::string, std::less<>> current, previous, pending;
  for (auto _ : state) {
    for (int scope = 0; scope < kScopes; ++scope) {
      std::unique_lock held(lock);
      // Has to be copied before the first erase, since the comparison below needs the state from
      // the start of the scope.
      previous = current;
      pending.clear();
      for (std::string_view name : kNames) {
        current.erase(std::string(name));
        pending.erase(std::string(name));
      }
      for (std::size_t i = scope % 2; i < 30; ++i) current.emplace(kNames[i]);
      // True in each scope: the first goes from no names to 30, and later ones alternate between
      // 29 and 30.
      bool changed = current != previous;
      // Copies all three sets while the lock is still held, so the record could be read after
      // unlocking whatever happens to the originals.
      const auto record = std::make_tuple(current, previous, pending);
      held.unlock();
      benchmark::DoNotOptimize(changed);
      // Handing over the address keeps the compiler from dropping copies that nobody reads.
      benchmark::DoNotOptimize(&record);
    }
  }
  state.SetItemsProcessed(state.iterations() * kScopes);
}
BENCHMARK(CopiedSets)->Unit(benchmark::kMillisecond);

void ReadingScopes(benchmark::State& state) {
  QuietCore core;
  for (auto _ : state) {
    // Made and destroyed in each iteration, so the figure is for a whole scope with one setting
    // read in it.
    const ProductSyncDataAccessor data(core.Core(), false);
    benchmark::DoNotOptimize(data.GetData().GetStateData().Settings().EnableSelfProtection);
  }
}
BENCHMARK(ReadingScopes);

void RecursiveMutex(benchmark::State& state) {
  std::recursive_mutex lock;
  // The lock is released at the end of each iteration; with one thread this is the price of
  // locking without a wait.
  for (auto _ : state) std::scoped_lock held(lock);
}
BENCHMARK(RecursiveMutex);

// A profile of 40 tasks, of which one after the other fails and recovers.
void FillProfile(fake::TaskManager& tasks) {
  tessel::cProfileTree protection;
  protection.name = u"Protection";
  protection.isMonitoring = protection.m_cfg.enabled = 1;
  protection.state = tessel::kTaskRunning;
  // The 40 characters from A on run through Z, the six signs that follow it, and a to h, so all
  // names differ and Task_C is among them.
  for (char16_t c = u'A'; c < u'A' + 40; ++c) {
    protection.children.push_back(protection);
    // The copy of the parent brings the tasks added so far, so the third would arrive with Task_A
    // and Task_B below it. Clearing leaves a plain task that keeps the parent's running state and
    // its flags.
    protection.children.back().children.clear();
    protection.children.back().name = std::u16string(u"Task_") + c;
  }
  tasks.AddProfile("Product", protection);
}

void TaskEvents(benchmark::State& state) {
  QuietCore core;
  FillProfile(core.tasks);
  const auto states = MakeLogic<ProductStatesProvider>(core.Environment());
  // Not named again, but it has to stay alive through the loop: without it the events would be
  // timed with no ProtectionState there.
  const auto component = MakeLogic<ProtectionState>(
      core.Environment(), qon::MakeObject<qon::Object<ILegacyEventSink>>(), states, nullptr);
  bool fails = false;
  for (auto _ : state) {
    // Turned each time, so that every event changes the task's state; the first one is a failure.
    fails = !fails;
    core.tasks.Finish("Task_C", fails ? tessel::kTaskFailed : tessel::kTaskRunning);
  }
}
BENCHMARK(TaskEvents);

// What the task manager needs for the same events, and to show the profile.
void TaskEventsAlone(benchmark::State& state) {
  QuietCore core;
  FillProfile(core.tasks);
  bool fails = false;
  for (auto _ : state) {
    fails = !fails;
    core.tasks.Finish("Task_C", fails ? tessel::kTaskFailed : tessel::kTaskRunning);
    // A new tree for each query, so nothing is left in it from the last one; filling and freeing
    // it are in the time.
    tessel::cProfileTree protection;
    core.tasks.GetProfileInfo("Protection", protection, tessel::ITaskManager::kWithoutSettings);
  }
}
BENCHMARK(TaskEventsAlone);

}  // namespace
}  // namespace bl
