#include "platform/testing/report_database.h"

#include <algorithm>

#include "platform/tessel/property.h"

namespace fake {

using qon::result_t;

void ReportDatabase::Offer(Tessel& tessel, Condition condition) {
  tessel.Root().RegisterClass(
      kClassId, [condition](std::uint32_t) { return std::make_unique<ReportDatabase>(condition); });
}

result_t ReportDatabase::Init() {
  Log("InitReportDatabase", std::uint32_t{m_checksRecords});
  return m_condition.initResult;
}

result_t ReportDatabase::AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) {
  std::uint8_t isCorrupted = m_condition.isCorrupted;
  if (id == kIsCorrupted) return tessel::AccessValue(isCorrupted, access);
  return id == kChecksRecords ? tessel::AccessValue(m_checksRecords, access) : kUnknownProperty;
}

result_t ReportDatabase::FindObject(std::uint32_t part, std::span<const std::uint8_t> key,
                                    bool create, std::uint64_t& objectId) {
  std::scoped_lock lock(m_lock);
  const std::pair place(part, Bytes(key.begin(), key.end()));
  const auto found = m_objects.find(place);
  if (found == m_objects.end() && !create) return qon::eNotFound;
  objectId = found != m_objects.end()
                 ? found->second
                 : m_objects.emplace(place, m_objects.size() + 1).first->second;
  return qon::sOk;
}

result_t ReportDatabase::GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                                       std::uint32_t& size, std::uint32_t kind) {
  std::scoped_lock lock(m_lock);
  const auto found = m_data.find({objectId, kind});
  if (found == m_data.end()) return qon::eNotFound;
  size = static_cast<std::uint32_t>(found->second.size());
  if (buffer.empty()) return qon::sOk;
  if (buffer.size() < size) return qon::eBufferTooSmall;
  std::copy(found->second.begin(), found->second.end(), buffer.begin());
  return qon::sOk;
}

result_t ReportDatabase::SetObjectData(std::uint64_t objectId, std::span<const std::uint8_t> data,
                                       std::uint32_t kind) {
  std::scoped_lock lock(m_lock);
  m_data[{objectId, kind}] = Bytes(data.begin(), data.end());
  return qon::sOk;
}

result_t ReportDatabase::GetObjectCount(std::uint32_t part, std::uint32_t& count) {
  std::scoped_lock lock(m_lock);
  count = static_cast<std::uint32_t>(std::count_if(
      m_objects.begin(), m_objects.end(), [&](const auto& o) { return o.first.first == part; }));
  return qon::sOk;
}

result_t ReportDatabase::SetTableLimit(std::uint32_t part, tessel::ReportLimit limit,
                                       std::uint64_t value) {
  return Log("SetTableLimit", part, static_cast<std::uint32_t>(limit), value);
}

result_t ReportDatabase::OpenPart(std::uint32_t part, std::uint32_t parameter) {
  return Log("OpenPart", part, parameter);
}

result_t ReportDatabase::CreatePart(const std::string& name, std::uint32_t parameter,
                                    std::uint32_t& part) {
  std::scoped_lock lock(m_lock);
  part = m_nextPart++;
  return Log("CreatePart", name, parameter);
}

}  // namespace fake
