// The anti-malware component. Its threats are those that a test reports:
//
//   host.Get<fake::Threats>().SetStatistics({.untreated = 1, .untreatedMalware = 1});
//   host.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
#pragma once

#include <mutex>

#include "platform/product/threats.h"
#include "platform/testing/event_source.h"

namespace fake {

using qon::result_t;

class Threats final : public qon::Object<product::IThreatStatistics, product::IThreatsOperations> {
 public:
  Threats();
  ~Threats() override;

  void SetStatistics(const product::ThreatStatistics& statistics);
  result_t GetInfo(std::uint32_t reserved, product::ThreatStatistics& statistics) override;

 private:
  std::mutex m_lock;
  product::ThreatStatistics m_statistics;
};

using ThreatsEvents = EventSource<product::IThreatsEventsSource, product::IThreatsEvents>;

}  // namespace fake
