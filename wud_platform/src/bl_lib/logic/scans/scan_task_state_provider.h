// Tells the user interfaces what the scans are doing and what they have found, and the user how
// those that the product follows have ended. It keeps a record of each task that it has heard of or
// was asked about.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <unordered_map>

#include "custom_scan_objects.h"
#include "platform/product/threats.h"
#include "platform/tessel/records/statistics.h"
#include "scan_task_counters.h"
#include "wud_platform/bl/interfaces/balloon_queue.h"
#include "wud_platform/bl/interfaces/scan_task_state.h"
#include "wud_platform/bl/interfaces/scan_task_state_provider_setup.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class ScanTaskStateProvider final
    : public PipelinedLogic<IScanTaskStateProvider, IScanTaskCustomObjects,
                            EventsSubscriptionImpl<IScanTaskStateEventsSubscription>,
                            IScanTaskStateProviderSetup, product::IThreatsEvents> {
 public:
  ScanTaskStateProvider(LogicEnvironment& environment,
                        const qon::objptr_t<reporting::IReportsWriter>& reports,
                        qon::objptr_t<IBalloonQueue> balloons);
  result_t FinalConstruct() override;

  result_t GetScanTaskThreatCountersById(std::uint32_t taskId,
                                         ScanTaskThreatCounters& counters) override;
  result_t GetScanTaskThreatCountersByType(ScanTaskType type,
                                           ScanTaskThreatCounters& counters) override;
  result_t GetScanTaskStateById(std::uint32_t taskId, ScanTaskState& state) override;
  result_t GetScanTaskStateByType(ScanTaskType type, ScanTaskState& state) override;
  result_t GetActiveScanTaskStates(std::vector<ScanTaskState>& states) override;

  result_t GetCustomScanObjects(std::uint32_t taskId,
                                std::vector<CustomScanObject>& objects) override;

  result_t AddScanTaskProfileName(const std::string& name) override;
  result_t SuppressBalloonClass(std::uint32_t balloonClass) override;

  result_t OnThreatsChanged(const std::vector<product::ThreatChange>& changes) override;

 private:
  using Profile = const tessel::cProfileBase&;

  void OnPrepareTask(Profile task, qon::RecordRef parameters, result_t result);
  void OnTaskStateChanged(Profile task);

  bool IsScanTask(const std::u16string& name) const;
  bool IsKnown(std::uint32_t taskId) const;
  // What the task manager says of a task, with its statistics and the settings that it runs with.
  tessel::cProfileBase GetTaskInfo(std::uint32_t taskId) const;

  ScanTaskState BuildScanTaskState(Profile task, Profile info) const;
  void RecallTask(Profile info);
  void CatchUp(std::uint32_t taskId);
  void StartTask(Profile task);
  // Answers the state that the scan was in.
  ScanTaskStateValue ChangeState(Profile task);
  void UpdateTask(Profile task, bool isFollowed);
  // What was found out for somebody who asked may come when the end of the scan has told more.
  enum Refresh { kAlways, kWhileActive };
  void FillStatisticsFromThreatsInfoProvider(Profile info, Refresh refresh);
  void NotifyStateChanged(std::uint32_t taskId);

  void ShowScanFinishedBalloon(const tessel::cODSStatistics& statistics, const ScanTaskState& scan,
                               bool isScheduled);
  std::vector<CustomScanObject> FindCustomObjects(Profile info);
  void RaiseThreatLevel(std::uint32_t taskId, std::uint32_t level);

  const qon::objptr_t<IBalloonQueue> m_balloons;
  const ScanTaskCounters m_counters;
  CustomScanObjects m_customObjects;

  mutable std::mutex m_dataLock;                              // guards the following
  std::unordered_map<std::uint32_t, ScanTaskState> m_states;  // by task id
  std::vector<std::u16string> m_followedNames;                // or parts of them
  std::set<std::uint32_t> m_suppressedBalloons;               // classes
  std::map<ScanTaskType, bool> m_isScheduled;                 // the last start
};

}  // namespace bl
