// What tasks tell of the objects that they have looked at. Numbers in comments are the fields'
// places in the 32-bit layout.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/tessel/records/requests.h"
#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

struct TesselObjectInfo : TesselStruct161600 {
  using Base = TesselStruct161600;
  using Extended = TesselObjectInfo;
  static constexpr qon::SerialId serid = 0x000F0400;
  enum Flags : std::uint32_t { kUnpacked = 1, kDuplicate = 4, kInMemory = 8 };

  std::uint32_t value56 = 0;
  std::uint32_t m_nObjectType = 0;    // 60
  std::uint32_t m_nObjectStatus = 1;  // 64
  std::uint32_t value68 = 0xFFFFFFFF;
  std::u16string m_sObjectName;      // 72
  std::uint32_t m_nObjectFlags = 0;  // 84
  QON_FIELDS(TesselObjectInfo, value56, m_nObjectType, m_nObjectStatus, value68, m_sObjectName,
             m_nObjectFlags)
};

struct cDetectObjectInfo : TesselObjectInfo {
  using Base = TesselObjectInfo;
  using Extended = cDetectObjectInfo;
  static constexpr qon::SerialId serid = 0x000F0600;

  std::u16string m_sDetectName;               // 88
  std::uint32_t m_nDetectType = 0;            // 100; MalwareTypeEnum of the reports
  std::uint32_t m_nDetectStatus = 0;          // 104
  std::uint32_t m_nDangerLevel = 0;           // 108
  std::uint32_t m_nVerdictCode1 = 0;          // 112
  std::uint32_t m_nDetectNotCuredReason = 0;  // 116
  std::u16string text120;
  std::u16string text132;
  std::uint32_t m_nDetectTime = 0;                  // 144; seconds since 1970
  std::uint64_t m_qwObjectSize = 0;                 // 160
  std::array<std::uint8_t, 16> m_abMD5{};           // 168
  std::uint64_t m_qwBaseRecordId = 0;               // 208; what in the databases has detected it
  std::uint32_t m_nBaseRecordRevision = 0;          // 216
  std::uint32_t m_nBaseRecordType = 0;              // 220
  std::vector<std::uint32_t> m_aVerdictCategories;  // 240
  std::int64_t time256 = 0;                         // the detection's again
  QON_FIELDS(cDetectObjectInfo, m_sDetectName, m_nDetectType, m_nDetectStatus, m_nDangerLevel,
             m_nVerdictCode1, m_nDetectNotCuredReason, text120, text132, m_nDetectTime,
             m_qwObjectSize, m_abMD5, m_qwBaseRecordId, m_nBaseRecordRevision, m_nBaseRecordType,
             m_aVerdictCategories, time256)
};

// With the process that made the task look into the object.
struct cDetectObjectInfoEx : cDetectObjectInfo {
  using Base = cDetectObjectInfo;
  static constexpr qon::SerialId serid = 0x000F2200;
  std::uint64_t actorProcessId = 0;  // the id that no other process gets again
  std::u16string actorImagePath;
  QON_FIELDS(cDetectObjectInfoEx, actorProcessId, actorImagePath)
};

// An object as the older reports keep it, and as the user is asked about it.
struct cInfectedObjectInfo : cDetectObjectInfo {
  using Base = cDetectObjectInfo;
  using Extended = cInfectedObjectInfo;
  static constexpr qon::SerialId serid = 0x000F0500;

  std::uint32_t m_nNotCuredReason = 1;   // 304
  std::u16string m_sInfectedObjectName;  // 308
  std::uint64_t m_qwThreatId = 0;        // 336
  std::uint64_t value344 = 0;
  std::vector<std::uint8_t> data352;
  std::uint32_t time364 = 0xFFFFFFFF;
  std::uint64_t value368 = 0;
  std::uint32_t m_nObjectKind = 0;  // 392
  cScanSettings m_scanSettings;     // 396; with which the object was found
  std::int64_t time736 = -1;
  QON_FIELDS(cInfectedObjectInfo, m_nNotCuredReason, m_sInfectedObjectName, m_qwThreatId, value344,
             data352, time364, value368, m_nObjectKind, m_scanSettings, time736)
};

struct TesselIpAddress {
  static constexpr qon::SerialId serid = 0x0000A000;
  std::uint32_t version = 0;  // 4 or 6; 0 for no address
  std::uint32_t v4 = 0;       // the first octet is the most significant one
  std::array<std::uint8_t, 16> v6{};
  std::string zone;  // of a version-6 address
  // Empty for no address.
  std::string ToText() const;
  // Version 4: one number or four with dots between, each decimal, octal ("0300") or hexadecimal
  // ("0xC0"). Version 6: groups with colons between, the last two perhaps as four decimal numbers,
  // and perhaps a zone. No address for any other text.
  static TesselIpAddress Parse(std::string_view text);
  QON_FIELDS(TesselIpAddress, version, v4, v6, zone)
};

struct cNetworkAttackInfo : TesselObjectInfo {
  using Base = TesselObjectInfo;
  static constexpr qon::SerialId serid = 0xEE4F7000;
  std::uint32_t attackId = 0;
  std::uint32_t state = 0;
  std::uint8_t protocol = 0;  // its number in IP headers
  std::uint16_t localPort = 0;
  TesselIpAddress address;  // the attacker's
  std::u16string description;
  std::uint32_t isBlocked = 0;
  std::uint32_t cannotBeBlocked = 0;
  std::int32_t time = 0;  // seconds since 1970
  QON_FIELDS(cNetworkAttackInfo, attackId, state, protocol, localPort, address, description,
             isBlocked, cannotBeBlocked, time)
};

// The web guard's decisions on addresses.
struct WebUrlEvent {
  enum Result : std::uint32_t { kAllowed = 0x10, kBlocked = 0x20, kChecked = 0x100 };
  std::uint32_t result = 0;
  std::uint32_t detectType = 0;
  std::uint64_t processId = 0;
  std::u16string url;
};
struct cMalwareUrlEvent : TesselStruct161600, WebUrlEvent {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0xBF870C00;
  QON_FIELDS(cMalwareUrlEvent, result, detectType, processId, url)
};
struct cPhishingUrlEvent : TesselStruct161600, WebUrlEvent {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x0FB80100;
  QON_FIELDS(cPhishingUrlEvent, result, detectType, processId, url)
};
struct cAPhishExPhishingDetect {
  static constexpr qon::SerialId serid = 0x0FB80300;
  std::u16string url;            // 8
  std::uint32_t processId = 0;   // 20
  std::uint32_t detectType = 0;  // 24
  std::u16string targetUrl;      // 28; of the site that it imitates
  QON_FIELDS(cAPhishExPhishingDetect, url, processId, detectType, targetUrl)
};

// A network packet to which a rule of the firewall applied.
struct cFirewallPacketInfo : TesselStruct161600 {
  using Base = TesselStruct161600;
  using Extended = cFirewallPacketInfo;
  static constexpr qon::SerialId serid = 0xBF8D1800;
  std::uint8_t reportFlags = 0;  // bit 0: it is to be reported
  std::uint32_t result = 0;      // 0x10 allowed, 0x20 blocked
  std::uint32_t direction = 0;
  std::uint8_t protocol = 0;  // its number in IP headers
  TesselIpAddress remoteAddress;
  TesselIpAddress localAddress;
  std::uint16_t remotePort = 0;
  std::uint16_t localPort = 0;
  std::uint32_t rule = 0;
  std::uint64_t processId = 0;
  std::uint8_t flags = 0;
  QON_FIELDS(cFirewallPacketInfo, reportFlags, result, direction, protocol, remoteAddress,
             localAddress, remotePort, localPort, rule, processId, flags)
};
struct cFirewallPacketInfoEx : cFirewallPacketInfo {
  using Base = cFirewallPacketInfo;
  static constexpr qon::SerialId serid = 0xBF8D1A00;
  QON_FIELDS(cFirewallPacketInfoEx)
};

struct cAntiBannerUrl : TesselStruct161600, WebUrlEvent {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x59DB0200;
  QON_FIELDS(cAntiBannerUrl, result, detectType, processId, url)
};

// A mail message that was checked for spam.
struct cAntiSpamMessage : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x9C550500;
  std::int32_t category = 0;
  std::int32_t algorithm = 0;
  std::u16string sender;
  std::u16string subject;
  std::u16string messageId;
  std::uint32_t processId = 0;
  std::uint32_t flags = 0;
  QON_FIELDS(cAntiSpamMessage, category, algorithm, sender, subject, messageId, processId, flags)
};

// An event of the network guard on its way to the reports.
struct cNetworkGuardEvent {
  static constexpr qon::SerialId serid = 0xEE4B0B00;
  std::uint32_t kind = 0;  // 52; 1 or 2 by the message that brought it
  QON_FIELDS(cNetworkGuardEvent, kind)
};

// The self-defence has blocked an access. The process of the header is the blocked one.
struct cProtectionNotify : TesselStruct161600 {
  using Base = TesselStruct161600;
  static constexpr qon::SerialId serid = 0x009A0400;
  static constexpr std::uint32_t declaredSize = 120;
  std::uint32_t kind = 0;  // 56; which texts name the object: 1 the first, 2 the last, 3 the others
  std::uint32_t detail = 0;  // 60
  std::uint32_t value64 = 0;
  std::u16string text1;  // 68
  std::u16string text2;  // 80
  std::u16string text3;  // 92
  std::u16string text4;  // 104
  std::uint32_t value116 = 0;
  QON_FIELDS(cProtectionNotify, kind, detail, value64, text1, text2, text3, text4, value116)
};

}  // namespace tessel
