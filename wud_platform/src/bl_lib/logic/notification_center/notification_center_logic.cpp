/*
 * Keeps the latest notifications of each source and answers what a given user may see of them.
 * PublishBlNotifications looks up the type in a table, converts the records and passes them to
 * SetNotifications, which checks and copies them, replaces the source's entry under the lock and
 * then posts a task that tells the listeners. The queries walk the same entries under the same
 * lock, filter them by user and take the highest severity. UserNotificationCenter wraps these
 * queries for one fixed user.
 */
#include "notification_center_logic.h"

#include <algorithm>

#include "common/serialize_to_string.h"
#include "notifications_converter.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "logic\\notification_center\\fe_notification_center_logic";
// Shared by the table and by GetAggregatedStatus, which finds the recommendations by this name.
// The two have to agree, or their count stays at its default.
constexpr const char* kRecommendations = "Recommendations";

// Where the notifications of a type belong, and how they become what is shown.
struct Publication {
  BlNotificationType type;
  const char* group;
  const char* source;
  std::vector<qon::anyptr_t> (*convert)(qon::IServiceLocator*, const std::vector<std::any>&);
};
// A type missing here cannot be published. Several sources may share a group: threats, bases and
// recommendations all appear under "Protection", while each keeps an entry of its own.
constexpr Publication kPublications[] = {
    {BlNotificationType::kThreats, "Protection", "Threats",
     &ConvertNotifications<ThreatNotification>},
    {BlNotificationType::kBases, "Protection", "Bases", &ConvertNotifications<BasesNotification>},
    {BlNotificationType::kRecommendations, "Protection", kRecommendations,
     &ConvertNotifications<RecommendationsNotification>},
    {BlNotificationType::kIpmNews, "NewsGroup", "IpmNews",
     &ConvertNotifications<IpmNewsNotification>},
};

// Needs a record that is a Notification, because the pointer is not checked. SetNotifications
// refuses all others before it stores anything, so the stored ones qualify.
const Notification& Common(const qon::anyptr_t& notification) {
  return *notification.As<Notification>();
}

NotificationGroup& FindOrAdd(std::vector<NotificationGroup>& groups, const std::string& name) {
  const auto found =
      std::find_if(groups.begin(), groups.end(),
                   [&](const NotificationGroup& group) { return group.name == name; });
  // Adding a group may move the vector's elements, so a reference returned earlier is not to be
  // used after the next call.
  return found == groups.end() ? groups.emplace_back(NotificationGroup{.name = name}) : *found;
}

// Compares for equality and not by range, so a severity other than these two, such as that of a
// hint, gives "NoProblems".
const char* StatusOf(std::uint32_t severity) {
  if (severity == kWarning) return "ProtectionWarning";
  return severity == kCritical ? "ProtectionCritical" : "NoProblems";
}

class UserNotificationCenter final : public qon::Object<IUserNotificationCenter> {
 public:
  UserNotificationCenter(std::string userId, qon::objptr_t<INotificationsProvider> provider)
      : m_userId(std::move(userId)), m_provider(std::move(provider)) {}

  result_t GetNotifications(std::vector<NotificationGroup>& groups) override {
    return m_provider->GetNotifications(m_userId, groups);
  }
  result_t GetAggregatedStatus(AggregatedStatus& status) override {
    return m_provider->GetAggregatedStatus(m_userId, status);
  }

 private:
  const std::string m_userId;
  // Holds a reference to the provider, so the provider lives at least as long as this object.
  const qon::objptr_t<INotificationsProvider> m_provider;
};

}  // namespace

const LogicConstructor kConstructor = Constructs<FerrinNotificationCenterLogic>(
    0x38E6F396,
    Inside<IBlNotificationsPublisher, INotificationsReceiver, INotificationsProvider>());

FerrinNotificationCenterLogic::FerrinNotificationCenterLogic(LogicEnvironment& environment)
    : PipelinedLogic(environment, "FerrinNotificationCenterLogic") {}

result_t FerrinNotificationCenterLogic::PublishBlNotifications(BlNotificationType type,
                                                               const std::vector<std::any>& records,
                                                               std::uint32_t) {
  QON_TRACE(Tracer(), 700) << "Publish Bl Notifications of type " << type;
  const auto publication = std::find_if(std::begin(kPublications), std::end(kPublications),
                                        [type](const auto& known) { return known.type == type; });
  // An unknown type is traced and refused before anything is converted or stored, so the existing
  // entries stay as they are.
  if (publication == std::end(kPublications)) {
    const std::string message = "notification type " +
                                std::to_string(static_cast<std::uint32_t>(type)) +
                                " is not supported";
    return qon::TraceFailedResult(Tracer(), kSource, 212, "qon::eUnexpected", qon::eUnexpected,
                                  message);
  }
  // Whoever publishes them does so once.
  return TryThreeTimes([&] {
    // The call replaces the source's whole entry, so repeating it after a failure does not add the
    // notifications twice. Without an override the severity comes from the notifications
    // themselves.
    return SetNotifications(publication->group, publication->source,
                            publication->convert(GetServiceLocator(), records), std::nullopt);
  });
}

result_t FerrinNotificationCenterLogic::SetNotifications(
    const std::string& group, const std::string& source,
    const std::vector<qon::anyptr_t>& notifications,
    std::optional<std::uint32_t> severityOverride) {
  return Guard([&] {
    // The caller may go on to change his own.
    Source replacement{.group = group, .severityOverride = severityOverride};
    for (const qon::anyptr_t& notification : notifications) {
      // One unsuitable entry refuses the whole list. Nothing has been stored at this point, so the
      // source keeps its previous notifications.
      if (!notification.As<Notification>()) return qon::eInvalidArgument;
      replacement.notifications.push_back(qon::RecordRef(notification).Copy());
    }
    // The line is put together only if a trace record is open at this level, which spares the loop
    // otherwise.
    if (qon::TraceRecord record(Tracer(), 700); record) {
      qon::TraceStream line(record);
      line << "Got " << notifications.size() << " notifications of type " << source << "(" << group
           << "); ";
      for (const qon::anyptr_t& notification : notifications) {
        line << " [Id: " << Common(notification).id
             << " severity: " << Common(notification).severity << "]; ";
      }
    }
    {
      std::scoped_lock lock(Lock());
      // The entry is found by the source's name alone, and the first use of a name creates it. The
      // swap leaves the old notifications in the local variable, so they are destroyed after the
      // lock is released.
      std::swap(m_sources[source], replacement);
    }
    QON_TRACE(Tracer(), 700) << "Will send new notifications.";
    // Listeners are told from a task and without this lock, so they may call back for the new
    // notifications. The result tells whether the task was posted, not how the listeners answered.
    return PostTask(
        [this] { TellAsync(GetListeners(), &INotificationCenterEvents::OnNotificationsChanged); });
  });
}

std::vector<qon::anyptr_t> FerrinNotificationCenterLogic::Source::VisibleTo(
    const std::string& userId) const {
  std::vector<qon::anyptr_t> visible;
  std::copy_if(notifications.begin(), notifications.end(), std::back_inserter(visible),
               [&](const qon::anyptr_t& notification) {
                 // A notification without a user takes the asking user's id and so matches
                 // everyone. One meant for "A" is seen by "A" and not by "B".
                 return Common(notification).userId.value_or(userId) == userId;
               });
  return visible;
}

std::uint32_t FerrinNotificationCenterLogic::Source::SeverityOf(
    const std::vector<qon::anyptr_t>& visible) const {
  // An override wins over the notifications, even if the user can see none of them.
  if (severityOverride) return *severityOverride;
  // Stays 0 for an empty list, so such a source does not raise the severity of its group.
  std::uint32_t severity = 0;
  for (const qon::anyptr_t& notification : visible) {
    severity = std::max(severity, Common(notification).severity);
  }
  return severity;
}

result_t FerrinNotificationCenterLogic::GetNotifications(const std::string& userId,
                                                         std::vector<NotificationGroup>& groups) {
  return Guard([&] {
    std::vector<NotificationGroup> result;
    std::unique_lock lock(Lock());
    for (const auto& [name, source] : m_sources) {
      const std::vector<qon::anyptr_t> visible = source.VisibleTo(userId);
      // Done even when the user sees nothing of this source, so a group can come back empty. With
      // threats and bases published, both land in one "Protection" group, whose severity is the
      // higher of the two.
      NotificationGroup& group = FindOrAdd(result, source.group);
      group.severity = std::max(group.severity, source.SeverityOf(visible));
      group.notifications.insert(group.notifications.end(), visible.begin(), visible.end());
    }
    // The answer is complete and holds its own references, so the lock is no longer needed. The
    // caller's list is assigned last and stays unchanged if something fails earlier.
    lock.unlock();
    groups = std::move(result);
  });
}

result_t FerrinNotificationCenterLogic::GetAggregatedStatus(const std::string& userId,
                                                            AggregatedStatus& status) {
  return Guard([&] {
    AggregatedStatus result;
    std::unique_lock lock(Lock());
    for (const auto& [name, source] : m_sources) {
      const std::vector<qon::anyptr_t> visible = source.VisibleTo(userId);
      // The overall severity is the highest among the sources, overrides included, while the two
      // counts below look only at the visible notifications. An override can therefore raise the
      // status with both counts at 0.
      result.severity = std::max(result.severity, source.SeverityOf(visible));
      for (const qon::anyptr_t& notification : visible) {
        // Each comparison adds 1 or 0, so a notification of any other severity is in neither
        // count.
        result.warningCount += Common(notification).severity == kWarning;
        result.criticalCount += Common(notification).severity == kCritical;
      }
      if (name == kRecommendations) {
        result.recommendationsCount = static_cast<std::uint32_t>(source.notifications.size());
      }
    }
    // Tracing and serializing need only the local result, so they run without the lock.
    lock.unlock();
    result.status = StatusOf(result.severity);
    QON_TRACE(Tracer(), 700) << "Aggregated status: " << SerializeToJson(result)
                             << ", severity: " << result.severity;
    status = std::move(result);
  });
}

result_t FerrinNotificationCenterLogic::CreateUserNotificationCenter(
    const std::string& userId, IUserNotificationCenter** center) {
  return Guard([&] {
    // The new object keeps this component alive through the provider that it holds.
    const qon::objptr_t<INotificationsProvider> provider(this);
    *center = qon::MakeObject<UserNotificationCenter>(userId, provider).Detach();
  });
}

// The component is itself the subscription, so the same one is returned whatever number is passed.
// Detach hands the caller a reference that he has to release.
result_t FerrinNotificationCenterLogic::GetEventsSubscription(
    std::uint32_t, INotificationCenterEventsSubscription** subscription) {
  *subscription = qon::objptr_t<INotificationCenterEventsSubscription>(this).Detach();
  return qon::sOk;
}

}  // namespace bl::notification_center
