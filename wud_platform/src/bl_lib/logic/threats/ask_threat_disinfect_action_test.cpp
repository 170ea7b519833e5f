/*
 * Puts AskThreatDisinfectAction between a fake threat context and a fake user and checks the
 * message that goes out, the action that comes back and the calls that reach the threat component.
 * The context describes the threat, chosen and result fix the reply, and Ask() raises one question
 * and keeps the record that was sent. The exclusion tests add a stopped clock and a component that
 * refuses, so retries happen only when the test moves the time. The two thread tests hold an
 * answer back with promises to keep one user thinking while others ask.
 */
#include "ask_threat_disinfect_action.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/testing/accounts.h"
#include "platform/testing/clock.h"
#include "platform/testing/machine.h"
#include "platform/testing/settings.h"
#include "platform/testing/threat_context.h"
#include "platform/testing/threats.h"
#include "threat_actions.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/interfaces/threat_processing_context.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using namespace tessel;
using namespace product::threat_action;
namespace property = product::threat_property_id;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;

class AskThreatDisinfectActionTest : public ::testing::Test {
 protected:
  AskThreatDisinfectActionTest() {
    context->object.name = u"C:\\vi*rus.exe";
    context->verdict.threatName = "Worm.Win32.Abc.d";
    SetTask(product::kAntimalwareService);
    core.tasks.SetAnswerOfSession(1, [this](qon::RecordRef record) {
      // Copied because the tests look at the question after the call that carried it has ended.
      question = record.Copy();
      // With nothing chosen the record keeps the answer it was sent with, which amounts to
      // accepting the default.
      if (chosen) record.As<cAskObjectAction>()->m_nResultAction = chosen;
      return result;
    });
  }

  void SetTask(std::uint32_t id) { context->properties->Put(property::kTaskId, id); }
  // Starts the task first, since the question is built from a running task that is found by its
  // runtime id.
  void SetTask(const char* name) {
    core.tasks.StartTask(name);
    SetTask(core.tasks.Profile(name).m_nRuntimeId);
  }
  result_t Ask(std::uint32_t available, std::uint32_t defaultAction) {
    action = defaultAction;
    // Begins as true so that a test can see the component clear it. The old question is dropped
    // for a similar reason: a record left from an earlier call must not pass for a new one.
    applyToAll = true;
    question = {};
    return component->AskAction(available, available, 30, context.Get(), action, applyToAll);
  }
  std::uint32_t SentId() { return core.tessel.Messages(kQuestionClass).back().messageId; }
  std::vector<std::string> Exclusions() {
    auto calls = core.calls->Take();
    // "Excl" occurs in both "ExcludeThreat" and "AddExclusionRule" and leaves out the rest. Taking
    // the calls also empties the log, so each use shows only what is new since the last.
    std::erase_if(calls, [](const std::string& call) { return call.find("Excl") == call.npos; });
    return calls;
  }

  // Declared before the core, so that it is there when the core is built and outlives it.
  fake::Machine machine;
  TestCore core;
  const qon::objptr_t<fake::ThreatContext> context = qon::MakeObject<fake::ThreatContext>();
  const qon::objptr_t<AskThreatDisinfectAction> component =
      MakeLogic<AskThreatDisinfectAction>(core.Environment());

  std::uint32_t chosen = 0;  // by the user; 0 leaves the default
  // The raw reply of the message, not yet a converted result; 1 passes for an answered question.
  result_t result = 1;
  qon::anyptr_t question;
  std::uint32_t action = 0;
  bool applyToAll = false;
};

TEST(ThreatActions, AreNumberedTwice) {
  // Three known actions become three bits, 0x400, 4 and 1, and the unknown top bit is dropped.
  EXPECT_EQ(ToAskActions(kCure | kDelete | kCancel | 0x80000000), 0x405u);
  EXPECT_EQ(ToThreatActions(0x200), kReportOnly | kSkip);
  EXPECT_EQ(ThreatActionsText(0), "[0x0 = ]");
  // A bit without a name is written as a number behind the named ones. 0x400 is in use among the
  // ask actions but has no name among the threat actions, so the two numberings must not be mixed.
  EXPECT_EQ(ThreatActionsText(kCancel | kBackup | 0x400), "[0x24400 = Backup | Cancel | 0x400]");
  EXPECT_EQ(ThreatActionsText(0x400), "[0x400 = 0x400]");
}

TEST_F(AskThreatDisinfectActionTest, TellsTheUserWhatWasFound) {
  context->processId = 88;
  context->properties->Put(property::kThreatOrigin, std::uint32_t{2});
  context->properties->Put(property::kSourceValue, std::int32_t{-5});
  // A negative value checks that the sign survives the way into the record.
  const ThreatProcessingContext processing{.ProcessingMode = 1, .CancelActiveDisinfection = true};
  context->properties->Put(property::kProcessingContext,
                           qon::objptr_t<qon::IObject>(processing.ToPropertyBag()));
  chosen = ask_action::kDelete;
  EXPECT_EQ(Ask(kCure | kDelete, kCure), qon::sOk);
  EXPECT_EQ(action, kDelete);
  // Ask() has set it to true, so the false comes from the record.
  EXPECT_FALSE(applyToAll);
  EXPECT_EQ(SentId(), kAskObjectAction);
  const auto* threat = question.As<cThreatDisinfectionAskAction>();
  ASSERT_TRUE(threat);
  EXPECT_EQ(threat->m_sTaskType, u"avs");
  EXPECT_EQ(threat->m_sTaskName, u"AVService");
  EXPECT_EQ(threat->m_sDetectName, u"Worm.Win32.Abc.d");
  EXPECT_EQ(threat->m_nPid, 88);
  EXPECT_EQ(threat->m_nDefaultAction, ask_action::kCure);
  EXPECT_EQ(threat->m_nTimeout, 30u);
  // The origin is translated on the way: 2 in the context goes out as 17.
  EXPECT_EQ(threat->m_nThreatOrigin, 17u);
  EXPECT_EQ(threat->m_nSourceValue, -5);
  EXPECT_EQ(threat->m_bCancelActiveDisinfection, 1u);

  auto decision = AlertDecision::kShow;
  // ProcessingMode 1 from the context has reached the record, and that is what hides the alert.
  component->DecideAlert(decision, 0, question);
  EXPECT_EQ(decision, AlertDecision::kHide);
  // The earlier kHide is still in the variable and has to be overwritten for a record of another
  // type.
  component->DecideAlert(decision, 0, cAskObjectAction());
  EXPECT_EQ(decision, AlertDecision::kUndecided);
}

TEST_F(AskThreatDisinfectActionTest, TakesWhatWasOfferedForTheAnswerThatMayMeanTwo) {
  // The same answer is read in three ways. When both were offered, both bits stay, as nothing
  // tells them apart.
  const std::uint32_t offers[] = {kSkip, kReportOnly, kSkip | kReportOnly};
  chosen = ask_action::kSkip;
  for (const std::uint32_t offered : offers) {
    EXPECT_EQ(Ask(offered | kCure, kCure), qon::sOk);
    EXPECT_EQ(action, offered);
  }
}

TEST_F(AskThreatDisinfectActionTest, LeavesTheDefaultWhenNobodyAnswers) {
  for (const std::uint32_t code : {0x2u, 0x8002D001u, 0x80000221u}) {
    result = qon::Code(code);
    // Each of these codes comes back as one result, with the default kept and applyToAll cleared.
    EXPECT_EQ(Ask(kCure, kCure), qon::eInvalidState);
    EXPECT_FALSE(applyToAll);
    EXPECT_EQ(action, kCure);
  }
  result = qon::eAccessDenied;
  // Any other error is passed on as it is. The default was not among the offered actions here,
  // which leaves a trace but does not prevent the question.
  EXPECT_EQ(Ask(kCure, kDelete), qon::eAccessDenied);
  EXPECT_THAT(core.tracer->Text(), HasSubstr("Default action is not listed"));
}

TEST_F(AskThreatDisinfectActionTest, SendsNothingWhenTheThreatIsNotKnown) {
  // Clears the messages of the set-up, so that the last check counts only what these calls send.
  core.tessel.Forget();
  context->properties->Put(property::kTaskId, std::uint32_t{12345});  // no such task
  EXPECT_LT(Ask(kCure, kCure), 0);
  // Without properties the threat cannot be described at all; without a context the call ends
  // before that is tried.
  context->properties = nullptr;
  EXPECT_EQ(Ask(kCure, kCure), qon::eNotFound);
  EXPECT_EQ(component->AskAction(0, 0, 0, nullptr, action, applyToAll), qon::eInvalidArgument);
  EXPECT_THAT(core.tessel.Messages(kQuestionClass), IsEmpty());
}

TEST_F(AskThreatDisinfectActionTest, OffersAdvancedDisinfectionUntilItIsChosen) {
  chosen = ask_action::kCure;
  // Another answer does not use up the offer, so the next question may still contain it.
  EXPECT_EQ(Ask(kAdvancedDisinfection | kCure, kCure), qon::sOk);
  EXPECT_EQ(SentId(), kAskAdvancedDisinfection);
  chosen = ask_action::kAdvancedDisinfection;
  EXPECT_EQ(Ask(kAdvancedDisinfection | kCure, kCure), qon::sOk);
  core.tessel.Forget();
  // Refused before a message goes out. The question without advanced disinfection below is not
  // affected.
  EXPECT_EQ(Ask(kAdvancedDisinfection | kCure, kCure), qon::eCancelled);
  EXPECT_THAT(core.tessel.Messages(kQuestionClass), IsEmpty());
  EXPECT_EQ(Ask(kCure, kCure), qon::sOk);
}

struct DoneDisinfection final : qon::Object<IActiveDisinfectionManager> {
  bool IsDisinfectionDone() override { return true; }
};

TEST_F(AskThreatDisinfectActionTest, OffersAdvancedDisinfectionAgainUntilItWasCompleted) {
  chosen = ask_action::kAdvancedDisinfection;
  const auto isOffered = [this] {
    // The user chooses it each time, so each offer that gets through also blocks the next one.
    // Only a refusal shows as eCancelled.
    return Ask(kAdvancedDisinfection | kCure, kCure) != qon::eCancelled;
  };
  const auto end = [this](TaskState state) {
    core.tasks.StartTask("Active_Disinfect");
    // The state reaches the component as an event, which decides whether the choice is forgotten.
    core.tasks.Finish("Active_Disinfect", state);
  };
  EXPECT_TRUE(isOffered());
  component->ForgetAdvancedDisinfection();
  EXPECT_TRUE(isOffered());
  end(kTaskFailed);
  EXPECT_TRUE(isOffered());
  end(kTaskStopped);
  EXPECT_TRUE(isOffered());
  // A completed run leaves the choice in place, unlike the failed and the stopped one above.
  end(kTaskCompleted);
  EXPECT_FALSE(isOffered());
  // The service restarts, and the machine does not.
  component->ForgetAdvancedDisinfection();
  // The component's own flag is clear again, so the refusal now comes from the manager alone.
  core.Register<IActiveDisinfectionManager>(qon::MakeObject<DoneDisinfection>());
  EXPECT_FALSE(isOffered());
}

using AskThreatDisinfectActionThreads = AskThreatDisinfectActionTest;

TEST_F(AskThreatDisinfectActionThreads, OneUserDoesNotHoldUpAnother) {
  constexpr std::uint32_t kThinker = 20, kOther = 30;
  // Two processes in different sessions, so that each has a turn of its own.
  machine->processes.insert(machine->processes.end(),
                            {{.id = kThinker, .sessionId = 2}, {.id = kOther, .sessionId = 3}});
  std::promise<void> isAsked, hasThought;
  core.tasks.SetAnswerOfSession(1, [&](qon::RecordRef record) {
    auto& asked = *record.As<cAskObjectAction>();
    if (asked.m_nPid == kThinker) {
      // A promise can be fulfilled once: a second question from the same user would throw here, so
      // the test also relies on its never being asked.
      isAsked.set_value();
      hasThought.get_future().wait();
    }
    asked.m_nResultAction = ask_action::kAdvancedDisinfection;
    return 1;
  });
  const auto offer = [this](std::uint32_t processId) {
    const auto threat = qon::MakeObject<fake::ThreatContext>();
    threat->processId = processId;
    threat->properties->Put(property::kTaskId, std::uint32_t{product::kAntimalwareService});
    std::uint32_t answer = kCure;
    bool all = false;
    const std::uint32_t offered = kAdvancedDisinfection | kCure;
    const result_t asked = component->AskAction(offered, offered, 30, threat.Get(), answer, all);
    return std::pair(asked, answer);
  };
  auto thinker = std::async(std::launch::async, offer, kThinker);
  isAsked.get_future().wait();
  auto second = std::async(std::launch::async, offer, kThinker);  // must wait for its turn
  // Comes through while the thinker's question is still open, and is the first to choose.
  EXPECT_EQ(offer(kOther), std::pair(qon::sOk, std::uint32_t{kAdvancedDisinfection}));
  hasThought.set_value();
  // The thinker chose it as well, but too late: he gets the default back and eCancelled. The
  // second caller finds the choice made as soon as its turn comes and is not asked. This holds
  // however late its thread starts.
  EXPECT_EQ(thinker.get(), std::pair(qon::eCancelled, std::uint32_t{kCure}));
  EXPECT_EQ(second.get(), std::pair(qon::eCancelled, std::uint32_t{kCure}));
}

// What no user's process has to do with is asked of whoever is at the machine.
TEST_F(AskThreatDisinfectActionThreads, WhoHasLeftDoesNotKeepTheNextFromBeingAsked) {
  constexpr std::uint32_t kLeaver = 1, kNext = 2;
  const auto offer = [this] {
    std::uint32_t answer = kCure;
    bool all = false;
    const std::uint32_t offered = kAdvancedDisinfection | kCure;
    return component->AskAction(offered, offered, 30, context.Get(), answer, all);
  };
  std::promise<void> isAsked, returns;
  core.tasks.SetAnswerOfSession(kLeaver, [&](qon::RecordRef) {
    isAsked.set_value();
    returns.get_future().wait();
    return 1;
  });
  core.tasks.SetAnswerOfSession(kNext, [](qon::RecordRef) { return 1; });
  auto first = std::async(std::launch::async, offer);
  isAsked.get_future().wait();
  // Removes the trace of the first question, which would otherwise end the wait below too early.
  core.tracer->Clear();
  auto second = std::async(std::launch::async, offer);
  // The trace shows that the second thread has worked out its route and is about to wait for its
  // turn. Only then does the console change hands.
  while (core.tracer->Text().find("default routing") == std::string::npos) {
  }
  machine->consoleSession = kNext;
  core.Get<fake::SessionEvents>().Fire(&qon::ISessionEvents::OnSessionChange,
                                       qon::SessionChange::kConsoleConnect);
  // Answered while the first question is still open: session 2 has no turn in use, and the event
  // makes the waiter look again.
  EXPECT_EQ(second.get(), qon::sOk);
  returns.set_value();
  // Nobody chose advanced disinfection, so the late answer counts as well instead of being
  // cancelled.
  EXPECT_EQ(first.get(), qon::sOk);
}

TEST_F(AskThreatDisinfectActionTest, ExcludesWhatTheUserNames) {
  chosen = ask_action::kAddToExclusions;
  Ask(kAddToExclusions, kAddToExclusions);
  EXPECT_THAT(Exclusions(), ElementsAre("AddExclusionRule C:\\vi*rus.exe Worm.Win32.Abc.d "));
  SetTask("Scan_Objects");
  Ask(kAddToExclusions, kAddToExclusions);
  // For a scan the object is left out, hence the two blanks, and the last part of the name gives
  // way to an asterisk.
  EXPECT_THAT(Exclusions(), ElementsAre("AddExclusionRule  Worm.Win32.Abc.* "));
  context->verdict.threatName = "Worm.Win32.Abc";
  Ask(kAddToExclusions, kAddToExclusions);
  // Two dots only: there is no variant to cut off, so the name stays whole.
  EXPECT_THAT(Exclusions(), ElementsAre("AddExclusionRule  Worm.Win32.Abc "));
  // Without a name it would be a rule about everything.
  context->verdict.threatName.clear();
  Ask(kAddToExclusions, kAddToExclusions);
  EXPECT_THAT(Exclusions(), IsEmpty());
}

class AskThreatExclusions : public AskThreatDisinfectActionTest {
 protected:
  // Sets the component's reply first, then empties the log and moves the clock, so that the log
  // holds only what the retries do. The 600,000 milliseconds are the whole patience of an
  // exclusion: retries within them still find it wanted, those after them do not.
  void BecomeIdle(result_t result) {
    threats.Refuse(result);
    Exclusions();
    clock.Advance(600'000);
  }
  fake::StoppedClock clock;
  fake::Threats& threats = core.Get<fake::Threats>();
};

TEST_F(AskThreatExclusions, AreAddedAsSoonAsTheComponentIsNotBusy) {
  const auto exclude = [this](std::uint64_t threatId) {
    context->SetThreatId(threatId);
    chosen = ask_action::kAddToExclusions;
    Ask(kAddToExclusions, kAddToExclusions);
  };
  // Threat 2 has the name and path of the pending rule for threat 1. Deciding on it must not take
  // that exclusion back.
  threats.Set({{.id = 2, .detectName = u"Worm.Win32.Abc.d", .objectPath = u"C:\\vi*rus.exe"}});
  threats.Refuse(qon::eNotReady);
  exclude(1);
  // A repeated wish counts once: below there is one call for threat 1, not two.
  exclude(1);
  exclude(2);  // both are to leave the list
  BecomeIdle(qon::sOk);
  const std::string rule = "AddExclusionRule C:\\vi*rus.exe Worm.Win32.Abc.d ";
  EXPECT_THAT(Exclusions(), UnorderedElementsAre("ExcludeThreat 1", rule, "ExcludeThreat 2", rule));
  // What has been accepted is not tried again.
  BecomeIdle(qon::sOk);
  EXPECT_THAT(Exclusions(), IsEmpty());

  for (const result_t isInForce : {qon::eAlreadyExists, qon::eAlreadyDone}) {
    threats.Refuse(isInForce);
    // With id 0 no threat has to leave the list, and only the rule is added.
    exclude(0);
    // Throws away the first attempt, so that a retry would be all that is left to see.
    Exclusions();
    BecomeIdle(isInForce);
    EXPECT_THAT(Exclusions(), IsEmpty());
  }
  threats.Refuse(qon::eNotReady);
  exclude(0);
  // Refused during all its ten minutes; the component gives in afterwards, when the wish has
  // ended.
  clock.Advance(600'000);
  BecomeIdle(qon::sOk);
  EXPECT_THAT(Exclusions(), IsEmpty());
}

TEST_F(AskThreatExclusions, AreNotWantedAnyMoreAfterAnotherAnswer) {
  const struct {
    const char* task;
    const char* threat;
    const char16_t* object;
    // Whether the exclusion outlives the second answer. Without a scan both object and exact name
    // must match, without regard to case: "Worm.Win32.Abc.e" does not end a wish about ".d". With
    // a scan only the family counts, so the same object with another family leaves it alone.
    bool isWanted;
  } cases[] = {
      {"File_Monitoring", "Worm.Win32.Abc.d", u"c:\\VI*RUS.exe", false},
      {"File_Monitoring", "Worm.Win32.Abc.d", u"C:\\other.exe", true},
      {"File_Monitoring", "Worm.Win32.Abc.e", u"C:\\vi*rus.exe", true},
      // The scan's exclusion is about the whole family.
      {"Scan_Objects", "Worm.Win32.Abc.e", u"C:\\other.exe", false},
      {"Scan_Objects", "Worm.Win32.Xyz.d", u"C:\\vi*rus.exe", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    threats.Refuse(qon::eNotReady);
    SetTask(c.task);
    context->verdict.threatName = "Worm.Win32.Abc.d";
    context->object.name = u"C:\\vi*rus.exe";
    chosen = ask_action::kAddToExclusions;
    // Refused, so the exclusion is still pending when the second answer comes.
    Ask(kAddToExclusions, kAddToExclusions);
    context->verdict.threatName = c.threat;
    context->object.name = c.object;
    chosen = ask_action::kDelete;
    Ask(kDelete, kDelete);
    BecomeIdle(qon::sOk);
    // One rule if it is still wanted, otherwise none; there is no threat id that would add a
    // second call.
    EXPECT_EQ(Exclusions().size(), c.isWanted);
  }

  // He has the threat treated in the list of untreated ones.
  threats.Refuse(qon::eNotReady);
  context->SetThreatId(7);
  chosen = ask_action::kAddToExclusions;
  Ask(kAddToExclusions, kAddToExclusions);
  // The id alone is enough here, wherever it stands in the list.
  core.Signals().OnThreatsDecided({6, 7});
  BecomeIdle(qon::sOk);
  EXPECT_THAT(Exclusions(), IsEmpty());

  // Or another one of the family, which would be excluded, too.
  threats.Set({{.id = 8, .detectName = u"Worm.Win32.Abc.e", .objectPath = u"C:\\other.exe"}});
  SetTask("Scan_Objects");
  context->verdict.threatName = "Worm.Win32.Abc.d";
  // 9 is not in the list and fits no rule, so the exclusion is carried out. 8 has another id than
  // the pending one, too, but "Worm.Win32.Abc.*" covers its name.
  for (const std::uint64_t decided : {9, 8}) {
    threats.Refuse(qon::eNotReady);
    Ask(kAddToExclusions, kAddToExclusions);
    core.Signals().OnThreatsDecided({decided});
    BecomeIdle(qon::sOk);
    EXPECT_EQ(Exclusions().empty(), decided == 8);
  }
}

TEST_F(AskThreatDisinfectActionTest, AsksThreeTimesForTheThreatToLeaveTheList) {
  struct BusyOnce final : qon::Object<product::IThreatsOperations> {
    // Refuses at tries 0 and 1 and accepts at 2, which leaves the counter at 3.
    result_t ExcludeThreat(std::uint64_t) override { return tries++ < 2 ? qon::eNotReady : 0; }
    result_t AddExclusionRule(const product::ExclusionRule&) override { return qon::sOk; }
    int tries = 0;
  };
  const auto threats = qon::MakeObject<BusyOnce>();
  core.Register<product::IThreatsOperations>(threats);
  context->SetThreatId(7);
  chosen = ask_action::kAddToExclusions;
  Ask(kAddToExclusions, kAddToExclusions);
  // The clock is not moved: the three attempts follow one another within a single run of the
  // exclusion.
  EXPECT_EQ(threats->tries, 3);
}

TEST_F(AskThreatDisinfectActionTest, CallsVulnerabilitiesByTheirName) {
  SetTask("Scan_Objects");
  // The name outweighs the task: a scan found it, but the question carries a type of its own.
  context->verdict.threatName = "host.vulnerability";
  EXPECT_EQ(Ask(kCure, kCure), qon::sOk);
  EXPECT_EQ(question.As<cAskObjectAction>()->m_sTaskType, u"vul");
}

TEST_F(AskThreatDisinfectActionTest, AsksAboutChangedSettings) {
  const auto verdict = qon::MakeObject<fake::PupwareVerdict>();
  // The context hands out this verdict as a service. Its properties turn the question from one
  // about a threat into one about settings.
  context->services[product::IPupwareVerdict::iid] = verdict;
  context->verdict.detectType = 23;
  verdict->properties = {{0x2000600, std::uint32_t{2}},
                         {0x2000601, std::uint32_t{2}},
                         {0x2000602, std::uint32_t{0x14}},
                         {0x600060C, std::string("Find [x]")},
                         {0x600060E, std::string("plugin")},
                         {0x6000607, std::string("C:\\p.dll")},
                         {0x6000617, std::string("C:\\Apps\\bar.exe")}};
  EXPECT_EQ(Ask(kAllow | kRollback, kAllow), qon::sOk);
  // Stays true, unlike for a threat: this record comes back with the mark set.
  EXPECT_TRUE(applyToAll);
  // The id is the record's own, not the one that questions about threats share.
  EXPECT_EQ(SentId(), 0x9A2600u);
  const auto* browser = question.As<cPupwareBrowserSettingsChangeAskAction>();
  ASSERT_TRUE(browser);
  // Only the file name of the path is shown.
  EXPECT_EQ(browser->m_sApplicationName, u"bar.exe");
  ASSERT_EQ(browser->m_aSettingChanges.size(), 2u);
  // "Find [x]" loses its bracketed part and has no value; the plugin has its path as the value.
  EXPECT_EQ(browser->m_aSettingChanges[0].setting, u"Find");
  EXPECT_EQ(browser->m_aSettingChanges[0].value, u"");
  EXPECT_EQ(browser->m_aSettingChanges[1].setting, u"plugin");
  EXPECT_EQ(browser->m_aSettingChanges[1].value, u"C:\\p.dll");

  verdict->properties.erase(0x2000602);
  // The same verdict with other properties gives another type of record, so the question is built
  // anew on each call.
  verdict->properties[0x2000600] = std::uint32_t{3};  // rolled back
  verdict->properties[0x2000603] = std::uint32_t{2};  // the default browser
  verdict->properties[0x6000610] = std::string("a");
  verdict->properties[0x6000611] = std::string("b");
  EXPECT_EQ(Ask(kAllow, kAllow), qon::sOk);
  const auto* system = question.As<cPupwareSystemSettingsChangeRollbackAskAction>();
  ASSERT_TRUE(system);
  EXPECT_EQ(system->m_sOldValue, u"a");
  EXPECT_THAT(core.tracer->Text(), HasSubstr("(type=1) from 'a' to 'b'"));

  verdict->properties[0x2000600] = std::uint32_t{4};  // nothing to ask about
  // Fails instead of sending a question without content.
  EXPECT_EQ(Ask(kAllow, kAllow), qon::eUnexpected);
}

TEST_F(AskThreatDisinfectActionTest, SwitchesTheSettingsOfTheDisinfection) {
  auto& settings = core.Get<fake::Settings>();
  // Without a stored section the call fails and creates none.
  EXPECT_LT(component->SetThreatsDisinfectionFlags(true), 0);  // there are none
  settings.Set(u"threats_disinfection", qon::anyptr_t(ThreatsDisinfectionSettings()));
  EXPECT_EQ(component->SetThreatsDisinfectionFlags(true), qon::sOk);
  const auto stored = settings.Get(u"threats_disinfection");
  EXPECT_TRUE(stored.As<ThreatsDisinfectionSettings>()->flag0);
  // Only the two outer flags follow the switch, and the middle one keeps its stored value.
  EXPECT_FALSE(stored.As<ThreatsDisinfectionSettings>()->flag1);
  EXPECT_TRUE(stored.As<ThreatsDisinfectionSettings>()->flag2);
  core.calls->Take();
  EXPECT_EQ(component->SetThreatsDisinfectionFlags(true), qon::sOk);
  // The flags already have this value, so nothing may be written.
  EXPECT_THAT(core.calls->Take(), Not(Contains(StartsWith("Set"))));
}

}  // namespace
}  // namespace bl
