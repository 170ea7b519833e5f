/*
 * Takes a record from the caller or makes one from its data, asks the host whether statistics of
 * that name are wanted, and hands the record over only then. Detections pass through a table that
 * turns the type of the task into the type of the record. The other ways in fix the record type or
 * take it from the record given. Data on the system and the product come from m_productInfo, which
 * the two header makers refresh before they read it.
 */
#include "statistics_sender.h"

#include <algorithm>

#include "common/statistics_sending.h"
#include "platform/tessel/root.h"
#include "platform/tessel/task_names.h"
#include "qon/datetime.h"
#include "qon/exception.h"
#include "threat_statistics_info.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {
namespace {

// The two are kept apart so that a caller can tell a refusal from a failure; Send traces only the
// failure.
constexpr auto kNotWanted = qon::eNotSupported;
constexpr auto kNotSent = qon::eUnspecified;
constexpr qon::SerialId kUiStatisticsRecord = 0xF2E613E2;

// The type alone gives the name, so it can be asked about before a record exists. ProductErrorInfo
// has a fixed name; the rest go by their serid.
template <class Record>
std::u16string NameOf() {
  return std::is_same_v<Record, nyq::ProductErrorInfo> ? u"ErrorWatch"
                                                       : GetStatisticsName(Record::serid);
}

qon::IServiceLocator* FindLocator() {
  qon::IServiceLocator* const locator = ts_qon::GetSL();
  if (!locator) TraceFormatted(nullptr, 300, "stat\tFailed to get root service locator");
  return locator;
}

qon::result_t Send(qon::IServiceLocator* locator, qon::RecordRef record,
                   const std::u16string& name) {
  // After a failure the question is put again: if the statistics have stopped being wanted since
  // the first check, the result is kNotWanted and nothing is traced.
  if (SendStatistics(locator, record, name)) return qon::sOk;
  if (!IsStatisticsSendNeeded(locator, name)) return kNotWanted;
  TraceFormatted(nullptr, 300, "stat\tFailed to send statistics via NYQ transport");
  return kNotSent;
}

// Asks first, and has the record made only when it is wanted.
template <class Record, class Fill>
qon::result_t SendIfWanted(Fill fill) {
  qon::IServiceLocator* const locator = FindLocator();
  if (!locator) return qon::eNotImplemented;
  const std::u16string name = NameOf<Record>();
  // Stands before fill, which may refresh the product info, so that unwanted statistics cost no
  // more than the question.
  if (!IsStatisticsSendNeeded(locator, name)) return kNotWanted;
  Record record;
  fill(record);
  return Send(locator, record, name);
}

// A record that could not be filled to its end tells of the detection all the same.
template <class Record>
qon::result_t SendDetection(const ThreatStatisticsInfo& threat, const OsInfo& os) {
  // The try covers the filling alone. The header is set after it, so that a record broken off half
  // way still names the system.
  return SendIfWanted<Record>([&](Record& record) {
    try {
      FillRecord(threat, record);
    } catch (...) {
      TraceFormatted(nullptr, 300, "stat\tFailed to format statistics for NYQ transport: %terr",
                     qon::ManageException());
    }
    record.hdr = {os.name, os.servicePack};
  });
}

struct DetectSender {
  std::u16string_view taskType;
  qon::result_t (*send)(const ThreatStatisticsInfo& threat, const OsInfo& os);
};
// HasDetectSender and SendDetectStatistics both read this table, so a new row serves both. All
// instances of SendDetection share one signature, which lets a plain function pointer stand for
// the record type.
constexpr DetectSender kDetectSenders[] = {
    {tessel::task_type::kMc, &SendDetection<nyq::NyqMavDetectInfo>},
    {tessel::task_type::kWm, &SendDetection<nyq::NyqWavDetectInfo>},
    {tessel::task_type::kHttpScan, &SendDetection<nyq::NyqWavDetectInfo>},
    {tessel::task_type::kScriptScan, &SendDetection<nyq::NyqScDetectInfo>},
    {tessel::task_type::kNetworkAttackBlocker, &SendDetection<nyq::NyqIdsEventInfo>},
    {tessel::task_type::kProactiveDefence, &SendDetection<nyq::NyqPdmDetectInfo>},
};

const DetectSender* FindDetectSender(std::u16string_view taskType) {
  const auto found = std::ranges::find(kDetectSenders, taskType, &DetectSender::taskType);
  return found == std::end(kDetectSenders) ? nullptr : found;
}

}  // namespace

// True tells only that the table has a row; the host may still not want the record.
bool HasDetectSender(std::u16string_view taskType) { return FindDetectSender(taskType) != nullptr; }

qon::result_t StatisticsSender::SendDetectStatistics(std::u16string_view taskType,
                                                     qon::RecordRef threat) const {
  const auto* info = threat.As<ThreatStatisticsInfo>();
  const DetectSender* const sender = FindDetectSender(taskType);
  // A record of another type and a task without a row both give kNotWanted, before the locator is
  // looked for.
  return info && sender ? sender->send(*info, m_productInfo->GetOsInfo()) : kNotWanted;
}

// The caller tells of the result.
qon::result_t StatisticsSender::SendUserUrlChange(const nyq::UserUrlChange& change) const {
  // FindLocator and Send are passed by here because they trace. A failed sending is therefore
  // kNotSent, without a second question.
  qon::IServiceLocator* const locator = ts_qon::GetSL();
  if (!locator) return qon::eNotImplemented;
  const std::u16string name = NameOf<nyq::UserUrlChange>();
  if (!IsStatisticsSendNeeded(locator, name)) return kNotWanted;
  return SendStatistics(locator, change, name) ? qon::sOk : kNotSent;
}

qon::result_t StatisticsSender::SendProductErrorInfo(const nyq::ErrorInfo& error) const {
  return SendIfWanted<nyq::ProductErrorInfo>([&](nyq::ProductErrorInfo& record) {
    record.common_info = MakeCommonInfo();
    record.error_info = error;
  });
}

qon::result_t StatisticsSender::SendProductDumpInfo(const nyq::DumpInfo& dump) const {
  return SendIfWanted<nyq::ProductDumpInfo>([&](nyq::ProductDumpInfo& record) {
    record.common_info = MakeCommonInfo();
    record.dump_info = dump;
  });
}

nyq::CommonInfo StatisticsSender::MakeCommonInfo() const {
  // The refresh comes first, or the two reads below could give old values. The time in the result
  // is that of this call, not one taken from the error or the dump.
  m_productInfo->UpdateDynamicInfo();
  const OsInfo os = m_productInfo->GetOsInfo();
  const ProductInfo product = m_productInfo->GetProductInfo();
  return {.os_version = os.name,
          .os_sp = os.servicePack,
          .machine_id = {product.machineId.begin(), product.machineId.end()},
          .product_localization = qon::ToUtf8(product.localization),
          .date_time = {qon::GetCurrentUtcTime()}};
}

qon::result_t StatisticsSender::SendUiStatisticsRecord(qon::RecordRef record) const {
  // Records derived from kUiStatisticsRecord pass too, and all of them are asked about under the
  // name of the base.
  if (!record.IsBasedOn(kUiStatisticsRecord)) return qon::eInvalidType;
  qon::IServiceLocator* const locator = FindLocator();
  if (!locator) return qon::eNotImplemented;
  const std::u16string name = GetStatisticsName(kUiStatisticsRecord);
  if (!IsStatisticsSendNeeded(locator, name)) {
    TraceFormatted(nullptr, 400, "stat\tNo need to send statistics: %d", kUiStatisticsRecord);
    return kNotWanted;
  }
  const qon::result_t result = Send(locator, record, name);
  if (result == qon::sOk) {
    TraceFormatted(nullptr, 500, "stat\tStatistics was sent via NYQ transport");
  }
  return result;
}

// The header must be part of the record behind batch, as SendUiStatisticsBatch passes it: what is
// written to it here is what Send then hands over. The number serves the traces only.
qon::result_t StatisticsSender::SendBatch(qon::RecordRef batch, UiStatisticsHeader& header,
                                          int number) const {
  qon::IServiceLocator* const locator = FindLocator();
  if (!locator) return qon::eNotImplemented;
  const std::u16string name = GetStatisticsName(batch.Type()->serid);
  if (!IsStatisticsSendNeeded(locator, name)) {
    TraceFormatted(nullptr, 300, "stat\tNo need to send statistics via NYQ transport id = %d",
                   number);
    return kNotWanted;
  }
  header = MakeUiHeader();
  const qon::result_t result = Send(locator, batch, name);
  if (result == qon::sOk) {
    TraceFormatted(nullptr, 500, "stat\tStatistics with id = %d was sent via NYQ transport",
                   number);
  }
  return result;
}

UiStatisticsHeader StatisticsSender::MakeUiHeader() const {
  m_productInfo->UpdateDynamicInfo();
  const OsInfo os = m_productInfo->GetOsInfo();
  const ProductInfo product = m_productInfo->GetProductInfo();
  return {.os_version = os.name,
          .os_sp = os.servicePack,
          .product_localization = qon::ToUtf8(product.localization),
          .install_date = {qon::datetime::RebaseTime({product.installDate})},
          .is_interactive = product.isInteractive != 0,
          .machine_id = {product.machineId.begin(), product.machineId.end()}};
}

}  // namespace bl
