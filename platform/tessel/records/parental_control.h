// The settings of the profile "ParCtl". Numbers in comments are the fields' places in the 32-bit
// layout; fields without a known meaning are named by them.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

struct cParCtlGeneral {
  static constexpr qon::SerialId serid = 0x0FADAE00;
  std::uint32_t value4 = 1;
  std::uint32_t value8 = 1;
  std::uint32_t value12 = 1;
  std::uint32_t value16 = 0;
  QON_FIELDS(cParCtlGeneral, value4, value8, value12, value16)
};
// The users' settings are cParCtlUserSettings.
struct cParCtlSettings : cPerUserSettings {
  using Base = cPerUserSettings;
  static constexpr qon::SerialId serid = 0x0FADAC00;
  static constexpr std::uint32_t declaredSize = 136;
  std::uint32_t value60 = 0;
  std::uint32_t value72 = 0;
  std::uint32_t value76 = 0;
  std::uint32_t value80 = 0;
  std::uint32_t value84 = 0;
  std::uint32_t value88 = 1;
  cParCtlGeneral general;  // 92
  std::uint32_t value132 = 0;
  QON_FIELDS(cParCtlSettings, value60, value72, value76, value80, value84, value88, general,
             value132)
};

// When something is allowed: days of intervals.
struct cParCtlInterval {
  static constexpr qon::SerialId serid = 0x0FAD5D00;
  static constexpr std::uint32_t declaredSize = 20;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 0;
  std::uint32_t value16 = 0;
  QON_FIELDS(cParCtlInterval, value8, value12, value16)
};
struct cParCtlDay {
  static constexpr qon::SerialId serid = 0x0FAD5E00;
  static constexpr std::uint32_t declaredSize = 44;
  std::uint32_t value8 = 0;
  std::vector<cParCtlInterval> intervals;  // 12
  std::uint32_t value24 = 0;
  std::uint32_t value28 = 0;
  QON_FIELDS(cParCtlDay, value8, intervals, value24, value28)
};
struct cParCtlWeek {
  static constexpr qon::SerialId serid = 0x0FAD5F00;
  static constexpr std::uint32_t declaredSize = 316;
  std::array<cParCtlDay, 7> days;
  QON_FIELDS(cParCtlWeek, days)
};

struct cParCtlApplicationKey {
  static constexpr qon::SerialId serid = 0xBF8B8900;
  static constexpr std::uint32_t declaredSize = 24;
  std::array<std::uint8_t, 16> bytes{};
  QON_FIELDS(cParCtlApplicationKey, bytes)
};
struct cParCtlApplication {
  static constexpr qon::SerialId serid = 0x0FADAF00;
  static constexpr std::uint32_t declaredSize = 392;
  std::uint64_t id = 0;       // as the application control numbers programs
  cParCtlApplicationKey key;  // 16
  std::u16string text40;
  std::array<std::uint32_t, 3> values52{};
  cParCtlWeek week;  // 64
  std::uint32_t value380 = 0;
  QON_FIELDS(cParCtlApplication, id, key, text40, values52, week, value380)
};
struct cParCtlApplications {
  static constexpr qon::SerialId serid = 0x0FADB000;
  static constexpr std::uint32_t declaredSize = 60;
  std::uint32_t value8 = 0;
  std::vector<cParCtlApplication> entries;  // 12
  std::uint32_t gameSettings = 0;           // 36
  std::uint32_t gameAgeLimit = 0;           // 40
  QON_FIELDS(cParCtlApplications, value8, entries, gameSettings, gameAgeLimit)
};

// Entries of lists. Those of older settings have fewer fields.
struct cParCtlEntry {
  static constexpr qon::SerialId serid = 0x0FAD2100;
  static constexpr std::uint32_t declaredSize = 32;
  std::uint32_t value8 = 1;
  std::u16string text;
  std::uint32_t value24 = 0;
  std::uint32_t value28 = 0;
  QON_FIELDS(cParCtlEntry, value8, text, value24, value28)
};
struct cParCtlWebEntry : cMask {
  using Base = cMask;
  using Extended = cParCtlWebEntry;
  static constexpr qon::SerialId serid = 0x0FAD2300;
  static constexpr std::uint32_t declaredSize = 32;
  std::uint32_t value24 = 0;
  std::uint32_t value28 = 0;
  QON_FIELDS(cParCtlWebEntry, value24, value28)
};
struct cParCtlWebSite : cParCtlWebEntry {
  using Base = cParCtlWebEntry;
  static constexpr qon::SerialId serid = 0x0FADA000;
  static constexpr std::uint32_t declaredSize = 40;
  std::uint32_t value32 = 0;
  std::uint32_t value36 = 1;
  QON_FIELDS(cParCtlWebSite, value32, value36)
};
struct cParCtlWebFilter {
  static constexpr qon::SerialId serid = 0x0FADAA00;
  static constexpr std::uint32_t declaredSize = 104;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 0;
  std::uint32_t value16 = 0;
  std::vector<std::uint32_t> urlCategories;  // 20; those that the user selected
  std::uint32_t value32 = 0;
  std::vector<cParCtlWebEntry> list36;
  std::uint32_t value48 = 0;
  std::vector<cParCtlWebEntry> list52;
  std::uint32_t value64 = 0;
  std::vector<cParCtlWebSite> list68;
  QON_FIELDS(cParCtlWebFilter, value8, value12, value16, urlCategories, value32, list36, value48,
             list52, value64, list68)
};

struct cParCtlDownload : cMask {
  using Base = cMask;
  static constexpr qon::SerialId serid = 0x0FADA200;
  static constexpr std::uint32_t declaredSize = 28;
  std::uint32_t category = 0;  // 24; 1 music, 2 video, 3 applications, 4 archives
  QON_FIELDS(cParCtlDownload, category)
};
struct cParCtlDownloads {
  static constexpr qon::SerialId serid = 0x0FADA300;
  static constexpr std::uint32_t declaredSize = 24;
  std::uint32_t value8 = 0;
  std::vector<cParCtlDownload> entries;
  QON_FIELDS(cParCtlDownloads, value8, entries)
};

// Parts that only their task understands.
struct cParCtlPart12 {
  static constexpr qon::SerialId serid = 0x0FAD5500;
  static constexpr std::uint32_t declaredSize = 24;
  std::uint32_t value8 = 0;
  std::vector<cParCtlEntry> entries;
  QON_FIELDS(cParCtlPart12, value8, entries)
};
struct cParCtlPart36 {
  static constexpr qon::SerialId serid = 0x0FAD5600;
  static constexpr std::uint32_t declaredSize = 24;
  std::uint32_t value8 = 0;
  std::vector<cMask> entries;
  QON_FIELDS(cParCtlPart36, value8, entries)
};
struct cParCtlPart60 {
  static constexpr qon::SerialId serid = 0x0FAD5200;
  static constexpr std::uint32_t declaredSize = 28;
  std::array<std::uint32_t, 5> values{};
  QON_FIELDS(cParCtlPart60, values)
};
struct cParCtlPart88 {
  static constexpr qon::SerialId serid = 0x0FAD5300;
  static constexpr std::uint32_t declaredSize = 36;
  std::array<std::uint32_t, 7> values{};
  QON_FIELDS(cParCtlPart88, values)
};
struct cParCtlPart184 {
  static constexpr qon::SerialId serid = 0x0FADB100;
  static constexpr std::uint32_t declaredSize = 332;
  std::uint32_t value8 = 0;
  cParCtlWeek week;
  QON_FIELDS(cParCtlPart184, value8, week)
};
struct cParCtlPart620 {
  static constexpr qon::SerialId serid = 0x0FADB200;
  static constexpr std::uint32_t declaredSize = 328;
  std::uint32_t value8 = 0;
  cParCtlWeek week;
  QON_FIELDS(cParCtlPart620, value8, week)
};
struct cParCtlPart948 {
  static constexpr qon::SerialId serid = 0x0FAD5B00;
  static constexpr std::uint32_t declaredSize = 16;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 0;
  QON_FIELDS(cParCtlPart948, value8, value12)
};

struct cParCtlUserSettings {
  static constexpr qon::SerialId serid = 0x0FADAB00;
  static constexpr std::uint32_t declaredSize = 1012;
  std::uint32_t value8 = 0;
  cParCtlPart12 part12;
  cParCtlPart36 part36;
  cParCtlPart60 part60;
  cParCtlPart88 part88;
  cParCtlApplications applications;  // 124
  cParCtlPart184 part184;
  cParCtlWebFilter webFilter;  // 516
  cParCtlPart620 part620;
  cParCtlPart948 part948;
  cParCtlDownloads downloads;  // 964
  std::u16string text988;
  std::u16string text1000;
  QON_FIELDS(cParCtlUserSettings, value8, part12, part36, part60, part88, applications, part184,
             webFilter, part620, part948, downloads, text988, text1000)
};

}  // namespace tessel
