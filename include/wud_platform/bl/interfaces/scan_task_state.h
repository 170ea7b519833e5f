// What the user interfaces show of scans, while they run and afterwards.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qon/record.h"
#include "wud_platform/bl/events_subscription.h"
#include "wud_platform/bl/interfaces/scan_task_custom_objects.h"

namespace bl {

enum class ScanTaskType : std::uint32_t {
  kMyComputer = 0,
  kStartup = 1,  // the quick scan, too
  kCriticalAreas = 2,
  kObjects = 3,
  kVulnerabilities = 4,
  kRootkits = 5,
  kActiveDisinfect = 6,
  kIdleScan = 7,
  kInventory = 8,
  kSystemMemory = 9,
};

// Active before kFinished.
enum class ScanTaskStateValue : std::uint32_t {
  kStarting = 0,
  kRunning = 1,
  kPausing = 2,
  kPaused = 3,
  kResuming = 4,
  kStopping = 5,
  kFinished = 6,
  kFailed = 7,
  kUnknown = 8,
};

struct ScanTaskThreatCounters {
  static constexpr qon::SerialId serid = 0x1C992DD2;
  std::uint32_t threatsDetected = 0;
  std::uint32_t threatsNotDisinfected = 0;
  std::uint32_t threatsDisinfected = 0;
  std::uint32_t threatsDeleted = 0;
  std::uint32_t threatsQuarantined = 0;
  std::uint32_t threatsTreated = 0;
  std::uint32_t scanned = 0;
  std::uint32_t maxThreatLevel = 0;
  QON_FIELDS(ScanTaskThreatCounters, threatsDetected, threatsNotDisinfected, threatsDisinfected,
             threatsDeleted, threatsQuarantined, threatsTreated, scanned, maxThreatLevel)
};

// Times are file times.
struct ScanTaskState {
  std::uint32_t taskId = 0xFFFFFFFF;  // while it runs
  ScanTaskType type = ScanTaskType::kMyComputer;
  ScanTaskStateValue state = ScanTaskStateValue::kUnknown;
  std::string profileName;
  ScanTaskThreatCounters counters;
  std::optional<std::uint64_t> startTime;
  std::optional<std::uint64_t> stateTwoSince;  // until it is resumed
  std::optional<std::uint64_t> finishTime;
  std::optional<std::uint32_t> currentObjectNumber;
  std::optional<std::u16string> currentObjectName;
  std::optional<qon::result_t> lastStopReason;
  std::vector<CustomScanObject> customScanObjects;  // of kObjects
};

// Goes with the balloon at the end of a scan.
struct ScanFinishedBalloonData {
  static constexpr qon::SerialId serid = 0x1C992DD1;
  ScanTaskThreatCounters counters;
  ScanTaskType taskType = ScanTaskType::kMyComputer;
  std::uint32_t threatsNeutralized = 0;  // 1 when at least one was
  std::optional<std::u16string> objectName;
  std::vector<CustomScanObject> customScanObjects;
  QON_FIELDS(ScanFinishedBalloonData, counters, taskType, threatsNeutralized, objectName,
             customScanObjects)
};

// By the id of a task, or by its type: the last one. A type that has never run has an empty state.
struct IScanTaskStateProvider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x0344E3A9;
  virtual qon::result_t GetScanTaskThreatCountersById(std::uint32_t taskId,
                                                      ScanTaskThreatCounters& counters) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetScanTaskThreatCountersByType(ScanTaskType type,
                                                        ScanTaskThreatCounters& counters) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetScanTaskStateById(std::uint32_t taskId, ScanTaskState& state) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetScanTaskStateByType(ScanTaskType type, ScanTaskState& state) {
    return qon::eNotImplemented;
  }
  // Adds to the list.
  virtual qon::result_t GetActiveScanTaskStates(std::vector<ScanTaskState>& states) {
    return qon::eNotImplemented;
  }
};

struct IScanTaskStateEvents : qon::IEvents {
  virtual qon::result_t OnScanTaskStateChanged(ScanTaskType type, const ScanTaskState& state) {
    return qon::eNotImplemented;
  }
};
struct IScanTaskStateEventsSubscription : IEventsSubscription<IScanTaskStateEvents> {
  static constexpr qon::InterfaceId iid = 0x21EBB4C6;
};

}  // namespace bl
