#include "platform/testing/statistics_send_policy.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<StatisticsSendPolicy, qon::IStatisticsSendPolicy> kService;
}  // namespace

StatisticsSendPolicy::StatisticsSendPolicy() = default;
StatisticsSendPolicy::~StatisticsSendPolicy() = default;

void StatisticsSendPolicy::Refuse(std::u16string name) {
  std::scoped_lock lock(m_lock);
  m_refused.insert(std::move(name));
}

result_t StatisticsSendPolicy::IsSendNeeded(const std::u16string& name) {
  std::scoped_lock lock(m_lock);
  return m_refused.contains(name) ? qon::sFalse : qon::sOk;
}

}  // namespace fake
