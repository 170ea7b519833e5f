// The balloon that tells the user what a scan has found.
#pragma once

#include "platform/tessel/records/statistics.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/scan_task_state.h"

namespace bl {

struct ScanFinishedBalloon {
  static constexpr const char* kToastTag = "OdsScanFinished";

  enNotification id = eNtfNone;
  ScanFinishedBalloonData data;
  BalloonOptions options;

  std::uint32_t Class() const { return id >> 16; }
};

ScanFinishedBalloon MakeScanFinishedBalloon(const tessel::cODSStatistics& statistics,
                                            const ScanTaskState& scan, bool isScheduled);

}  // namespace bl
