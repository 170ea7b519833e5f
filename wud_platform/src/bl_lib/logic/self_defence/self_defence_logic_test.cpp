#include "self_defence_logic.h"

#include <gmock/gmock.h>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/testing/clock.h"
#include "platform/testing/self_defence.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

struct Nyq final
    : qon::Object<INyqParticipation, EventsSubscriptionImpl<INyqParticipationEventsSubscription>> {
  result_t CheckMembership() override { return isParticipant ? qon::sOk : qon::sFalse; }
  void Choose(bool participate) {
    isParticipant = participate;
    NotifySinks(&INyqParticipationEvents::OnParticipationChanged, participate);
  }
  bool isParticipant = true;
};

struct Reports final : qon::Object<ILegacyEventSink> {
  void Process(std::uint32_t id, qon::RecordRef record, std::uint32_t, std::uint32_t) override {
    const auto* event = record.As<tessel::cProtectionNotify>();
    ASSERT_TRUE(event);
    EXPECT_EQ(id, 0x4001Bu);
    EXPECT_EQ(event->m_sTaskType, u"selfprot");
    EXPECT_EQ(event->m_sTaskName, u"selfprot");
    objects.push_back(event->text1);
  }
  std::vector<std::u16string> objects;
};

class SelfDefenceLogicTest : public ::testing::Test {
 protected:
  struct Processor final : qon::Object<product::ISelfDefenceEventProcessor> {
    explicit Processor(int& c) : count(c) { ++count; }
    ~Processor() override { --count; }
    int& count;
  };

  SelfDefenceLogicTest() {
    core.RegisterClass(Processor::clsid, [this] { return qon::MakeObject<Processor>(processors); });
    core.Register<INyqParticipationEventsSubscription>(nyq);
    logic = MakeLogic<SelfDefenceLogic>(core.Environment(), reports, nyq);
  }
  void Set(bool enabled) {
    tessel::cProductSettings old, now;
    {
      ProductSyncDataAccessor data(core.Core(), true);
      ProductStateData& state = data.GetData().GetStateData();
      old = state.Settings();
      state.Set(&tessel::cBLBaseSettings::EnableSelfProtection, enabled);
      now = state.Settings();
    }
    core.Signals().OnSettingsChanged(qon::RecordRef(old), qon::RecordRef(now));
  }
  qon::result_t Ask(std::uint32_t message) {
    tessel::cFSSyncRequest request{.processId = 12};
    return core.tessel.Send(tessel::kFsSyncClass, message, qon::RecordRef(request));
  }

  int processors = 0;
  fake::StoppedClock clock;
  TestCore core;
  const qon::objptr_t<Nyq> nyq = qon::MakeObject<Nyq>();
  const qon::objptr_t<Reports> reports = qon::MakeObject<Reports>();
  qon::objptr_t<SelfDefenceLogic> logic;
};

TEST_F(SelfDefenceLogicTest, HasBlockedAccessesDealtWithWhileTheUserAgrees) {
  const struct {
    const char* what;
    std::function<void()> act;
    int processors;
  } steps[] = {
      {"start", [&] { core.Signals().OnStartup(false); }, 1},
      {"setting off", [&] { Set(false); }, 0},
      {"participation while the setting is off", [&] { nyq->Choose(true); }, 0},
      {"setting on", [&] { Set(true); }, 1},
      {"participation again", [&] { nyq->Choose(true); }, 1},
      {"no participation", [&] { nyq->Choose(false); }, 0},
      {"setting off and on without participation", [&] { Set(false), Set(true); }, 0},
      {"participation", [&] { nyq->Choose(true); }, 1},
      {"stop", [&] { core.Signals().OnStop(); }, 0},
  };
  for (const auto& step : steps) {
    step.act();
    EXPECT_EQ(processors, step.processors) << step.what;
  }
  EXPECT_THAT(core.calls->Take(), ElementsAre("StartEventProcessor", "SelfDefence Stop"));
}

TEST_F(SelfDefenceLogicTest, TriesUntilBlockedAccessesAreDealtWith) {
  core.Get<fake::SelfDefence>().result = qon::eNotReady;
  core.RegisterClass(Processor::clsid, [] { return qon::objptr_t<Processor>(); });
  core.Signals().OnStartup(false);
  core.Get<fake::SelfDefence>().result = qon::sOk;
  core.RegisterClass(Processor::clsid, [this] { return qon::MakeObject<Processor>(processors); });
  core.calls->Take();
  clock.Advance(600'000);
  EXPECT_EQ(processors, 1);
  EXPECT_THAT(core.calls->Take(), ElementsAre("StartEventProcessor"));
}

TEST_F(SelfDefenceLogicTest, PassesRequestsOnWhileThereIsADriver) {
  EXPECT_EQ(Ask(tessel::kFsSyncOn), qon::eInvalidState);
  EXPECT_EQ(core.Signals().OnObjectInitDone(), qon::sOk);
  EXPECT_EQ(Ask(tessel::kFsSyncOn), 1);
  EXPECT_EQ(Ask(tessel::kFsSyncOff), 1);
  EXPECT_EQ(Ask(tessel::kRegisterInvisible), 1);
  EXPECT_EQ(Ask(0x1003), qon::eUnexpected);
  EXPECT_EQ(core.tessel.Send(tessel::kFsSyncClass, tessel::kFsSyncOn), qon::eInvalidArgument);
  EXPECT_THAT(core.calls->Take(), ElementsAre("SetProcessFsSync 12 1", "SetProcessFsSync 12 0",
                                              "RegisterInvisibleProcess 12"));
  core.Get<fake::SelfDefence>().result = qon::eNotFound;
  EXPECT_EQ(Ask(tessel::kFsSyncOn), qon::Code(0x800000C5));
  core.Signals().OnStop();
  EXPECT_EQ(Ask(tessel::kFsSyncOn), qon::eInvalidState);
}

TEST_F(SelfDefenceLogicTest, ReportsWhatWasBlocked) {
  tessel::cProtectionNotify notification;
  notification.text1 = u"C:\\product.dll";
  core.tessel.Send(tessel::kSelfDefenceClass, tessel::kProtectionNotify,
                   qon::RecordRef(notification));
  core.tessel.Send(tessel::kSelfDefenceClass, tessel::kProtectionNotify);
  EXPECT_THAT(reports->objects, ElementsAre(u"C:\\product.dll"));
  EXPECT_EQ(notification.m_sTaskName, u"");
}

}  // namespace
}  // namespace bl
