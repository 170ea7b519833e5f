#include "protection_start_controller.h"

#include "platform/tessel/task_manager.h"
#include "qon/datetime.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using tessel::profile::kProtection;

constexpr std::uint32_t kLongestWait = 10 * qon::in_milliseconds::kMinute;

bool IsProtection(const tessel::cProfileBase& task) { return task.name == kProtection; }

bool IsSettled(std::uint32_t state) {
  return state == tessel::kTaskDisabled || state == tessel::kTaskFailed ||
         state == tessel::kTaskRunning || state == tessel::kTaskRunningFaulty;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<ProtectionStartController>(0x4E38775D);

ProtectionStartController::ProtectionStartController(LogicEnvironment& environment)
    : Logic(environment, "ProtectionStartController"),
      m_longestWait(GetServiceLocator(),
                    MakeTrackedHandler(&ProtectionStartController::StopWaiting)) {
  Connect(Signals().OnObjectInitDone, &ProtectionStartController::Initialize);
  Connect(Signals().OnStartup, &ProtectionStartController::OnStartup);
  Connect(Signals().OnTaskPreprocessed, &ProtectionStartController::OnTaskPreprocessed);
  Connect(Signals().OnTaskStateChanged, &ProtectionStartController::OnTaskStateChanged);
}

result_t ProtectionStartController::GetCompletedStage(std::uint32_t& stage) {
  std::scoped_lock lock(Lock());
  stage = m_completedStage;
  return qon::sOk;
}

result_t ProtectionStartController::Initialize() {
  // Without an answer there is nothing to wait for.
  tessel::cProfileTree protection;
  Environment().GetTM().GetProfileInfo(kProtection, protection,
                                       tessel::ITaskManager::kWithoutSettings);
  QON_TRACE(Tracer(), 700) << "Initialization of protection start controller";
  {
    std::scoped_lock lock(Lock());
    for (const tessel::cProfileTree& task : protection.children) TakeUnderControl(task);
    if (!IsStageWaiting(FirstStage)) {
      QON_TRACE(Tracer(), 700) << "There's no need to wait first stage protection profiles";
    }
    CompleteSettledStages();
  }
  Announce();
  return qon::sOk;
}

// Not before: the first steps may take the user days.
void ProtectionStartController::OnStartup(bool) { m_longestWait.Start(kLongestWait); }

void ProtectionStartController::StopWaiting() {
  {
    std::scoped_lock lock(Lock());
    if (m_completedStage == LastStage) return;
    for (const auto& [name, isProcessed] : m_tasks[m_completedStage]) {
      if (isProcessed) continue;
      QON_TRACE(Tracer(), 300) << "Task " << name << " has not reported for ten minutes, stage "
                               << m_completedStage + 1 << " is complete without it";
    }
    m_isAborted = true;
    CompleteSettledStages();
  }
  Announce();
}

void ProtectionStartController::OnTaskStateChanged(const tessel::cProfileBase& task) {
  {
    std::scoped_lock lock(Lock());
    if (m_completedStage == LastStage || !IsSettled(task.state)) return;
    if (IsProtection(task)) {
      if (task.state != tessel::kTaskDisabled && task.state != tessel::kTaskFailed) return;
      QON_TRACE(Tracer(), 700) << "Protection is failed or disabled";
      m_isAborted = true;
    } else {
      if (!IsUnderControl(task.name)) return;
      QON_TRACE(Tracer(), 700) << "Task " << task.name << " is in state: " << std::showbase
                               << std::hex << task.state;
      MarkProcessed(task.name);
    }
    CompleteSettledStages();
  }
  Announce();
}

void ProtectionStartController::OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef,
                                                   result_t result) {
  if (qon::QON_SUCCEEDED(result)) return;
  {
    std::scoped_lock lock(Lock());
    if (m_completedStage == LastStage) return;
    if (IsProtection(task)) {
      m_isAborted = true;
    } else {
      if (!IsUnderControl(task.name)) return;
      QON_TRACE(Tracer(), 700) << "Task " << task.name
                               << " is disabled due to preprocess, result: " << qon::Hex(result);
      MarkProcessed(task.name);
    }
    CompleteSettledStages();
  }
  Announce();
}

void ProtectionStartController::TakeUnderControl(const tessel::cProfileTree& task) {
  if (!task.m_cfg.enabled || task.state != tessel::kTaskAwaitsStart) return;
  QON_TRACE(Tracer(), 700) << "Starting task " << task.name << " is under control";
  const std::uint32_t stage = task.m_cfg.secondStage ? LastStage : FirstStage;
  m_tasks[stage - 1][task.name] = false;
}

bool ProtectionStartController::IsUnderControl(const std::u16string& name) const {
  return m_tasks[0].contains(name) || m_tasks[1].contains(name);
}

// Only the stage that is being waited for: what a task of the second one does earlier may still be
// undone when its stage begins.
void ProtectionStartController::MarkProcessed(const std::u16string& name) {
  Tasks& tasks = m_tasks[m_completedStage];
  const auto found = tasks.find(name);
  if (found == tasks.end()) return;
  QON_TRACE(Tracer(), 700) << "Starting of task " << name << " was processed in stage "
                           << m_completedStage + 1;
  found->second = true;
}

bool ProtectionStartController::IsStageWaiting(std::uint32_t stage) const {
  const Tasks& tasks = m_tasks[stage - 1];
  return !m_isAborted &&
         std::any_of(tasks.begin(), tasks.end(), [](const auto& task) { return !task.second; });
}

void ProtectionStartController::CompleteStage(std::uint32_t stage) {
  QON_TRACE(Tracer(), 700) << "Stage " << stage << " complete";
  m_completedStage = stage;
  m_announcements.Add(stage);
}

void ProtectionStartController::CompleteSettledStages() {
  while (m_completedStage != LastStage && !IsStageWaiting(m_completedStage + 1)) {
    CompleteStage(m_completedStage + 1);
  }
}

// Without the lock: who hears of a stage may wait for others, who may report tasks.
void ProtectionStartController::Announce() {
  m_announcements.DeliverAll([this](std::uint32_t stage) {
    NotifySinks(&IProtectionStageEvents::OnStageComplete, stage);
  });
}

}  // namespace bl
