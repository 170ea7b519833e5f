// Whether the script of secure banking belongs into a page, asked for each page that any browser
// opens: a million addresses against a thousand masks, from eight threads at once. Beside it stands
// the same with a lock around each question.
#include <benchmark/benchmark.h>

#include "platform/testing/secure_banking.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"
#include "wud_platform/src/orvik/partners_script_controller.h"

namespace bl {
namespace {

// Measures how fast one shared controller answers whether a script may go into a page. The setup
// builds the fixture with its thousand masks before the threads start, and the teardown drops it
// after they end, so the threads share it through a global pointer. One benchmark lets them ask
// freely, the other takes a common mutex around each question.
constexpr int kUrls = 1'000'000;
constexpr int kThreads = 8;

std::u16string Number(int number) {
  const std::string text = std::to_string(number);
  return {text.begin(), text.end()};
}

class Banks {
 public:
  Banks() {
    host.tracer->SetLevel(0);
    std::vector<product::ConfigurationInfo> banks(1000);
    // The masks run from bank0 to bank999, each with a wildcard for the path.
    for (int i = 0; i < 1000; ++i) banks[i].url = u"https://bank" + Number(i) + u".example/*";
    host.Get<fake::BankConfigurations>().Set(std::move(banks));
    controller = MakeLogic<OrvikPartnersScriptController>(host.Environment());
    // Comes last, when the banks are set and the controller exists.
    host.signals->OnObjectInitDone();
  }
  // Declared before the controller, so it is destroyed after it.
  TestEnvironment host;
  qon::objptr_t<OrvikPartnersScriptController> controller;
};

std::unique_ptr<Banks> g_banks;
void SetUp(const benchmark::State&) { g_banks = std::make_unique<Banks>(); }
void TearDown(const benchmark::State&) { g_banks = nullptr; }

void Decide(benchmark::State& state) {
  std::u16string urls[16];
  // Steps of 125 give 0 to 875 for the first eight addresses, which have a mask, and 1000 to 1875
  // for the other eight, which have none.
  for (int i = 0; i < 16; ++i) urls[i] = u"https://bank" + Number(i * 125) + u".example/pay";
  // Threads begin at different addresses, so they do not start on the same one.
  std::size_t next = state.thread_index();
  for (auto _ : state) {
    bool allowed = false;
    g_banks->controller->IsInjectionAllowed(urls[next++ % 16], allowed);
    benchmark::DoNotOptimize(allowed);
  }
  state.SetItemsProcessed(state.iterations());
}
// The iterations count per thread: 125,000 times eight makes the million.
BENCHMARK(Decide)
    ->Name("ScriptDecision/million_urls")
    ->Setup(SetUp)
    ->Teardown(TearDown)
    ->Iterations(kUrls / kThreads)
    ->Threads(kThreads)
    ->UseRealTime();

void DecideOneByOne(benchmark::State& state) {
  // Static, so that the threads share one lock.
  static std::mutex lock;
  const std::u16string url = u"https://bank999.example/pay";
  for (auto _ : state) {
    std::scoped_lock guard(lock);
    bool allowed = false;
    g_banks->controller->IsInjectionAllowed(url, allowed);
    benchmark::DoNotOptimize(allowed);
  }
  state.SetItemsProcessed(state.iterations());
}
// A tenth of the questions, 12,500 a thread.
BENCHMARK(DecideOneByOne)
    ->Name("ScriptDecision/one_by_one")
    ->Setup(SetUp)
    ->Teardown(TearDown)
    ->Iterations(kUrls / kThreads / 10)
    ->Threads(kThreads)
    ->UseRealTime();

}  // namespace
}  // namespace bl
