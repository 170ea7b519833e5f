/*
 * Runs the threats notification logic against a fake host, a stopped clock and a publisher that
 * records what would be shown. A test fills the host, sends the startup signal or a change, moves
 * the clock on and compares the notifications as lines of text. The fixture puts its own provider
 * in front of the host, so that listing threats and fetching their details can fail separately.
 * Orders to the host and calls to a listener share one log, which lets a test compare their order.
 * The host must be set before a change is fired, because handling the change fetches details from
 * it.
 */
#include "threats_notification_logic.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>

#include "platform/testing/clock.h"
#include "platform/testing/localization.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/interfaces/param_resolver.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/src/bl_lib/logic/product_state/product_states_provider.h"
#include "wud_platform/src/bl_lib/testing/fake_notifications_publisher.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::UnorderedElementsAre;

using Threats = std::vector<product::ThreatInfo>;

// Writes states as numbers: "Threat 4 0" is threat 4 untreated, "Threat 2 1" is threat 2 being
// processed, and a final 2 means gone.
struct Listener final : qon::Object<IThreatsNotificationEvents> {
  explicit Listener(std::shared_ptr<fake::CallLog> log) : calls(std::move(log)) {}
  result_t OnThreatChanged(std::uint64_t threatId, ThreatState state) override {
    return calls->Add("Threat", threatId, static_cast<std::uint32_t>(state)), qon::sOk;
  }
  result_t OnGroupChanged(std::uint32_t groupId, ThreatState state) override {
    return calls->Add("Group", groupId, static_cast<std::uint32_t>(state)), qon::sOk;
  }
  const std::shared_ptr<fake::CallLog> calls;
};

// Answers like the host's until it is told to fail.
struct UnreliableProvider final : qon::Object<product::IThreatsInfoProvider> {
  explicit UnreliableProvider(fake::Threats& host) : threats(host) {}
  result_t GetThreatsByFilter(product::ThreatFilter filter,
                              std::vector<std::uint64_t>& ids) override {
    return listFails ? qon::eNotReady : threats.GetThreatsByFilter(filter, ids);
  }
  result_t GetThreatsByIDs(const std::vector<std::uint64_t>& ids, Threats& found) override {
    // Failed fetches count too, which is what the retry test measures.
    ++calls;
    const result_t result = fails ? qon::eNotReady : threats.GetThreatsByIDs(ids, found);
    // Runs after the answer is fixed but before the caller gets it, so whatever the callback
    // reports is newer than the answer. The exchange empties the member first, so a fetch made
    // from within the callback does not run it again.
    if (onAnswer) std::exchange(onAnswer, nullptr)();
    return result;
  }
  fake::Threats& threats;
  std::atomic<int> calls{0};
  std::atomic<bool> fails{false};      // to tell of threats by their ids
  std::atomic<bool> listFails{false};  // to tell which there are
  std::function<void()> onAnswer;      // once, before the caller has it
};

// Members are built in the order of their declaration and destroyed in reverse, so the logic goes
// first and the core and the clock outlive it.
class ThreatsNotification : public ::testing::Test {
 protected:
  // The logic already exists when this runs. The provider still takes effect, because
  // UntreatedThreats asks the locator for it at each call.
  ThreatsNotification() { core.Register<product::IThreatsInfoProvider>(provider); }

  void Start(Threats threats) {
    host.Set(std::move(threats));
    core.Signals().OnStartupDelayed();
    core.WaitForTasks();
  }
  // The limiter has run by then.
  void Change(const std::vector<product::ThreatChange>& changes) {
    core.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
    Wait();
  }
  // The first wait lets queued work finish and set its timers, and the second lets the work finish
  // that the moved clock has set off.
  void Wait() {
    core.WaitForTasks();
    clock.Advance(1001);
    core.WaitForTasks();
  }
  std::vector<ThreatNotification> Shown() {
    return publisher->Get<ThreatNotification>(BlNotificationType::kThreats);
  }
  // "ThreatsMalwareUntreated 3 7": the id of the threat, or of the group and its size.
  std::vector<std::string> List() {
    // A notification with neither kind of data, such as "NoThreats 0", ends after its severity.
    // "ThreatGroup 3 0:10" is severity 3, group 0 and ten threats.
    std::vector<std::string> lines;
    for (const ThreatNotification& shown : Shown()) {
      lines.push_back(ToString(shown.id) + (' ' + std::to_string(shown.severity)));
      if (const auto* threat = shown.data.As<ThreatData>()) {
        lines.back() += ' ' + std::to_string(threat->threatId);
      }
      if (const auto* group = shown.data.As<ThreatGroupData>()) {
        lines.back() +=
            ' ' + std::to_string(group->groupId) + ':' + std::to_string(group->threatCount);
      }
    }
    return lines;
  }
  // Ids run from 1 to count, so the threat at index 4 has id 5.
  static Threats Malware(std::uint64_t count) {
    Threats threats;
    for (std::uint64_t id = 1; id <= count; ++id) threats.push_back({.id = id, .category = 1});
    return threats;
  }

  fake::StoppedClock clock;
  TestCore core;
  fake::Threats& host = core.Get<fake::Threats>();
  const qon::objptr_t<UnreliableProvider> provider = qon::MakeObject<UnreliableProvider>(host);
  // Has a log of its own, which keeps what it records out of core.calls, where tests expect exact
  // lists of orders.
  const qon::objptr_t<FakeNotificationsPublisher> publisher =
      qon::MakeObject<FakeNotificationsPublisher>(std::make_shared<fake::CallLog>());
  const qon::objptr_t<ProductStatesProvider> states =
      MakeLogic<ProductStatesProvider>(core.Environment());
  const qon::objptr_t<ThreatsNotificationLogic> logic =
      MakeLogic<ThreatsNotificationLogic>(core.Environment(), publisher, states);
};

TEST_F(ThreatsNotification, TellsThreatsApart) {
  // Kind 7 is named Packed in both categories, while the category sets its severity: 3 for threat
  // 2, 2 for threat 3. Kind 5 is Riskware with severity 2 even in category 1.
  Start({{.id = 1, .category = 2, .kind = 3},
         {.id = 2, .category = 1, .kind = 7},
         {.id = 3, .category = 2, .kind = 7},
         {.id = 4, .category = 1, .kind = 5},
         {.id = 5, .category = 1, .kind = 3},
         {.id = 6, .category = 1, .kind = 5, .isProcessing = true}});
  // Threat 6 comes first although it is a warning like threat 4, from which it differs by being
  // processed. The others go by severity and then from the highest id down: 5, 2, then 4, 3, 1.
  EXPECT_THAT(List(), ElementsAre("ThreatsRiskwareUntreated 2 6", "ThreatsMalwareUntreated 3 5",
                                  "ThreatsPackedUntreated 3 2", "ThreatsRiskwareUntreated 2 4",
                                  "ThreatsPackedUntreated 2 3", "ThreatsSuspiciousUntreated 2 1"));
  // The group of a threat that was being processed at the start is closed.
  host.Set({{.id = 7, .category = 1}});
  Change({{.threatId = 7}});
  std::vector<std::uint64_t> ids;
  // Threat 7 is alone in group 1, as the first six threats stay in group 0.
  logic->GetThreatIds(1, ids);
  EXPECT_THAT(ids, ElementsAre(7));
}

TEST_F(ThreatsNotification, ShowsALargeGroupAsOne) {
  Start(Malware(9));
  // Nine is the largest number still shown one by one; the tenth threat folds them all into a
  // single notification.
  EXPECT_EQ(List().size(), 9u);
  host.Set(Malware(10));
  Change({{.threatId = 10}});
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:10"));
}

TEST_F(ThreatsNotification, TellsOfTheRestartAndOfNothingLeft) {
  Change({{.threatId = 1}});
  EXPECT_THAT(List(), IsEmpty());  // the need for a restart is not known yet
  Change({{.threatId = 1, .status = 1}});
  Start({});
  EXPECT_THAT(List(), ElementsAre("NoThreats 0"));
  ProductStateWriterGuard(states.Get())->AddItem(state_item::kThreatsNeedReboot, NotifyNone);
  Wait();
  ASSERT_THAT(List(), ElementsAre("ThreatsNeedReboot 3"));
  EXPECT_THAT(Shown()[0].actions,
              ElementsAre(ThreatActionId::RebootOS, ThreatActionId::OpenThreatReport));
  // While the disinfection task runs, the restart is not offered. The end of the task brings it
  // back, even when it has failed and without another call to the logic.
  core.tasks.StartTask("Active_Disinfect");
  logic->OnActiveDisinfectionStarted();
  Wait();
  EXPECT_THAT(Shown()[0].actions, ElementsAre(ThreatActionId::OpenThreatReport));
  core.tasks.Finish("Active_Disinfect", tessel::kTaskFailed);
  Wait();
  EXPECT_THAT(Shown()[0].actions,
              ElementsAre(ThreatActionId::RebootOS, ThreatActionId::OpenThreatReport));
}

TEST_F(ThreatsNotification, LoadsManyThreatsInParts) {
  // One more than fits into a part of 10'000, so the details are fetched twice, for 10'000 ids and
  // then for one. Both parts end up in the same group.
  Threats threats = Malware(10'001);
  host.Set(threats);
  core.tracer->SetLevel(0);
  core.Signals().OnStartupDelayed();
  core.WaitForTasks();
  EXPECT_EQ(provider->calls, 2);
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:10001"));
}

TEST_F(ThreatsNotification, ShowsThemByTheirNumberWhileNothingElseIsKnown) {
  // The ids can still be listed, but without details each threat counts as critical. That gives
  // severity 3 where category 2 would give 2, and a group even for so few threats.
  provider->fails = true;
  Start({{.id = 1, .category = 2}, {.id = 2, .category = 2}});
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:2"));
  host.Set({{.id = 1, .category = 2}});
  // A nonzero status removes the threat without fetching anything, so the number falls from 2 to 1
  // although the provider still fails.
  Change({{.threatId = 2, .status = 1}});
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:1"));
  provider->calls = 0;
  // An hour passes in steps of a minute, so that retries which set new timers get their turn
  // within it.
  for (int minute = 0; minute < 60; ++minute) clock.Advance(60'000), core.WaitForTasks();
  EXPECT_LT(provider->calls, 200);  // at growing intervals
  provider->fails = false;
  // Long enough for the next retry to come due, even after the intervals have grown.
  clock.Advance(600'000);
  core.WaitForTasks();
  Wait();
  EXPECT_THAT(List(), ElementsAre("ThreatsRiskwareUntreated 2 1"));
}

TEST_F(ThreatsNotification, NeverTellsThatAllIsWellBeforeItHasSeenTheList) {
  provider->listFails = true;
  Start(Malware(1));
  // An unread list is not an empty one, so "NoThreats" must not appear here.
  EXPECT_THAT(List(), IsEmpty());
  host.Set(Malware(2));
  // The details of threat 2 can be fetched by its id, so it is shown although the list is still
  // unread. Threat 1 has to wait until a later retry can read the list.
  Change({{.threatId = 2}});
  EXPECT_THAT(List(), ElementsAre("ThreatsMalwareUntreated 3 2"));
  provider->listFails = false;
  clock.Advance(600'000);
  core.WaitForTasks();
  EXPECT_THAT(List(), ElementsAre("ThreatsMalwareUntreated 3 2", "ThreatsMalwareUntreated 3 1"));
}

TEST_F(ThreatsNotification, LearnsWhatItMissedBeforeItWasHeard) {
  // Keeps the event source at hand, so that the same one can be registered again after the second
  // logic has been built without it.
  const qon::objptr_t<product::IThreatsEventsSource> source(&core.Get<fake::ThreatsEvents>());
  core.Remove<product::IThreatsEventsSource>();
  const auto shown = qon::MakeObject<FakeNotificationsPublisher>(core.calls);
  const auto late = MakeLogic<ThreatsNotificationLogic>(core.Environment(), shown, states);
  Start(Malware(3));
  // No change is fired for any of this. The late logic can learn of it only by reading the list
  // again once it has found the source.
  host.Set({{.id = 3, .category = 1, .isProcessing = true}, {.id = 4, .category = 1}});
  core.Register<product::IThreatsEventsSource>(source);
  clock.Advance(600'000);
  core.WaitForTasks();
  const auto state = [&](std::uint64_t id) {
    ThreatState answer{};
    late->GetThreatState(id, answer);
    return answer;
  };
  EXPECT_EQ(state(1), ThreatState::kGone);
  EXPECT_EQ(state(3), ThreatState::kProcessing);
  EXPECT_EQ(state(4), ThreatState::kUntreated);
}

TEST_F(ThreatsNotification, ForgetsAThreatThatWasGoneBeforeItWasTold) {
  Start({});
  provider->listFails = true;
  // The host does not have threat 1, and the list that would prove it gone cannot be read. It
  // therefore stays, as one threat without details.
  Change({{.threatId = 1}});
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:1"));
  provider->listFails = false;
  // The host does not know threat 2 either, which makes the logic read the list again. That list
  // is empty, so both threats are dropped.
  Change({{.threatId = 2}});
  clock.Advance(600'000);
  core.WaitForTasks();
  EXPECT_THAT(List(), ElementsAre("NoThreats 0"));
}

TEST_F(ThreatsNotification, BelievesWhatItHearsWhileItLoads) {
  // Arrives while the first fetch is under way. The changes must be applied after the answer,
  // which still contains threat 4 and shows threat 5 as being processed; applied before it, they
  // would be overwritten.
  provider->onAnswer = [this] {
    logic->OnThreatsChanged({{.threatId = 4, .status = 1}, {.threatId = 5, .wasProcessed = true}});
  };
  Threats threats = Malware(10);
  threats[4].isProcessing = true;
  Start(threats);
  EXPECT_EQ(List().size(), 9u);
  ThreatState state{};
  EXPECT_EQ(logic->GetThreatState(4, state), qon::eNotFound);
  // A threat still being processed would give eAlreadyDone, so this proves that the later change
  // has won.
  EXPECT_EQ(logic->DiscardThreat(5), qon::sOk);  // nobody is at work on it any more
}

TEST_F(ThreatsNotification, LoadsThemOnceWhenTwoAskForItAtATime) {
  // The host goes on listing threat 1, so another reading of the list after this change would
  // bring it back.
  provider->onAnswer = [this] {
    core.Signals().OnStartupDelayed();
    logic->OnThreatsChanged({{.threatId = 1, .status = 1}});
  };
  Start(Malware(2));
  EXPECT_THAT(List(), ElementsAre("ThreatsMalwareUntreated 3 2"));
}

TEST_F(ThreatsNotification, ActsOnAGroupAsTheUserSawIt) {
  const auto listener = qon::MakeObject<Listener>(core.calls);
  logic->Subscribe(listener.Get());
  Start(Malware(3));
  // Closes group 0 with threats 1 to 3. Threat 4, reported afterwards, joins group 1 and is not
  // covered by this order.
  EXPECT_EQ(logic->ProcessThreats(0, {}), qon::sOk);
  host.Set(Malware(4));
  Change({{.threatId = 4}, {.threatId = 2, .isProcessed = true}});
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("ProcessThreats 3,2,1 0 0", "Threat 4 0", "Threat 2 1", "Group 0 1"));
  ThreatState state{};
  EXPECT_EQ(logic->GetGroupState(0, state), qon::sOk);
  EXPECT_EQ(state, ThreatState::kProcessing);
  EXPECT_EQ(logic->GetThreatState(2, state), qon::sOk);
  EXPECT_EQ(state, ThreatState::kProcessing);
  // Threat 2 is being processed, so neither its group nor the threat itself can be discarded now.
  // Group 5 does not exist, while group 1 holds just threat 4.
  EXPECT_EQ(logic->DiscardThreats(0), qon::eAlreadyDone);
  EXPECT_EQ(logic->DiscardThreat(2), qon::eAlreadyDone);
  EXPECT_EQ(logic->DiscardThreats(5), qon::eNotFound);
  EXPECT_EQ(logic->DiscardThreats(1), qon::sOk);
  // An id that is not in the list is still passed on to the host, along with the given mode.
  EXPECT_EQ(logic->ProcessThreat(99, {.ProcessingMode = 2}), qon::sOk);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre("DiscardThreats 4", "ProcessThreats 99 2 0"));

  Change(
      {{.threatId = 1, .status = 1}, {.threatId = 2, .status = 1}, {.threatId = 3, .status = 1}});
  EXPECT_THAT(core.calls->Take(),
              ElementsAre("Threat 1 2", "Threat 2 2", "Threat 3 2", "Group 0 2", "Group 2 2"));
  EXPECT_EQ(logic->GetThreatState(2, state), qon::eNotFound);
  // The state held kProcessing before this call, so the call writes kGone although it returns
  // eNotFound.
  EXPECT_EQ(state, ThreatState::kGone);
  EXPECT_THAT(List(), ElementsAre("ThreatsMalwareUntreated 3 4"));
}

TEST_F(ThreatsNotification, DiscardsNoGroupThatHasGrownSinceTheUserSawIt) {
  Start(Malware(3));
  // The second argument is the number of threats the user saw. The group has 3, so 2 is refused
  // and nothing reaches the host, while 3 matches.
  EXPECT_EQ(logic->DiscardSeenThreats(0, 2), qon::eInvalidState);
  EXPECT_EQ(logic->DiscardSeenThreats(0, 3), qon::sOk);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre("DiscardThreats 3,2,1"));
}

TEST_F(ThreatsNotification, RepeatsTheLastOrderForEachThreatThatIsLeft) {
  Start(Malware(5));
  // Orders return sOk even now, because they are carried out later and the refusal leads to a
  // retry.
  host.Refuse(qon::eNotReady);
  EXPECT_EQ(logic->ProcessThreats(0, {}), qon::sOk);
  // Replaces the earlier order for threat 3 alone; the group order still stands for 1, 2, 4 and 5.
  EXPECT_EQ(logic->DiscardThreat(3), qon::sOk);
  EXPECT_EQ(logic->ProcessThreat(99, {}), qon::sOk);  // nobody knows it
  core.WaitForTasks();
  core.Signals().OnThreatsDecided({1});  // in the answer to a question
  // Threat 1 was decided elsewhere, 2 is being processed and 4 is gone. That leaves 5 to process
  // and 3 to discard; 99 is in no list and is not tried again.
  Change({{.threatId = 2, .isProcessed = true}, {.threatId = 4, .status = 1}});
  core.calls->Take();
  host.Refuse(qon::sOk);
  clock.Advance(60'000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), UnorderedElementsAre("ProcessThreats 5 0 0", "DiscardThreats 3"));
  // Whoever was at work on it has failed.
  Change({{.threatId = 2, .wasProcessed = true}});
  clock.Advance(600'000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre("ProcessThreats 2 0 0"));
  // Once the host has accepted an order, it is not repeated.
  clock.Advance(600'000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(ThreatsNotification, ForgetsNoOrderBeforeTheThreatsAreKnown) {
  provider->listFails = true;
  Start(Malware(1));
  host.Refuse(qon::eNotReady);
  // The list has not been read, so an unknown id does not prove that the threat is gone, and the
  // order has to be kept for a retry.
  EXPECT_EQ(logic->DiscardThreat(1), qon::sOk);  // a user interface still shows it
  Wait();
  provider->listFails = false;
  host.Refuse(qon::sOk);
  core.calls->Take();
  clock.Advance(60'000);
  core.WaitForTasks();
  EXPECT_THAT(core.calls->Take(), ElementsAre("DiscardThreats 1"));
}

TEST_F(ThreatsNotification, ThreadsOfUserInterfacesThatHangStopNoAction) {
  struct Hanging final : qon::Object<IThreatsNotificationEvents> {
    result_t OnThreatChanged(std::uint64_t, ThreatState) override { return over.wait(), qon::sOk; }
    std::latch over{1};
  };
  const auto hanging = qon::MakeObject<Hanging>();
  logic->Subscribe(hanging.Get());
  logic->OnThreatsChanged({{.threatId = 1, .status = 1}});
  logic->DiscardThreat(2);
  // Ends once the order has reached the host, which must happen while the listener is still
  // blocked.
  while (core.calls->Take() != std::vector<std::string>{"DiscardThreats 2"}) {
  }
  // Lets the listener return; otherwise the wait for tasks below would never end.
  hanging->over.count_down();
  core.WaitForTasks();
}

TEST_F(ThreatsNotification, LosesNoThreatWhenDetailsCannotBeHad) {
  Start(Malware(2));
  provider->fails = true;
  host.Set(Malware(1));
  // The failed fetch for threat 1 decides the result, yet the change after it is still applied and
  // threat 2 is removed.
  EXPECT_EQ(logic->OnThreatsChanged({{.threatId = 1}, {.threatId = 2, .status = 1}}),
            qon::eNotReady);
  Wait();
  EXPECT_THAT(List(), ElementsAre("ThreatGroup 3 0:1"));
  provider->fails = false;
  clock.Advance(60'000);
  Wait();
  EXPECT_THAT(List(), ElementsAre("ThreatsMalwareUntreated 3 1"));
}

TEST_F(ThreatsNotification, LinksEachKindOfThreatToItsPage) {
  core.Register<IParamResolver>(qon::MakeObject<qon::Object<IParamResolver>>());
  core.Get<fake::Localization>().Add(u"TemplateUrl", u"VirusListThreatLink",
                                     u"http://list/<DetectName>/<Hash>");
  Start({{.id = 3, .detectName = u"A", .hash = u"1"},
         {.id = 2, .detectName = u"B", .hash = u"2"},
         {.id = 1, .detectName = u"A", .hash = u"3"}});
  std::vector<std::string> links;
  for (const ThreatNotification& notification : Shown()) {
    // Relies on each notification being for a single threat, which holds for three threats.
    links.push_back(qon::ToUtf8(notification.data.As<ThreatData>()->virusLink));
  }
  // Threats 3 and 1 share the name A and therefore one link. It is built from threat 3, which is
  // shown first, so the hash of threat 1 does not appear.
  EXPECT_THAT(links, ElementsAre("http://list/A/1", "http://list/B/2", "http://list/A/1"));
}

}  // namespace
}  // namespace bl::notification_center
