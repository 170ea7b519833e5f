// Counts clean objects, which are the bulk of every scan, and publishes their number once a second.
#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "reporting/intake/report_road.h"
#include "wud_platform/bl/delayed_call.h"

namespace bl::reporting {

class CleanObjects {
 public:
  explicit CleanObjects(const ReportRoad& road)
      : m_road(road), m_delayedFlush(road.Locator(), [this] { FlushOkObjectCounters(); }) {}

  void CountOkObject(const tessel::TesselStruct161600& object);
  void FlushOkObjectCounters();
  // Drops what was not published yet.
  void Stop() { m_delayedFlush.Stop(); }

 private:
  struct OkObjectCounter {
    ReportTaskInfo task;
    std::uint32_t count = 0;
  };

  const ReportRoad& m_road;
  std::mutex m_lock;  // guards the next
  std::vector<OkObjectCounter> m_counters;
  DelayedCall m_delayedFlush;  // ends first
};

}  // namespace bl::reporting
