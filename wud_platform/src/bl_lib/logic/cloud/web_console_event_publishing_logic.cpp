#include "web_console_event_publishing_logic.h"

#include "platform/product/cloud_services.h"
#include "platform/tessel/task_names.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\web_console_event_publishing_logic";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<WebConsoleEventPublishingLogic, IUpdateState>(0x09517B24);

WebConsoleEventPublishingLogic::WebConsoleEventPublishingLogic(
    LogicEnvironment& environment, qon::objptr_t<IUpdateState> updateState)
    : Logic(environment, "WebConsoleEventsLogic"), m_updateState(std::move(updateState)) {
  // Not when the updater itself says so: how it ended is not stored then.
  Connect(Signals().OnTaskFinished, &WebConsoleEventPublishingLogic::OnTaskFinished);
}

// A run that was stopped has brought nothing. While the product stops, nobody stores how runs end.
void WebConsoleEventPublishingLogic::OnTaskFinished(const tessel::cProfileBase& task) {
  if (IsStopping()) return;
  const bool isUpdate = task.name == tessel::profile::kUpdater;
  if (isUpdate && task.state != tessel::kTaskStopped) OnUpdaterFinished();
}

void WebConsoleEventPublishingLogic::OnUpdaterFinished() {
  qon::objptr_t<product::IWebConsoleEvents> console;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), console), kSource, 31);
  if (m_updateState->IsLastUpdateFailed()) {
    QON_TRACE(Tracer(), 700) << "Last update failed. Do not publish WebConsole event";
    return;
  }
  QON_TRACE(Tracer(), 700) << "Publish update succeeded event";
  qon::CheckResult(console->PublishUpdateSucceeded(), kSource, 35);
}

}  // namespace bl
