#include "flagged_tasks.h"

#include "qon/utf.h"

namespace bl {

void FlaggedTasks::AddTree(const tessel::cProfileTree& profile) const {
  if (!m_manager) return;
  if (IsHeldBack(profile.m_cfg.schedule)) HoldBack(qon::ToUtf8(profile.name));
  for (const tessel::cProfileTree& child : profile.children) AddTree(child);
}

void FlaggedTasks::Update(const std::string& task, const tessel::cTaskSchedule& schedule) const {
  if (!m_manager) return;
  if (IsHeldBack(schedule)) {
    HoldBack(task);
  } else {
    m_manager->Unsuppress(m_mode, task);
  }
}

void FlaggedTasks::HoldBack(const std::string& task) const {
  m_manager->Suppress(m_mode, task, qon::eCancelled);
}

}  // namespace bl
