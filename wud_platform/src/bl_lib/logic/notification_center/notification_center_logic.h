// The notification centre. It keeps what each source has published last, and gives every user what
// concerns him: the notifications by groups, and how bad things are altogether.
#pragma once

#include <map>

#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl::notification_center {

class FerrinNotificationCenterLogic final
    : public PipelinedLogic<IBlNotificationsPublisher, INotificationsReceiver,
                            INotificationsProvider, INotificationCenter,
                            EventsSubscriptionImpl<INotificationCenterEventsSubscription>> {
 public:
  explicit FerrinNotificationCenterLogic(LogicEnvironment& environment);

  result_t PublishBlNotifications(BlNotificationType type, const std::vector<std::any>& records,
                                  std::uint32_t severity) override;
  result_t SetNotifications(const std::string& group, const std::string& source,
                            const std::vector<qon::anyptr_t>& notifications,
                            std::optional<std::uint32_t> severityOverride) override;

  result_t GetAggregatedStatus(const std::string& userId, AggregatedStatus& status) override;
  result_t GetNotifications(const std::string& userId,
                            std::vector<NotificationGroup>& groups) override;

  result_t CreateUserNotificationCenter(const std::string& userId,
                                        IUserNotificationCenter** center) override;
  result_t GetEventsSubscription(std::uint32_t reserved,
                                 INotificationCenterEventsSubscription** subscription) override;

 private:
  struct Source {
    std::vector<qon::anyptr_t> notifications;  // never changed: readers share them
    std::string group;
    std::optional<std::uint32_t> severityOverride;

    std::vector<qon::anyptr_t> VisibleTo(const std::string& userId) const;
    std::uint32_t SeverityOf(const std::vector<qon::anyptr_t>& visible) const;
  };

  std::map<std::string, Source> m_sources;  // by name; guarded by the component's lock
};

}  // namespace bl::notification_center
