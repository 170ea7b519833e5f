#include "host/notifications.h"

#include <cstdio>

#include "platform/tessel/messages.h"
#include "platform/testing/threats.h"
#include "wud_platform/bl/interfaces/notification_actions.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace {

using namespace bl::notification_center;

constexpr std::uint64_t kThreat = 7;

void ChangeThreat(fake::Host& host, std::uint32_t status) {
  const std::vector<product::ThreatChange> changes = {{.threatId = kThreat, .status = status}};
  host.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
  host.WaitForTasks();
}

void PrintNotification(const NotificationGroup& group, const Notification& notification) {
  std::printf("    %s: %s (%u)", group.name.c_str(), notification.id.c_str(),
              notification.severity);
  for (const std::string& action : notification.actions) std::printf(" %s", action.c_str());
  std::printf("\n");
}

}  // namespace

qon::result_t ShowNotifications(fake::Host& host, fake::Tessel& tessel) {
  const auto center = qon::TryGetInterface<INotificationCenter>(host.Locator());
  const auto actions = qon::TryGetInterface<IActionExecuter>(host.Locator());
  if (!center || !actions) return qon::eNotFound;

  tessel.Send(tessel::kProductClass, tessel::kStartDelayedTasks);
  host.WaitForTasks();
  auto& threats = host.Get<fake::Threats>();
  threats.Set({{.id = kThreat, .category = 1, .objectPath = u"C:\\virus.exe"}});
  ChangeThreat(host, 0);
  qon::objptr_t<IUserNotificationCenter> own;
  center->CreateUserNotificationCenter("S-1-5-21-1-2-3-1001", own.Ref());
  std::vector<NotificationGroup> groups;
  AggregatedStatus status;
  own->GetNotifications(groups);
  own->GetAggregatedStatus(status);
  qon::result_t result = qon::eNotFound;
  for (const NotificationGroup& group : groups) {
    for (const qon::anyptr_t& notification : group.notifications) {
      PrintNotification(group, *notification.As<Notification>());
      if (notification.As<NotificationWithThreatData>()) {
        bool flag = false;
        result = actions->ExecuteAction("ProcessThreat", notification, nullptr, &flag);
      }
    }
  }
  std::printf("    status %s\n", status.status.c_str());
  threats.Set({});
  ChangeThreat(host, 1);
  return result;
}
