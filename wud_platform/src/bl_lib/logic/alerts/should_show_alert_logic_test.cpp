/*
 * Checks that deciders are asked in the order of their registration until one of them decides, and
 * that an alert is shown when none does. Each case registers its deciders and then asks once about
 * an ordinary alert and once about a task alert, so both ways must lead to the same answer.
 */
#include "should_show_alert_logic.h"

#include <gtest/gtest.h>

#include "platform/tessel/records/alerts.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

namespace bl {
namespace {

// Without an answer it leaves the decision to others.
struct Decider final : qon::Object<IAlertDecider> {
  explicit Decider(std::optional<AlertDecision> a) : answer(a) {}
  result_t Decide(AlertDecision& decision) {
    ++asked;
    if (!answer) return qon::eNotImplemented;
    return decision = *answer, qon::sOk;
  }
  result_t DecideAlert(AlertDecision& decision, std::uint32_t, qon::RecordRef) override {
    return Decide(decision);
  }
  result_t DecideTaskAlert(AlertDecision& decision, const tessel::cProfileBase&,
                           const qon::anyptr_t&) override {
    return Decide(decision);
  }
  const std::optional<AlertDecision> answer;
  int asked = 0;
};

TEST(ShouldShowAlertLogic, FirstDecisionHolds) {
  using enum AlertDecision;
  // An explicit kUndecided and a decider that does not answer both pass the question on; kShow and
  // kHide end it.
  const struct {
    std::vector<std::optional<AlertDecision>> answers;
    bool shown;
    bool lastIsAsked;
  } cases[] = {
      {{}, true, false},
      {{kUndecided, std::nullopt}, true, true},
      {{kHide, kShow}, false, false},
      {{kShow, kHide}, true, false},
      {{std::nullopt, kHide}, false, true},
  };
  for (const auto& c : cases) {
    TestEnvironment host;
    const auto logic = MakeLogic<ShouldShowAlertLogic>(host.Environment());
    qon::objptr_t<Decider> last;
    for (const auto& answer : c.answers) {
      last = qon::MakeObject<Decider>(answer);
      logic->RegisterDecider(last);
    }
    EXPECT_EQ(host.signals->ShouldShowAlert(1, tessel::cTaskAskAction()), c.shown);
    EXPECT_EQ(host.signals->ShouldShowTaskAlert(tessel::cProfileBase(), {}), c.shown);
    // Two questions are asked per case, so a last decider that was reached has counted 2. Without
    // deciders the pointer is null and the result is false.
    EXPECT_EQ(last && last->asked == 2, c.lastIsAsked);
  }
}

}  // namespace
}  // namespace bl
