// Settings as older versions kept them. Fields without a known meaning are named by their places in
// the current settings.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace bl::upgrade {

// Settings and persistent data of the newer framework's services, each as an XML text.
struct cQonServiceSettings {
  static constexpr qon::SerialId serid = 0;  // known only as a part of the holder
  std::u16string name;
  std::u16string settings;
  QON_FIELDS(cQonServiceSettings, name, settings)
};
struct cQonSettingsHolder {
  static constexpr qon::SerialId serid = 0x009ABE00;
  std::vector<cQonServiceSettings> entries;
  QON_FIELDS(cQonSettingsHolder, entries)
};
struct PersistentBytes {
  static constexpr qon::SerialId serid = 0x744F5E85;
  qon::Blob data;
  QON_FIELDS(PersistentBytes, data)
};

// Of the web toolbar.
struct OldWebToolBarUserSettings {
  static constexpr qon::SerialId serid = 0x0FAC0100;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 1;
  std::vector<tessel::cMask> list16;
  std::vector<tessel::cMask> list28;
  std::uint8_t value40 = 1;
  std::uint64_t urlCategories = 0;  // one bit each
  std::uint32_t value56 = 0;
  QON_FIELDS(OldWebToolBarUserSettings, value8, value12, list16, list28, value40, urlCategories,
             value56)
};
struct OldWebToolBarSettings : tessel::cPerUserSettings {
  using Base = tessel::cPerUserSettings;
  static constexpr qon::SerialId serid = 0x0FAC5000;
  QON_FIELDS(OldWebToolBarSettings)
};

// The parts of the parental control's old settings are known only as parts of them: they have no
// ids.
struct OldDay {
  static constexpr qon::SerialId serid = 0;
  std::vector<tessel::cParCtlInterval> intervals;
  QON_FIELDS(OldDay, intervals)
};
struct OldWeek {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t value8 = 0;
  std::array<OldDay, 7> days;
  std::uint32_t dayValue24 = 0;  // the same for each day
  std::uint32_t dayValue28 = 0;
  QON_FIELDS(OldWeek, value8, days, dayValue24, dayValue28)
};
struct OldApplication {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t id = 0;
  tessel::cParCtlApplicationKey key;
  std::u16string text40;
  std::array<std::uint32_t, 3> values52{};
  OldWeek week;
  std::uint32_t value380 = 0;
  QON_FIELDS(OldApplication, id, key, text40, values52, week, value380)
};
struct OldWebSite {
  static constexpr qon::SerialId serid = 0x0FAD3300;
  std::uint32_t value8 = 1;
  std::u16string text;
  std::uint32_t value24 = 0;
  std::uint32_t value28 = 0;
  std::uint32_t value32 = 0;
  QON_FIELDS(OldWebSite, value8, text, value24, value28, value32)
};
struct OldWebFilter {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 0;
  std::uint32_t value16 = 0;
  std::uint64_t urlCategories = 0;  // one bit each
  std::uint32_t value32 = 0;
  std::vector<tessel::cParCtlEntry> list36;
  std::uint32_t value48 = 0;
  std::vector<tessel::cParCtlEntry> list52;
  std::uint32_t value64 = 0;
  std::vector<OldWebSite> list68;
  QON_FIELDS(OldWebFilter, value8, value12, value16, urlCategories, value32, list36, value48,
             list52, value64, list68)
};
struct OldDownload {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t value8 = 1;
  std::u16string category;
  QON_FIELDS(OldDownload, value8, category)
};

// What both old forms have in common.
struct OldParCtlUser {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t value8 = 0;
  tessel::cParCtlPart12 part12;
  tessel::cParCtlPart36 part36;
  tessel::cParCtlPart60 part60;
  tessel::cParCtlPart88 part88;
  std::uint32_t applicationsValue8 = 0;
  std::vector<OldApplication> applications;
  std::uint32_t part184Value8 = 0;
  OldWeek part184Week;
  OldWebFilter webFilter;
  std::uint32_t part620Value8 = 0;
  OldWeek part620Week;
  tessel::cParCtlPart948 part948;
  std::uint32_t downloadsValue8 = 0;
  std::u16string text988;
  std::u16string text1000;
  QON_FIELDS(OldParCtlUser, value8, part12, part36, part60, part88, applicationsValue8,
             applications, part184Value8, part184Week, webFilter, part620Value8, part620Week,
             part948, downloadsValue8, text988, text1000)
};
struct OldestParCtlUserSettings {
  static constexpr qon::SerialId serid = 0x0FAD5100;
  OldParCtlUser common;
  std::vector<OldDownload> downloads;
  QON_FIELDS(OldestParCtlUserSettings, common, downloads)
};
struct OldParCtlUserSettings {
  static constexpr qon::SerialId serid = 0x0FADA400;
  OldParCtlUser common;
  std::vector<tessel::cParCtlDownload> downloads;
  QON_FIELDS(OldParCtlUserSettings, common, downloads)
};

struct OldParCtlGeneral {
  static constexpr qon::SerialId serid = 0;
  std::uint32_t value60 = 0;
  std::uint32_t value72 = 0;
  std::uint32_t value76 = 0;
  std::uint32_t value80 = 0;
  std::uint32_t value84 = 0;
  QON_FIELDS(OldParCtlGeneral, value60, value72, value76, value80, value84)
};
struct OldestParCtlSettings : tessel::cPerUserSettings {
  using Base = tessel::cPerUserSettings;
  using User = OldestParCtlUserSettings;
  static constexpr qon::SerialId serid = 0x0FAD5000;
  OldParCtlGeneral general;
  QON_FIELDS(OldestParCtlSettings, general)
};
struct OldParCtlSettings : tessel::cPerUserSettings {
  using Base = tessel::cPerUserSettings;
  using User = OldParCtlUserSettings;
  static constexpr qon::SerialId serid = 0x0FADA500;
  OldParCtlGeneral general;
  std::uint32_t value88 = 1;
  QON_FIELDS(OldParCtlSettings, general, value88)
};

}  // namespace bl::upgrade
