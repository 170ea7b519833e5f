// Holds back, in one mode, the scheduled runs of all tasks whose schedule carries a flag.
#pragma once

#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"

namespace bl {

class FlaggedTasks {
 public:
  FlaggedTasks(qon::objptr_t<IResourceSavingTaskManager> manager, const char* mode,
               tessel::TaskScheduleFlags flag)
      : m_manager(std::move(manager)), m_mode(mode), m_flag(flag) {}

  // These look at the schedules that are stored. What the task manager refuses changes nothing.
  // All of the product, as its start finds them: none is held back yet.
  qon::result_t ReadAll(tessel::ITaskManager& tasks) const;
  qon::result_t Read(tessel::ITaskManager& tasks, const std::string& task) const;

 private:
  void AddTree(const tessel::cProfileTree& profile) const;
  bool IsHeldBack(const tessel::cTaskSchedule& schedule) const { return schedule.flags & m_flag; }
  void HoldBack(const std::string& task) const;

  const qon::objptr_t<IResourceSavingTaskManager> m_manager;
  const char* const m_mode;
  const tessel::TaskScheduleFlags m_flag;
};

}  // namespace bl
