// Threats in great numbers: questions that the product answers by itself, and infections of many
// objects.
#include <benchmark/benchmark.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/threat_context.h"
#include "wud_platform/src/bl_lib/logic/threats/threat_disinfect_events.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace {

// None of the threads should wait for another.
void AutomaticAnswer(benchmark::State& state) {
  static std::unique_ptr<bl::TestProduct> product;
  if (state.thread_index() == 0) {
    product = std::make_unique<bl::TestProduct>();
    product->tracer->SetLevel(0);
    // Else the stand-in looks into the registry for it each time.
    product->environment->Set(u"ShowNonInteractiveAlerts", u"1");
    product->Load();
    product->SendStartup();
    product->ChangeSetting(&tessel::cProductSettings::m_bInteractive, 0);
  }
  for (auto _ : state) {
    tessel::cThreatDisinfectionAskAction question;
    question.m_nDefaultAction = tessel::ask_action::kDelete;
    std::uint64_t userInterface = 0;
    product->Core().GetBlService()->AskAction(nullptr, question.serid, question, &userInterface,
                                              nullptr);
    if (question.m_nResultAction != tessel::ask_action::kDelete) state.SkipWithError("no answer");
  }
  state.SetItemsProcessed(state.iterations());
  if (state.thread_index() == 0) product = nullptr;
}
BENCHMARK(AutomaticAnswer)->Threads(1)->Iterations(100'000)->UseRealTime();
BENCHMARK(AutomaticAnswer)->Threads(8)->Iterations(12'500)->UseRealTime();

void TreatmentOfManyObjects(benchmark::State& state) {
  bl::TestCore core;
  core.tracer->SetLevel(0);
  core.tessel.Remember(false);
  const auto events = bl::MakeLogic<bl::ThreatDisinfectEvents>(
      core.Environment(), qon::MakeObject<qon::Object<bl::ILegacyEventSink>>());
  const auto threat = qon::MakeObject<fake::ThreatContext>();
  threat->objects.assign(state.range(0), {0x5004, u"C:\\Users\\anna\\Documents\\letter.doc"});
  for (auto _ : state) {
    events->OnTreatAction(product::threat_action::kCure, threat.Get(), qon::sOk);
  }
  state.SetComplexityN(state.range(0));
}
BENCHMARK(TreatmentOfManyObjects)
    ->Range(1'000, 50'000)
    ->Complexity()
    ->Unit(benchmark::kMillisecond);

}  // namespace
