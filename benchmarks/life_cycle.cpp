// What the product costs the host: a start up to "started" and a stop, beside the making of all
// components alone; and the memory that the running product holds.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <thread>

#include "ferrin/src/bl_fe/registration_table.h"
#include "ferrin/src/bl_fe/testing/test_product.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace {
constexpr std::uint32_t kFailures = 300;  // what a host traces at customers'
constexpr std::uint32_t kStarts = 500;
std::atomic<std::ptrdiff_t> g_allocated{0};
}  // namespace

void* operator new(std::size_t size) {
  void* memory = std::malloc(size);
  if (!memory) throw std::bad_alloc();
  g_allocated += malloc_usable_size(memory);
  return memory;
}
void operator delete(void* memory) noexcept {
  g_allocated -= malloc_usable_size(memory);
  std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept { operator delete(memory); }

namespace {

// What the stand-ins remember is no cost of the product.
void ForgetCalls(bl::TestProduct& product) {
  product.tessel.Forget();
  product.calls->Take();
}

void Start(benchmark::State& state) {
  bl::TestProduct product;
  product.tracer->SetLevel(kFailures);
  std::ptrdiff_t held = 0;
  for (auto _ : state) {
    const std::ptrdiff_t before = g_allocated;
    if (product.Load() != qon::sOk || product.SendStartup() != qon::sOk) {
      state.SkipWithError("The product does not start");
    }
    state.PauseTiming();
    ForgetCalls(product);
    // The host keeps what it needs for the next start, so only the first one shows all.
    if (held == 0) held = g_allocated - before;
    product.Unload();
    ForgetCalls(product);
    state.ResumeTiming();
  }
  state.counters["bytes_held"] = static_cast<double>(held);
}
BENCHMARK(Start)->Unit(benchmark::kMicrosecond);

void Stop(benchmark::State& state) {
  bl::TestProduct product;
  for (auto _ : state) {
    state.PauseTiming();
    ForgetCalls(product);
    product.tracer->Clear();
    product.tracer->SetLevel(kStarts);
    product.Load();
    product.SendStartup();
    // The opening of their database is no part of the stop.
    while (product.tracer->Text().find("Reports started") == std::string::npos) {
      std::this_thread::yield();
    }
    product.tracer->SetLevel(kFailures);
    state.ResumeTiming();
    product.SendPrepareToStop();
    product.Unload();
  }
}
BENCHMARK(Stop)->Unit(benchmark::kMicrosecond);

void MakeAllComponents(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    {
      bl::TestCore core(&bl::RegisterLogicTable);
      core.tracer->SetLevel(kFailures);
      core.SetModule(&qonGetObjectFactory);
      state.ResumeTiming();
      core.Core()->GetLogicFactory()->CreateStartupLogics();
      state.PauseTiming();
    }
    state.ResumeTiming();
  }
}
BENCHMARK(MakeAllComponents)->Unit(benchmark::kMicrosecond);

}  // namespace
