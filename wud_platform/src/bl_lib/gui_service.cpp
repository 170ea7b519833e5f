/*
 * Carries requests to the user interface by two routes: Ask puts a question to the task manager,
 * and Send passes a message to the framework's root object. Both check what they need at the time
 * of the call and give eUnexpected when it is missing, so the service can be made without a task
 * manager. Framework results are translated into the host's codes on the way back.
 */
#include "wud_platform/bl/interfaces/gui_service.h"

#include "platform/tessel/messages.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/task_manager.h"
#include "qon/tessel_result.h"
#include "qon/text.h"
#include "wud_platform/bl/tessel_imports.h"

namespace bl {
namespace {

// Holds nothing of the core: the host may keep the service longer.
class GuiService final : public qon::Object<IGUIService> {
 public:
  explicit GuiService(tessel::ITaskManager* taskManager) : m_taskManager(taskManager) {}

  qon::result_t Activate() override {
    return Send(tessel::kUserInterfaceClass, tessel::kActivateUserInterface);
  }

  qon::result_t OpenTaskWindow(const std::string& taskName, std::uint32_t taskId,
                               std::int64_t processId) override {
    tessel::cGuiAction action;
    action.source = qon::string_cast<std::u16string>(taskName);
    action.value = taskId;
    action.m_nPid = processId;
    return ts_qon::TesselErrorToQonResult(Ask(tessel::kAskOpenTaskWindow, action));
  }

  qon::result_t AskAboutProduct() override {
    const qon::result_t answer = Ask(tessel::kAskAboutProduct, tessel::cGuiQuestion());
    // The answers 1 and 2 move down to 0 and 1, so 2 becomes 1; 0 and the error codes take the
    // translation below instead.
    if (answer == 1 || answer == 2) return answer - 1;
    return ts_qon::TesselErrorToQonResult(answer);
  }

  qon::result_t Notify(std::uint32_t id, const std::u16string& text) override {
    // The window travels as a key, not as the plain id, so nothing can be sent while GetKey is not
    // bound.
    if (!g_tesselImports.GetKey) return qon::eUnexpected;
    tessel::cGuiNavigation navigation;
    navigation.window = g_tesselImports.GetKey(id);
    if (!text.empty()) {
      tessel::cGuiText parameter;
      parameter.text = text;
      navigation.parameters.emplace_back(parameter);
    }
    return Send(tessel::kGuiCommandClass, tessel::kGuiOpenWindow, qon::RecordRef(navigation));
  }

 private:
  qon::result_t Ask(std::uint32_t actionId, qon::RecordRef request) {
    return m_taskManager ? m_taskManager->AskAction(0, actionId, request) : qon::eUnexpected;
  }
  qon::result_t Send(std::uint32_t messageClass, std::uint32_t messageId,
                     tessel::MessageBuffer buffer = {}) {
    tessel::IRoot* root = g_root;
    // The root does the sending, yet a service without a task manager sends nothing either.
    if (!root || !m_taskManager) return qon::eUnexpected;
    return ts_qon::TesselErrorToQonResult(root->SendMessage({messageClass, messageId, buffer}));
  }

  tessel::ITaskManager* const m_taskManager;
};

}  // namespace

qon::objptr_t<IGUIService> CreateGuiService(tessel::ITaskManager* taskManager) {
  return qon::MakeObject<GuiService>(taskManager);
}

}  // namespace bl
