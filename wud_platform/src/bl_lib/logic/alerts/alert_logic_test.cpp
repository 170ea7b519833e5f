#include "alert_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/product/application_control.h"
#include "platform/product/safe_browsers.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using namespace tessel;

struct Browsers final : qon::Object<product::ISafeBrowsersListGetter> {
  result_t GetBrowsersList(std::uint32_t processId, std::vector<std::uint32_t>& browsers) override {
    asked = processId;
    return browsers = {2}, qon::sOk;
  }
  std::uint32_t asked = 0;
};

class AlertLogicTest : public ::testing::Test {
 protected:
  AlertLogicTest() { Set(&cProductSettings::m_bInteractive, 0); }

  template <class Field>
  void Set(Field field, std::uint32_t value) {
    ProductSyncDataAccessor data(core.Core(), true);
    data.GetData().GetStateData().Set(field, value);
  }
  AlertDecision Decide(qon::RecordRef alert) {
    auto decision = static_cast<AlertDecision>(9);
    EXPECT_EQ(logic->DecideAlert(decision, 1, alert), qon::sOk);
    return decision;
  }
  std::uint64_t Route(std::int64_t processId) {
    cTaskAskAction alert;
    alert.m_nPid = processId;
    std::uint64_t routing = 0;
    bool wait = false;
    core.Signals().AlertCustomization(alert, 1, &routing, &wait);
    EXPECT_EQ(alert.m_nPid, processId);
    return routing;
  }

  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<AlertLogic> logic = MakeLogic<AlertLogic>(core.Environment());
};

template <class Record, class Change>
qon::anyptr_t Make(Change change) {
  Record record;
  change(record);
  return qon::anyptr_t(record);
}

TEST_F(AlertLogicTest, DecidesWhatIsShownWhenTheUserIsNotToBeAsked) {
  using enum AlertDecision;
  const auto task = [](const char16_t* type, std::uint32_t alert, std::uint32_t object = 0) {
    return Make<cTaskObjectAskAction>([&](auto& r) {
      r.m_sTaskType = type;
      r.m_nAlertType = alert;
      r.m_nObjectType = object;
    });
  };
  const std::pair<qon::anyptr_t, AlertDecision> cases[] = {
      {qon::anyptr_t(cTaskAskAction()), kHide},
      {Make<cTaskAskAction>([](auto& r) { r.m_bAlwaysAsk = 1; }), kUndecided},
      {Make<cFirewallNotifyAskAction>([](auto& r) { r.m_nFlags = 0x200001; }), kUndecided},
      {qon::anyptr_t(cTrafficSelfAskAction()), kHide},
      {Make<cTrafficSelfAskAction>([](auto& r) { r.m_nSslResult = -1; }), kUndecided},
      {qon::anyptr_t(cAntiPhishingLateAskAction()), kUndecided},
      {qon::anyptr_t(cPasswordAskAction()), kUndecided},
      {qon::anyptr_t(cThreatDisinfectionAskAction()), kHide},
      {qon::anyptr_t(cPupwareSystemSettingsChangeAskAction()), kUndecided},
      {task(u"hips_group", 40), kHide},
      {task(u"firewall", 66), kUndecided},
      {task(u"hipstask", 1, 58), kUndecided},
      {task(u"hipstask", 1, 59), kUndecided},
      {task(u"hipstask", 1), kHide},
      {Make<cAskObjectAction>([](auto& r) { r.m_nTaskId = 0x63D86F3; }), kUndecided},
      {Make<cAskObjectAction>([](auto& r) {
         r.m_aVerdictCategories = {7, 1004};
       }),
       kUndecided},
      {Make<cAskObjectAction>([](auto& r) {
         r.m_sTaskType = u"SW2";
         r.m_nDetectStatus = 3;
       }),
       kUndecided},
      {qon::anyptr_t(cUserAccountListRequest()), kUndecided},
  };
  for (const auto& [alert, decision] : cases) {
    EXPECT_EQ(Decide(alert), decision) << (&alert - &cases[0].first);
  }
  core.environment->Set(u"ShowNonInteractiveAlerts", u"0");
  EXPECT_EQ(Decide(cPasswordAskAction()), kHide);
  Set(&cProductSettings::m_bInteractive, 1);
  EXPECT_EQ(Decide(cThreatDisinfectionAskAction()), kUndecided);
}

TEST_F(AlertLogicTest, AnswersInTheUsersPlace) {
  const auto answer = [&](auto record, std::uint32_t defaultAction, std::uint32_t danger = 0,
                          std::uint32_t reason = 1) {
    record.m_nDefaultAction = defaultAction;
    record.m_nDangerLevel = danger;
    record.m_nNotCuredReason = reason;
    record.m_bApplyToAll = 1;
    EXPECT_TRUE(core.Signals().AutomaticAnswer(1, record));
    return record.m_nResultAction;
  };
  EXPECT_EQ(answer(cThreatDisinfectionAskAction(), 4), 4u);
  for (const std::uint32_t removal : {0x2u, 0x4u, 0x800u, 0x2004u}) {
    EXPECT_EQ(answer(cThreatDisinfectionAskAction(), removal, 2), 0x400u) << removal;
  }
  EXPECT_EQ(answer(cThreatDisinfectionAskAction(), 1, 2, 7), 0x400u);
  EXPECT_EQ(answer(cTaskObjectAskAction(), 4), 0x10u);
  EXPECT_EQ(answer(cPupwareSystemSettingsChangeAskAction(), 4), 0x10u);
  cTaskObjectAskAction group;
  group.m_sTaskType = u"hipstask";
  group.m_nAlertType = 40;
  EXPECT_EQ(answer(group, 4), 2u);
  Set(&cProductSettings::m_bDeleteMediumDangerObjects, 1);
  EXPECT_EQ(answer(cThreatDisinfectionAskAction(), 4, 2), 4u);

  cTrafficSelfAskAction traffic;
  EXPECT_TRUE(core.Signals().AutomaticAnswer(1, traffic));
  EXPECT_EQ(traffic.m_nResult, 1u);
  EXPECT_FALSE(core.Signals().AutomaticAnswer(1, cUserAccountListRequest()));
}

struct Hips final : qon::Object<product::IHipsServiceStateController> {
  result_t SetInteractiveMode(bool on) override {
    if (result == qon::sOk) isInteractive = on;
    return result;
  }
  result_t result = qon::sOk;
  bool isInteractive = false;
};

TEST(AlertLogicAlone, TellsTheProgramControlWhetherTheUserIsAsked) {
  fake::StoppedClock clock;
  TestCore core;
  const auto hips = qon::MakeObject<Hips>();
  core.Remove<product::IHipsServiceStateController>();
  const auto logic = MakeLogic<AlertLogic>(core.Environment());
  cProductSettings before, now;
  before.m_bInteractive = 0;
  now.m_bInteractive = 1;
  core.Signals().OnSettingsChanged(before, now);
  core.Register<product::IHipsServiceStateController>(hips);
  hips->result = qon::eNotReady;
  clock.Advance(1000);
  hips->result = qon::sOk;
  clock.Advance(2000);
  EXPECT_TRUE(hips->isInteractive);
  core.Signals().OnSettingsChanged(now, before);
  EXPECT_FALSE(hips->isInteractive);
}

TEST_F(AlertLogicTest, ShowsChangesOfBrowsersThatAreThere) {
  machine->processes.push_back({.id = 88, .sessionId = 1});
  cPupwareBrowserSettingsChangeAskAction change;
  change.m_nPid = 88;
  change.m_nBrowser = 2;
  EXPECT_EQ(Decide(change), AlertDecision::kUndecided);  // nobody can tell
  const auto browsers = qon::MakeObject<Browsers>();
  core.Register<product::ISafeBrowsersListGetter>(browsers);
  EXPECT_EQ(Decide(change), AlertDecision::kHide);
  EXPECT_EQ(browsers->asked, 88u);
  change.m_nBrowser = 1;
  EXPECT_EQ(Decide(change), AlertDecision::kUndecided);
  change.m_nBrowser = 7;
  EXPECT_EQ(Decide(change), AlertDecision::kUndecided);
}

TEST_F(AlertLogicTest, SendsAlertsToTheSessionOfTheProcess) {
  machine->processes.insert(machine->processes.end(),
                            {{.id = 10, .sessionId = 2},
                             {.id = 11, .parentId = 10, .sessionId = 3, .terminated = true},
                             {.id = 12, .parentId = 13, .terminated = true},  // a circle
                             {.id = 13, .parentId = 12, .terminated = true},
                             {.id = 20}});
  EXPECT_EQ(Route(-1), AlertRouting::kDefault);
  EXPECT_EQ(Route(99), AlertRouting::kDefault);
  EXPECT_EQ(Route(10), 2u);
  EXPECT_EQ(Route(11), 2u);
  EXPECT_EQ(Route(12), AlertRouting::kDefault);
  EXPECT_EQ(Route(20), AlertRouting::kDefault);
  core.Remove<product::IProcessMonitor>();
  EXPECT_EQ(Route(10), AlertRouting::kDefault);
}

TEST_F(AlertLogicTest, TellsServicesFromUsersInTheFirstSessionOfOldSystems) {
  const auto user = [](std::uint8_t id) {
    return windows::Sid{1, 1, 0, 0, 0, 0, 0, 5, id, 0, 0, 0};
  };
  machine->version = {.major = 5, .minor = 1, .build = 2600};
  machine->processes.front().parentId = 30;  // services.exe
  machine->processes.insert(machine->processes.end(),
                            {{.id = 4},
                             {.id = 20, .parentId = 4, .user = user(7)},
                             {.id = 21, .parentId = 20, .user = user(20)},
                             {.id = 22, .parentId = 20, .user = user(20), .sandboxed = true},
                             {.id = 23, .parentId = 20, .user = user(7)},
                             {.id = 30, .parentId = 4, .user = user(7)},
                             {.id = 31, .parentId = 30, .user = user(7)}});
  const std::pair<std::uint32_t, std::uint64_t> cases[] = {
      {20, 0}, {21, AlertRouting::kDefault}, {22, 0}, {23, 0}, {31, AlertRouting::kDefault}};
  for (const auto& [process, routing] : cases) EXPECT_EQ(Route(process), routing) << process;
}

TEST_F(AlertLogicTest, PlaysTheSoundThatTheUserWants) {
  cNotificationSettings root;
  root.children = {{.eventId = 1, .subId = 2}, {.children = {{.eventId = 3, .subId = 1}}}};
  {
    ProductSyncDataAccessor data(core.Core(), true);
    cProductSettings settings = data.GetData().GetStateData().Settings();
    settings.m_NotificationSettings = root;
    data.GetData().GetStateData().Assign(settings);
  }
  const auto plays = [&](std::uint32_t danger) {
    cAskObjectAction alert;
    alert.m_nDangerLevel = danger;
    core.Signals().AlertCustomization(alert, 1, nullptr, nullptr);
    return alert.m_bPlaySound;
  };
  EXPECT_EQ(plays(1), 0u);
  EXPECT_EQ(plays(2), 1u);
  EXPECT_EQ(plays(5), 0u);
  Set(&cProductSettings::m_bSoundsEnabled, 0);
  EXPECT_EQ(plays(2), 0u);
}

}  // namespace
}  // namespace bl
