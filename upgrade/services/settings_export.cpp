#include "settings_export.h"

#include <memory>
#include <set>

#include "platform/product/settings_export.h"
#include "product_configuration.h"
#include "qon/system.h"
#include "upgrade/freg_context.h"
#include "upgrade/upgrade_exception.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::TaskRequest;
using tessel::profile::kProtection;

constexpr const char* kSource = "upgrade\\core\\tessel_settings_export";

void Require(std::uint32_t line, result_t result) {
  if (result < 0) throw UpgradeException(kSource, line, result);
}
// A failure of the newer framework.
void RequireService(std::uint32_t line, const char* call, result_t result) {
  qon::RequireResult(ModuleTracer().Get(), kSource, line, call, result);
}

std::uint32_t GetProtectionState(tessel::ITaskManager& tasks) {
  tessel::cProfileTree protection;
  Require(47, tasks.GetProfileInfo(kProtection, protection, tasks.kWithoutSettings));
  return protection.m_cfg.enabled;
}

std::unique_ptr<tessel::TesselRegistry> CopyProduct(IUpgradeContext& settings) {
  std::unique_ptr<tessel::TesselRegistry> registry;
  Require(58, CreateTesselRegistry(registry));
  Require(61, settings.SelectPath(u"Product"));
  Require(62, settings.CopyCurrentTo(*registry));
  return registry;
}

qon::objptr_t<product::IProductConfig> MakeConfiguration(IUpgradeContext& settings,
                                                         qon::IStorage* services) {
  const auto registry = CopyProduct(settings);
  qon::objptr_t<product::ITesselSettingsExporter> exporter;
  RequireService(68, "qon::GetInterface(ts_qon::GetSL(), settingsExporter.Ref())",
                 TryThreeTimes([&] { return qon::GetInterface(ts_qon::GetSL(), exporter); }));
  qon::objptr_t<product::IProductConfig> configuration;
  TraceFormatted(nullptr, 500, "UPGR\tTesselSettingsExporter start");
  const result_t result =
      TryThreeTimes([&] { return exporter->Export(*registry, services, configuration.Ref()); });
  TraceFormatted(nullptr, 500, "UPGR\tTesselSettingsExporter finished");
  if (qon::QON_SUCCEEDED(result)) return configuration;
  TraceFormatted(nullptr, 300, "UPGR\tTesselSettingsExporter failed, err: %terr", result);
  return nullptr;
}

void ExportPersistentData(qon::IStorage* data) {
  TraceFormatted(nullptr, 500, "UPGR\tPersistentDataExporter start");
  qon::objptr_t<product::IPersistentDataExporter> exporter;
  RequireService(84, "qon::GetInterface(ts_qon::GetSL(), persistentDataExporter.Ref())",
                 TryThreeTimes([&] { return qon::GetInterface(ts_qon::GetSL(), exporter); }));
  TryThreeTimes([&] { return exporter->Export(data); });
  TraceFormatted(nullptr, 500, "UPGR\tPersistentDataExporter finished");
}

std::vector<std::u16string> ListNames(product::IProductConfig& configuration) {
  std::vector<std::u16string> names, onDemand, monitoring;
  RequireService(97, "productConfig->GetServiceList(services)",
                 configuration.GetServiceList(names));
  RequireService(98, "productConfig->GetOnDemandTaskList(qon::string16_t(), onDemandTasks)",
                 configuration.GetOnDemandTaskList({}, onDemand));
  RequireService(99, "productConfig->GetMonitoringTaskList(monitoringTasks)",
                 configuration.GetMonitoringTaskList(monitoring));
  names.insert(names.end(), onDemand.begin(), onDemand.end());
  names.insert(names.end(), monitoring.begin(), monitoring.end());
  return names;
}

// A task that starts does not start its group, so a group that was off is started again.
void RestartProtection(tessel::ITaskManager& tasks) {
  TraceFormatted(nullptr, 500,
                 "UPGR\tPerforming stop-start for profile Protection as a CRUTCH for problem of "
                 "non-recursive start of parent profile, when starting child task");
  constexpr std::uint32_t kNoTimeout = ~0u;
  Require(131, tasks.SetProfileState(kProtection, TaskRequest::kStop, nullptr, kNoTimeout));
  Require(132, tasks.SetProfileState(kProtection, TaskRequest::kStart, nullptr, kNoTimeout));
}

}  // namespace

void ExportSettings(IUpgradeContext& settings, qon::IStorage* services,
                    qon::IStorage* persistentData, std::vector<std::u16string>& exportedNames,
                    CopyMode mode, tessel::ITaskManager& tasks,
                    const std::set<std::u16string>& leaveOut, ServiceNames* storedServices,
                    FormerPrograms* programs) {
  const std::uint32_t stateBefore = GetProtectionState(tasks);
  const auto configuration = MakeConfiguration(settings, services);
  if (persistentData) ExportPersistentData(persistentData);
  if (!configuration) return;

  const std::vector<std::u16string> names = ListNames(*configuration);
  std::set<std::u16string> startStop;
  if (mode == CopyMode::kAll) {
    startStop = {u"DntTask", u"IM_Monitoring", u"AVStreamMonitorTask", u"WiFiProtection", u"Orvik"};
  }
  RequireService(113, "ApplyProductConfig(productConfig, tasksStartStopOnEnabledChanged)",
                 ApplyProductConfig(*configuration, startStop, leaveOut, storedServices, programs));
  const std::uint32_t stateAfter = GetProtectionState(tasks);
  TraceFormatted(nullptr, 500, "UPGR\tProtection profile state before upgrade = %u", stateBefore);
  TraceFormatted(nullptr, 500, "UPGR\tProtection profile state after upgrade = %u", stateAfter);
  if (stateBefore == 0 && stateAfter != 0) RestartProtection(tasks);
  exportedNames.insert(exportedNames.end(), names.begin(), names.end());
}

}  // namespace bl::upgrade
