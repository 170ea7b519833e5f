// The way from a task's message to a report: a million clean files of a scan while only their
// number matters, and 100,000 detections from four threads until the last one is committed, beside
// the same reports handed straight to the writer.
#include <benchmark/benchmark.h>

#include <thread>

#include "benchmarks/reports_product.h"
#include "platform/tessel/records/detections.h"
#include "reporting/intake/legacy_event_sink.h"
#include "reporting/model/records/antimalware.h"
#include "reporting/model/records/network.h"
#include "reporting/model/records/protection_statistics.h"

namespace bl::reporting {
namespace {

// Compares two ways to the reports writer: messages raised on the core's signals with a
// LegacyEventSink listening, and direct calls of Publish. CleanFiles repeats one message in a
// single thread and waits for no commit. The detections go through ReportDetections, which starts
// the threads, lets them alternate between an object and an attack, and stops the time once Await
// has seen enough reports in the file. Each of those iterations needs a new Product, because Await
// goes by the highest id written so far.
constexpr int kDetections = 100'000;
constexpr int kThreads = 4;

tessel::cDetectObjectInfo Scanned(std::uint32_t status) {
  tessel::cDetectObjectInfo object;
  object.m_sTaskType = u"ods";
  object.m_sTaskName = u"Scan_My_Computer$1";
  object.m_nTaskId = 7;
  object.m_nObjectStatus = status;
  object.m_sObjectName = u"C:\\Users\\somebody\\Downloads\\setup.exe";
  object.m_sDetectName = u"Test.File.Suspicious";
  return object;
}

tessel::cNetworkAttackInfo Attack() {
  tessel::cNetworkAttackInfo attack;
  attack.m_sTaskType = u"ids";
  attack.protocol = 6;
  attack.address = {.version = 4, .v4 = 0xC0A80001};
  return attack;
}

void CleanFiles(benchmark::State& state) {
  Product product(0);
  const auto sink = MakeLogic<LegacyEventSink>(product.core.Environment(), product.writer);
  // Packed once before the loop, so that only raising the message is timed.
  const qon::anyptr_t message(Scanned(1));
  for (auto _ : state) product.core.Signals().OnTaskMessage(7, 0, 0, 0, message);
}

// Calls tell from all the threads at once, so it may only read what it shares with them or has to
// guard it.
template <class Tell>
void ReportDetections(benchmark::State& state, Product& product, const Tell& tell) {
  const auto begin = Clock::now();
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&] {
      // 25,000 calls in each thread, half of them for objects. kDetections has to divide evenly by
      // kThreads, or fewer reports would be told than Await waits for.
      for (int i = 0; i < kDetections / kThreads; ++i) tell(i % 2 == 0);
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Inside the measured time, which thus runs until the reports are committed and not just handed
  // over.
  product.Await(kDetections);
  state.SetIterationTime(SecondsSince(begin));
}

void DetectionsByMessages(benchmark::State& state) {
  const qon::anyptr_t object(Scanned(4)), attack(Attack());
  for (auto _ : state) {
    Product product(0);
    // Declared after the product, so it is released while the core and the writer still exist.
    const auto sink = MakeLogic<LegacyEventSink>(product.core.Environment(), product.writer);
    product.core.tessel.Remember(false);
    ReportDetections(state, product, [&](bool isObject) {
      product.core.Signals().OnTaskMessage(7, 0, 0, 0, isObject ? object : attack);
    });
  }
  state.SetItemsProcessed(state.iterations() * kDetections);
}

void DetectionsByWriter(benchmark::State& state) {
  const ReportTaskInfo scan{u"Scan_My_Computer$1", u"ods", 7}, guard{u"", u"ids", 8};
  SuspiciousObjectFoundEvent found;
  found.object = qon::anyptr_t(
      OnDemandScanObject{ODSObjectTypeEnum::File, u"C:\\Users\\somebody\\Downloads\\setup.exe"});
  found.detectName = u"Test.File.Suspicious";
  NetworkAttackEvent attack;
  attack.protocol = NetworkAttackBlockerProtocol::TCP;
  attack.attackerIP = "192.168.0.1";
  for (auto _ : state) {
    Product product(0);
    ReportDetections(state, product, [&](bool isObject) {
      if (isObject) {
        product.writer->Publish(scan, found);
        // Each detection comes with a statistic that counts it, so 100,000 detections take 200,000
        // calls of Publish.
        product.writer->Publish(scan, OnDemandScanStatistics{.scanned = 1});
      } else {
        product.writer->Publish(guard, attack);
        product.writer->Publish(guard, NetworkAttackStatistics{.blocked = 1});
      }
    });
  }
  state.SetItemsProcessed(state.iterations() * kDetections);
}

BENCHMARK(CleanFiles)->Iterations(1'000'000);
// Manual time takes only what SetIterationTime reports, which leaves out making and stopping the
// Product.
BENCHMARK(DetectionsByWriter)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK(DetectionsByMessages)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace bl::reporting
