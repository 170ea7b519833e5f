// The settings of the profile "ParCtl". Numbers in comments are the fields' places in the 32-bit
// layout.
#pragma once

#include <cstdint>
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

struct cParCtlApplication {
  static constexpr qon::SerialId serid = 0x0FADAF00;
  static constexpr std::uint32_t declaredSize = 392;
  std::uint64_t id = 0;  // as the application control numbers programs
  QON_FIELDS(cParCtlApplication, id)
};
struct cParCtlApplications {
  static constexpr qon::SerialId serid = 0x0FADB000;
  std::uint32_t value8 = 0;
  std::vector<cParCtlApplication> entries;  // 12
  std::uint32_t gameSettings = 0;           // 36
  std::uint32_t gameAgeLimit = 0;           // 40
  QON_FIELDS(cParCtlApplications, value8, entries, gameSettings, gameAgeLimit)
};
struct cParCtlUserSettings {
  static constexpr qon::SerialId serid = 0x0FADAB00;
  static constexpr std::uint32_t declaredSize = 1012;
  cParCtlApplications applications;  // 124
  QON_FIELDS(cParCtlUserSettings, applications)
};

}  // namespace tessel
