// What the sources of notifications have in common.
#pragma once

#include <algorithm>

#include "platform/qon/tracer.h"
#include "qon/trace.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/notification_center.h"
#include "wud_platform/bl/interfaces/product_states.h"

namespace bl::notification_center {

// Hands all of a source's present notifications to the notification centre.
template <class Record>
qon::result_t PublishNotifications(IBlNotificationsPublisher& publisher, BlNotificationType type,
                                   const std::vector<Record>& records) {
  std::uint32_t severity = 0;
  for (const Record& record : records) severity = std::max(severity, record.severity);
  return publisher.PublishBlNotifications(
      type, std::vector<std::any>(records.begin(), records.end()), severity);
}

inline void TraceProductStates(qon::ITracer* tracer, const ProductStateItems& states) {
  qon::TraceRecord record(tracer, 700);
  if (!record) return;
  qon::TraceStream line(record);
  line << "Product states changed: ";
  for (std::string_view name : states) line << name << ' ';
}

}  // namespace bl::notification_center
