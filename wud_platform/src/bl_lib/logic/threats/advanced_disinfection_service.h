// Runs an advanced disinfection when the anti-malware component asks for one: a scan of the threat
// and of everything that starts with the machine, and a restart. One that can't be started, fails
// or is stopped is forgotten; after one that was completed there is none until the machine
// restarts.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>

#include "platform/qon/accounts.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/outside_calls.h"

namespace bl {

class AdvancedDisinfectionService final
    : public Logic<IAdvancedDisinfectionService, qon::ISessionEvents> {
 public:
  explicit AdvancedDisinfectionService(LogicEnvironment& environment);

  result_t StartAdvancedDisinfectionAsync(qon::RecordRef request) override;
  result_t StartActiveDisinfectTask(bool waitForStart, std::uint32_t& taskId) override;

  result_t OnSessionChange(qon::SessionChange) override;

 private:
  using Request = tessel::cAskObjectAction;

  result_t OnLegacyAskAction(std::uint32_t actionId, qon::RecordRef request);
  void OnStop();
  void OnTaskStateChanged(const tessel::cProfileBase& task);
  void OnTaskCannotRun(const tessel::cProfileBase& task);

  void RunAdvancedDisinfection(const Request& request);
  // Nothing when there is one already. A failure makes room for the next.
  std::optional<result_t> StartOnce(const std::function<result_t()>& start);
  result_t StartRequested(const Request& request, std::uint32_t& taskId);
  bool ConfigureActiveDisinfectTask(const Request& request) const;
  void AddScanObjects(const Request& request, tessel::cObjectsScanSettings& settings) const;
  void StopAskingScan(tessel::ITaskManager& tasks, std::uint32_t taskId);
  bool IsAdmitted(tessel::ITaskManager& tasks) const;
  result_t CreateAndStartTask(bool waitForStart, std::uint32_t& taskId);
  bool AskOsRestart(tessel::ITaskManager& tasks, std::uint32_t taskId) const;
  bool IsSomebodyElseAtConsole(std::uint32_t session) const;
  void OpenTaskWindow(std::uint32_t taskId, std::int64_t processId);

  bool IsDone() const;
  void Forget();

  OutsideCalls m_windows;                // the user interface may take its time
  OutsideCalls m_scans;                  // so may a scan that is to stop
  std::atomic<bool> m_isStarted{false};  // from the moment on when it is about to start

  // Wakes whoever waits for the user's answer, whose question may outlive the component.
  struct News {
    void Tell() {
      ++count;
      count.notify_all();
    }
    std::atomic<std::uint32_t> count{0};
  };
  const std::shared_ptr<News> m_news = std::make_shared<News>();
};

}  // namespace bl
