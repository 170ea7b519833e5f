#include "platform/testing/statistics_transport.h"

#include "platform/qon/document.h"
#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<StatisticsTransport, qon::IStatisticsTransport, qon::INamedStatisticsTransport,
                  qon::IStatisticsSentSink>
    kService;
}  // namespace

std::string SentStatistics::Json() const { return ToJson(content); }

StatisticsTransport::StatisticsTransport() = default;
StatisticsTransport::~StatisticsTransport() = default;

std::vector<SentStatistics> StatisticsTransport::Take() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_sent, {});
}

std::vector<std::u16string> StatisticsTransport::TakeReportedNames() {
  std::scoped_lock lock(m_lock);
  return std::exchange(m_reportedNames, {});
}

qon::result_t StatisticsTransport::SendNamed(qon::RecordRef record, const std::u16string& name) {
  if (!qon::QON_SUCCEEDED(result)) return result;
  SentStatistics sent{.name = name};
  const qon::result_t written = ToContent(record, sent.content);
  if (!qon::QON_SUCCEEDED(written)) return written;
  std::scoped_lock lock(m_lock);
  m_sent.push_back(std::move(sent));
  return result;
}

qon::result_t StatisticsTransport::OnStatisticsSent(const std::u16string& name) {
  std::scoped_lock lock(m_lock);
  m_reportedNames.push_back(name);
  return qon::sOk;
}

}  // namespace fake
