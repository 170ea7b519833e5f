#include "bases_state.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "qon/datetime.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/logic/settings/persistent_storage.h"
#include "wud_platform/src/bl_lib/testing/fake_balloon_queue.h"
#include "wud_platform/src/bl_lib/testing/fake_bases_load_handler.h"
#include "wud_platform/src/bl_lib/testing/fake_scheduler.h"
#include "wud_platform/src/bl_lib/testing/listening_core.h"

namespace bl {
namespace {

using product::BasesInfo;
using product::BasesType;
using tessel::ScheduleMode;
using tessel::ScheduleType;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Items = std::vector<std::string>;

constexpr std::uint64_t kNow = fake::StoppedClock::kDefaultTime;
using qon::in_file_time::kDay;
constexpr std::uint64_t kHour = 3'600'000;  // milliseconds

struct Agreement final : qon::Object<IEula> {
  result_t IsAccepted(bool& out) override { return out = isAccepted, qon::sOk; }
  bool isAccepted = true;
};
struct LastUpdate final : qon::Object<IUpdateState> {
  bool IsLastUpdateFailed() override { return isFailed; }
  bool isFailed = false;
};
struct Automatic final : qon::Object<IAutoUpdate> {
  result_t GetSuccessPeriod(std::uint32_t& minutes) override { return minutes = 120, qon::sOk; }
  result_t IsUpdateAuto(bool& out) override { return out = isAuto, result; }
  bool isAuto = true;
  result_t result = qon::sOk;
};
struct Control final : qon::Object<IUpdaterControl> {
  result_t StartUpdater(UpdateStartLevel) override { return ++starts, result; }
  int starts = 0;
  result_t result = qon::sOk;
};
struct GraceListener final : qon::Object<IBasesStateEvents> {
  result_t OnGracePeriodChanged(bool grace) override { return events.push_back(grace), qon::sOk; }
  std::vector<bool> events;
};

class BasesStateTest : public ::testing::Test {
 protected:
  BasesStateTest() {
    core.Provide<IScheduler>(qon::MakeObject<FakeScheduler>(core));
    Restart();
    SetSchedule({.mode = ScheduleMode::kManual});
  }
  void Restart() {
    state = nullptr;
    storage = MakeLogic<PersistentStorage>(core.Environment());
    state = MakeLogic<BasesState>(
        core.Environment(), qon::objptr_t<IEula>(agreement),
        qon::objptr_t<IUpdateState>(lastUpdate), qon::objptr_t<IAutoUpdate>(automatic), states,
        storage, qon::objptr_t<IBasesInfo>(bases), qon::objptr_t<IBalloonQueue>(balloons),
        qon::objptr_t<IUpdaterControl>(control));
    static_cast<IBasesStateEventsSubscription&>(*state).Subscribe(listener.Get());
  }
  void SetSchedule(const tessel::cTaskSchedule& schedule) {
    core.tasks.SetProfileInfo("Updater", schedule);
  }
  Items Judge(std::uint64_t ageInDays, BasesType type = BasesType::kFull,
              std::uint32_t flags = BasesInfo::kDateValid) {
    bases->Load({.basesTime = kNow - ageInDays * kDay, .state = flags}, type);
    return Judge();
  }
  Items Judge() {
    state->OnBasesInfoChanged({}, {}, {});
    core.WaitForTasks();
    return Current();
  }
  Items Current() {
    Items items;
    states->GetItems(items);
    return items;
  }
  void Advance(std::uint64_t milliseconds) {
    clock.Advance(milliseconds);
    core.WaitForTasks();
  }

  fake::Machine machine;
  fake::StoppedClock clock;
  ListeningCore core;
  const qon::objptr_t<Agreement> agreement = qon::MakeObject<Agreement>();
  const qon::objptr_t<LastUpdate> lastUpdate = qon::MakeObject<LastUpdate>();
  const qon::objptr_t<Automatic> automatic = qon::MakeObject<Automatic>();
  const qon::objptr_t<Control> control = qon::MakeObject<Control>();
  const qon::objptr_t<GraceListener> listener = qon::MakeObject<GraceListener>();
  const qon::objptr_t<FakeBasesLoadHandler> bases = qon::MakeObject<FakeBasesLoadHandler>();
  const qon::objptr_t<FakeBalloonQueue> balloons = qon::MakeObject<FakeBalloonQueue>(core.calls);
  const qon::objptr_t<IProductStates> states = MakeLogic<ProductStatesProvider>(core.Environment());
  qon::objptr_t<IPersistentStorage> storage;
  qon::objptr_t<BasesState> state;
};

TEST_F(BasesStateTest, JudgesTheAge) {
  const struct {
    std::uint32_t old, veryOld;  // settings
    std::uint64_t age;
    Items items;
  } cases[] = {{7, 30, 6, {}},
               {7, 30, 10, {"BasesOld"}},
               {7, 30, 21, {"BasesVeryOld"}},
               {30, 60, 10, {}},
               {30, 60, 14, {"BasesOld"}},
               {30, 60, 21, {"BasesVeryOld"}},
               {7, 14, 14, {"BasesVeryOld"}}};
  for (const auto& c : cases) {
    {
      ProductSyncDataAccessor data(core.Core(), true);
      data.GetData().GetStateData().Set(&tessel::cProductSettings::BasesOldDays, c.old);
      data.GetData().GetStateData().Set(&tessel::cProductSettings::BasesVeryOldDays, c.veryOld);
    }
    EXPECT_EQ(Judge(c.age), c.items) << c.age;
  }
  EXPECT_THAT(Judge(100, BasesType::kFull, 0), IsEmpty());  // the date means nothing
  bases->Load({.basesTime = kNow + kDay, .state = BasesInfo::kDateValid});
  EXPECT_THAT(Judge(), IsEmpty());
  bases->Load({.basesTime = 0, .state = BasesInfo::kDateValid});
  EXPECT_THAT(Judge(), ElementsAre("BasesVeryOld"));
}

TEST_F(BasesStateTest, AnnouncesOnlyWhatChanges) {
  Judge(10);
  core.Take();
  for (int i = 0; i < 3; ++i) Judge();
  EXPECT_THAT(core.Take(), IsEmpty());
}

TEST_F(BasesStateTest, WaitsForTheNextUpdateBeforeItWarns) {
  const struct {
    tessel::cTaskSchedule schedule;
    std::uint64_t length;  // milliseconds
  } cases[] = {
      {{.mode = ScheduleMode::kAutomatic}, 4 * kHour},
      {{.mode = ScheduleMode::kTimetable, .type = ScheduleType::kHours, .hours = 3}, 6 * kHour},
      {{.mode = ScheduleMode::kTimetable, .type = ScheduleType::kDays}, 24 * kHour},
      {{.mode = ScheduleMode::kTimetable, .type = ScheduleType::kMinutes, .minutes = 10},
       kHour / 3},
  };
  for (const auto& c : cases) {
    SetSchedule(c.schedule);
    EXPECT_THAT(Judge(0), IsEmpty());
    listener->events.clear();
    EXPECT_THAT(Judge(10), ElementsAre("BasesOldGrace"));
    Advance(c.length - 1000);
    EXPECT_THAT(Judge(), ElementsAre("BasesOldGrace"));
    Advance(1000);
    EXPECT_THAT(Current(), ElementsAre("BasesOld"));
    EXPECT_THAT(listener->events, ElementsAre(true, false));
  }
}

TEST_F(BasesStateTest, GivesNoGraceToAnUpdaterThatFails) {
  SetSchedule({.mode = ScheduleMode::kAutomatic});
  EXPECT_THAT(Judge(10), ElementsAre("BasesOldGrace"));
  lastUpdate->isFailed = true;
  EXPECT_THAT(Judge(), ElementsAre("BasesOld"));
  agreement->isAccepted = false;
  EXPECT_THAT(Judge(), ElementsAre("BasesOldGrace"));
  Advance(10 * kHour);
  EXPECT_THAT(Judge(), ElementsAre("BasesOldGrace"));
  bool grace = false;
  EXPECT_EQ(state->IsInGracePeriod(grace), qon::sOk);
  EXPECT_TRUE(grace);
}

TEST_F(BasesStateTest, GraceOutlivesARestart) {
  SetSchedule({.mode = ScheduleMode::kAutomatic});
  Judge(10);
  Advance(kHour);
  Restart();
  core.Environment().GetScheduler()->DeleteSchedule(0x5569B7D5);
  core.Signals().OnStartupDelayed();
  EXPECT_THAT(Current(), ElementsAre("BasesOldGrace"));
  Advance(3 * kHour);
  EXPECT_THAT(Current(), ElementsAre("BasesOld"));
}

// Where the battery of the clock is empty, each start shows the year 2000 for some minutes.
TEST_F(BasesStateTest, GraceDoesNotBeginAnewWhereTheClockIsLost) {
  SetSchedule({.mode = ScheduleMode::kAutomatic});
  for (int day = 0; day < 3; ++day) {
    clock.SetTime(kNow - 15 * 365 * kDay);
    EXPECT_THAT(Judge(10), IsEmpty());
    clock.SetTime(kNow + day * kDay);
    EXPECT_THAT(Judge(), ElementsAre(day == 0 ? "BasesOldGrace" : "BasesOld"));
  }
  EXPECT_THAT(Judge(0), IsEmpty());
  EXPECT_THAT(Judge(10), ElementsAre("BasesOldGrace"));
}

TEST_F(BasesStateTest, RepairsCorruptedBases) {
  const auto judge = [this] { return Judge(0, BasesType::kFull, BasesInfo::kCorrupted); };
  control->result = qon::eUnexpected;
  for (int looks = 1; looks <= 3; ++looks) {
    EXPECT_THAT(judge(), ElementsAre("BasesCorrupted"));
    EXPECT_EQ(control->starts, looks);
  }
  control->result = qon::sOk;
  judge();
  EXPECT_EQ(control->starts, 4);
  judge();
  EXPECT_EQ(control->starts, 4);  // it is under way
  EXPECT_THAT(Judge(0), IsEmpty());

  automatic->isAuto = false;
  EXPECT_THAT(judge(), ElementsAre("BasesCorrupted"));
  automatic->result = qon::eUnexpected;
  Judge(0);
  EXPECT_THAT(judge(), ElementsAre("BasesCorrupted"));
  EXPECT_EQ(control->starts, 4);
}

TEST_F(BasesStateTest, TellsOnceOfReducedBases) {
  SetSchedule({.mode = ScheduleMode::kAutomatic});
  Judge(0, BasesType::kReduced);
  EXPECT_THAT(balloons->Take(), IsEmpty());
  Advance(4 * kHour);
  Judge();
  const auto shown = balloons->Take();
  ASSERT_EQ(shown.size(), 1u);
  EXPECT_EQ(shown[0].notificationId, eNtfBasesReduced);
}

// Databases that are replaced, and judged by somebody else, while they are looked at.
struct ReplacedBases final : qon::Object<IBasesInfo> {
  result_t GetBasesInfo(BasesInfo& info) override {
    info = {.basesTime = std::exchange(time, kNow), .state = BasesInfo::kDateValid};
    bool grace = false;
    return info.basesTime == kNow ? qon::sOk : state->IsInGracePeriod(grace);
  }
  result_t GetBasesType(BasesType& type) override { return type = BasesType::kFull, qon::sOk; }
  std::uint64_t time = kNow - 10 * kDay;
  BasesState* state = nullptr;
};

TEST_F(BasesStateTest, TheJudgementThatBeganLastCounts) {
  const auto replaced = qon::MakeObject<ReplacedBases>();
  const auto judge = MakeLogic<BasesState>(
      core.Environment(), qon::objptr_t<IEula>(agreement), qon::objptr_t<IUpdateState>(lastUpdate),
      qon::objptr_t<IAutoUpdate>(automatic), states, storage, qon::objptr_t<IBasesInfo>(replaced),
      qon::objptr_t<IBalloonQueue>(balloons), qon::objptr_t<IUpdaterControl>(control));
  replaced->state = judge.Get();
  bool grace = false;
  EXPECT_EQ(judge->IsInGracePeriod(grace), qon::sOk);
  EXPECT_THAT(Current(), IsEmpty());
}

TEST_F(BasesStateTest, KeepsItsVerdictWhenTheBasesCannotBeRead) {
  bool grace = false;
  EXPECT_EQ(state->IsInGracePeriod(grace), qon::eNotReady);
  EXPECT_THAT(Judge(), IsEmpty());
}

}  // namespace
}  // namespace bl
