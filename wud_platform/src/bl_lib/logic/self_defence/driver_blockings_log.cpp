/*
 * Keeps the latest 200 blocked accesses in a ring buffer. A notification from the self-defence is
 * turned into a record, completed with the time and the path of the process, and stored under the
 * component's lock; readers get a copy, oldest first, under the same lock.
 */
#include "driver_blockings_log.h"

#include "platform/tessel/messages.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr std::size_t kCapacity = 200;

struct BlockedObject {
  std::uint32_t kind = 0;
  std::u16string name;
};

// The kind decides which texts count: kind 3 with "key" and "value" gives "key[value]". An unknown
// kind, such as 4, becomes kind 0 without a name, and its record is still kept.
BlockedObject ObjectOf(const tessel::cProtectionNotify& notification) {
  switch (notification.kind) {
    case 1:
      return {1, notification.text1};
    case 2:
      return {2, notification.text4};
    case 3:
      return {3, notification.text2 + u"[" + notification.text3 + u"]"};
    default:
      return {};
  }
}

}  // namespace

const LogicConstructor kConstructor = Constructs<DriverBlockingsLog>(0xE3AB1A10);

DriverBlockingsLog::DriverBlockingsLog(LogicEnvironment& environment)
    : Logic(environment, "DriverBlockingsLog"), m_applications(GetServiceLocator(), Tracer()) {
  // Done before subscribing, because from then on notifications may add records, and this line
  // doesn't take the lock.
  m_records.reserve(kCapacity);
  SubscribeMessage(tessel::kSelfDefenceClass, tessel::kProtectionNotify,
                   &DriverBlockingsLog::OnProtectionNotify);
}

void DriverBlockingsLog::OnProtectionNotify(const tessel::cProtectionNotify& notification) {
  const auto processId = static_cast<std::uint64_t>(notification.m_nPid);
  BlockedObject object = ObjectOf(notification);
  AddBlocking({.kind = object.kind,
               .time = qon::GetCurrentUtcTime(),
               .imagePath = FindImagePath(processId),
               .object = std::move(object.name),
               .detail = notification.detail,
               .processId = processId});
}

// Empty for a process that nobody knows any more.
std::u16string DriverBlockingsLog::FindImagePath(std::uint64_t processId) {
  // Declared outside the guarded call, so it stays empty if the lookup doesn't deliver.
  std::u16string path;
  Guard([&] { path = m_applications.OfProcess(processId).path; });
  return path;
}

void DriverBlockingsLog::AddBlocking(BlockingRecord record) {
  std::scoped_lock lock(Lock());
  // Written before the record is moved from. The size is the one after adding, hence the + 1,
  // which the minimum holds at 200 once the log is full.
  QON_TRACE(Tracer(), 700) << "Access to " << record.object << " blocked by SD. Process: pid "
                           << record.processId << ", image path " << record.imagePath
                           << ". Log size " << std::min(m_records.size() + 1, kCapacity);
  if (m_records.size() < kCapacity) {
    m_records.push_back(std::move(record));
    return;
  }
  // The log is full, so the newest record replaces the oldest and the next slot becomes the
  // oldest. After 450 records, 250 have been replaced and m_oldest is 250 % 200 = 50.
  m_records[m_oldest] = std::move(record);
  m_oldest = (m_oldest + 1) % kCapacity;
}

result_t DriverBlockingsLog::GetBlockings(std::vector<BlockingRecord>& blockings) {
  std::scoped_lock lock(Lock());
  // Until the log is full m_oldest is 0, so the first copy takes everything and the second
  // nothing. Later the two parts join at the end of the vector.
  const auto oldest = m_records.begin() + static_cast<std::ptrdiff_t>(m_oldest);
  blockings.assign(oldest, m_records.end());
  blockings.insert(blockings.end(), m_records.begin(), oldest);
  return qon::sOk;
}

}  // namespace bl
