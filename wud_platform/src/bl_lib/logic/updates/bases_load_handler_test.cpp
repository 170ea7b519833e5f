#include "bases_load_handler.h"

#include <gmock/gmock.h>

#include "platform/testing/bases.h"
#include "platform/testing/clock.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using product::BasesInfo;
using product::BasesType;
using product::IBasesLoadEvents;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

constexpr std::uint64_t kNoTime = ~std::uint64_t{0};

struct Event {
  BasesInfo info;
  BasesType type;
  BasesInfoEventReason reason;
};

struct Listener final : qon::Object<IBasesInfoEvents> {
  result_t OnBasesInfoChanged(const BasesInfo& info, BasesType type,
                              BasesInfoEventReason reason) override {
    return events.push_back({info, type, reason}), qon::sOk;
  }
  std::vector<Event> events;
};
struct TypeListener final : qon::Object<IBasesTypeEvents> {
  result_t OnBasesType(BasesType type) override { return types.push_back(type), qon::sOk; }
  std::vector<BasesType> types;
};

class BasesLoadHandlerTest : public ::testing::Test {
 protected:
  BasesLoadHandlerTest() {
    static_cast<IBasesInfoEventsSubscription&>(*handler).Subscribe(listener.Get());
    static_cast<IBasesTypeEventsSubscription&>(*handler).Subscribe(typeListener.Get());
  }
  template <class... Arguments>
  void Fire(Arguments... arguments) {
    core.Get<fake::BasesLoadEvents>().Fire(arguments...);
  }
  void Load(const BasesInfo& info, std::uint32_t reason = 0) {
    Fire(&IBasesLoadEvents::OnBasesLoaded, info, reason);
    core.WaitForTasks();
  }
  void Reject() {
    Fire(&IBasesLoadEvents::OnBasesRejected);
    core.WaitForTasks();
  }
  result_t GetType() {
    BasesType type{};
    return handler->GetBasesType(type);
  }

  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<BasesLoadHandler> handler = MakeLogic<BasesLoadHandler>(core.Environment());
  const qon::objptr_t<Listener> listener = qon::MakeObject<Listener>();
  const qon::objptr_t<TypeListener> typeListener = qon::MakeObject<TypeListener>();
};

TEST_F(BasesLoadHandlerTest, TellsOfEveryLoad) {
  core.Get<fake::Bases>().Set({}, BasesType::kReduced);
  Load({.basesTime = 1}, 0);
  Load({.basesTime = 2}, 1);
  Load({.basesTime = 3}, 5);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("unknown bases load reason: 5"));
  ASSERT_EQ(listener->events.size(), 3u);
  const BasesInfoEventReason reasons[] = {BasesInfoEventReason::kLoadedForReason0,
                                          BasesInfoEventReason::kLoadedForReason1,
                                          BasesInfoEventReason::kLoaded};
  for (std::size_t i = 0; i < 3; ++i) {
    EXPECT_EQ(listener->events[i].info.basesTime, i + 1);
    EXPECT_EQ(listener->events[i].type, BasesType::kReduced);
    EXPECT_EQ(listener->events[i].reason, reasons[i]);
  }
  EXPECT_EQ(typeListener->types, std::vector(3, BasesType::kReduced));
}

TEST_F(BasesLoadHandlerTest, KnowsTheDateBeforeTheType) {
  BasesInfo info;
  BasesDateInfo date;
  EXPECT_EQ(handler->GetBasesInfo(info), qon::eNotReady);
  EXPECT_EQ(handler->GetBasesInfo(date), qon::eNotReady);
  EXPECT_EQ(GetType(), qon::eNotReady);

  core.Remove<product::IBasesInfoProvider>();
  Load({.basesTime = 7});
  EXPECT_EQ(handler->GetBasesInfo(info), qon::sOk);
  EXPECT_EQ(info.basesTime, 7u);
  EXPECT_EQ(GetType(), qon::eNotReady);
  EXPECT_THAT(listener->events, IsEmpty());

  // They may be the last ones for weeks.
  core.Register<product::IBasesInfoProvider>(
      qon::objptr_t<product::IBasesInfoProvider>(&core.Get<fake::Bases>()));
  clock.Advance(1000);
  core.WaitForTasks();
  EXPECT_EQ(GetType(), qon::sOk);
  EXPECT_EQ(listener->events.size(), 1u);
}

TEST_F(BasesLoadHandlerTest, TellsOfARejectionWhateverTheEngineKnows) {
  core.Get<fake::Bases>().Set({.basesTime = 9, .state = BasesInfo::kCorrupted},
                              BasesType::kReduced);
  Reject();
  core.Remove<product::IBasesInfoProvider>();
  Reject();
  ASSERT_EQ(listener->events.size(), 2u);
  EXPECT_EQ(listener->events[0].info.basesTime, 9u);
  const Event& unknown = listener->events[1];
  EXPECT_EQ(unknown.reason, BasesInfoEventReason::kRejected);
  EXPECT_EQ(unknown.info.buildTime, kNoTime);
  EXPECT_EQ(unknown.info.state, BasesInfo::kCorrupted);
  EXPECT_THAT(typeListener->types, ElementsAre(BasesType::kReduced, BasesType::kFull));
  EXPECT_EQ(GetType(), qon::sOk);
}

TEST_F(BasesLoadHandlerTest, SaysWhetherTheDateIsValid) {
  const struct {
    std::uint32_t state;
    result_t loadResult;
    std::uint32_t dateState;
  } cases[] = {{4, qon::eProhibited, 1},
               {2, qon::eProhibited, 2},
               {2, qon::sOk, 4},
               {0, qon::eProhibited, 0},
               {6, 0, 0}};
  for (const auto& c : cases) {
    Load({.buildTime = 5, .state = c.state, .loadResult = c.loadResult});
    BasesDateInfo date;
    EXPECT_EQ(handler->GetBasesInfo(date), qon::sOk);
    EXPECT_EQ(date.date, 5u);
    EXPECT_EQ(date.state, c.dateState) << c.state;
  }
}

TEST_F(BasesLoadHandlerTest, TellsNobodyWhileTheProductStops) {
  core.lifeCycle->isStopping = true;
  Load({.basesTime = 7});
  Reject();
  BasesInfo info;
  EXPECT_EQ(handler->GetBasesInfo(info), qon::sOk);
  EXPECT_EQ(info.basesTime, 7u);
  EXPECT_THAT(listener->events, IsEmpty());
}

TEST(BasesLoadHandler, CatchesUpWithAnEngineThatCameLater) {
  TestCore core;
  auto& events = core.Get<fake::BasesLoadEvents>();
  events.Refuse(qon::eNotReady);
  const auto handler = MakeLogic<BasesLoadHandler>(core.Environment());
  EXPECT_THAT(core.tracer->Text(),
              HasSubstr("Cannot subscribe to antimalware::IBasesLoadEventsSubscription, rc =0x"));

  events.Refuse(qon::sOk);
  core.Get<fake::Bases>().Set({.basesTime = 7}, BasesType::kReduced);
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  BasesInfo info;
  BasesType type{};
  EXPECT_EQ(handler->GetBasesInfo(info), qon::sOk);
  EXPECT_EQ(info.basesTime, 7u);
  EXPECT_EQ(handler->GetBasesType(type), qon::sOk);
  EXPECT_EQ(type, BasesType::kReduced);
}

}  // namespace
}  // namespace bl
