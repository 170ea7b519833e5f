/*
 * Tallies clean objects per task id under a lock. The object that finds the tally empty arms a
 * delayed flush, which takes the counters away and publishes one figure for each on-access or
 * on-demand task.
 */
#include "reporting/intake/clean_objects.h"

#include <algorithm>

#include "platform/tessel/task_names.h"
#include "qon/sync.h"
#include "reporting/model/records/protection_statistics.h"

namespace bl::reporting {

void CleanObjects::CountOkObject(const tessel::TesselStruct161600& object) {
  bool isFirst = false;
  {
    std::scoped_lock lock(m_lock);
    isFirst = m_counters.empty();
    auto counter = std::find_if(m_counters.begin(), m_counters.end(),
                                [&](const auto& c) { return c.task.taskId == object.m_nTaskId; });
    // A new entry starts at zero, so the increment below counts its first object too.
    if (counter == m_counters.end()) counter = m_counters.insert(counter, {TaskOf(object)});
    ++counter->count;
  }
  // Later objects find a counter and leave the running delay alone.
  if (isFirst) m_delayedFlush.Start(1000);
}

// The counters are taken out first: publishing calls others, and scans must not wait for them.
void CleanObjects::FlushOkObjectCounters() {
  auto counters = qon::TakeUnder(m_lock, m_counters);
  for (const auto& [task, count] : counters) {
    if (task.taskType == tessel::task_type::kOas) {
      m_road.PublishStatistics(task, OnAccessScanStatistics{.scanned = count});
    } else if (task.taskType == tessel::task_type::kOds) {
      m_road.PublishStatistics(task, OnDemandScanStatistics{.scanned = count});
    }
  }
}

}  // namespace bl::reporting
