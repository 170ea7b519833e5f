// Links in instant messages.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

// Names and numbers match AntispamMessageProcessedResultEnum, but there Allowed comes first; the
// rows differ in order, so the text must stay as it is.
REPORT_ENUM(InstantMessengerMonitorResultEnum, Blocked = 32, Allowed = 16)
REPORT_ENUM(InstantMessengerMonitorPhishingDetectTypeEnum, Database = 1, Heuristic = 2, Cloud = 3)
REPORT_ENUM(InstantMessengerMonitorMalwareDetectTypeEnum, None = 0, WhiteDatabase = 1,
            BlackDatabase = 2, WhiteUserList = 3, BlackUserList = 4, WhiteCloud = 5, BlackCloud = 6)

struct InstantMessagePhishingDetectedEvent {
  static constexpr qon::SerialId serid = 0x6038E5C1;
  InstantMessengerMonitorResultEnum result{};
  InstantMessengerMonitorPhishingDetectTypeEnum detectType{};
  std::u16string url;
  // An application id, so it goes to Programs::OfApplication and not to OfProcess, which suits the
  // processId of the antispam link events.
  std::uint64_t applicationId = 0;
  QON_FIELDS(InstantMessagePhishingDetectedEvent, result, detectType, url, applicationId)
};

struct InstantMessageMalwareDetectedEvent {
  static constexpr qon::SerialId serid = 0xAB9E3647;
  InstantMessengerMonitorResultEnum result{};
  // Unset, this is None; in the phishing event an unset detectType is undeclared.
  InstantMessengerMonitorMalwareDetectTypeEnum detectType{};
  std::u16string url;
  std::uint64_t applicationId = 0;
  QON_FIELDS(InstantMessageMalwareDetectedEvent, result, detectType, url, applicationId)
};

}  // namespace bl::reporting
