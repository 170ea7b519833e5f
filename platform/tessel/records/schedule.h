// When the older framework runs a task or sends a message. Numbers in comments are the fields'
// places in the 32-bit layout.
#pragma once

#include <cstdint>
#include <string>

#include "qon/record.h"

namespace tessel {

enum class ScheduleMode : std::uint32_t { kManual = 0, kTimetable = 1, kAutomatic = 2 };
enum class ScheduleType : std::uint32_t { kMinutes = 0, kHours = 1, kDays = 2, kOnce = 4 };

enum TaskScheduleFlags : std::uint32_t {
  kTaskFlagStationLocked = 0x1,  // only while nobody uses the machine
  kTaskFlagPowerSaving = 0x2,    // not on battery
};

struct cTaskSchedule {
  static constexpr qon::SerialId serid = 0xE2B80200;
  static constexpr std::uint32_t declaredSize = 100;
  ScheduleMode mode = ScheduleMode::kManual;  // 8
  ScheduleType type = ScheduleType::kDays;    // 12
  std::uint32_t value16 = 0;
  std::uint16_t minutes = 1;  // 20
  std::uint16_t hours = 1;    // 22
  std::uint32_t days = 1;     // 24
  std::uint32_t weeks = 1;    // 28
  std::uint32_t value60 = 1;
  std::uint64_t firstRun = 0;      // 64; seconds since 1970, 0 for none
  std::uint32_t runMissed = 0;     // 72; a run that could not happen is made up for
  std::uint32_t startDelay = 0;    // 88; minutes after the start of the system
  std::uint8_t needsInternet = 0;  // 92
  std::uint32_t flags = 0;         // 96
  QON_FIELDS(cTaskSchedule, mode, type, value16, minutes, hours, days, weeks, value60, firstRun,
             runMissed, startDelay, needsInternet, flags)
};

// A schedule of the scheduler service that names its times directly.
struct cSimpleSchedule {
  static constexpr qon::SerialId serid = 0xE2B80100;
  static constexpr std::uint32_t declaredSize = 192;
  std::uint64_t firstRunTime = 0;  // 32; the value of a qon::DateTime, 0 for now
  std::uint32_t type = 1;          // 40
  std::uint32_t flag = 0;          // 44
  std::uint32_t minutes = 0;       // 68; the period is the sum of both
  std::uint32_t period = 0;        // 72; seconds
  std::uint32_t value156 = 0;
  std::uint32_t value = 0;  // 164
  std::u16string name;      // 172
  std::uint32_t value184 = 0;
  std::uint32_t once = 0;  // 188; a single run whatever the period
  QON_FIELDS(cSimpleSchedule, firstRunTime, type, flag, minutes, period, value156, value, name,
             value184, once)
};

}  // namespace tessel
