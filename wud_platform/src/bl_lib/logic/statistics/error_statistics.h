// Tells of what goes wrong in the product: states that the user is warned of, tasks that fail,
// errors of the updater and of secure banking, crashes. Each comes with the age of the databases.
#pragma once

#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "platform/tessel/records/profile.h"
#include "qon/datetime.h"
#include "statistics_sender.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/report_events.h"
#include "wud_platform/bl/interfaces/update_state.h"
#include "wud_platform/bl/logic_accessories.h"

namespace bl {

class ErrorStatistics {
 public:
  // The environment and the tracer live as long as their owner, which is the owner of this.
  ErrorStatistics(LogicEnvironment& environment, qon::ITracer* tracer,
                  std::shared_ptr<const StatisticsSender> sender,
                  const qon::objptr_t<IPersistentStorage>& storage,
                  qon::objptr_t<IUpdateState> updateState);

  // Sends the states that have come since the last time.
  void ProcessProductStates();
  void OnProfileStateChanged(const tessel::cProfileBase& task);
  void OnUpdaterEvent(const reporting::UpdaterReportEvent& event, bool areCodesSent);
  qon::result_t SendOrvikError(std::uint32_t code, std::uint32_t detail);
  // "False" for a crash that may come from databases that are out of date.
  qon::result_t OnNewDump(const std::u16string& process, const std::u16string& module,
                          bool isKernelDump, qon::datetime_t time);

 private:
  bool FilterProductState(const std::string& name) const;
  void HandleUpdaterErrorCode(const reporting::UpdaterReportEvent& event);
  void StoreInstalledUpdateDate();

  // 1 when it was sent.
  qon::result_t CompleteAndSendErrorInfo(nyq::ErrorInfo error) const;
  qon::result_t TraceEventSendResult(qon::result_t result) const;
  qon::datetime_t GetLastUpdateTime() const;

  const LogicAccessories m_accessories;
  qon::ITracer* const m_tracer;
  const std::shared_ptr<const StatisticsSender> m_sender;
  const qon::objptr_t<IUpdateState> m_updateState;
  const StoredValue<std::u16string> m_installedUpdateDate;

  mutable std::mutex m_lock;  // guards the members below
  std::vector<std::string> m_lastProductStates;
  std::set<std::u16string> m_runningTasks;      // all that ever ran
  std::u16string m_pendingInstalledUpdateDate;  // of databases that are not in use yet
  std::u16string m_serverUpdateDate;
};

}  // namespace bl
