#include "flagged_tasks.h"

#include "qon/tessel_result.h"
#include "qon/utf.h"

namespace bl {

qon::result_t FlaggedTasks::ReadAll(tessel::ITaskManager& tasks) const {
  tessel::cProfileTree product;
  const qon::result_t result = tasks.GetProfileInfo(tessel::profile::kProduct, product,
                                                    tessel::ITaskManager::kWithoutSettings);
  if (qon::QON_SUCCEEDED(result)) AddTree(product);
  return result;
}

void FlaggedTasks::AddTree(const tessel::cProfileTree& profile) const {
  if (IsHeldBack(profile.m_cfg.schedule)) HoldBack(qon::ToUtf8(profile.name));
  for (const tessel::cProfileTree& child : profile.children) AddTree(child);
}

qon::result_t FlaggedTasks::Read(tessel::ITaskManager& tasks, const std::string& task) const {
  tessel::cTaskSchedule schedule;
  const qon::result_t result = ts_qon::TesselErrorToQonResult(tasks.GetProfileInfo(task, schedule));
  if (result == qon::eNotFound) return qon::sFalse;  // removed since
  if (!qon::QON_SUCCEEDED(result)) return result;
  if (IsHeldBack(schedule)) {
    HoldBack(task);
  } else {
    m_manager->Unsuppress(m_mode, task);
  }
  return qon::sOk;
}

void FlaggedTasks::HoldBack(const std::string& task) const {
  m_manager->Suppress(m_mode, task, qon::eCancelled);
}

}  // namespace bl
