/*
 * Plays a user who meets notifications about a threat and about old databases. Both flows change
 * the state that the host's fakes hold, fire the matching event, and poll the notification centre
 * until a notification with the expected id prefix turns up. They then run the first action it
 * offers, fire the events that settle the matter, and poll again for the result. State is set
 * before its event is fired, so that a listener that looks it up finds it already changed.
 */
#include "host/notifications.h"

#include <chrono>
#include <cstdio>
#include <functional>
#include <thread>

#include "platform/tessel/messages.h"
#include "platform/testing/bases.h"
#include "platform/testing/threats.h"
#include "platform/testing/update_events.h"
#include "qon/datetime.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace {

using namespace bl::notification_center;
using qon::result_t;

// Used both in the list of threats and in the change events, so that they speak of the same
// threat.
constexpr std::uint64_t kThreat = 7;
using qon::in_file_time::kDay;

// What the user reads whose id begins like this; null when there is nothing.
qon::anyptr_t FindNotification(fake::Host& host, std::string_view begin) {
  const auto center = qon::GetInterface<INotificationCenter>(host.Locator());
  qon::objptr_t<IUserNotificationCenter> own;
  center->CreateUserNotificationCenter("S-1-5-21-1-2-3-1001", own.Ref());
  std::vector<NotificationGroup> groups;
  own->GetNotifications(groups);
  for (const NotificationGroup& group : groups) {
    for (const qon::anyptr_t& notification : group.notifications) {
      // The first match in the order of the groups wins. Every call asks the centre again, so
      // polling sees the present state.
      if (notification.As<Notification>()->id.starts_with(begin)) return notification;
    }
  }
  return {};
}

// Notifications change once a second at most.
bool WaitUntil(const std::function<bool()>& isSo) {
  // At most 300 pauses of 10 ms, about three seconds, which leaves room for a change that comes a
  // second late. The condition is evaluated once more after the loop, so it must bear repeating,
  // and what it captures comes from that last call.
  for (int i = 0; i < 300 && !isSo(); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return isSo();
}

result_t ChooseFirstAction(fake::Host& host, const qon::anyptr_t& notification) {
  const auto actions = qon::GetInterface<IActionExecuter>(host.Locator());
  const auto& offered = notification.As<Notification>()->actions;
  // Checked before the first element is touched.
  if (offered.empty()) return qon::eNotFound;
  std::printf("  He chooses \"%s\".\n", offered[0].c_str());
  bool flag = false;
  return actions->ExecuteAction(offered[0], notification, nullptr, &flag);
}

void ChangeThreat(fake::Host& host, std::uint32_t status) {
  const std::vector<product::ThreatChange> changes = {{.threatId = kThreat, .status = status}};
  host.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
}

// As the engine does after each update.
void LoadBases(fake::Host& host, std::uint64_t releaseTime) {
  const product::BasesInfo info{.basesTime = releaseTime, .state = product::BasesInfo::kDateValid};
  host.Get<fake::Bases>().Set(info);
  host.Get<fake::BasesLoadEvents>().Fire(&product::IBasesLoadEvents::OnBasesLoaded, info, 0u);
}

}  // namespace

result_t ShowThreat(fake::Host& host, fake::Tessel& tessel) {
  tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
  auto& threats = host.Get<fake::Threats>();
  threats.Set({{.id = kThreat,
                .category = 1,
                .detectName = u"Test.File.Infected",
                .objectPath = u"C:\\Users\\User\\Downloads\\setup.exe"}});
  ChangeThreat(host, 0);
  qon::anyptr_t notification;
  if (!WaitUntil([&] { return !!(notification = FindNotification(host, "Threats")); })) {
    return qon::eNotFound;
  }
  // The notification must carry the threat's data; one of another type ends the flow here.
  const auto* threat = notification.As<NotificationWithThreatData>();
  if (!threat) return qon::eUnexpected;
  std::printf("  He reads: %s in %s\n", qon::ToUtf8(threat->detectName).c_str(),
              qon::ToUtf8(threat->objectPath).c_str());
  // The result is kept, not returned at once, so that the threat is removed even when the action
  // fails. A notification that then stays takes precedence over it.
  const result_t result = ChooseFirstAction(host, notification);

  threats.Set({});
  ChangeThreat(host, 1);
  if (!WaitUntil([&] { return !FindNotification(host, "Threats"); })) return qon::eUnexpected;
  std::printf("  Nothing is left to treat.\n");
  return result;
}

result_t ShowUpdate(fake::Host& host, fake::TaskManager& tasks) {
  const std::uint64_t now = qon::GetCurrentUtcTime();
  // Ten days before `now`. The same `now` serves as the release time of the fresh databases below.
  LoadBases(host, now - 10 * kDay);
  qon::anyptr_t old;
  if (!WaitUntil([&] { return !!(old = FindNotification(host, "BasesOld")); })) {
    return qon::eNotFound;
  }
  std::printf("  He reads: %s\n", old.As<Notification>()->id.c_str());
  const result_t result = ChooseFirstAction(host, old);
  // Nothing can follow a failed action here, because the action is what has to start the updater.
  if (result != qon::sOk) return result;
  if (!WaitUntil([&] { return tasks.State("Updater") == tessel::kTaskRunning; })) {
    return qon::eUnexpected;
  }

  // The new databases are loaded first, then the task ends, and only then is the update reported
  // as finished.
  LoadBases(host, now);
  tasks.Finish("Updater");
  host.Get<fake::UpdateEvents>().Fire(&product::IUpdateProcessEvents::OnUpdateFinished, 1u);
  if (!WaitUntil([&] { return !!FindNotification(host, "BasesRelevant"); })) {
    return qon::eUnexpected;
  }
  std::printf("  The databases are up to date.\n");
  return qon::sOk;
}
