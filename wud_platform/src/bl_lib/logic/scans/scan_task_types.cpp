/*
 * Translates the task manager's scan profiles, task states and times into the values that a user
 * interface gets, and scan types back into profile names. Types and names share one table in both
 * directions, and the first matching row wins, so the order of the rows is part of the behaviour.
 * An unlisted type or name throws, while an unlisted state becomes kUnknown.
 */
#include "scan_task_types.h"

#include <algorithm>
#include <utility>

#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/task_names.h"
#include "qon/exception.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using namespace tessel;

struct KindOfScan {
  std::u16string_view name;
  ScanTaskType type;
};
constexpr KindOfScan kKinds[] = {
    {profile::kFullScan, ScanTaskType::kMyComputer},
    {profile::kStartupScan, ScanTaskType::kStartup},
    {profile::kCriticalAreasScan, ScanTaskType::kCriticalAreas},
    {profile::kObjectsScan, ScanTaskType::kObjects},
    {profile::kVulnerabilityScan, ScanTaskType::kVulnerabilities},
    {profile::kRootkitScan, ScanTaskType::kRootkits},
    {profile::kActiveDisinfection, ScanTaskType::kActiveDisinfect},
    {profile::kIdleScan, ScanTaskType::kIdleScan},
    {profile::kInventoryScan, ScanTaskType::kInventory},
    {profile::kSystemMemoryScan, ScanTaskType::kSystemMemory},
    // Behind the scan that it counts as, whose name the type has.
    {profile::kQuickScan, ScanTaskType::kStartup},
};

template <class Matches>
const KindOfScan& FindKind(const Matches& matches) {
  // The search runs from the top, so the type kStartup stops at the row of kStartupScan and never
  // gets the name kQuickScan, though both names lead to kStartup.
  const auto found = std::ranges::find_if(kKinds, matches);
  if (found != std::end(kKinds)) return *found;
  throw qon::ResultCodeException("logic\\scan_task_state_provider", 58, qon::eInvalidArgument,
                                 u"Scan task type is not supported");
}

}  // namespace

std::string ConvertTaskType(ScanTaskType type) {
  return qon::ToUtf8(FindKind([=](const KindOfScan& kind) { return kind.type == type; }).name);
}

ScanTaskType ConvertTaskName(std::u16string_view profileName) {
  const std::u16string_view objectsScan = profile::kObjectsScan;
  // Containing the name is enough here: Scan_Objects1234 and My Scan_Objects are both kObjects.
  // Other names must equal a row exactly, case included.
  if (profileName.find(objectsScan) != profileName.npos) return ScanTaskType::kObjects;
  return FindKind([=](const KindOfScan& kind) { return kind.name == profileName; }).type;
}

ScanTaskStateValue ConvertTaskState(std::uint32_t state) {
  switch (state) {
    case kTaskStarting:
      return ScanTaskStateValue::kStarting;
    case kTaskRunning:
    case kTaskRunningFaulty:
      return ScanTaskStateValue::kRunning;
    case kTaskPausing:
      return ScanTaskStateValue::kPausing;
    case kTaskPaused:
      return ScanTaskStateValue::kPaused;
    case kTaskResuming:
      return ScanTaskStateValue::kResuming;
    case kTaskStopping:
      return ScanTaskStateValue::kStopping;
    case kTaskStopped:
    case kTaskCompleted:
    case kTaskDisabled:
      return ScanTaskStateValue::kFinished;
    case kTaskFailed:
      return ScanTaskStateValue::kFailed;
    default:
      return ScanTaskStateValue::kUnknown;
  }
}

std::optional<std::uint64_t> ConvertTaskTime(std::uint32_t seconds) {
  // Checked first, since the marker 0xFFFFFFFF would otherwise become a date. 0 is a real time and
  // gives 116444736000000000.
  if (seconds == kNoTime) return std::nullopt;
  return ToFileTime(seconds, 0);
}

}  // namespace bl
