#include "update_controller.h"

#include "common/split_list.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/property.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/statistics.h"
#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using tessel::cBLBaseSettings;
using tessel::TaskRequest;

constexpr char kSource[] = "logic\\update_controller";
constexpr std::uint64_t kNever = ~std::uint64_t{0};
// Only a start that came from a user interface or a command line has it.
constexpr tessel::PropertyId kRequesterOrigin = 0x2050100E;
constexpr std::uint32_t kUntilStarted = 0xFFFFFFFF;
constexpr std::uint32_t kComponentEntry = 1;

bool HasOrigin(tessel::Object* requester) {
  std::uint64_t origin = 0;
  return requester && tessel::GetValue(*requester, kRequesterOrigin, origin) >= 0;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<UpdateController, IPersistentStorage, IUpdaterFilters, IProductStatesReader>(
        0x45276F6E, Inside<IUpdatePatchesSwitch, IUpdaterControl>());

UpdateController::UpdateController(LogicEnvironment& environment,
                                   const qon::objptr_t<IPersistentStorage>& storage,
                                   qon::objptr_t<IUpdaterFilters> componentsUpdater,
                                   qon::objptr_t<IProductStatesReader> productStates)
    : Logic(environment, "UpdateController"),
      m_componentsUpdater(std::move(componentsUpdater)),
      m_productStates(std::move(productStates)),
      m_rollbackAllowed(storage, "", "bRollbackAllowed"),
      m_liteConsistencyCheck(storage, "", "updaterLiteConsistencyCheck", true),
      m_lastSuccessfulUpdate(storage, "", "LastSuccessfulUpdate", kNever),
      m_lastCrash(storage, "", "LastCrash", kNever) {
  Connect(Signals().OnSettingsApplied, &UpdateController::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &UpdateController::OnSettingsChanged);
  Connect(Signals().OnTaskStart, &UpdateController::OnTaskStart);
  Connect(Signals().OnTaskPreprocessed, &UpdateController::OnTaskPreprocessed);
  Connect(Signals().OnTaskStateChanged, &UpdateController::OnTaskStateChanged);
  Connect(Signals().OnCustomizeSettings, &UpdateController::OnCustomizeSettings);
  Connect(Signals().OnConfigureService, &UpdateController::OnConfigureService);
  Connect(Signals().OnProductStateChanged, &UpdateController::OnProductStateChanged);
  Connect(Signals().CollectStatistics, &UpdateController::OnCollectStatistics);
}

// Updates must go on even if nobody tells of their progress.
result_t UpdateController::FinalConstruct() {
  qon::TraceFailedResult(Tracer(), kSource, 163, "updater events",
                         SubscribeEvents<product::IUpdateProcessEventsSource>(this));
  qon::TraceFailedResult(Tracer(), kSource, 164, "component events",
                         SubscribeEvents<product::IComponentEventsSource>(this));
  return qon::sOk;
}

result_t UpdateController::EnableAp(bool enable) {
  QON_TRACE(Tracer(), 700) << "Enable ap: " << enable;
  m_arePatchesEnabled = enable;
  return qon::sOk;
}

result_t UpdateController::StartUpdater(UpdateStartLevel level) { return StartWithLevel(level, 0); }

result_t UpdateController::StartUpdaterEx(UpdateStartLevel level) {
  return StartWithLevel(level, kUntilStarted);
}

result_t UpdateController::StartWithLevel(UpdateStartLevel level, std::uint32_t timeout) {
  QON_TRACE(Tracer(), 700) << "Start updater with level: " << level;
  {
    std::scoped_lock lock(Lock());
    m_startLevel = level;
  }
  return ChangeUpdaterState(TaskRequest::kStart, timeout);
}

result_t UpdateController::StopUpdater() {
  QON_TRACE(Tracer(), 700) << "Stop updater task";
  return ChangeUpdaterState(TaskRequest::kStop, 0);
}

result_t UpdateController::ChangeUpdaterState(TaskRequest request, std::uint32_t timeout) {
  return ts_qon::TesselErrorToQonResult(
      Environment().GetTM().SetProfileState(tessel::profile::kUpdater, request, nullptr, timeout));
}

result_t UpdateController::OnTaskStart(const tessel::cProfileBase& task,
                                       qon::RecordRef parameters) {
  const UpdateTaskType type = GetUpdateTaskType(task.type);
  if (type == UpdateTaskType::kNone) return qon::sOk;
  QON_TRACE(Tracer(), 700) << "Analized task type is: " << type;
  if (!Admit(type)) return qon::eNotReady;
  if (type == UpdateTaskType::kUpdater) LearnStartLevel(parameters);
  return qon::sOk;
}

bool UpdateController::Admit(UpdateTaskType type) {
  std::scoped_lock lock(Lock());
  if (m_admittedTask != UpdateTaskType::kNone && m_admittedTask != type) {
    QON_TRACE(Tracer(), 500) << "Dont allow start " << type << " because competition task "
                             << m_admittedTask << " running";
    return false;
  }
  m_admittedTask = type;
  return true;
}

void UpdateController::LearnStartLevel(qon::RecordRef parameters) {
  const auto* start = parameters.As<tessel::cPreprocessStartTaskParams>();
  if (!start) return;
  const bool isByUser = !start->isScheduled && HasOrigin(start->requester);
  std::scoped_lock lock(Lock());
  if (m_startLevel) return;
  if (isByUser) {
    m_startLevel = UpdateStartLevel::kUser;
    QON_TRACE(Tracer(), 700) << "UI Updater start";
  } else if (start->isScheduled) {
    m_startLevel = UpdateStartLevel::kScheduled;
    QON_TRACE(Tracer(), 700) << "Scheduled updater start";
  }
}

void UpdateController::OnTaskPreprocessed(const tessel::cProfileBase& task, qon::RecordRef,
                                          result_t result) {
  const UpdateTaskType type = GetUpdateTaskType(task.type);
  if (type == UpdateTaskType::kNone || qon::QON_SUCCEEDED(result)) return;
  std::scoped_lock lock(Lock());
  // A second start that is refused must not let the other task in beside the first.
  if (m_admittedTask == type && !(task.state & tessel::kTaskStateAlive)) {
    m_admittedTask = UpdateTaskType::kNone;
    m_startLevel.reset();
  }
  QON_TRACE(Tracer(), 700) << "Preprocess start task failed " << qon::ResultText{result};
}

void UpdateController::OnTaskStateChanged(const tessel::cProfileBase& task) {
  const UpdateTaskType type = GetUpdateTaskType(task.type);
  if (type == UpdateTaskType::kNone || !IsTaskOver(task.state)) return;
  const bool isCompleted = task.state == tessel::kTaskCompleted;
  if (type == UpdateTaskType::kUpdater) {
    if (isCompleted) m_lastSuccessfulUpdate.Set(qon::GetCurrentUtcTime());
    if (!IsBasesCorrupted()) AllowLiteConsistencyCheck(true);
  } else if (task.state != tessel::kTaskFailed) {
    if (isCompleted) m_lastSuccessfulUpdate.Set(kNever);
    AllowLiteConsistencyCheck(false);
  }

  std::scoped_lock lock(Lock());
  m_startLevel.reset();
  QON_TRACE(Tracer(), 700) << "Clear preprocessed task start type";
  QON_TRACE(Tracer(), 700) << "Clear allowed task: " << task.type;
  m_admittedTask = UpdateTaskType::kNone;
}

void UpdateController::OnProductStateChanged(const ProductStateChange&) {
  if (IsBasesCorrupted()) AllowLiteConsistencyCheck(false);
}

bool UpdateController::IsBasesCorrupted() const {
  bool isCorrupted = false;
  m_productStates->IsItemPresent(state_item::kBasesCorrupted, isCorrupted);
  return isCorrupted;
}

void UpdateController::AllowLiteConsistencyCheck(bool allow) {
  QON_TRACE(Tracer(), 700) << (allow ? "Enabling light consistency check"
                                     : "Disabling light consistency check");
  m_liteConsistencyCheck.Set(allow);
}

void UpdateController::OnSettingsApplied(qon::RecordRef settings) {
  QON_TRACE(Tracer(), 700) << "SetSelfProtectionSettings";
  const auto* product = settings.As<cBLBaseSettings>();
  if (product) m_isSelfProtectionEnabled = product->EnableSelfProtection != 0;
}

void UpdateController::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<cBLBaseSettings>();
  const auto* after = now.As<cBLBaseSettings>();
  if (!before || !after || !before->EnableSelfProtection || after->EnableSelfProtection) return;
  QON_TRACE(Tracer(), 700) << "Self Protection disabled";
  m_isSelfProtectionEnabled = false;
}

void UpdateController::OnCollectStatistics(qon::RecordRef statistics) {
  if (auto* product = statistics.As<tessel::cBLBaseStatistics>()) {
    product->rollbackAllowed = m_rollbackAllowed.Get();
  }
}

result_t UpdateController::OnUpdateStarted() {
  QON_TRACE(Tracer(), 600) << "OnUpdateStarted";
  std::scoped_lock lock(Lock());
  m_pendingComponents.clear();
  return qon::sOk;
}

result_t UpdateController::OnUpdateReport(const product::UpdateReport& report) {
  return Guard([&] {
    if (windows::EqualNoCase(report.component, u"INFO")) {
      Environment().SendMessage(tessel::kProductClass, tessel::kUpdateInfoReport);
    }
    for (const product::UpdateReportEntry& entry : report.entries) {
      if (entry.kind != kComponentEntry || !entry.needsRestart) continue;
      bool isFirst = false;
      {
        std::scoped_lock lock(Lock());
        isFirst = m_pendingComponents.empty();
        m_pendingComponents.insert(entry.component);
      }
      if (isFirst) Signals().OnComponentsPendingInstall();
    }
  });
}

result_t UpdateController::OnUpdateFinished(std::uint32_t result) {
  return Guard([&] {
    QON_TRACE(Tracer(), 600) << "OnUpdateFinished";
    m_rollbackAllowed.Set((result & 0xFF) != 0);
    const auto components = qon::CopyUnder(Lock(), m_pendingComponents);
    if (!components.empty()) Signals().OnComponentsInstalled(JoinList(components, u"."));
    Signals().OnUpdateFinished();
  });
}

result_t UpdateController::CheckComponentUpdate(const std::u16string& name) {
  QON_TRACE(Tracer(), 600) << "Checking '" << name << "' component update...";
  const result_t result = Signals().OnCheckComponentUpdate(name);
  QON_TRACE(Tracer(), 600) << "Checking '" << name
                           << "' component update done, err = " << qon::ResultText{result};
  return ts_qon::TesselErrorToQonResult(result);
}

result_t UpdateController::ComponentInstalling(const std::u16string& name) {
  QON_TRACE(Tracer(), 700) << "ComponentInstalling: component_name = " << name;
  return qon::sOk;
}

result_t UpdateController::ComponentInstalled(const std::u16string& name) {
  QON_TRACE(Tracer(), 700) << "ComponentInstalled: component_name = " << name;
  return qon::sOk;
}

}  // namespace bl
