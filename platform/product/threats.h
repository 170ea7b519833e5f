// What the anti-malware component says of the threats that it has found.
#pragma once

#include <cstdint>
#include <vector>

#include "qon/object.h"

namespace product {

using qon::result_t;

// Numbers of threats. What has no name here belongs to the component.
struct ThreatStatistics {
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  std::uint32_t untreated = 0;  // of any kind
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  std::uint32_t untreatedMalware = 0;
  std::uint32_t untreatedRiskware = 0;
  std::uint32_t untreatedSuspicious = 0;
  std::uint32_t value9 = 0;
  std::uint32_t value10 = 0;
  std::uint32_t value11 = 0;
  std::uint32_t value12 = 0;
  std::uint32_t value13 = 0;
  friend bool operator==(const ThreatStatistics&, const ThreatStatistics&) = default;
};

struct IThreatStatistics : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x88867602;
  virtual result_t GetInfo(std::uint32_t reserved, ThreatStatistics& statistics) {
    return qon::eNotImplemented;
  }
};

struct ThreatChange {
  std::uint64_t threatId = 0;
  std::uint32_t oldStatus = 0;
  std::uint32_t status = 0;  // 0 while the threat is untreated
  bool wasProcessed = false;
  bool isProcessed = false;
};

struct IThreatsEvents : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0428BEA6;
  virtual result_t OnThreatsChanged(const std::vector<ThreatChange>& changes) {
    return qon::eNotImplemented;
  }
};
struct IThreatsEventsSource : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x20A7E97E;
  virtual result_t Subscribe(IThreatsEvents* sink) { return qon::eNotImplemented; }
  virtual result_t Unsubscribe(IThreatsEvents* sink) { return qon::eNotImplemented; }
};

struct IThreatsOperations : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x5756D124;
};

}  // namespace product
