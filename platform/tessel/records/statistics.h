// What running tasks and the product count. Numbers in comments are the fields' places in the
// 32-bit layout.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

inline constexpr std::uint32_t kNoTime = 0xFFFFFFFF;

struct cTaskStatistics {
  using Extended = cTaskStatistics;
  static constexpr qon::SerialId serid = 0x00160200;
  static constexpr std::uint32_t declaredSize = 24;
  std::uint32_t value8 = 0;
  std::uint32_t currentObject = 0;
  std::uint32_t startTime = kNoTime;  // seconds since 1970
  std::uint32_t finishTime = kNoTime;
  QON_FIELDS(cTaskStatistics, value8, currentObject, startTime, finishTime)
};

struct cScanStatistics : cTaskStatistics {
  using Base = cTaskStatistics;
  using Extended = cScanStatistics;
  static constexpr qon::SerialId serid = 0x000F6200;
  static constexpr std::uint32_t declaredSize = 124;
  std::array<std::uint32_t, 21> counters{};  // the first one: scanned objects
  std::uint32_t objectStamp = 0;
  std::u16string objectName;
  QON_FIELDS(cScanStatistics, counters, objectStamp, objectName)
};
struct cScannedObjectStatistics : cScanStatistics {
  using Base = cScanStatistics;
  static constexpr qon::SerialId serid = 0x000F1200;
  static constexpr std::uint32_t declaredSize = 196;
  cScanObject object;
  std::uint32_t value192 = 0;
  QON_FIELDS(cScannedObjectStatistics, object, value192)
};
struct cODSStatistics : cScanStatistics {
  using Base = cScanStatistics;
  static constexpr qon::SerialId serid = 0x000F1300;
  static constexpr std::uint32_t declaredSize = 136;
  std::vector<cScannedObjectStatistics> objects;
  QON_FIELDS(cODSStatistics, objects)
};

// What the updater tells of its progress.
struct UpdaterTaskStatistics {
  static constexpr qon::SerialId serid = 0x84DC5B16;
  std::uint32_t value0 = 0;
  std::uint32_t progress = 0;
  std::uint32_t downloadedSizeTotal = 0;
  std::uint32_t downloadSpeed = 0;
  std::uint32_t status = 2;
  std::u16string text1;
  std::u16string text2;
  std::uint32_t value = 0;
  QON_FIELDS(UpdaterTaskStatistics, value0, progress, downloadedSizeTotal, downloadSpeed, status,
             text1, text2, value)
};

// What the business logic tells of the product. Each component fills its own fields.
struct cBLBaseStatistics {
  static constexpr qon::SerialId serid = 0x009A0100;
  std::uint32_t rebootsSinceInstall = 0;  // 24
  std::uint32_t rebootsInUserMode = 0;    // 28
  std::uint32_t value44 = 0;
  std::uint32_t value48 = 0;
  std::uint32_t rollbackAllowed = 0;  // 64
  std::uint32_t value80 = 0;
  std::uint32_t fullScanIsDue = 0;  // 84; after a disinfection with a restart
  std::uint32_t cleanupIsDue = 0;   // 88
  std::uint32_t agreementAccepted = 0;
  std::u16string hotfix;
  QON_FIELDS(cBLBaseStatistics, rebootsSinceInstall, rebootsInUserMode, value44, value48,
             rollbackAllowed, value80, fullScanIsDue, cleanupIsDue, agreementAccepted, hotfix)
};

}  // namespace tessel
