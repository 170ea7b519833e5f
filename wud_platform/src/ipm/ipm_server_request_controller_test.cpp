#include "ipm_server_request_controller.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ipm_check_content_updates_controller.h"
#include "platform/testing/clock.h"
#include "platform/testing/morvath_fan.h"
#include "wud_platform/bl/interfaces/product_states.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"

namespace bl::ipm {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The content service and the parameters of its requests. Logs "Poke 6": the reason.
struct FakeService final
    : qon::Object<IContentService, IServerRequestInitiator, IRequestParameters,
                  IContentUpdatesChecker,
                  EventsSubscriptionImpl<IServerContentUpdateEventsSubscription>> {
  explicit FakeService(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}

  result_t IsContentUpToDate() override { return upToDate; }
  result_t Poke(PokeReason reason) override {
    calls->Add("Poke", static_cast<std::uint32_t>(reason));
    return pokeResult;
  }
  result_t CheckRequestParametersChanged(bool& changed, bool store) override {
    changed = areChanged;
    if (store) areChanged = false;
    return qon::sOk;
  }
  result_t CheckContentUpdates() override { return calls->Add("CheckContentUpdates"), qon::sOk; }
  void Answer(std::uint32_t seconds) {
    NotifySinks(&IServerContentUpdateEvents::OnServerResponse,
                Response{.secondsTillNextRequest = seconds});
  }
  void Finish(result_t result) {
    NotifySinks(&IServerContentUpdateEvents::OnContentSynchronized, result);
  }

  const std::shared_ptr<fake::CallLog> calls;
  result_t upToDate = qon::sOk;
  result_t pokeResult = qon::sOk;
  bool areChanged = false;
};

struct FakeParameters final : qon::Object<IIpmParametersConfigurator> {
  result_t GetParameter(IpmParameter key, qon::variant_t& value) override {
    if (!isTest || key != IpmParameter::kTest) return qon::eNotFound;
    return value = true, qon::sOk;
  }
  bool isTest = false;
};

struct StatusSink final : qon::Object<IServerRequestStatusEvents> {
  result_t OnServerRequestStatusChanged(std::uint32_t status) override {
    return heard.push_back(status), qon::sOk;
  }
  std::vector<std::uint32_t> heard;
};

class ServerRequestController : public ::testing::Test {
 protected:
  ServerRequestController() {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    core.Register<IServerRequestInitiator>(service);
    core.Register<IRequestParameters>(service);
    core.Register<IContentUpdatesChecker>(service);
    core.Register<IServerContentUpdateEventsSubscription>(service);
  }
  qon::objptr_t<IPMServerRequestController> Make() {
    return MakeLogic<IPMServerRequestController>(core.Environment(), parameters, service);
  }
  std::vector<std::string> Take() { return core.calls->Take(); }

  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<FakeService> service = qon::MakeObject<FakeService>(core.calls);
  const qon::objptr_t<FakeParameters> parameters = qon::MakeObject<FakeParameters>();
};

TEST_F(ServerRequestController, AsksOnScheduleAndThenWhenTheServerWants) {
  core.environment->Set(u"IpmUpdateStartupDelay", u"100");
  const auto controller = Make();
  core.Signals().OnStartup(true);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 10800 100"));
  clock.Advance(100'000);
  EXPECT_THAT(Take(), ElementsAre("Poke 6"));
  service->Answer(3600);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 3600 3600"));
  clock.Advance(2 * 3600'000);
  EXPECT_THAT(Take(), ElementsAre("Poke 6", "Poke 6"));
  // A schedule that is there stays.
  core.Signals().OnStartup(true);
  EXPECT_THAT(Take(), IsEmpty());
}

TEST_F(ServerRequestController, NeitherFloodsTheServerNorForgetsIt) {
  const auto controller = Make();
  core.Signals().OnStartup(true);
  Take();
  service->Answer(0);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 60 60"));
  service->Answer(0xFFFFFFFF);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 604800 604800"));

  // What earlier versions have stored.
  for (const std::uint32_t period : {0u, 1u, 0xFFFFFFFF}) {
    core.Environment().GetScheduler()->SetSimpleSchedule(
        0x17E831DD, {.period = period, .delay = period, .value = 1, .name = "", .flag = true});
    Take();
    core.Signals().OnStartup(true);
    EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 604800 1800")) << period;
  }
}

TEST_F(ServerRequestController, AsksAsSoonAsItMay) {
  const auto controller = Make();
  service->pokeResult = qon::sFalse;
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  core.Signals().OnStartup(true);
  Take();
  service->pokeResult = qon::sOk;
  core.Signals().OnEulaAccepted();
  EXPECT_THAT(Take(), ElementsAre("Poke 1"));
}

TEST_F(ServerRequestController, StartsAtOnceInTests) {
  parameters->isTest = true;
  const auto controller = Make();
  core.Signals().OnStartup(true);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 10800 0"));
}

TEST_F(ServerRequestController, AsksAfterAnInstallationAndAgainWhenThatFailed) {
  const auto controller = Make();
  service->pokeResult = qon::eNotReady;
  core.Signals().OnPostInstall(PostInstallReason::kInstall);
  EXPECT_THAT(Take(), ElementsAre("Poke 1"));
  service->pokeResult = qon::sOk;
  core.Signals().OnStartup(true);
  EXPECT_THAT(Take(), ElementsAre("SetSimpleSchedule 0x17e831dd 10800 1800", "Poke 1"));
  // From now on only with something new to say.
  core.Signals().OnStartup(true);
  EXPECT_THAT(Take(), IsEmpty());
}

TEST_F(ServerRequestController, IgnoresPokesThatCannotChangeTheAnswer) {
  const auto controller = Make();
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kContentRequested), qon::eCancelled);
  service->upToDate = qon::sFalse;
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kContentRequested), qon::eAlreadyDone);
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kFirstStart), qon::sOk);
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kFirstStart), qon::eAlreadyDone);
  EXPECT_THAT(Take(), ElementsAre("Poke 1"));

  core.Signals().OnStartup(true);
  Take();
  service->areChanged = true;
  core.Signals().OnLocalizationChanged("en", "en");
  EXPECT_THAT(Take(), IsEmpty());
  core.Signals().OnLocalizationChanged("en", "de");
  EXPECT_THAT(Take(), ElementsAre("Poke 4"));
  service->areChanged = true;
  core.Get<fake::MorvathFanEvents>().Fire(
      &product::IMorvathFanSettingsEvents::OnMorvathFanStatusChanged, true);
  EXPECT_THAT(Take(), ElementsAre("Poke 5"));
}

TEST_F(ServerRequestController, TellsWhetherARequestRunsOrIsDue) {
  const auto controller = Make();
  const auto sink = qon::MakeObject<StatusSink>();
  controller->Subscribe(sink.Get());
  const auto status = [&] {
    std::uint32_t value = 9;
    EXPECT_EQ(controller->GetServerRequestStatus(value), qon::sOk);
    return value;
  };
  EXPECT_EQ(status(), 0u);
  controller->PokeServerRequest(PokeReason::kScheduled);
  EXPECT_EQ(status(), 1u);
  service->pokeResult = qon::eAlreadyDone;
  controller->PokeServerRequest(PokeReason::kScheduled);
  EXPECT_EQ(status(), 1u);
  service->Finish(qon::eNotReady);
  EXPECT_EQ(status(), 0u);
  service->areChanged = true;
  EXPECT_EQ(status(), 1u);
  EXPECT_TRUE(service->areChanged);
  service->areChanged = false;
  service->pokeResult = qon::sFalse;
  controller->PokeServerRequest(PokeReason::kScheduled);
  core.WaitForTasks();
  EXPECT_THAT(sink->heard, ElementsAre(1, 0, 1, 0));
  controller->Unsubscribe(sink.Get());
}

TEST_F(ServerRequestController, LivesWithoutTheServiceAndItsEvents) {
  core.Remove<IServerContentUpdateEventsSubscription>();
  const auto controller = Make();
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kScheduled), qon::sOk);
  core.Remove<IServerRequestInitiator>();
  EXPECT_EQ(controller->PokeServerRequest(PokeReason::kScheduled), qon::eUnspecified);
}

TEST_F(ServerRequestController, LetsContentBeCheckedOnceTheProductHasStarted) {
  const auto controller = MakeLogic<IPMCheckContentUpdatesController>(core.Environment());
  const ProductStateItems none;
  const auto checks = [&] {
    core.WaitForTasks();
    return Take().size();
  };
  core.Signals().OnScheduledEvent(kNewsCheckSchedule);
  core.Signals().OnProductStateChanged({none, none});
  EXPECT_EQ(checks(), 0u);
  core.Signals().OnStartup(false);
  EXPECT_EQ(checks(), 1u);
  core.Signals().OnProductStateChanged({none, none});
  core.Signals().OnScheduledEvent(1);
  EXPECT_EQ(checks(), 1u);
  core.Signals().OnScheduledEvent(kNewsCheckSchedule);
  EXPECT_EQ(checks(), 1u);
  core.Signals().OnLocalizationChanged("en", "de");
  EXPECT_EQ(checks(), 1u);
}

}  // namespace
}  // namespace bl::ipm
