// The reports writer under load: 200,000 mixed reports from four threads until the last one is
// committed, beside the same rows written with bare calls; how long publishers are held up (the
// worst of each thousand calls), without a limit and while a limit of 10 MB removes old reports;
// the removal of 20,000 old reports, beside a delete that leaves it to the foreign keys; how long
// the user waits for two million to be cleared; and how long a lower age limit holds up the change
// of settings, new reports and the stop at 150 MB.
// "writer ms" is the processor time that is not the publishers': other work on the machine changes
// it less than the time that passes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <thread>

#include "benchmarks/reports_product.h"
#include "benchmarks/reports_rows.h"

namespace bl::reporting {
namespace {

constexpr int kEvents = 200'000;
constexpr int kThreads = 4;

// Gives the time of each call, and adds the processor time of all.
std::vector<double> PublishAll(ReportsWriter& writer, std::atomic<double>& milliseconds) {
  const Events events;
  std::vector<double> times(kEvents);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&, thread] {
      for (int i = thread; i < kEvents; i += kThreads) {
        const auto begin = Clock::now();
        events.ForOne(i / kThreads, [&](const auto& event) { writer.Publish(kTask, event); });
        times[i] = SecondsSince(begin);
      }
      milliseconds += Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    });
  }
  for (std::thread& thread : threads) thread.join();
  return times;
}

void Publish(benchmark::State& state) {
  double slowest = 0, writer = 0;
  for (auto _ : state) {
    Product product(static_cast<std::uint32_t>(state.range(0)));
    std::atomic<double> publishers = 0;
    const double usedBefore = Milliseconds(CLOCK_PROCESS_CPUTIME_ID);
    const auto begin = Clock::now();
    std::vector<double> times = PublishAll(*product.writer, publishers);
    product.Await(kEvents);
    state.SetIterationTime(SecondsSince(begin));
    writer += Milliseconds(CLOCK_PROCESS_CPUTIME_ID) - usedBefore - publishers;
    const auto rank = times.begin() + kEvents / 1000 * 999;
    std::nth_element(times.begin(), rank, times.end());
    slowest += *rank * 1e6;
  }
  state.SetItemsProcessed(state.iterations() * kEvents);
  using benchmark::Counter;
  state.counters["99.9% us"] = Counter(slowest, Counter::kAvgIterations);
  state.counters["writer ms"] = Counter(writer, Counter::kAvgIterations);
}

void WriteBare(benchmark::State& state) {
  double used = 0;
  for (auto _ : state) {
    Product product(0);
    BareWriter writer(kPath);
    const auto begin = Clock::now();
    const double usedBefore = Milliseconds(CLOCK_THREAD_CPUTIME_ID);
    for (int i = 0; i < kEvents; i += 1000) writer.WriteBatch(1000);
    state.SetIterationTime(SecondsSince(begin));
    used += Milliseconds(CLOCK_THREAD_CPUTIME_ID) - usedBefore;
  }
  state.SetItemsProcessed(state.iterations() * kEvents);
  state.counters["writer ms"] = benchmark::Counter(used, benchmark::Counter::kAvgIterations);
}

template <class Remove>
void RemoveOldReports(benchmark::State& state, Remove remove) {
  for (auto _ : state) {
    fake::DriveRoot drives;
    const ReportsDbModel model(u"1.0", {});
    ReportsDatabase database(model, u"C:\\Report\\reports.db", nullptr, [](const auto&) {});
    database.MakeReady();
    BareWriter(u"C:\\Report\\reports.db").WriteBatch(20'000);
    const auto begin = Clock::now();
    remove(database);
    state.SetIterationTime(SecondsSince(begin));
  }
}

void RemoveOldReportsByWriter(benchmark::State& state) {
  RemoveOldReports(state, [](ReportsDatabase& database) {
    database.ApplyLimits({.days = 1}, [] { return true; });
  });
}
void RemoveOldReportsByForeignKeys(benchmark::State& state) {
  RemoveOldReports(state, [](ReportsDatabase& database) {
    database.Connection()->Exec("delete from TaskEvent; PRAGMA incremental_vacuum;");
  });
}

void ClearReports(benchmark::State& state) {
  Product product(0);
  BareWriter(kPath).WriteBatch(2'000'000);
  for (auto _ : state) product.writer->ClearReports();
}

void LowerAgeLimit(benchmark::State& state) {
  tessel::cProductSettings before, after;
  before.LimitReportsTime = before.LimitReportsSize = after.LimitReportsSize = 0;
  after.LimitReportsTime = after.ReportsDays = 1;
  for (auto _ : state) {
    Product product(0);
    BareWriter(kPath).WriteBatch(1'300'000);
    product.clock.Advance(3 * 86'400'000);
    const auto begin = Clock::now();
    product.core.Signals().OnSettingsChanged(before, after);
    state.counters["settings ms"] = SecondsSince(begin) * 1e3;

    const std::int64_t last = product.watcher->last;
    for (int i = 0; i < 2'000; ++i) product.writer->Publish(kTask, NetworkAttackEvent());
    while (product.watcher->last == last) std::this_thread::yield();
    state.SetIterationTime(SecondsSince(begin));

    const auto stopped = Clock::now();
    product.core.Signals().OnStop();
    state.counters["stop ms"] = SecondsSince(stopped) * 1e3;
  }
}

BENCHMARK(ClearReports)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(LowerAgeLimit)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(WriteBare)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Publish)
    ->ArgName("megabytes")
    ->Arg(0)
    ->Arg(10)
    ->Iterations(3)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(RemoveOldReportsByForeignKeys)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK(RemoveOldReportsByWriter)->Iterations(5)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::reporting
