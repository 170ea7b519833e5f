// The reports writer under load: 200,000 mixed reports from four threads until the last one is
// committed, beside the same rows written with bare calls; how long publishers are held up (the
// worst of each thousand calls), without a limit and while a limit of 10 MB removes old reports;
// and the removal of 20,000 old reports, beside a delete that leaves it to the foreign keys.
// "writer ms" is the processor time of the thread that writes: other work on the machine changes it
// less than the time that passes.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <thread>

#include "benchmarks/reports_rows.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/testing/clock.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "reporting/writer/reports_writer.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::reporting {
namespace {

using sqlite_wrappers::SqliteDb;
using Clock = std::chrono::steady_clock;

constexpr int kEvents = 200'000;
constexpr int kThreads = 4;
constexpr const char16_t* kPath =
    u"C:\\ProgramData\\Morvath Lab\\OXR16.0.1\\Report\\Database\\reports.db";

double ThreadMilliseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return time.tv_sec * 1e3 + time.tv_nsec / 1e6;
}

double SecondsSince(Clock::time_point begin) {
  return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Looks at the file each time the writer has written.
class Watcher final : public qon::Object<IReportsWriterEventsSink> {
 public:
  result_t OnReportsChanged() override {
    if (!m_db) m_db = std::make_unique<SqliteDb>(kPath, nullptr);
    writerMilliseconds = ThreadMilliseconds();
    last = m_db->Prepare("select max(id) from TaskEvent").Step().GetInt64(0);
    return qon::sOk;
  }
  double writerMilliseconds = 0;
  std::atomic<std::int64_t> last{0};

 private:
  std::unique_ptr<SqliteDb> m_db;
};

struct Product {
  explicit Product(std::uint32_t megabytes) {
    core.tracer->SetLevel(300);
    tessel::cProductSettings settings;
    settings.LimitReportsSize = megabytes != 0;
    settings.ReportsMegabytes = megabytes;
    settings.LimitReportsTime = 0;
    core.Signals().OnSettingsApplied(settings);
    writer->Subscribe(watcher.Get());
    core.Signals().OnStartup(false);
  }
  ~Product() {
    core.Signals().OnStop();
    writer->Unsubscribe(watcher.Get());
  }

  fake::Machine machine;
  fake::DriveRoot drives;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Watcher> watcher = qon::MakeObject<Watcher>();
  const qon::objptr_t<ReportsWriter> writer = MakeLogic<ReportsWriter>(core.Environment());
};

// Gives the time of each call.
std::vector<double> PublishAll(ReportsWriter& writer) {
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
    });
  }
  for (std::thread& thread : threads) thread.join();
  return times;
}

void Publish(benchmark::State& state) {
  double slowest = 0, writer = 0;
  for (auto _ : state) {
    Product product(static_cast<std::uint32_t>(state.range(0)));
    const auto begin = Clock::now();
    std::vector<double> times = PublishAll(*product.writer);
    while (product.watcher->last < kEvents) {
      product.clock.Advance(1000);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    state.SetIterationTime(SecondsSince(begin));
    writer += product.watcher->writerMilliseconds;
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
    const double usedBefore = ThreadMilliseconds();
    for (int i = 0; i < kEvents; i += 1000) writer.WriteBatch(1000);
    state.SetIterationTime(SecondsSince(begin));
    used += ThreadMilliseconds() - usedBefore;
  }
  state.SetItemsProcessed(state.iterations() * kEvents);
  state.counters["writer ms"] = benchmark::Counter(used, benchmark::Counter::kAvgIterations);
}

template <class Remove>
void RemoveOldReports(benchmark::State& state, Remove remove) {
  for (auto _ : state) {
    fake::DriveRoot drives;
    const ReportsDbModel model(u"1.0", {});
    qon::Event stop;
    ReportsDatabase database(
        model, u"C:\\Report\\reports.db", nullptr, [](const auto&) {}, stop);
    database.Start();
    BareWriter(u"C:\\Report\\reports.db").WriteBatch(20'000);
    const auto begin = Clock::now();
    remove(database);
    state.SetIterationTime(SecondsSince(begin));
  }
}

void RemoveOldReportsByWriter(benchmark::State& state) {
  RemoveOldReports(state, [](ReportsDatabase& database) { database.ApplyLimits({.days = 1}); });
}
void RemoveOldReportsByForeignKeys(benchmark::State& state) {
  RemoveOldReports(state, [](ReportsDatabase& database) {
    database.Connection()->Exec("delete from TaskEvent; PRAGMA incremental_vacuum;");
  });
}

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
