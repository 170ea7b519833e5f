#include "fake_notifications_publisher.h"

namespace bl::notification_center {

FakeNotificationsPublisher::FakeNotificationsPublisher(std::shared_ptr<fake::CallLog> calls)
    : m_calls(std::move(calls)) {}
FakeNotificationsPublisher::~FakeNotificationsPublisher() = default;

qon::result_t FakeNotificationsPublisher::PublishBlNotifications(
    BlNotificationType type, const std::vector<std::any>& records, std::uint32_t) {
  m_calls->Add("PublishBlNotifications", static_cast<std::uint32_t>(type));
  std::scoped_lock lock(m_lock);
  if (result == qon::sOk) m_published[type] = records;
  return result;
}

}  // namespace bl::notification_center
