// Banners.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Rows follow the text, so Blocked, 32, comes before Allowed, 16.
REPORT_ENUM(AntibannerResultEnum, Blocked = 32, Allowed = 16)
REPORT_ENUM(AntibannerDetectTypeEnum, WhiteDatabase = 1, BlackDatabase = 2, WhiteUserList = 3,
            BlackUserList = 4, BlackHeuristic = 6)

struct AntiBannerUrlDetectedEvent {
  static constexpr qon::SerialId serid = 0xABDF78F5;
  // Starts at 0, as detectType does, and neither enumeration declares it: EnumModel::Check throws
  // for both until they are set.
  AntibannerResultEnum result{};
  AntibannerDetectTypeEnum detectType{};
  std::uint64_t processId = 0;
  std::u16string url;
  QON_FIELDS(AntiBannerUrlDetectedEvent, result, detectType, processId, url)
};

}  // namespace bl::reporting
