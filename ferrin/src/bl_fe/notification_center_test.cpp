// The notifications as a user interface has them: it lists them, offers their actions, and hears of
// what becomes of that.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ferrin/src/bl_fe/testing/test_product.h"
#include "platform/tessel/messages.h"
#include "platform/testing/clock.h"
#include "platform/testing/environment.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/interfaces/bl_service.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/product_state_items.h"

namespace bl::notification_center {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;

// Plays both sides of a user interface: it hears the center's events and is the executer passed
// along with a chosen action. ListThreats and Choose work on the copy that the last
// OnNotificationsChanged made, so they show what the product has announced, not what the center
// would say if asked now.
class UserInterface final : public qon::Object<INotificationCenterEvents, IUiExecuter> {
 public:
  explicit UserInterface(qon::IServiceLocator* product)
      : m_actions(qon::GetInterface<IActionExecuter>(product)) {
    const auto center = qon::GetInterface<INotificationCenter>(product);
    EXPECT_EQ(center->CreateUserNotificationCenter("S-1-5-21-1", m_center.Ref()), qon::sOk);
    EXPECT_EQ(center->GetEventsSubscription(0, m_events.Ref()), qon::sOk);
    m_events->Subscribe(this);
  }
  // The constructor subscribes, and nothing here unsubscribes by itself, so a test calls this
  // before it tells the product to stop.
  void Close() { m_events->Unsubscribe(this); }

  result_t OnNotificationsChanged() override {
    std::vector<NotificationGroup> groups;
    // The event carries no data, so the whole list is read anew. This happens before the lock is
    // taken: m_lock guards only m_threats, and the center is not called while it is held.
    m_center->GetNotifications(groups);
    std::scoped_lock lock(m_lock);
    m_threats.clear();
    for (const NotificationGroup& group : groups) {
      for (const qon::anyptr_t& notification : group.notifications) {
        const std::string& id = notification.As<Notification>()->id;
        // The match is on a part of the id, so "NoThreats", "ThreatGroup" and "ThreatsNeedReboot"
        // are kept as well. An empty list therefore means that the center says nothing about
        // threats, which is different from saying that there are none.
        if (id.find("Threat") != id.npos) m_threats.push_back(notification);
      }
    }
    return qon::sOk;
  }

  std::vector<std::string> ListThreats() {
    std::scoped_lock lock(m_lock);
    std::vector<std::string> lines;
    for (const qon::anyptr_t& notification : m_threats) {
      lines.push_back(notification.As<Notification>()->id);
      // Only notifications about a single threat have this type and get its number, as in
      // "ThreatsMalwareUntreated 3"; "ThreatGroup" stays a bare id.
      const auto* threat = notification.As<NotificationWithThreatData>();
      if (threat) lines.back() += ' ' + std::to_string(threat->threatId);
    }
    return lines;
  }
  std::string Status() {
    AggregatedStatus status;
    // Unlike the list, the status is asked of the center at the moment of the call.
    EXPECT_EQ(m_center->GetAggregatedStatus(status), qon::sOk);
    return status.status;
  }
  // On the first of the threats' notifications.
  result_t Choose(const std::string& action) {
    std::unique_lock lock(m_lock);
    const qon::anyptr_t notification = m_threats.at(0);
    // The action may change the notifications, and OnNotificationsChanged takes the same
    // non-recursive mutex, so holding it during ExecuteAction could deadlock. The local copy stays
    // usable when m_threats is cleared meanwhile. An empty list makes at(0) throw.
    lock.unlock();
    EXPECT_THAT(notification.As<Notification>()->actions, Contains(action));
    bool flag = false;
    return m_actions->ExecuteAction(action, notification, this, &flag);
  }

 private:
  const qon::objptr_t<IActionExecuter> m_actions;
  qon::objptr_t<IUserNotificationCenter> m_center;
  qon::objptr_t<INotificationCenterEventsSubscription> m_events;
  std::mutex m_lock;
  std::vector<qon::anyptr_t> m_threats;
};

// Start and EndStart are separate so that a test can attach its user interfaces between the
// startup and the delayed startup event. The clock is declared before the product, so it exists
// first and is destroyed last.
class NotificationCenterOfTheProduct : public ::testing::Test {
 protected:
  void Start() {
    ASSERT_EQ(product.Load(), qon::sOk);
    ASSERT_EQ(product.SendStartup(), qon::sOk);
  }
  void EndStart() {
    product.Core().GetStateProvider()->OnStartupDelayedEvent();
    Wait();
  }
  void Wait() {
    // The clock stands still unless moved. The first wait lets running tasks set their timers, the
    // step of 1001 ms makes those of up to a second due, and the second wait lets their work
    // finish.
    product.WaitForTasks();
    clock.Advance(1001);
    product.WaitForTasks();
  }
  void Report(const std::vector<product::ThreatChange>& changes) {
    // This only announces changes. The fake provider has to hold the new state already, because
    // whoever hears the event may read it at once.
    product.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
    Wait();
  }

  fake::StoppedClock clock;
  TestProduct product;
};

TEST_F(NotificationCenterOfTheProduct, ShowsThreatsAndTreatsThemAtTheUsersWish) {
  Start();
  const auto first = qon::MakeObject<UserInterface>(product.Locator());
  const auto second = qon::MakeObject<UserInterface>(product.Locator());
  EndStart();
  EXPECT_THAT(first->ListThreats(), ElementsAre("NoThreats"));

  std::vector<product::ThreatInfo> threats = {{.id = 1, .category = 1}, {.id = 2, .category = 3}};
  threats.push_back({.id = 3, .category = 1});
  product.Get<fake::Threats>().Set(threats);
  Report({{.threatId = 1}, {.threatId = 2}, {.threatId = 3}});
  // Malware of category 1 comes before riskware of category 3, and within a category the higher id
  // comes first: 3, 1, then 2.
  EXPECT_THAT(first->ListThreats(),
              ElementsAre("ThreatsMalwareUntreated 3", "ThreatsMalwareUntreated 1",
                          "ThreatsRiskwareUntreated 2"));

  std::vector<product::ThreatChange> changes;
  // Seven more threats make ten. Three were listed one by one, ten are shown as a single group.
  for (std::uint64_t id = 4; id <= 10; ++id) {
    threats.push_back({.id = id, .category = 1});
    changes.push_back({.threatId = id});
  }
  product.Get<fake::Threats>().Set(threats);
  Report(changes);
  EXPECT_THAT(first->ListThreats(), ElementsAre("ThreatGroup"));
  EXPECT_EQ(second->ListThreats(), first->ListThreats());
  EXPECT_EQ(second->Status(), "ProtectionCritical");

  // What was recorded up to here is taken away, so the check below looks at calls that follow the
  // choice.
  product.calls->Take();
  EXPECT_EQ(first->Choose("ProcessAllThreats"), qon::sOk);
  product.WaitForTasks();
  // The order is that of the list: malware from 10 down to 1 without 2, and then 2, the only
  // riskware.
  EXPECT_THAT(product.calls->Take(), Contains("ProcessThreats 10,9,8,7,6,5,4,3,1,2 0 0"));

  // The provider is emptied before the events are fired, so a reader finds no threats left when it
  // hears of the changes.
  product.Get<fake::Threats>().Set({});
  changes.clear();
  for (std::uint64_t id = 1; id <= 10; ++id) changes.push_back({.threatId = id, .status = 1});
  Report(changes);
  for (const auto& ui : {first, second}) {
    EXPECT_THAT(ui->ListThreats(), ElementsAre("NoThreats"));
    EXPECT_NE(ui->Status(), "ProtectionCritical");
    ui->Close();
  }
  product.SendPrepareToStop();
}

TEST_F(NotificationCenterOfTheProduct, TellsOfThreatsAlsoWhenTheirComponentComesLate) {
  auto& threats = product.Get<fake::Threats>();
  // The fakes are picked up before their interfaces are removed, so that the same objects can be
  // registered later.
  const qon::objptr_t<product::IThreatsEventsSource> events(&product.Get<fake::ThreatsEvents>());
  product.Remove<product::IThreatsInfoProvider>();
  product.Remove<product::IThreatsEventsSource>();
  Start();
  const auto ui = qon::MakeObject<UserInterface>(product.Locator());
  EndStart();
  // Without the component there is not even "NoThreats": the product does not claim what it cannot
  // know.
  EXPECT_THAT(ui->ListThreats(), ElementsAre());

  threats.Set({{.id = 1, .category = 1}});
  product.Register<product::IThreatsInfoProvider>(
      qon::objptr_t<product::IThreatsInfoProvider>(&threats));
  product.Register<product::IThreatsEventsSource>(events);
  // No event is fired for threat 1. The product has to find the late component and read its
  // threats within these ten minutes of the clock.
  clock.Advance(600'000);
  Wait();
  EXPECT_THAT(ui->ListThreats(), ElementsAre("ThreatsMalwareUntreated 1"));
  threats.Set({});
  // This change travels through the source that was registered late, so it also shows that the
  // product has subscribed to it.
  Report({{.threatId = 1, .status = 1}});
  EXPECT_THAT(ui->ListThreats(), ElementsAre("NoThreats"));
  ui->Close();
  product.SendPrepareToStop();
}

TEST_F(NotificationCenterOfTheProduct, TellsOfMalwareOfTheSilentHourWhoeverIsThereAfterIt) {
  // The setting is made before the start, so the product already has it when it loads.
  product.environment->Set(u"BalloonSilent", u"1");
  Start();
  product.GetService<IEula>()->Accept();
  product.ConnectUserInterface();
  product.Get<fake::Threats>().SetStatistics({.untreated = 1, .untreatedMalware = 1});
  Report({{.threatId = 1}});
  EXPECT_EQ(product.PopBalloon(), eNtfNone);
  clock.Advance(3'600'000);
  fake::UserInterface dying(windows::GetCurrentProcessId());
  // The old interface leaves after the hour has passed but before the test waits for any tasks.
  // The balloon then has to reach the one that connects next, and just once, as the second
  // PopBalloon shows.
  product.tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected, &dying);
  product.WaitForTasks();
  product.ConnectUserInterface();
  product.WaitForTasks();
  EXPECT_EQ(product.PopBalloon(), eNtfThreatsUntreatedCritical);
  EXPECT_EQ(product.PopBalloon(), eNtfNone);
  product.SendPrepareToStop();
}

TEST_F(NotificationCenterOfTheProduct, AsksForTheRestartThatADisinfectionNeedsInEachStart) {
  Start();
  // The accessor is a temporary that is gone at the end of this statement, before the product
  // stops. No threat is set in either run, so the notification after the second start can come
  // only from the item that was kept.
  ProductSyncDataAccessor(&product.Core(), true)
      .GetData()
      .items.Add(state_item::kThreatsNeedReboot, NotifyIfNew);
  product.SendPrepareToStop();
  product.Unload();
  Start();
  const auto ui = qon::MakeObject<UserInterface>(product.Locator());
  EndStart();
  EXPECT_THAT(ui->ListThreats(), ElementsAre("ThreatsNeedReboot"));
  ui->Close();
  product.SendPrepareToStop();
}

}  // namespace
}  // namespace bl::notification_center
