// Runs an advanced disinfection when the anti-malware component asks for one: a scan of the threat
// and of everything that starts with the machine, and a restart. There is one in a run of the
// product.
#pragma once

#include <mutex>

#include "platform/tessel/records/alerts.h"
#include "platform/tessel/task_manager.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AdvancedDisinfectionService final : public Logic<IAdvancedDisinfectionService> {
 public:
  explicit AdvancedDisinfectionService(LogicEnvironment& environment);

  result_t StartAdvancedDisinfectionAsync(qon::RecordRef request) override;
  result_t StartActiveDisinfectTask(bool waitForStart, std::uint32_t& taskId) override;

 private:
  using Request = tessel::cAskObjectAction;

  result_t OnLegacyAskAction(std::uint32_t actionId, qon::RecordRef request);
  void OnStop();

  void RunAdvancedDisinfection(const Request& request);
  // Nothing when there is none.
  std::optional<std::uint32_t> StartRequested(const Request& request);
  bool ConfigureActiveDisinfectTask(const Request& request) const;
  void AddScanObjects(const Request& request, tessel::cObjectsScanSettings& settings) const;
  void StopAskingScan(std::uint32_t taskId) const;
  bool IsAdmitted() const;
  result_t CreateAndStartTask(bool waitForStart, std::uint32_t& taskId);
  void OpenTaskWindow(std::uint32_t taskId, std::int64_t processId) const;

  bool IsStarted();
  void SetStarted(bool isStarted);

  // Held while a disinfection starts: whoever comes second finds it.
  std::recursive_mutex m_startLock;
  bool m_isStarted = false;  // guarded by the component's lock
};

}  // namespace bl
