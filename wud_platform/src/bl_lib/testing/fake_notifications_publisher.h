// What the sources of notifications have published, as their own records:
//
//   const auto publisher = qon::MakeObject<FakeNotificationsPublisher>(core.calls);
//   ...
//   const auto bases = publisher->Get<BasesNotification>(BlNotificationType::kBases);
//   EXPECT_EQ(bases.at(0).id, BasesNotificationId::BasesOld);
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>

#include "platform/testing/call_log.h"
#include "wud_platform/bl/interfaces/bl_notifications.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl::notification_center {

class FakeNotificationsPublisher final : public qon::Object<IBlNotificationsPublisher> {
 public:
  explicit FakeNotificationsPublisher(std::shared_ptr<fake::CallLog> calls);
  ~FakeNotificationsPublisher() override;

  // The present notifications of a type. Throws when a record of another type is among them.
  template <class Record>
  std::vector<Record> Get(BlNotificationType type) {
    std::scoped_lock lock(m_lock);
    std::vector<Record> records;
    for (const std::any& record : m_published[type]) {
      records.push_back(std::any_cast<const Record&>(record));
    }
    return records;
  }
  // Publishing fails with this and leaves the earlier notifications in place, until it is 0.
  std::atomic<qon::result_t> result{qon::sOk};

  // Logged as "PublishBlNotifications 2": the type.
  qon::result_t PublishBlNotifications(BlNotificationType type,
                                       const std::vector<std::any>& records,
                                       std::uint32_t severity) override;

 private:
  const std::shared_ptr<fake::CallLog> m_calls;
  std::mutex m_lock;
  std::map<BlNotificationType, std::vector<std::any>> m_published;
};

}  // namespace bl::notification_center
