// What the product's web protection finds of phishing, and whether it looks for it.
#pragma once

#include <string>

#include "wud_platform/bl/events_subscription.h"

namespace bl {

struct IAntiPhishingStateEvents : qon::IEvents {
  virtual qon::result_t OnAntiPhishingStateChanged(bool isOn) { return qon::eNotImplemented; }
};
struct IAntiPhishingStateEventsSubscription : IEventsSubscription<IAntiPhishingStateEvents> {
  static constexpr qon::InterfaceId iid = 0x3D0D6A04;
};

enum class PhishingDetectType : std::uint8_t {
  kOther = 0,
  kDatabase = 1,
  kHeuristic = 2,
  kCloud = 3,
};
struct IAntiPhishingEvents : qon::IEvents {
  virtual qon::result_t OnPhishingDetected(std::uint32_t processId, const std::u16string& url,
                                           const std::u16string& attackTargetUrl,
                                           PhishingDetectType detectType) {
    return qon::eNotImplemented;
  }
  // Of a page that was open already.
  virtual qon::result_t OnLatePhishingDetected(std::uint32_t value, const std::u16string& url) {
    return qon::eNotImplemented;
  }
};
struct IAntiPhishingEventsSubscription : IEventsSubscription<IAntiPhishingEvents> {
  static constexpr qon::InterfaceId iid = 0xE790E8AB;
};

}  // namespace bl
