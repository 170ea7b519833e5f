// Protected browsing of payment sites.
#pragma once

#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

REPORT_ENUM(FerrinBrowserTypeEnum, Undefined = 0, Default = 1, InternetExplorer = 2, Firefox = 3,
            Chrome = 4, Safari = 5, Other = 6, Edge = 7)
REPORT_ENUM(FerrinPhishingDetectSourceEnum, Undefined = 0, Database = 1, Heuristic = 2, Cloud = 3)
REPORT_ENUM(FerrinCertificateVerdictEnum, Unspecified = 0, CertificateRevoked = 1,
            FakeCertificate = 2, InvalidChain = 3, DomainNotMatch = 4, InvalidPurpose = 5,
            InvalidTime = 6, InvalidStructure = 7, ServiceUnavailable = 255)
REPORT_ENUM(FerrinVulnerabilityReasonEnum, NotActualOsUpdates = 0, OsIntegrityBroken = 1,
            BrowserIntegrityBroken = 2)
REPORT_ENUM(FerrinDnsProtectionActionTypeEnum, BlockedInTcpTraffic = 1,
            DetectedButIgnoredByUserInTcpTraffic = 2, CuredInHostsFile = 17,
            DetectedButCouldNotCureInHostsFile = 18, CuredInDnsResponse = 33)

struct FerrinVulnerabilityDetectedEvent {
  static constexpr qon::SerialId serid = 0xFB27022F;
  FerrinVulnerabilityReasonEnum reason{};
  QON_FIELDS(FerrinVulnerabilityDetectedEvent, reason)
};

struct FerrinPhishingUrlDetectedEvent {
  static constexpr qon::SerialId serid = 0xB38046BB;
  std::u16string url;
  FerrinBrowserTypeEnum browserType{};
  FerrinPhishingDetectSourceEnum detectSource{};
  bool blocked = false;
  QON_FIELDS(FerrinPhishingUrlDetectedEvent, url, browserType, detectSource, blocked)
};

struct FerrinUntrustedCertificateDetectedEvent {
  static constexpr qon::SerialId serid = 0xBA5B6A5A;
  std::u16string url;
  FerrinBrowserTypeEnum browserType{};
  FerrinCertificateVerdictEnum extendedVerdict{};
  QON_FIELDS(FerrinUntrustedCertificateDetectedEvent, url, browserType, extendedVerdict)
};

struct FerrinDnsHijackDetectedEvent {
  static constexpr qon::SerialId serid = 0x18C9203F;
  std::u16string domainName;
  std::string ipAddress;
  FerrinDnsProtectionActionTypeEnum actionType{};
  QON_FIELDS(FerrinDnsHijackDetectedEvent, domainName, ipAddress, actionType)
};

}  // namespace bl::reporting
