// Keeps the statistics that leave the product, in their order:
//
//   host.Get<fake::StatisticsSendPolicy>().GiveConsent();
//   ...
//   const auto sent = host.Get<fake::StatisticsTransport>().Take();
//   EXPECT_EQ(sent.at(0).name, u"0xd02eec5e");
//   EXPECT_EQ(sent.at(0).As<UserUrlChange>().url, u"https://shop.example/");
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "platform/qon/record_content.h"
#include "platform/qon/statistics_transport.h"

namespace fake {

struct SentStatistics {
  // Empty when the record came without one.
  std::u16string name;
  // It outlives the library that declares the record.
  qon::StorageContent content;

  // A fresh record when another type was sent.
  template <class Record>
  Record As() const {
    Record record;
    if (content.type == Record::serid) FromContent(content, record);
    return record;
  }
  // The name and the fields that hold something: "0xd02eec5e url=https://shop.example/ inBases=1".
  std::string Text() const;
};

class StatisticsTransport final
    : public qon::Object<qon::IStatisticsTransport, qon::INamedStatisticsTransport,
                         qon::IStatisticsSentSink> {
 public:
  StatisticsTransport();
  ~StatisticsTransport() override;

  // What sending answers. A negative code keeps the record out.
  std::atomic<qon::result_t> result{qon::sOk};

  // What was sent since the last time.
  std::vector<SentStatistics> Take();
  // The names that were reported as sent since the last time.
  std::vector<std::u16string> TakeReportedNames();

  qon::result_t Send(qon::RecordRef record) override { return SendNamed(record, {}); }
  qon::result_t SendNamed(qon::RecordRef record, const std::u16string& name) override;
  qon::result_t OnStatisticsSent(const std::u16string& name) override;

 private:
  std::mutex m_lock;
  std::vector<SentStatistics> m_sent;
  std::vector<std::u16string> m_reportedNames;
};

}  // namespace fake
