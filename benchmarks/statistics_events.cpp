// What comes by the thousands and is hardly ever sent: detections while an infected folder is
// scanned, and what the user does in the user interface. Beside the first, the way of the message
// alone.
#include <benchmark/benchmark.h>

#include "platform/tessel/messages.h"
#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/nyq_info.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/logic/statistics/statistics_logic.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace {

constexpr int kDetections = 100'000;
constexpr int kUiEvents = 1'000'000;

struct Participant final : qon::Object<bl::INyqMembershipCheck, bl::IEula> {
  qon::result_t CheckMembership() override { return qon::sOk; }
  qon::result_t IsAccepted(bool& accepted) override { return accepted = true, qon::sOk; }
};

struct Product {
  Product() {
    core.tracer->SetLevel(0);
    core.tessel.Remember(false);
    core.Provide<bl::IScheduler>(qon::MakeObject<bl::FakeScheduler>(core));
    const auto user = qon::MakeObject<Participant>();
    core.Register<bl::INyqMembershipCheck>(user);
    core.Register<bl::IEula>(user);
    core.Get<fake::StatisticsSendPolicy>().GiveConsent();
    statistics = bl::MakeLogic<bl::StatisticsLogic>(
        core.Environment(),
        qon::objptr_t<bl::IPersistentStorage>(
            bl::MakeLogic<bl::PersistentStorage>(core.Environment())),
        qon::objptr_t<bl::IUpdateState>(qon::MakeObject<qon::Object<bl::IUpdateState>>()));
  }

  fake::DriveRoot drives;
  fake::Machine machine;
  bl::TestCore core;
  qon::objptr_t<bl::StatisticsLogic> statistics;
};

// One in a hundred is new.
void Detections(benchmark::State& state) {
  Product product;
  const bool isListening = state.range(0);
  if (isListening) product.core.Signals().OnObjectInitDone();
  tessel::cDetectObjectInfo duplicate;
  duplicate.m_sTaskType = u"mc";
  duplicate.m_sObjectName = u"C:\\Users\\somebody\\Downloads\\setup.exe";
  duplicate.m_sDetectName = u"Test.File.Infected";
  duplicate.m_nObjectStatus = 2;
  tessel::cDetectObjectInfo detection = duplicate;
  duplicate.m_nObjectFlags = tessel::cDetectObjectInfo::kDuplicate;
  for (auto _ : state) {
    for (int i = 0; i < kDetections; ++i) {
      product.core.tessel.Send(tessel::kImportantEventsClass, 1, i % 100 ? duplicate : detection);
    }
  }
  state.counters["sent"] = product.core.Get<fake::StatisticsTransport>().Take().size();
}
BENCHMARK(Detections)
    ->ArgName("initialised")
    ->Arg(0)
    ->Arg(1)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond);

void UiEvents(benchmark::State& state) {
  Product product;
  tessel::cProductSettings settings;
  settings.UIStatCacheAmount = 10;
  product.core.Signals().OnSettingsApplied(settings);
  product.core.Signals().OnObjectInitDone();
  auto& transport = product.core.Get<fake::StatisticsTransport>();
  std::size_t batches = 0;
  for (auto _ : state) {
    for (int i = 0; i < kUiEvents; ++i) {
      product.statistics->ClickEvent("MainWindow.Scan");
      if (i % 10'000 == 9'999) batches += transport.Take().size();
    }
  }
  state.counters["batches"] = batches;
}
BENCHMARK(UiEvents)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
