// What the user can do about notifications: the registrators, and the component that they use.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "action_executer_logic.h"
#include "bases_actions_registrator_logic.h"
#include "common/serialize_to_string.h"
#include "ipm_news_action_registrator_logic.h"
#include "recommendation_actions_registrator_logic.h"
#include "threats_actions_registrator_logic.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl::notification_center {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Logs what the components are asked to do.
class Doer final : public qon::Object<IThreatsNotificationActions, IBasesNotificationActions> {
 public:
  explicit Doer(std::shared_ptr<fake::CallLog> calls) : m_calls(std::move(calls)) {}
  result_t ProcessThreat(std::uint64_t id, const ThreatProcessingContext&) override {
    return Log("ProcessThreat", id);
  }
  result_t ProcessThreats(std::uint32_t id, const ThreatProcessingContext&) override {
    return Log("ProcessThreats", id);
  }
  result_t DiscardThreat(std::uint64_t id) override { return Log("DiscardThreat", id); }
  result_t DiscardSeenThreats(std::uint32_t id, std::uint32_t count) override {
    return m_calls->Add("DiscardSeenThreats", id, count), qon::sOk;
  }
  // Fails on purpose, so that a test can see whether the result of the call reaches whoever runs
  // the action.
  result_t RunBasesUpdate() override { return m_calls->Add("RunBasesUpdate"), qon::eLocked; }
  result_t StopBasesUpdate() override { return m_calls->Add("StopBasesUpdate"), qon::sOk; }

 private:
  // Takes the id as 64 bits, so the wide threat ids are logged whole. The narrower group ids fit
  // as well.
  result_t Log(const char* call, std::uint64_t id) { return m_calls->Add(call, id), qon::sOk; }
  const std::shared_ptr<fake::CallLog> m_calls;
};

class UserInterface final : public qon::Object<IUiExecuter> {
 public:
  explicit UserInterface(std::shared_ptr<fake::CallLog> calls) : m_calls(std::move(calls)) {}
  result_t Execute(qon::RecordRef command) override {
    // Logs the type's name followed directly by the JSON of the command, so an expected text can
    // match either the kind of command or one of its fields.
    m_calls->Add(command.Type()->name + SerializeToJson(command));
    return qon::sOk;
  }

 private:
  const std::shared_ptr<fake::CallLog> m_calls;
};

class NotificationActions : public ::testing::Test {
 protected:
  // Passes the shared flag by address, so a test sets it beforehand and looks at it after the
  // call.
  result_t Execute(const std::string& action, qon::RecordRef notification = {}) {
    return executer->ExecuteAction(action, notification, ui.Get(), &flag);
  }

  // Comes first because the members below are built from it. They are destroyed in reverse order,
  // so it also outlives them.
  TestCore core;
  const qon::objptr_t<Doer> doer = qon::MakeObject<Doer>(core.calls);
  const qon::objptr_t<UserInterface> ui = qon::MakeObject<UserInterface>(core.calls);
  const qon::objptr_t<ActionExecuterDispatcherLogic> executer =
      MakeLogic<ActionExecuterDispatcherLogic>(core.Environment());
  bool flag = false;
};

TEST_F(NotificationActions, DoWhatTheyAreNamedFor) {
  const auto threats =
      MakeLogic<ThreatsActionsRegistratorLogic>(core.Environment(), doer, executer);
  const auto bases = MakeLogic<BasesActionsRegistratorLogic>(core.Environment(), doer, executer);
  const auto advice =
      MakeLogic<RecommendationActionsRegistratorLogic>(core.Environment(), executer);
  const auto news = MakeLogic<IpmNewsActionRegistratorLogic>(core.Environment(), executer);

  Notification plain;
  NotificationWithThreatData threat;
  // Wider than 32 bits: 5 * 4294967296 + 7 = 21474836487. An id cut to 32 bits would be logged as
  // 7 and fail the cases below.
  threat.threatId = 0x500000007;
  threat.virusLink = u"http://\u00e4";
  // The part after "//" lies inside the archive. The folder to open is the archive's own, C:\Data,
  // which the expected JSON shows with its backslash escaped.
  threat.objectPath = u"C:\\Data\\archive.zip//inner/file.exe";
  NotificationWithThreatGroupData group;
  group.groupId = 4;
  group.threatCount = 10;
  // Each case names an action, the record it gets, a part of the one call expected, and the flag
  // and result. Those left out mean false and success.
  const struct {
    const char* action;
    qon::RecordRef notification;
    std::string calls;
    bool flag = false;
    result_t result = qon::sOk;
  } cases[] = {
      {"ProcessThreat", threat, "ProcessThreat 21474836487"},
      {"DiscardThreat", threat, "DiscardThreat 21474836487"},
      {"AddThreatToExclusionList", threat, "ExcludeThreat 21474836487"},
      {"ProcessAllThreats", group, "ProcessThreats 4"},
      {"DiscardAllThreats", group, "DiscardSeenThreats 4 10"},
      {"OpenThreatFolder", threat, R"({"path":"C:\\Data"})", true},
      {"OpenThreatInfo", threat, "KnowledgeBase", true},
      {"OpenThreatReport", {}, "Scan", true},
      {"ShowAllThreats", group, "Scan", true},
      {"ShowUpdaterReports", plain, "Updater", true},
      {"StopUpdate", plain, "StopBasesUpdate"},
      {"UpdateBases", plain, "RunBasesUpdate", false, qon::eLocked},
      {"LaunchVersionUpdate", plain, "LaunchVersionUpdateCommand"},
      {"NavigateToNews", {}, "News"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.action);
    // Starts as the opposite of what is expected, so the check passes only if the action has
    // written the flag.
    flag = !c.flag;
    EXPECT_EQ(Execute(c.action, c.notification), c.result);
    EXPECT_EQ(flag, c.flag);
    // Exactly one call has to be logged. Taking it also empties the log for the next case.
    EXPECT_THAT(core.calls->Take(), ElementsAre(::testing::HasSubstr(c.calls)));
  }
  for (const char* action : {"ProcessThreat", "ProcessAllThreats", "UpdateBases"}) {
    // Each action gets no record and then one of the wrong type. UpdateBases accepts a plain
    // notification in the cases above, so its wrong type is the threat.
    const qon::RecordRef others[] = {
        {}, action == std::string("UpdateBases") ? qon::RecordRef(threat) : qon::RecordRef(plain)};
    for (const qon::RecordRef& other : others) {
      EXPECT_EQ(Execute(action, other), qon::eInvalidArgument) << action;
    }
  }
  // An action that needs the user interface must refuse a null one.
  EXPECT_EQ(executer->ExecuteAction("NavigateToNews", {}, nullptr, nullptr), qon::eInvalidArgument);
  // A bare file name has no folder to open. The answer is sFalse, which is no error, and no
  // command is sent.
  threat.objectPath = u"file.exe";
  EXPECT_EQ(Execute("OpenThreatFolder", threat), qon::sFalse);
  // Covers all the calls since the last case: none of the refused ones reached the doer or the
  // user interface.
  EXPECT_THAT(core.calls->Take(), IsEmpty());
}

TEST_F(NotificationActions, BelongToWhoeverRegistersThemFirst) {
  const auto act = [this](const char* name) {
    // Each action logs only its own name, so the log shows whose action has run.
    return MakeAction(false,
                      [this, name](IUiExecuter*) { return core.calls->Add(name), qon::sOk; });
  };
  // The executer already has "Reboot" when the test begins. The refusal must leave that action in
  // place, which the next call shows by logging the restart and not "other".
  EXPECT_EQ(executer->RegisterAction("Reboot", act("other")), qon::eAlreadyExists);
  EXPECT_EQ(Execute("Reboot"), qon::sOk);
  EXPECT_EQ(Execute("RestartApplication"), qon::sOk);
  // Each of the two restarts is prepared before it is carried out, so the order of the calls
  // matters.
  EXPECT_THAT(core.calls->Take(), ElementsAre("PrepareRestart 1", "RebootComputer",
                                              "PrepareRestart 1", "RestartProduct"));
  // Set so that the check below can show that an unknown action leaves the flag alone. The name
  // differs from "Reboot" only in its case, so names are matched exactly.
  flag = true;
  EXPECT_EQ(Execute("reboot"), qon::eUnknownException);
  EXPECT_TRUE(flag);

  // Taken before the component below registers its own actions, so its "UpdateBases" comes second
  // and must not replace this one.
  executer->RegisterAction("UpdateBases", act("first"));
  {
    // Lives only in this block. Its other action, "StopUpdate", works while it exists.
    const auto bases = MakeLogic<BasesActionsRegistratorLogic>(core.Environment(), doer, executer);
    EXPECT_EQ(Execute("StopUpdate", Notification()), qon::sOk);
  }
  // The component took its own action with it when it was destroyed.
  EXPECT_EQ(Execute("StopUpdate", Notification()), qon::eUnknownException);
  // The action registered first has survived the component that came second. It also runs without
  // a notification, which the component's own "UpdateBases" refuses.
  EXPECT_EQ(Execute("UpdateBases"), qon::sOk);
  EXPECT_THAT(core.calls->Take(), ElementsAre("StopBasesUpdate", "first"));
  // Removing a name that nobody registered counts as success.
  EXPECT_EQ(executer->UnregisterAction("nothing"), qon::sOk);
}

}  // namespace
}  // namespace bl::notification_center
