/*
 * Connects a fake user interface to the product, switches file monitoring off to give cause for a
 * warning, and empties the balloon queue of each session that the product then knows. The tasks
 * must have finished before the sessions are read. Afterwards the guard is switched on again and
 * the interface disconnected, which has to happen before the function returns because the
 * interface is a local object passed by its address.
 */
#include "host/balloons.h"

#include <cstdio>

#include "platform/tessel/messages.h"
#include "platform/tessel/task_names.h"
#include "platform/windows/machine.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/eula.h"
#include "wud_platform/bl/interfaces/ui_sessions.h"

namespace {

void PrintBalloons(bl::IBalloonQueueClient& queue, std::uint64_t guiId) {
  bl::BalloonData balloon;
  while (queue.PopBalloon({.guiId = guiId}, balloon) == qon::sOk) {
    std::printf("  A balloon warns: %s\n", std::string(ToString(balloon.notificationId)).c_str());
  }
}

}  // namespace

qon::result_t ShowBalloons(fake::Host& host, fake::Tessel& tessel, fake::TaskManager& tasks) {
  const auto queue = qon::TryGetInterface<bl::IBalloonQueueClient>(host.Locator());
  const auto agreement = qon::TryGetInterface<bl::IEula>(host.Locator());
  const auto provider = qon::TryGetInterface<bl::IUiSessionsProvider>(host.Locator());
  if (!queue || !agreement || !provider) return qon::eNotFound;

  agreement->Accept();
  fake::UserInterface userInterface(windows::GetCurrentProcessId());
  tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceConnected, &userInterface);
  tasks.EnableProfile(tessel::profile::kFileMonitoring, false, false);
  host.WaitForTasks();
  std::vector<bl::UiSessionInfo> sessions;
  provider->GetSessions(sessions);
  for (const bl::UiSessionInfo& session : sessions) PrintBalloons(*queue, session.sessionId);

  tasks.EnableProfile(tessel::profile::kFileMonitoring, true, false);
  tessel.Send(tessel::kLifeCycleClass, tessel::kUserInterfaceDisconnected, &userInterface);
  host.WaitForTasks();
  // Success means that a session was found, even if no balloon came out of its queue.
  return sessions.empty() ? qon::eNotFound : qon::sOk;
}
