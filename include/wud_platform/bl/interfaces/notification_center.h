// The notification centre: what the user has to know and can act on, until it is dealt with. Each
// source publishes the whole set of its present notifications (bl_notifications.h); the user
// interfaces read them here as texts, by groups.
#pragma once

#include <any>
#include <optional>
#include <string>
#include <vector>

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"

namespace bl::notification_center {

// Larger is more severe.
enum Severity : std::uint32_t { kInformation = 0, kHint = 1, kWarning = 2, kCritical = 3 };

// A notification as the user interfaces get it. Once published it is not changed, so that copies of
// its anyptr_t may share it.
struct Notification {
  using Extended = Notification;
  static constexpr qon::SerialId serid = 0xF86C1F68;
  std::vector<std::string> actions;  // for IActionExecuter
  std::string id;
  std::uint32_t severity = 0;
  std::optional<std::string> userId;  // the SID of the only user who sees it
  QON_FIELDS(Notification, actions, id, severity, userId)
};

// What some notifications carry. The published form has these fields after the common ones.
struct ThreatData {
  static constexpr qon::SerialId serid = 0x9C193B5E;
  std::uint64_t threatId = 0;
  std::u16string detectName;
  std::u16string hash;
  std::u16string objectPath;
  std::u16string virusLink;
  bool isProcessing = false;
  QON_FIELDS(ThreatData, threatId, detectName, hash, objectPath, virusLink, isProcessing)
};
struct NotificationWithThreatData : Notification, ThreatData {
  using Base = Notification;
  static constexpr qon::SerialId serid = 0xECAEA771;
  QON_FIELDS(NotificationWithThreatData, threatId, detectName, hash, objectPath, virusLink,
             isProcessing)
};

struct ThreatGroupData {
  static constexpr qon::SerialId serid = 0x4B5845C4;
  std::uint32_t groupId = 0;
  std::uint32_t threatCount = 0;
  bool isProcessing = false;
  QON_FIELDS(ThreatGroupData, groupId, threatCount, isProcessing)
};
struct NotificationWithThreatGroupData : Notification, ThreatGroupData {
  using Base = Notification;
  static constexpr qon::SerialId serid = 0x0C5A1F65;
  QON_FIELDS(NotificationWithThreatGroupData, groupId, threatCount, isProcessing)
};

struct IpmNewsData {
  static constexpr qon::SerialId serid = 0x183543CF;
  std::uint32_t unreadCount = 0;
  QON_FIELDS(IpmNewsData, unreadCount)
};
struct NotificationWithIpmNewsData : Notification, IpmNewsData {
  using Base = Notification;
  static constexpr qon::SerialId serid = 0x4CD50544;
  QON_FIELDS(NotificationWithIpmNewsData, unreadCount)
};

struct NotificationGroup {
  std::string name;
  std::uint32_t severity = 0;
  std::vector<qon::anyptr_t> notifications;
};

struct AggregatedStatus {
  static constexpr qon::SerialId serid = 0x26F49613;
  std::string status;  // "NoProblems", "ProtectionWarning" or "ProtectionCritical"
  std::uint32_t severity = 0;
  std::uint32_t criticalCount = 0;
  std::uint32_t warningCount = 0;
  std::uint32_t recommendationsCount = 0;
  QON_FIELDS(AggregatedStatus, status, severity, criticalCount, warningCount, recommendationsCount)
};

// Who publishes: each has a record and a source of its own.
enum class BlNotificationType : std::uint32_t {
  kThreats = 1,          // ThreatNotification
  kBases = 2,            // BasesNotification
  kRecommendations = 5,  // RecommendationsNotification
  kIpmNews = 6,          // IpmNewsNotification
};

struct IBlNotificationsPublisher : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x922E1E4C;
  // Replaces all notifications of the type. One record that cannot be published leaves the earlier
  // ones in place. The severity is not used: each record has its own.
  virtual qon::result_t PublishBlNotifications(BlNotificationType type,
                                               const std::vector<std::any>& records,
                                               std::uint32_t severity) {
    return qon::eNotImplemented;
  }
};

struct INotificationsReceiver : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x78573E77;
  // Replaces all notifications of the source. Without an override its severity is the largest among
  // them.
  virtual qon::result_t SetNotifications(const std::string& group, const std::string& source,
                                         const std::vector<qon::anyptr_t>& notifications,
                                         std::optional<std::uint32_t> severityOverride) {
    return qon::eNotImplemented;
  }
};

// What the user with the SID may see.
struct INotificationsProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xEBC1F19F;
  virtual qon::result_t GetAggregatedStatus(const std::string& userId, AggregatedStatus& status) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetNotifications(const std::string& userId,
                                         std::vector<NotificationGroup>& groups) {
    return qon::eNotImplemented;
  }
};

// The same for one user interface.
struct IUserNotificationCenter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x7FEF40A7;
  virtual qon::result_t GetNotifications(std::vector<NotificationGroup>& groups) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetAggregatedStatus(AggregatedStatus& status) {
    return qon::eNotImplemented;
  }
};

struct INotificationCenterEvents : qon::IEvents {
  virtual qon::result_t OnNotificationsChanged() { return qon::eNotImplemented; }
};
struct INotificationCenterEventsSubscription : IEventsSubscription<INotificationCenterEvents> {
  static constexpr qon::InterfaceId iid = 0xD4A1D0BF;
};

struct INotificationCenter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x2007202D;
  virtual qon::result_t CreateUserNotificationCenter(const std::string& userId,
                                                     IUserNotificationCenter** center) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetEventsSubscription(
      std::uint32_t reserved, INotificationCenterEventsSubscription** subscription) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl::notification_center
