// The settings of tasks and what they are based on. Fields without a known meaning are kept by
// their places in the 32-bit layout.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"

namespace tessel {

struct cTaskSettings {
  using Extended = cTaskSettings;
  static constexpr qon::SerialId serid = 0x00000200;
  std::uint32_t version = 1;  // 44
  QON_FIELDS(cTaskSettings, version)
};

struct cObjectTaskSettings : cTaskSettings {
  using Base = cTaskSettings;
  using Extended = cObjectTaskSettings;
  static constexpr qon::SerialId serid = 0x00000600;
  QON_FIELDS(cObjectTaskSettings)
};

// What tasks that look into objects have in common: nine words from place 0x30 on.
struct cScanOptions : cObjectTaskSettings {
  using Base = cObjectTaskSettings;
  using Extended = cScanOptions;
  static constexpr qon::SerialId serid = 0x000F5200;
  static constexpr std::uint32_t declaredSize = 84;
  std::array<std::uint32_t, 9> options{1, 1, 1, 1, 1, 1, 1, 1, 0};
  QON_FIELDS(cScanOptions, options)
};

// What tasks do with the threats that they find.
struct cScanSettings : cScanOptions {
  using Base = cScanOptions;
  using Extended = cScanSettings;
  static constexpr qon::SerialId serid = 0x000F5100;
  static constexpr std::uint32_t declaredSize = 340;
  using Treatment = std::array<std::uint32_t, 5>;

  std::uint32_t questionMode = 4;  // 0x54
  std::uint32_t value58 = 15;
  std::uint32_t value5C = 65535;
  Treatment treatment60{1, 1, 0, 1, 0};
  Treatment treatment74{1, 1, 0, 1, 0};
  std::array<std::uint32_t, 5> values88{1, 0, 100, 0, 1};
  std::array<std::uint32_t, 14> values9C{};
  std::array<std::uint32_t, 3> valuesD4{1, 0, 0xFFFFFFFF};
  std::array<std::uint32_t, 12> valuesE0{};
  std::array<std::uint32_t, 9> values110{1, 0, 1, 0, 0, 0, 1, 0, 1};
  std::array<std::uint32_t, 3> values134{0, 15, 1};
  std::uint8_t value140 = 1;
  std::uint8_t value141 = 0;
  std::array<std::uint32_t, 3> values144{};
  QON_FIELDS(cScanSettings, questionMode, value58, value5C, treatment60, treatment74, values88,
             values9C, valuesD4, valuesE0, values110, values134, value140, value141, values144)
};

struct cScanObject {
  static constexpr qon::SerialId serid = 0xBF7F0301;
  std::uint32_t type = 0;
  std::u16string name;
  std::uint32_t enabled = 1;
  QON_FIELDS(cScanObject, type, name, enabled)
};

// An object with scan settings of its own.
struct cTaskScanObject {
  static constexpr qon::SerialId serid = 0xBF7F0302;
  static constexpr std::uint32_t declaredSize = 416;
  std::u16string text8;
  std::uint32_t type = 0;  // 0x10
  std::u16string name;     // 0x20
  cScanSettings settings;  // 0x4C
  QON_FIELDS(cTaskScanObject, text8, type, name, settings)
};

// The settings of on-demand scans. Scans of chosen objects look into the extra ones as well.
struct cObjectsScanSettings : cScanSettings {
  using Base = cScanSettings;
  using Extended = cObjectsScanSettings;
  static constexpr qon::SerialId serid = 0xBF7F0300;
  std::vector<cScanObject> objects;           // 0x154
  std::vector<cTaskScanObject> extraObjects;  // 0x170
  QON_FIELDS(cObjectsScanSettings, objects, extraObjects)
};
struct cODSSettings : cObjectsScanSettings {
  using Base = cObjectsScanSettings;
  static constexpr qon::SerialId serid = 0xBF7E5000;
  std::uint32_t AllowAbs = 1;
  QON_FIELDS(cODSSettings, AllowAbs)
};

// A text with a value, as lists of masks hold them.
struct cMask {
  using Extended = cMask;
  static constexpr qon::SerialId serid = 0x00000300;
  static constexpr std::uint32_t declaredSize = 24;
  std::uint32_t value = 1;
  std::u16string text;
  QON_FIELDS(cMask, value, text)
};

// "Mail_Monitoring"
struct cMailMonitoringSettings : cScanSettings {
  using Base = cScanSettings;
  static constexpr qon::SerialId serid = 0x9C445000;
  static constexpr std::uint32_t declaredSize = 364;
  std::vector<cMask> masks;
  QON_FIELDS(cMailMonitoringSettings, masks)
};

struct cAntiSpamAddress {
  static constexpr qon::SerialId serid = 0x9C550900;
  static constexpr std::uint32_t declaredSize = 32;
  std::uint32_t value = 1;
  std::u16string text;
  std::uint32_t weight = 100;
  std::uint32_t fromList = 0;  // 1 when the entry came with the databases
  QON_FIELDS(cAntiSpamAddress, value, text, weight, fromList)
};

// "Anti_Spam"
struct cAntiSpamSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0x9C555000;
  static constexpr std::uint32_t declaredSize = 316;
  std::u16string spamPrefix = u"[!! SPAM]";
  std::u16string probableSpamPrefix = u"[?? Probable Spam]";
  std::u16string traceFolder = u"%TraceRoot%";
  static constexpr const char* expanded[] = {"traceFolder"};
  std::vector<cAntiSpamAddress> blackList;
  std::vector<cAntiSpamAddress> whiteList;
  QON_FIELDS(cAntiSpamSettings, spamPrefix, probableSpamPrefix, traceFolder, blackList, whiteList)
};

struct cRepairScript {
  static constexpr qon::SerialId serid = 0x9C630200;
  static constexpr std::uint32_t declaredSize = 24;
  std::u16string name;
  std::uint32_t index = 0;
  QON_FIELDS(cRepairScript, name, index)
};

// "OHV_Scan_Vulnerabilities"
struct cVulnerabilitiesScanSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0x9C635000;
  static constexpr std::uint32_t declaredSize = 140;
  std::u16string archiveName = u"LOG\\oxrtool_syscheck.zip";
  std::vector<cRepairScript> scripts;
  QON_FIELDS(cVulnerabilitiesScanSettings, archiveName, scripts)
};

// Parts of settings that only their tasks understand.
struct cAntiSpamPair {
  static constexpr qon::SerialId serid = 0x9C550D00;
  static constexpr std::uint32_t declaredSize = 16;
  std::uint32_t first = 0;
  std::uint32_t second = 0;
  QON_FIELDS(cAntiSpamPair, first, second)
};
struct cNamedValue {
  static constexpr qon::SerialId serid = 0x000F0700;
  static constexpr std::uint32_t declaredSize = 24;
  std::u16string name;
  std::uint32_t value = 0;
  QON_FIELDS(cNamedValue, name, value)
};

// The settings of one user, where a task keeps them apart.
struct cUserSettings {
  static constexpr qon::SerialId serid = 0x00000400;
  static constexpr std::uint32_t declaredSize = 24;
  std::u16string sid = u".DEFAULT";
  qon::anyptr_t settings;
  QON_FIELDS(cUserSettings, sid, settings)
};
struct cPerUserSettings : cTaskSettings {
  using Base = cTaskSettings;
  using Extended = cPerUserSettings;
  static constexpr qon::SerialId serid = 0x00000500;
  std::vector<cUserSettings> users;
  QON_FIELDS(cPerUserSettings, users)
};

}  // namespace tessel
