// What parental control allowed and blocked, the sessions that it watched, and logins to its
// portal.
#pragma once

#include <optional>
#include <string>

#include "qon/datetime.h"
#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

REPORT_ENUM(ParentalControlWebsiteActionEnum, AllowedUndefined = 0, AllowedWhiteList = 1,
            AllowedCategory = 2, BlockedUndefined = 3, BlockedBlackList = 4,
            BlockedUncontrolled = 5, BlockedCategory = 6, BlockedPersonalInfo = 7)
REPORT_ENUM(ParentalControlWebsiteCategoryEnum, Unknown = 0, Porno = 1, IllegalSoftware = 2,
            Drugs = 3, Violence = 4, Uncensored = 5, Weapons = 6, Gambling = 7, ChatForum = 8,
            WebMail = 9, OnlineShops = 10, SocialNets = 11, JobSites = 12, Proxy = 13,
            CreditCards = 14, CasualGames = 15, PaymentSystems = 16, Banks = 17,
            Discrimination = 18, OnlineShopWithOwnPaymentSystem = 20, PoliceDecision = 21,
            SoftwareAudioVideo = 22, GamblingLotteriesSweepstakes = 27,
            InternetCommunicationMedia = 28, ECommerce = 34, ComputerGames = 35, News = 37,
            Religions = 36, PornoAndErotic = 38, Nudism = 39, Lingerie = 40, SexEducation = 41,
            EighteenPlusDating = 42, LGBT = 43, SexShops = 44)
REPORT_ENUM(ParentalControlMessageProtocolEnum, None = 0, HTTP = 1, SMTP = 2, ICQ = 3, MSN = 4,
            JBR = 5, IRC = 6, MMP = 7, Yahoo = 8, Myspace = 9, Facebook = 10, Twitter = 11)
REPORT_ENUM(ParentalControlMessageDirectionEnum, Inbound = 1, Outbount = 2)
REPORT_ENUM(ParentalControlMessageActionEnum, AllowedUndefined = 0, AllowedWhiteList = 1,
            AllowedUnknownContact = 2, BlockedUndefined = 3, BlockedBlackList = 4,
            BlockedWhiteList = 5, BlockedUnknownContact = 6, BlockedPersonalInfo = 7)
REPORT_ENUM(ParentalControlFileContentCategoryEnum, Unknown = 0, Audio = 1, Video = 2,
            Application = 3, Archive = 4)
REPORT_ENUM(ParentalControlDownloadActionEnum, Allowed = 0, BlockedByCategory = 1)
REPORT_ENUM(ParentalControlComputerControlStartActionEnum, WorkAllowed = 0, ControlTurnedOn = 1)
REPORT_ENUM(ParentalControlComputerControlEndActionEnum, WorkAllowed = 0, ControlTurnedOff = 1,
            TerminatedTimeLimitIsOver = 2, TerminatedScheduleTimeIsViolated = 3,
            TerminatedOutage = 4, BlockedLimitIsOver = 5, BlockedTimeIsViolated = 6,
            BlockedOutage = 7)
REPORT_ENUM(ParentalControlAppControlStartActionEnum, AppControlTurnedOn = 0, AllowedWhiteList = 1,
            AllowedUnknownApp = 2, BlockedBlackList = 3, BlockedDayLimitExhausted = 4,
            BlockedTimePeriodRestriction = 5, BlockedOutage = 6, BlockedAgeRestriction = 7,
            BlockedForbiddenContent = 8, BlockedForbiddenAppCategory = 9)
REPORT_ENUM(ParentalControlAppControlEndActionEnum, AppControlTurnedOff = 0, AllowedWhiteList = 1,
            AllowedUnknownApp = 2, TerminatedDayLimitExhausted = 3,
            TerminatedTimePeriodRestriction = 4, TerminatedOutage = 5, TerminatedBlackList = 6,
            TerminatedAgeRestriction = 7, TerminatedForbiddenAppCategory = 8,
            TerminatedForbiddenContent = 9)
REPORT_ENUM(ParentalControlInternetControlStartActionEnum, Allowed = 0, BlockedTimeLimit = 1,
            BlockedTimeSpace = 2, BlockedOutage = 3, NotControlled = 4)
REPORT_ENUM(ParentalControlInternetControlEndActionEnum, NoActivity = 0, TimeLimit = 1,
            TimeSpace = 2, Outage = 3, Shutdown = 4, NotControlled = 5)

REPORT_ENUM(DorqWebBrowserTypeEnum, Unknown = 0, Firefox = 1, SeaMonkey = 2, Chrome = 3,
            Chromium = 4, Safari = 5, Opera = 6, InternetExplorer = 7, MicrosoftEdge = 8)
REPORT_ENUM(DorqOSTypeEnum, Unknown = 0, Windows = 1, MacOSX = 2, Android = 3, iOs = 4,
            WindowsPhone = 5, WindowsFileServer = 6, Linux = 7)
REPORT_ENUM(DorqDeviceTypeEnum, Unknown = 0, Desktop = 1, Mobile = 2, Tablet = 3, iMac = 4,
            MacBook = 5, MacPro = 6, MacMini = 7, MacBookPro = 8, MacBookAir = 9, iPod = 10,
            iPhone = 11, iPad = 12, AppleTV = 13, FileServer = 14)

struct ParentalControlWebSiteEvent {
  static constexpr qon::SerialId serid = 0x82ADF8DE;
  ParentalControlWebsiteActionEnum action{};
  EventSeverityEnum severity{};
  std::u16string userName;
  std::u16string url;
  std::u16string domain;
  std::uint64_t categories = 0;  // a bit for each
  QON_FIELDS(ParentalControlWebSiteEvent, action, severity, userName, url, domain, categories)
};

struct ParentalControlMessage {
  ParentalControlMessageActionEnum action{};
  EventSeverityEnum severity{};
  std::u16string userName;
  std::u16string contactId;
  ParentalControlMessageDirectionEnum direction{};
  ParentalControlMessageProtocolEnum protocol{};
  std::u16string messageText;
  std::u16string keywords;
  std::u16string personalInfo;
};

struct ParentalControlInstantMessageEvent : ParentalControlMessage {
  static constexpr qon::SerialId serid = 0x1AEB42A0;
  std::uint64_t appId = 0;
  QON_FIELDS(ParentalControlInstantMessageEvent, action, severity, userName, contactId, direction,
             protocol, messageText, keywords, personalInfo, appId)
};

struct ParentalControlSocialNetworkMessageEvent : ParentalControlMessage {
  static constexpr qon::SerialId serid = 0xE23005D7;
  std::u16string contactAlias;
  std::u16string subjectText;
  QON_FIELDS(ParentalControlSocialNetworkMessageEvent, action, severity, userName, contactId,
             direction, protocol, messageText, keywords, personalInfo, contactAlias, subjectText)
};

struct ParentalControlFileDownloadEvent {
  static constexpr qon::SerialId serid = 0x4B9039A9;
  ParentalControlDownloadActionEnum action{};
  EventSeverityEnum severity{};
  std::u16string userName;
  std::u16string filename;
  std::u16string extension;
  std::u16string url;
  std::u16string domain;
  ParentalControlFileContentCategoryEnum contentCategory{};
  QON_FIELDS(ParentalControlFileDownloadEvent, action, severity, userName, filename, extension, url,
             domain, contentCategory)
};

struct ParentalControlPersonalInfoControlEvent {
  static constexpr qon::SerialId serid = 0xC7A8741F;
  std::u16string userName;
  std::u16string recipient;
  std::u16string personalInfo;
  std::u16string keyword;
  ParentalControlMessageProtocolEnum protocol{};
  QON_FIELDS(ParentalControlPersonalInfoControlEvent, userName, recipient, personalInfo, keyword,
             protocol)
};

struct ParentalControlKeywordsControlEvent {
  static constexpr qon::SerialId serid = 0x078242CA;
  std::u16string userName;
  std::u16string recipient;
  std::u16string keyword;
  ParentalControlMessageProtocolEnum protocol{};
  ParentalControlMessageDirectionEnum direction{};
  QON_FIELDS(ParentalControlKeywordsControlEvent, userName, recipient, keyword, protocol, direction)
};

// A session has the same uuid at its start and at its end.
struct SessionStart {
  EventSeverityEnum severity{};
  std::u16string userName;
  std::u16string uuid;
  qon::datetime_t startTime;
};

struct SessionEnd : SessionStart {
  qon::datetime_t stopTime;
};

struct ParentalControlComputerControlSessionStartEvent : SessionStart {
  static constexpr qon::SerialId serid = 0x8F7B28D4;
  ParentalControlComputerControlStartActionEnum action{};
  QON_FIELDS(ParentalControlComputerControlSessionStartEvent, severity, userName, uuid, startTime,
             action)
};

struct ParentalControlComputerControlSessionEndEvent : SessionEnd {
  static constexpr qon::SerialId serid = 0x92639A5A;
  ParentalControlComputerControlEndActionEnum action{};
  QON_FIELDS(ParentalControlComputerControlSessionEndEvent, severity, userName, uuid, startTime,
             stopTime, action)
};

struct ParentalControlApplicationControlAppStartEvent : SessionStart {
  static constexpr qon::SerialId serid = 0x63FDFCDD;
  ParentalControlAppControlStartActionEnum action{};
  std::uint64_t appId = 0;
  QON_FIELDS(ParentalControlApplicationControlAppStartEvent, severity, userName, uuid, startTime,
             action, appId)
};

struct ParentalControlApplicationControlAppFinishEvent : SessionEnd {
  static constexpr qon::SerialId serid = 0xE8328E3B;
  ParentalControlAppControlEndActionEnum action{};
  std::uint64_t appId = 0;
  QON_FIELDS(ParentalControlApplicationControlAppFinishEvent, severity, userName, uuid, startTime,
             stopTime, action, appId)
};

struct ParentalControlInternetSessionStartedEvent : SessionStart {
  static constexpr qon::SerialId serid = 0x6AEF9B57;
  ParentalControlInternetControlStartActionEnum action{};
  QON_FIELDS(ParentalControlInternetSessionStartedEvent, severity, userName, uuid, startTime,
             action)
};

struct ParentalControlInternetSessionEndEvent : SessionEnd {
  static constexpr qon::SerialId serid = 0xF2209FE9;
  ParentalControlInternetControlEndActionEnum action{};
  std::uint32_t httpRequests = 0;
  QON_FIELDS(ParentalControlInternetSessionEndEvent, severity, userName, uuid, startTime, stopTime,
             action, httpRequests)
};

struct DorqLoginEvent {
  static constexpr qon::SerialId serid = 0x9AE43757;
  std::optional<DorqWebBrowserTypeEnum> browser;
  std::optional<DorqOSTypeEnum> os;
  std::optional<DorqDeviceTypeEnum> device;
  std::optional<std::u16string> cityName;
  std::optional<std::u16string> countryName;
  qon::datetime_t loginTime;
  QON_FIELDS(DorqLoginEvent, browser, os, device, cityName, countryName, loginTime)
};

}  // namespace bl::reporting
