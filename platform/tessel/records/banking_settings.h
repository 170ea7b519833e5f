// The settings of the tasks that protect browsers. Fields without a known meaning have numbers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

// The numbers in field names are places in QON_FIELDS, and named fields count too:
// isAntiPhishingOn is the second, so value3 comes next. Moving a field makes the numbers after it
// wrong.
struct HttpScanAntiPhishingSettings {
  static constexpr qon::SerialId serid = 0x985D0100;
  std::uint32_t value1 = 1;
  std::uint32_t isAntiPhishingOn = 1;
  std::uint32_t value3 = 1;
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  std::uint32_t value6 = 0;
  std::uint32_t value7 = 1;
  std::uint32_t value8 = 1;
  std::uint32_t value9 = 0;
  QON_FIELDS(HttpScanAntiPhishingSettings, value1, isAntiPhishingOn, value3, value4, value5, value6,
             value7, value8, value9)
};

// Of the profile "httpscan".
struct HttpScanTaskSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0xBF875000;
  // Held by value, so a new record starts with the nested defaults, among them isAntiPhishingOn =
  // 1. It takes the first place, and the inherited fields are not counted, so the numbers go on
  // with value2.
  HttpScanAntiPhishingSettings antiPhishing;
  std::uint32_t value2 = 0;
  std::uint32_t value3 = 2;
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  std::vector<cAntiSpamAddress> addresses;
  std::uint32_t value7 = 0;
  std::uint32_t value8 = 0;
  std::uint32_t value9 = 0;
  QON_FIELDS(HttpScanTaskSettings, antiPhishing, value2, value3, value4, value5, addresses, value7,
             value8, value9)
};

struct OrvikSite {
  static constexpr qon::SerialId serid = 0x7C4F0200;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  // The texts have a count of their own but fill places 3 and 4, so the next number is value5.
  std::u16string text1;
  std::u16string text2;
  std::uint32_t value5 = 0;
  QON_FIELDS(OrvikSite, value1, value2, text1, text2, value5)
};
// What a user has set for himself.
struct OrvikUserSettings {
  static constexpr qon::SerialId serid = 0x7C4F0300;
  std::uint32_t value1 = 0;
  std::uint32_t value2 = 0;
  std::uint32_t value3 = 0;
  std::uint32_t value4 = 0;
  std::uint32_t value5 = 0;
  std::vector<OrvikSite> sites;
  // The users are kept in a vector, so each entry carries its own id, and the type does not rule
  // out two entries with the same one.
  std::u16string userId;
  std::uint32_t value8 = 0;
  std::uint32_t value9 = 0;
  QON_FIELDS(OrvikUserSettings, value1, value2, value3, value4, value5, sites, userId, value8,
             value9)
};
// Of the profile "Orvik".
struct OrvikTaskSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0xA7E7886D;
  std::vector<OrvikUserSettings> users;
  std::uint32_t value2 = 1;
  std::uint32_t value3 = 1;
  std::uint32_t value4 = 1;
  // Stored apart from the field of the same name in HttpScanAntiPhishingSettings; setting one
  // leaves the other as it was.
  std::uint32_t isAntiPhishingOn = 1;
  std::uint32_t value6 = 0;
  std::uint32_t value7 = 0;
  std::uint32_t value8 = 1;
  QON_FIELDS(OrvikTaskSettings, users, value2, value3, value4, isAntiPhishingOn, value6, value7,
             value8)
};

struct cPluginActivatorEntry {
  static constexpr qon::SerialId serid = 0x7C4F0400;
  enum Browser : std::uint32_t { kChrome = 1, kFirefox = 2, kInternetExplorer = 3 };
  // A plain number, so it can also hold values outside Browser; the default 0 is none of the
  // three.
  std::uint32_t browser = 0;
  std::vector<std::u16string> plugins;
  std::vector<std::u16string> profilePaths;
  QON_FIELDS(cPluginActivatorEntry, browser, plugins, profilePaths)
};
// Of the profile "PluginActivator", which installs plug-ins into the profiles of browsers.
struct cPluginActivatorSettings : cTaskSettings {
  using Base = cTaskSettings;
  static constexpr qon::SerialId serid = 0x7C4F5000;
  // Each entry ties its plugins and profilePaths to one browser, so two browsers need two entries.
  std::vector<cPluginActivatorEntry> entries;
  QON_FIELDS(cPluginActivatorSettings, entries)
};

}  // namespace tessel
