#include "platform/testing/threats.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<Threats, product::IThreatStatistics, product::IThreatsOperations> kThreats;
const HostService<ThreatsEvents, product::IThreatsEventsSource> kEvents;
}  // namespace

Threats::Threats() = default;
Threats::~Threats() = default;

void Threats::SetStatistics(const product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  m_statistics = statistics;
}

result_t Threats::GetInfo(std::uint32_t, product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  statistics = m_statistics;
  return qon::sOk;
}

}  // namespace fake
