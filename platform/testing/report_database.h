// The older framework's store of reports, in memory. What the module asks of it stands in the log;
// a test says how the store is found:
//
//   fake::ReportDatabase::Offer(core.tessel, {.isCorrupted = true});
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/tessel/report_database.h"
#include "platform/testing/call_log.h"
#include "platform/testing/tessel.h"

namespace fake {

class ReportDatabase final : public tessel::IReportDatabase {
 public:
  struct Condition {
    bool isCorrupted = false;
    qon::result_t initResult = qon::sOk;
    std::shared_ptr<CallLog> calls;  // may be null
  };

  // Every store that is made from now on is found like this, and empty.
  static void Offer(Tessel& tessel, Condition condition);

  explicit ReportDatabase(Condition condition) : m_condition(std::move(condition)) {}

  qon::result_t Init() override;
  qon::result_t AccessProperty(tessel::PropertyId id, tessel::PropertyAccess& access) override;
  qon::result_t FindObject(std::uint32_t part, std::span<const std::uint8_t> key, bool create,
                           std::uint64_t& objectId) override;
  qon::result_t GetObjectData(std::uint64_t objectId, std::span<std::uint8_t> buffer,
                              std::uint32_t& size, std::uint32_t kind) override;
  qon::result_t SetObjectData(std::uint64_t objectId, std::span<const std::uint8_t> data,
                              std::uint32_t kind) override;
  qon::result_t GetObjectCount(std::uint32_t part, std::uint32_t& count) override;
  qon::result_t SetTableLimit(std::uint32_t part, tessel::ReportLimit limit,
                              std::uint64_t value) override;
  qon::result_t OpenPart(std::uint32_t part, std::uint32_t parameter) override;
  qon::result_t CreatePart(const std::string& name, std::uint32_t parameter,
                           std::uint32_t& part) override;

 private:
  using Bytes = std::vector<std::uint8_t>;

  template <class... Arguments>
  qon::result_t Log(const char* call, const Arguments&... arguments) {
    if (m_condition.calls) m_condition.calls->Add(call, arguments...);
    return qon::sOk;
  }

  const Condition m_condition;
  std::uint8_t m_checksRecords = 0;
  std::mutex m_lock;
  std::map<std::pair<std::uint32_t, Bytes>, std::uint64_t> m_objects;
  std::map<std::pair<std::uint64_t, std::uint32_t>, Bytes> m_data;  // by object and kind
  std::uint32_t m_nextPart = 1000;
};

}  // namespace fake
