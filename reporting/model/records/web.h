// Web traffic: addresses, downloads and secure connections.
#pragma once

#include <string>
#include <vector>

#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

REPORT_ENUM(WebAVObjectTypeEnum, Script = 0, URL = 1, File = 2)
REPORT_ENUM(WevAVMonitorResultEnum, Blocked = 32, Allowed = 16)
REPORT_ENUM(WebAVMonitorPhishingDetectTypeEnum, Database = 1, Heuristic = 2, Cloud = 3)
REPORT_ENUM(WebAVMonitorMalwareDetectTypeEnum, WhiteDatabase = 1, BlackDatabase = 2,
            WhiteUserList = 3, BlackUserList = 4, WhiteCloud = 5, BlackCloud = 6)
REPORT_ENUM(WebAVMalwareTypeEnum, Unknown = 0, Virware = 1, Trojware = 2, Malware = 3, Adware = 4,
            Pornware = 5, Riskware = 6, PasswordProtectedExe = 7, Xfiles = 20, Software = 21,
            Hidden = 22, Undetect = 30, Banner = 40, Attack = 50, Registry = 51, Suspicion = 52,
            Vulnerability = 60, Phishing = 70, Attachment = 80, Urgent = 90, SuspicUrl = 100,
            Behavioral = 110)
REPORT_ENUM_OF(WebCertificateStatusEnum, std::uint32_t, TrustIsRevoked = 0x80010001,
               UnknownRevocationStatus = 0x80010002, RevocationStatusIsOfflineOrStale = 0x80010003,
               IncompleteChain = 0x80020001, InvalidToIssueOthers = 0x80020002,
               UntrustedRoot = 0x80020003, SelfSigned = 0x80020004, InvalidSignature = 0x80020005,
               ImproperlyTimeNested = 0x80020006, HasNotPermittedNameConstraint = 0x80030001,
               NoIssuanceChainPolicy = 0x80030002, HasExcludedNameConstraint = 0x80030003,
               InvalidNameConstraints = 0x80030004, HasNotSupportedNameConstraint = 0x80030005,
               HasNotDefinedNameConstraint = 0x80030006, InvalidExtension = 0x80030007,
               InvalidPolicyConstraints = 0x80030008, InvalidUsage = 0x80030009,
               InvalidExpirationDate = 0x80040001, InvalidName = 0x80080002)
REPORT_ENUM(WebAVNotProcessedReasonEnum, ReadError = 0, Postponed = 1, Cancelled = 2)
REPORT_ENUM_OF(WebSslConnectionErrorEnum, std::uint32_t, HandshakeUnknownError = 0x80090001,
               HandshakeClientCertificateRequested = 0x80090002,
               HandshakeUnknownCertificate = 0x80090003, HandshakeUnsupportedCipher = 0x80090004,
               ProtocolVulnerabilityVersion = 0x800A0001)
REPORT_ENUM(WebSiteVerdictSource, Cloud = 0)
REPORT_ENUM(WebSiteCategories, Porno = 1, IllegalSoftware = 2, Drugs = 3, Violence = 4,
            Uncensored = 5, Weapons = 6, Gambling = 7, ChatForum = 8, WebMail = 9, OnlineShops = 10,
            SocialNets = 11, JobSites = 12, AnonymousProxy = 13, CreditCards = 14, CasualGames = 15,
            PaymentSystems = 16, Banks = 17, Discrimination = 18, Discontent = 19,
            OnlineShopWithOwnPaymentSystem = 20, PoliceDecision = 21, SoftwareAudioVideo = 22,
            GamblingLotteriesSweepstakes = 27, InternetCommunicationMedia = 28, ECommerce = 34,
            ComputerGames = 35, Religions = 36, News = 37, PornoAndErotic = 38, Nudism = 39,
            Lingerie = 40, SexEducation = 41, EighteenPlusDating = 42, LGBT = 43, SexShops = 44)

struct WebMalwareUrlProcessedEvent {
  static constexpr qon::SerialId serid = 0xD5AD8325;
  WevAVMonitorResultEnum result{};
  WebAVMonitorMalwareDetectTypeEnum detectType{};
  std::uint64_t processId = 0;
  std::u16string url;
  QON_FIELDS(WebMalwareUrlProcessedEvent, result, detectType, processId, url)
};

struct WebPhishingUrlProcessedEvent {
  static constexpr qon::SerialId serid = 0x55832A37;
  WevAVMonitorResultEnum result{};
  WebAVMonitorPhishingDetectTypeEnum detectType{};
  std::uint64_t processId = 0;
  std::u16string url;
  QON_FIELDS(WebPhishingUrlProcessedEvent, result, detectType, processId, url)
};

struct WebInfectedDownloadDetectedEvent {
  static constexpr qon::SerialId serid = 0xA3C9B221;
  WebAVMalwareTypeEnum malwareType{};
  WebAVObjectTypeEnum objectType{};
  std::u16string url;
  std::u16string detectName;
  std::uint64_t processId = 0;
  QON_FIELDS(WebInfectedDownloadDetectedEvent, malwareType, objectType, url, detectName, processId)
};

struct WebInfectedDownloadProcessedEvent {
  static constexpr qon::SerialId serid = 0x4B8CC418;
  WevAVMonitorResultEnum result{};
  WebAVObjectTypeEnum objectType{};
  WebAVMalwareTypeEnum malwareType{};
  std::u16string url;
  std::u16string detectName;
  std::uint64_t processId = 0;
  QON_FIELDS(WebInfectedDownloadProcessedEvent, result, objectType, malwareType, url, detectName,
             processId)
};

struct WebInfectedDownloadNotProcessedEvent {
  static constexpr qon::SerialId serid = 0xD43E7BFB;
  WevAVMonitorResultEnum result{};
  WebAVObjectTypeEnum objectType{};
  WebAVMalwareTypeEnum malwareType{};
  WebAVNotProcessedReasonEnum reason{};
  std::u16string url;
  std::u16string detectName;
  std::uint64_t processId = 0;
  QON_FIELDS(WebInfectedDownloadNotProcessedEvent, result, objectType, malwareType, reason, url,
             detectName, processId)
};

struct WebSslConnectionEvent {
  static constexpr qon::SerialId serid = 0x3E4E9D8E;
  WevAVMonitorResultEnum result{};
  WebSslConnectionErrorEnum connectionError{};
  std::u16string domainName;
  std::uint64_t processId = 0;
  QON_FIELDS(WebSslConnectionEvent, result, connectionError, domainName, processId)
};

struct WebSslInvalidCertificateProcessedEvent {
  static constexpr qon::SerialId serid = 0xC8D5733A;
  WevAVMonitorResultEnum result{};
  WebCertificateStatusEnum certificateStatus{};
  std::u16string domainName;
  std::uint64_t processId = 0;
  QON_FIELDS(WebSslInvalidCertificateProcessedEvent, result, certificateStatus, domainName,
             processId)
};

struct WebSiteDetectEvent {
  static constexpr qon::SerialId serid = 0xAECA5BFE;
  bool blocked = false;
  WebSiteVerdictSource verdictSource{};
  std::u16string url;
  std::vector<WebSiteCategories> categories;
  QON_FIELDS(WebSiteDetectEvent, blocked, verdictSource, url, categories)
};

}  // namespace bl::reporting
