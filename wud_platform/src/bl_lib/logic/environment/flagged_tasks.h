// Holds back, in one mode, the scheduled runs of all tasks whose schedule carries a flag.
#pragma once

#include "platform/tessel/records/profile.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"

namespace bl {

class FlaggedTasks {
 public:
  // Without a task manager nothing is held back.
  FlaggedTasks(qon::objptr_t<IResourceSavingTaskManager> manager, const char* mode,
               tessel::TaskScheduleFlags flag)
      : m_manager(std::move(manager)), m_mode(mode), m_flag(flag) {}

  // A profile and all below it, as the start of the product finds them: none is held back yet.
  void AddTree(const tessel::cProfileTree& profile) const;
  void Update(const std::string& task, const tessel::cTaskSchedule& schedule) const;

 private:
  bool IsHeldBack(const tessel::cTaskSchedule& schedule) const { return schedule.flags & m_flag; }
  void HoldBack(const std::string& task) const;

  const qon::objptr_t<IResourceSavingTaskManager> m_manager;
  const char* const m_mode;
  const tessel::TaskScheduleFlags m_flag;
};

}  // namespace bl
