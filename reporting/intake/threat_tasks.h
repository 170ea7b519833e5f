// Remembers the tasks that have found threats. A threat may be treated when the host has forgotten
// its task: after the task's next run, or after a restart of the machine, when another task may
// have the number.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/logic_environment.h"

namespace bl::reporting {

struct ThreatTask {
  static constexpr qon::SerialId serid = 0x5C1E7A43;
  std::uint32_t id = 0;
  std::u16string name;
  std::u16string type;
  QON_FIELDS(ThreatTask, id, name, type)
};
struct ThreatTaskList {
  static constexpr qon::SerialId serid = 0x91D40B6E;
  std::vector<ThreatTask> tasks;  // the oldest first
  QON_FIELDS(ThreatTaskList, tasks)
};

class ThreatTasks {
 public:
  explicit ThreatTasks(LogicEnvironment& environment);

  void Remember(const ReportTaskInfo& task);
  std::optional<ReportTaskInfo> Find(std::uint32_t id) const;

 private:
  void Keep() const;

  // Null without a storage: they are forgotten at the end of the run then.
  const qon::objptr_t<IPersistentStruct> m_kept;
  mutable std::mutex m_lock;  // guards the next
  ThreatTaskList m_list;
};

}  // namespace bl::reporting
