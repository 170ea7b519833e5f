// The settings of the profile "WebToolBar". Fields without a known meaning are named by their
// places in the 32-bit layout.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

struct cWebToolBarUserSettings {
  static constexpr qon::SerialId serid = 0x0FAC0B00;
  static constexpr std::uint32_t declaredSize = 60;
  std::uint32_t value8 = 0;
  std::uint32_t value12 = 1;
  std::vector<cMask> list16;
  std::vector<cMask> list28;
  std::uint8_t value40 = 1;
  std::vector<std::uint32_t> urlCategories;  // 44; those that the user selected
  std::uint32_t value56 = 0;
  QON_FIELDS(cWebToolBarUserSettings, value8, value12, list16, list28, value40, urlCategories,
             value56)
};
// The users' settings are cWebToolBarUserSettings.
struct cWebToolBarSettings : cPerUserSettings {
  using Base = cPerUserSettings;
  static constexpr qon::SerialId serid = 0x0FAC0C00;
  static constexpr std::uint32_t declaredSize = 60;
  QON_FIELDS(cWebToolBarSettings)
};

}  // namespace tessel
