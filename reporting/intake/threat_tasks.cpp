/*
 * Keeps a list of tasks by number, in memory and, if there is a storage, in a persistent struct.
 * The constructor loads it, Remember changes it and then has Keep write it, and Find reads memory
 * alone.
 */
#include "reporting/intake/threat_tasks.h"

#include <algorithm>

#include "qon/sync.h"
#include "wud_platform/bl/bl_core.h"

namespace bl::reporting {

QON_RECORD(ThreatTask)
QON_RECORD(ThreatTaskList)

namespace {

qon::objptr_t<IPersistentStruct> OpenKeptTasks(LogicEnvironment& environment) {
  const auto storage = environment.Core()->QueryService<IPersistentStorage>();
  return storage ? storage->OpenStruct("Reports", "ThreatTasks", ThreatTaskList()) : nullptr;
}

}  // namespace

ThreatTasks::ThreatTasks(LogicEnvironment& environment) : m_kept(OpenKeptTasks(environment)) {
  if (m_kept) m_list = GetPersistentStruct<ThreatTaskList>(m_kept);
}

void ThreatTasks::Remember(const ReportTaskInfo& task) {
  constexpr std::size_t kMostTasks = 200;
  {
    std::scoped_lock lock(m_lock);
    auto& tasks = m_list.tasks;
    // A number occurs once. The same name and type change nothing and cost no write; others
    // replace the entry and move it to the end. With 200 tasks kept, a new number drops the first
    // one.
    const auto known = std::ranges::find(tasks, task.taskId, &ThreatTask::id);
    if (known != tasks.end()) {
      if (known->name == task.taskName && known->type == task.taskType) return;
      tasks.erase(known);
    }
    tasks.push_back({task.taskId, task.taskName, task.taskType});
    if (tasks.size() > kMostTasks) tasks.erase(tasks.begin());
  }
  Keep();
}

// In the storage's lock, so that the newest list is written last.
void ThreatTasks::Keep() const {
  if (!m_kept) return;
  // The storage's lock is taken before m_lock, so Remember must release m_lock before it calls
  // this.
  PersistentLockGuard order(*m_kept);
  const auto list = qon::CopyUnder(m_lock, m_list);
  m_kept->Set(list);
}

std::optional<ReportTaskInfo> ThreatTasks::Find(std::uint32_t id) const {
  std::scoped_lock lock(m_lock);
  const auto found = std::ranges::find(m_list.tasks, id, &ThreatTask::id);
  if (found == m_list.tasks.end()) return std::nullopt;
  return ReportTaskInfo{found->name, found->type, id};
}

}  // namespace bl::reporting
