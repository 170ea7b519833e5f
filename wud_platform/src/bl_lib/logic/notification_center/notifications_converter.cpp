/*
 * Turns a source's records into the notifications that user interfaces read, one record at a time
 * and in the given order. Each record is copied out of its std::any, adapted or dropped by the
 * overload of Customize for its type, and then given its published names and payload. An exception
 * from any step leaves the whole conversion, so the caller gets either the complete result or
 * none.
 */
#include "notifications_converter.h"

#include "platform/qon/tracer.h"
#include "qon/anyptr_helpers.h"
#include "qon/trace.h"

namespace bl::notification_center {
namespace {

constexpr const char* kSource = "notifications_converter";

// Whether a notification is shown. What it offers is changed here, too.
bool Customize(ThreatNotification& notification) {
  std::erase(notification.actions, ThreatActionId::AddThreatToExclusionList);
  return true;
}
bool Customize(BasesNotification& notification) {
  std::erase(notification.actions, BasesActionId::ShowKnowledgeBase);
  std::erase(notification.actions, BasesActionId::ShowUpdaterSettings);
  const bool isLimited = notification.id == BasesNotificationId::BasesLimited ||
                         notification.id == BasesNotificationId::BasesLimitedGrace;
  // Sets the severity rather than capping it: a 3 becomes a warning, and so would a 0.
  if (isLimited) notification.severity = kWarning;
  return true;
}
bool Customize(RecommendationsNotification& notification) {
  // Recommendations with other ids are dropped without an error, so the result may be shorter than
  // the input or empty.
  return notification.id == RecommendationNotificationId::NewVersionAvailable ||
         notification.id == RecommendationNotificationId::UpgradeNeedReboot;
}
bool Customize(IpmNewsNotification&) { return true; }

// The sources have names of their own for one and the same action.
std::string PublishedAction(std::string action) {
  // Names other than these two pass unchanged.
  return action == "RebootOS" || action == "RestartOs" ? "Reboot" : action;
}

// Published must derive from both Notification and Payload. The two assignments fill one base part
// each, so neither overwrites the other.
template <class Published, class Payload>
qon::anyptr_t Extend(qon::IServiceLocator* locator, const Notification& common,
                     const qon::anyptr_t& payload) {
  Published published;
  static_cast<Notification&>(published) = common;
  static_cast<Payload&>(published) = qon::GetRecord<Payload>(payload);
  return qon::MakeTypedPointer(locator, std::move(published));
}

qon::anyptr_t AddPayload(qon::IServiceLocator* locator, Notification common,
                         const qon::anyptr_t& payload) {
  if (!payload) return qon::MakeTypedPointer(locator, std::move(common));
  // The type id picks the Payload that Extend reads, so the two must match in each case. A new
  // kind of payload needs a case here and a published type that carries it.
  switch (payload.Type()->serid) {
    case ThreatData::serid:
      return Extend<NotificationWithThreatData, ThreatData>(locator, common, payload);
    case ThreatGroupData::serid:
      return Extend<NotificationWithThreatGroupData, ThreatGroupData>(locator, common, payload);
    case IpmNewsData::serid:
      return Extend<NotificationWithIpmNewsData, IpmNewsData>(locator, common, payload);
  }
  QON_TRACE(qon::TryGetInterface<qon::ITracer>(locator), 300)
      << "Usupported notification data serid: " << payload.Type()->serid
      << ". notificationId: " << common.id;
  throw qon::CheckFailedException(kSource, 71);
}

// Runs after Customize, so it publishes the changed severity and the remaining actions.
template <class Record>
qon::anyptr_t ConvertNotification(qon::IServiceLocator* locator, const Record& record) {
  Notification published{
      .id = ToString(record.id), .severity = record.severity, .userId = record.userId};
  published.actions.reserve(record.actions.size());
  for (const auto action : record.actions) {
    published.actions.push_back(PublishedAction(ToString(action)));
  }
  return AddPayload(locator, std::move(published), record.data);
}

}  // namespace

template <class Record>
std::vector<qon::anyptr_t> ConvertNotifications(qon::IServiceLocator* locator,
                                                const std::vector<std::any>& records) {
  std::vector<qon::anyptr_t> published;
  published.reserve(records.size());
  for (const std::any& element : records) {
    // A copy, so that Customize leaves the caller's records as they were. A record of another type
    // makes the cast throw.
    auto record = std::any_cast<Record>(element);
    // Dropped records are never converted, so their ids, actions and payloads cannot make the set
    // fail.
    if (Customize(record)) published.push_back(ConvertNotification(locator, record));
  }
  return published;
}

// The template's body is in this file only, so each record type used elsewhere has to be
// instantiated here. A new type needs a line below and an overload of Customize.
#define CONVERTS(Record)                                                                  \
  template std::vector<qon::anyptr_t> ConvertNotifications<Record>(qon::IServiceLocator*, \
                                                                   const std::vector<std::any>&);
CONVERTS(ThreatNotification)
CONVERTS(BasesNotification)
CONVERTS(RecommendationsNotification)
CONVERTS(IpmNewsNotification)
#undef CONVERTS

}  // namespace bl::notification_center
