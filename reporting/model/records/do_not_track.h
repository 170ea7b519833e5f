// Requests to services that track users.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Both lists start at 1, so the {} in the event below gives numbers that EnumModel::Check refuses.
// Blocked is 2 here, where FirewallResult has 32 for Block, so the numbers can't be exchanged.
REPORT_ENUM(DoNotTrackTrackingServiceCategoryEnum, SocialNetworks = 1, WebAnalytics = 2,
            AdAgency = 3, WebBugs = 4)
REPORT_ENUM(DoNotTrackResultEnum, Detected = 1, Blocked = 2, BlockFailed = 3)

struct DoNotTrackTrackingBlockEvent {
  static constexpr qon::SerialId serid = 0x98EA8D05;
  std::u16string navigatedUrl;
  std::u16string trackingServiceName;
  DoNotTrackTrackingServiceCategoryEnum trackingServiceCategory{};
  std::u16string trackingServiceRequestUrl;
  DoNotTrackResultEnum result{};
  QON_FIELDS(DoNotTrackTrackingBlockEvent, navigatedUrl, trackingServiceName,
             trackingServiceCategory, trackingServiceRequestUrl, result)
};

}  // namespace bl::reporting
