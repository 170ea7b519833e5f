/*
 * Puts the notification centre's records through QON_RECORD, the bare data as well as the forms
 * that join it to Notification.
 */
#include "wud_platform/bl/interfaces/notification_center.h"

// NotificationGroup has no line here, since it declares neither a serid nor QON_FIELDS.
QON_RECORD(bl::notification_center::Notification)
QON_RECORD(bl::notification_center::ThreatData)
QON_RECORD(bl::notification_center::NotificationWithThreatData)
QON_RECORD(bl::notification_center::ThreatGroupData)
QON_RECORD(bl::notification_center::NotificationWithThreatGroupData)
QON_RECORD(bl::notification_center::IpmNewsData)
QON_RECORD(bl::notification_center::NotificationWithIpmNewsData)
QON_RECORD(bl::notification_center::AggregatedStatus)
