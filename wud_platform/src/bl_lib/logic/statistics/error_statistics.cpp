#include "error_statistics.h"

#include <algorithm>

#include "platform/tessel/task_manager.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/interfaces/product_states.h"

namespace bl {
namespace {

using qon::QON_SUCCEEDED;
using qon::result_t;
using reporting::UpdaterReportKind;

constexpr const char* kSource = "statistics_logic";

enum ErrorType : std::uint32_t {
  kProductState = 1,
  kTaskFailure = 4,
  kUpdaterError = 5,
  kSecureBankingError = 6,
};

// The updater tells the low half of a code.
constexpr std::uint32_t kUpdaterErrors[] = {0x85DC0006, 0x05DC000B, 0x05DC000C, 0x85DC000E,
                                            0x85DC0011, 0x85DC0015, 0x85DC0016, 0x85DC001C,
                                            0x85DC001D, 0x85DC001E, 0x85DC0026, 0x05DC0027};
constexpr std::uint32_t kErrorWithText = 0x0C;

// Quarantined objects are scanned again by a task that has no name of its own.
std::u16string GetTaskName(const tessel::cProfileBase& task) {
  constexpr std::uint32_t kQuarantineScan = 5;
  return task.flags == kQuarantineScan && task.type == u"qs" ? u"Scan_Quarantine" : task.name;
}

}  // namespace

ErrorStatistics::ErrorStatistics(LogicEnvironment& environment, qon::ITracer* tracer,
                                 std::shared_ptr<const StatisticsSender> sender,
                                 const qon::objptr_t<IPersistentStorage>& storage,
                                 qon::objptr_t<IUpdateState> updateState)
    : m_accessories(environment),
      m_tracer(tracer),
      m_sender(std::move(sender)),
      m_updateState(std::move(updateState)),
      m_installedUpdateDate(storage, "Statistics", "InstalledUpdateDate") {}

void ErrorStatistics::ProcessProductStates() {
  qon::objptr_t<IProductStatesReader> productState;
  result_t result = qon::GetInterface(m_accessories.GetServiceLocator(), productState);
  if (!qon::TraceFailedCheck(
          m_tracer, kSource, 1848,
          "QON_SUCCEEDED(qon::GetInterface(GetServiceLocator(), productState.Ref()))",
          QON_SUCCEEDED(result))) {
    return;
  }
  std::vector<std::string> states;
  result = productState->GetItems(states);
  if (!qon::TraceFailedCheck(m_tracer, kSource, 1853,
                             "QON_SUCCEEDED(productState->GetStatesSet(states))",
                             QON_SUCCEEDED(result))) {
    return;
  }
  std::vector<std::string> newStates;
  {
    std::scoped_lock lock(m_lock);
    std::ranges::copy_if(states, std::back_inserter(newStates), [&](const std::string& name) {
      return std::ranges::find(m_lastProductStates, name) == m_lastProductStates.end();
    });
    m_lastProductStates = std::move(states);
  }
  for (const std::string& name : newStates) {
    QON_TRACE(m_tracer, 500) << "ProcessProductStates: new state: " << name;
    if (FilterProductState(name)) {
      CompleteAndSendErrorInfo({.error_type = kProductState, .error_info = qon::FromUtf8(name)});
    } else {
      QON_TRACE(m_tracer, 700) << "ProcessProductStates: state " << name << " is filtered out";
    }
  }
}

// Guards that are still starting, or that the user has switched off, are no trouble.
bool ErrorStatistics::FilterProductState(const std::string& name) const {
  using namespace state_item;
  if (name == kNotImportantTasksDisabled || name == kTasksMalfunction ||
      name == kAntiSpamNeedTraining) {
    return false;
  }
  if (name != kProtectionNotRunning && name != kTasksNotRunning) return true;
  tessel::cProfileBase protection;
  const result_t result = m_accessories.Environment().GetTM().GetProfileInfo(
      tessel::profile::kProtection, protection, tessel::ITaskManager::kWithoutSettings);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 700) << "FilterProductState: Can't get protection profile, "
                             << qon::Hex(result);
    return true;
  }
  QON_TRACE(m_tracer, 700) << "FilterProductState: protection state = "
                           << qon::Hex(protection.state);
  return protection.state != tessel::kTaskStarting && protection.state != tessel::kTaskDisabled;
}

void ErrorStatistics::OnProfileStateChanged(const tessel::cProfileBase& task) {
  QON_TRACE(m_tracer, 700) << "Profile State changed notification, profile = " << task.name
                           << ", state = " << qon::Hex(task.state);
  if (task.name == tessel::task_type::kSecureBanking) {
    if (task.state == tessel::kTaskFailed) SendOrvikError(0, 0);
    return;
  }
  const std::u16string name = GetTaskName(task);
  bool hasFailed = false;
  {
    std::scoped_lock lock(m_lock);
    if (task.state == tessel::kTaskRunning) m_runningTasks.insert(name);
    hasFailed = task.state == tessel::kTaskFailed && m_runningTasks.contains(name);
  }
  if (!hasFailed) return;
  CompleteAndSendErrorInfo(
      {.error_type = kTaskFailure, .error_detail = task.lastError, .error_info = name});
}

void ErrorStatistics::OnUpdaterEvent(const reporting::UpdaterReportEvent& event,
                                     bool areCodesSent) {
  if (event.kind == UpdaterReportKind::kFinished || event.kind == UpdaterReportKind::kResult) {
    if (areCodesSent) {
      HandleUpdaterErrorCode(event);
    } else {
      QON_TRACE(m_tracer, 700) << "Sending of the updater error codes is disabled";
    }
  }
  if (event.kind == UpdaterReportKind::kFinished) return StoreInstalledUpdateDate();
  std::scoped_lock lock(m_lock);
  if (event.kind == UpdaterReportKind::kInstalledBasesDate) {
    m_pendingInstalledUpdateDate = event.text;
  } else if (event.kind == UpdaterReportKind::kServerBasesDate) {
    m_serverUpdateDate = event.text;
    m_pendingInstalledUpdateDate.clear();
  }
}

void ErrorStatistics::StoreInstalledUpdateDate() {
  std::u16string date;
  {
    std::scoped_lock lock(m_lock);
    m_serverUpdateDate.clear();
    std::swap(date, m_pendingInstalledUpdateDate);
  }
  if (!date.empty()) m_installedUpdateDate.Set(date);
}

void ErrorStatistics::HandleUpdaterErrorCode(const reporting::UpdaterReportEvent& event) {
  const auto found = std::ranges::find(kUpdaterErrors, event.code,
                                       [](std::uint32_t code) { return code & 0xFFFF; });
  if (found == std::end(kUpdaterErrors)) {
    QON_TRACE(m_tracer, 300) << "Updater error code (" << event.code
                             << ") was not found in the set for sending";
    return;
  }
  const result_t result =
      CompleteAndSendErrorInfo({.error_type = kUpdaterError,
                                .error_system = *found,
                                .error_info = event.code == kErrorWithText ? event.text : u""});
  QON_TRACE(m_tracer, QON_SUCCEEDED(result) ? 700u : 300u)
      << "Updater error code (" << qon::Hex(*found)
      << ") for ErrorInfo was sent. Status: " << qon::Hex(result);
}

result_t ErrorStatistics::SendOrvikError(std::uint32_t code, std::uint32_t detail) {
  const result_t result = CompleteAndSendErrorInfo(
      {.error_type = kSecureBankingError, .error_system = code, .error_detail = detail});
  QON_TRACE(m_tracer, QON_SUCCEEDED(result) ? 700u : 300u)
      << "Orvik error code (" << code << ") and detail (" << detail
      << ") was sent. Status: " << qon::Hex(result);
  return ts_qon::TesselErrorToQonResult(result);
}

result_t ErrorStatistics::OnNewDump(const std::u16string& process, const std::u16string& module,
                                    bool isKernelDump, qon::datetime_t time) {
  const qon::datetime_t lastUpdate = GetLastUpdateTime();
  QON_TRACE(m_tracer, 700) << "New dump received in statistics:  process " << process << ", module "
                           << module << ", kernel dump " << isKernelDump << ", dump time " << time
                           << ", last update time " << lastUpdate;
  const auto age = static_cast<std::int64_t>(time.value - lastUpdate.value);
  if (age > qon::MakeTimeSpan(1, 0, 0, 0)) return qon::sFalse;

  const nyq::DumpInfo dump{
      .dump_type = isKernelDump ? 1u : 2u,
      .root_index_file_name = m_accessories.ExpandEnvironmentString(u"%UpdateRoot%"),
      .update_date_local = m_installedUpdateDate.Get(),
      .fault_process_name = process.substr(qon::filesystem::FindFolderPartEnd(process)),
      .fault_module_name = module,
      .last_update_time = lastUpdate,
      .dump_create_time = time};
  const result_t result = TraceEventSendResult(m_sender->SendProductDumpInfo(dump));
  if (QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 700) << "Info about dump was sent";
  } else {
    QON_TRACE(m_tracer, 300) << "Error was occurred while sending dump: " << qon::Hex(result);
  }
  return qon::sOk;
}

result_t ErrorStatistics::CompleteAndSendErrorInfo(nyq::ErrorInfo error) const {
  error.update_date_local = m_installedUpdateDate.Get();
  error.update_date_server = qon::CopyUnder(m_lock, m_serverUpdateDate);
  error.root_index_file_name = m_accessories.ExpandEnvironmentString(u"%UpdateRoot%");
  error.last_update_time = GetLastUpdateTime();
  QON_TRACE(m_tracer, 800) << "[error_type=" << error.error_type
                           << "];[error_system=" << error.error_system
                           << "];[error_detail=" << error.error_detail
                           << "];[error_info=" << error.error_info
                           << "];[root_index_file_name=" << error.root_index_file_name
                           << "];[update_date_local=" << error.update_date_local
                           << "];[update_date_server=" << error.update_date_server
                           << "];[last_update_time=" << error.last_update_time << "];";
  return TraceEventSendResult(m_sender->SendProductErrorInfo(error));
}

result_t ErrorStatistics::TraceEventSendResult(result_t result) const {
  if (QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 700) << "Event has been sent via NYQ transport";
    return 1;
  }
  if (result == qon::eNotSupported) {
    QON_TRACE(m_tracer, 700) << "Event can't be sent via NYQ transport";
  } else {
    QON_TRACE(m_tracer, 300) << "Failed to send event via NYQ transport: " << qon::Hex(result);
  }
  return result;
}

qon::datetime_t ErrorStatistics::GetLastUpdateTime() const {
  const std::uint64_t time = m_updateState->GetLastUpdateTime();
  return {time == IUpdateState::kNever ? 0 : time};
}

}  // namespace bl
