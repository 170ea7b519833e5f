// Sends the statistics of each kind, if they are wanted. Results: "not supported" for what is not
// wanted, "unspecified" for what the host did not take, "not implemented" without a host.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "product_info_provider.h"
#include "statistics_records.h"
#include "ui_statistics_records.h"

namespace bl {

// Whether detections by tasks of the type are sent at all. It is asked for every detected object.
bool HasDetectSender(std::u16string_view taskType);

class StatisticsSender {
 public:
  explicit StatisticsSender(std::shared_ptr<ProductInfoProvider> productInfo)
      : m_productInfo(std::move(productInfo)) {}

  // A ThreatStatisticsInfo; the type of the task decides what is made of it.
  qon::result_t SendDetectStatistics(std::u16string_view taskType, qon::RecordRef threat) const;
  qon::result_t SendUserUrlChange(const nyq::UserUrlChange& change) const;
  qon::result_t SendProductErrorInfo(const nyq::ErrorInfo& error) const;
  qon::result_t SendProductDumpInfo(const nyq::DumpInfo& dump) const;

  // What the user interface has put together itself; other records are refused.
  qon::result_t SendUiStatisticsRecord(qon::RecordRef record) const;
  template <class Batch>
  qon::result_t SendUiStatisticsBatch(std::vector<typename Batch::Item> items) const {
    Batch batch;
    batch.items = std::move(items);
    return SendBatch(batch, batch.header, Batch::number);
  }

 private:
  nyq::CommonInfo MakeCommonInfo() const;
  UiStatisticsHeader MakeUiHeader() const;
  qon::result_t SendBatch(qon::RecordRef batch, UiStatisticsHeader& header, int number) const;

  const std::shared_ptr<ProductInfoProvider> m_productInfo;
};

}  // namespace bl
