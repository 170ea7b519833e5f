/*
 * Runs the service against a fake framework and a task manager that records what it is asked. The
 * first test follows requests to the message or record in which they end; the second checks how
 * answers are mapped, also for a service without a task manager.
 */
#include "wud_platform/bl/interfaces/gui_service.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/task_manager.h"
#include "platform/testing/tessel.h"
#include "wud_platform/bl/tessel_imports.h"

namespace bl {
namespace {

// Copies the record, because the request only refers to a local variable of the service method,
// which is gone when the test looks at it.
struct AnsweringTaskManager : tessel::ITaskManager {
  qon::result_t AskAction(std::uint32_t, std::uint32_t id, qon::RecordRef request) override {
    actionId = id;
    data = request.Copy();
    return answer;
  }
  qon::result_t answer = 0;
  std::uint32_t actionId = 0;
  qon::anyptr_t data;
};

TEST(GuiService, SendsItsRequestsToTheFramework) {
  fake::Tessel tessel;
  // Notify fails while GetKey is not bound, so this comes before the service is used.
  BindTesselImports(tessel.Root());
  AnsweringTaskManager tasks;
  const auto service = CreateGuiService(&tasks);

  EXPECT_EQ(service->Activate(), 0);
  EXPECT_EQ(tessel.Messages(tessel::kUserInterfaceClass).at(0).messageId,
            tessel::kActivateUserInterface);

  EXPECT_EQ(service->OpenTaskWindow("Active_Disinfect", 7, 88), 0);
  EXPECT_EQ(tasks.actionId, tessel::kAskOpenTaskWindow);
  const auto* action = tasks.data.As<tessel::cGuiAction>();
  ASSERT_TRUE(action);
  EXPECT_EQ(action->source, u"Active_Disinfect");
  EXPECT_EQ(action->value, 7u);
  EXPECT_EQ(action->m_nPid, 88);

  EXPECT_EQ(service->Notify(5, u"text"), 0);
  const auto sent = tessel.Messages(tessel::kGuiCommandClass).at(0);
  EXPECT_EQ(sent.messageId, tessel::kGuiOpenWindow);
  const auto* navigation = sent.As<tessel::cGuiNavigation>();
  ASSERT_TRUE(navigation);
  EXPECT_EQ(navigation->window, 5u);
  EXPECT_EQ(navigation->parameters.at(0).As<tessel::cGuiText>()->text, u"text");
}

TEST(GuiService, TellsYesFromNoAndFailure) {
  fake::Tessel tessel;
  AnsweringTaskManager tasks;
  const auto service = CreateGuiService(&tasks);
  // Pairs of answer and expected result: the first two move down by one, the others go through the
  // error translation.
  const std::pair<qon::result_t, qon::result_t> cases[] = {
      {1, 0}, {2, 1}, {0, 0}, {qon::Code(0x800000C5), qon::eNotFound}};
  for (const auto& [answer, result] : cases) {
    tasks.answer = answer;
    EXPECT_EQ(service->AskAboutProduct(), result) << answer;
  }
  // AskAboutProduct sets no field, so this name comes from the record's defaults.
  EXPECT_EQ(tasks.data.As<tessel::cGuiQuestion>()->m_sTaskName, u"Product");
  EXPECT_EQ(CreateGuiService(nullptr)->AskAboutProduct(), qon::eUnexpected);
}

}  // namespace
}  // namespace bl
