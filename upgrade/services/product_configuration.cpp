#include "product_configuration.h"

#include "platform/qon/settings_manager.h"
#include "platform/tessel/records/parental_control.h"
#include "qon/exception.h"
#include "qon/system.h"
#include "upgrade/hips_repair.h"
#include "upgrade/secret_names.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/bl/trace_formatted.h"

#define OPERATIONS_TAG "UPGR\tQonSettingsOperations: "

namespace bl::upgrade {
namespace {

using product::IMonitoringTask;
using product::IProductConfig;
using product::MonitoringTaskConfig;
using product::OnDemandTaskConfig;
using qon::result_t;
using Names = std::set<std::u16string>;

constexpr const char* kSource = "upgrade\\core\\qon_settings_operations";
constexpr std::uint32_t kStartStopValue = 5;

// Ends a step.
void Require(std::uint32_t line, const char* call, result_t result) {
  qon::RequireResult(ModuleTracer().Get(), kSource, line, call, result);
}

template <class I>
qon::objptr_t<I> GetService(std::uint32_t line, const char* call) {
  qon::objptr_t<I> service;
  Require(line, call, TryThreeTimes([&] { return qon::GetInterface(ts_qon::GetSL(), service); }));
  return service;
}

void LeaveOut(const Names& leaveOut, std::vector<std::u16string>& names) {
  std::erase_if(names, [&](const std::u16string& name) { return leaveOut.contains(name); });
}

std::uint32_t GetParts(const OnDemandTaskConfig& config) {
  std::uint32_t parts = 0;
  if (config.settings) parts |= OnDemandTaskConfig::kSettings;
  if (config.schedule) parts |= OnDemandTaskConfig::kSchedule;
  if (!config.account.first.empty()) parts |= OnDemandTaskConfig::kAccount;
  return parts;
}

void ApplyOnDemandTaskSettings(IProductConfig& configuration, const Names& leaveOut) {
  const auto manager = GetService<product::IOnDemandTaskManager>(
      214, "qon::GetInterface(ts_qon::GetSL(), taskManager.Ref())");
  std::vector<std::u16string> names;
  Require(217, "productConfig->GetOnDemandTaskList(qon::string16_t(), tasks)",
          configuration.GetOnDemandTaskList({}, names));
  LeaveOut(leaveOut, names);
  for (const std::u16string& name : names) {
    TraceFormatted(nullptr, 500, OPERATIONS_TAG "on-demand task %ls", name.c_str());
  }
  for (const std::u16string& name : names) {
    OnDemandTaskConfig config;
    Require(227, "productConfig->GetOnDemandTaskConfig(task, config)",
            configuration.GetOnDemandTaskConfig(name, config));
    config.options = GetParts(config);
    if (config.options == 0) {
      TraceFormatted(nullptr, 500,
                     OPERATIONS_TAG
                     "NOT applying settings to on-demand task %ls - settings invalid",
                     name.c_str());
      continue;
    }
    TraceFormatted(nullptr, 500,
                   OPERATIONS_TAG "Applying settings to on-demand task %ls, options: %x",
                   name.c_str(), config.options);
    const result_t result = TryThreeTimes([&] { return manager->SetTaskConfig(name, config); });
    if (!qon::QON_SUCCEEDED(result)) {
      TraceFormatted(nullptr, 300,
                     OPERATIONS_TAG "failed to apply on demand task %ls config, err: %x",
                     name.c_str(), result);
    }
  }
}

void Disable(IMonitoringTask& task, const std::u16string& name, bool stop) {
  Require(288, "task->DenyStart()", task.DenyStart());
  if (!stop) return;
  task.Stop(kStartStopValue);
  TraceFormatted(nullptr, 700, "UPGR\tStopping task %S", name.c_str());
}

void Enable(IMonitoringTask& task, const std::u16string& name, bool start) {
  Require(301, "task->AllowStart()", task.AllowStart());
  if (!start) return;
  task.Start(kStartStopValue);
  TraceFormatted(nullptr, 700, "UPGR\tStarting task %S", name.c_str());
}

// A task that was off gets its settings before it starts, and one that goes off after it stopped.
void Apply(IMonitoringTask& task, const std::u16string& name, const MonitoringTaskConfig& config,
           bool startStop) {
  bool wasAllowed = false;
  Require(283, "task->IsStartAllowed(startAllowed)", task.IsStartAllowed(wasAllowed));
  if (!config.enabled && wasAllowed) Disable(task, name, startStop);
  Require(296, "task->SetSettings(config.settings)", task.SetSettings(config.settings));
  if (config.enabled && !wasAllowed) Enable(task, name, startStop);
}

// Others may have the same record.
void TakePresentAppIds(FormerPrograms& programs, qon::anyptr_t& settings) {
  if (!settings.As<tessel::cParCtlSettings>()) return;
  settings = qon::RecordRef(settings).Copy();
  for (tessel::cUserSettings& user : settings.As<tessel::cParCtlSettings>()->users) {
    user.settings = qon::RecordRef(user.settings).Copy();
  }
  NamedPrograms limited = NameLimitedPrograms(settings, programs.settings, {});
  programs.result = TakeAppIdsFromProcmon(limited, settings);
}

void ApplyMonitoringTaskSettings(IProductConfig& configuration, const Names& startStop,
                                 const Names& leaveOut, FormerPrograms* programs) {
  const auto manager = GetService<product::IMonitoringTaskManager>(
      251, "qon::GetInterface(ts_qon::GetSL(), taskManager.Ref())");
  std::vector<std::u16string> names;
  Require(254, "productConfig->GetMonitoringTaskList(tasks)",
          configuration.GetMonitoringTaskList(names));
  LeaveOut(leaveOut, names);
  for (const std::u16string& name : names) {
    TraceFormatted(nullptr, 500, OPERATIONS_TAG "monitoring task %ls", name.c_str());
  }
  for (const std::u16string& name : names) {
    qon::objptr_t<IMonitoringTask> task;
    const result_t found = TryThreeTimes([&] { return manager->GetTask(name, task.Ref()); });
    if (!qon::QON_SUCCEEDED(found)) {
      TraceFormatted(nullptr, 300, OPERATIONS_TAG "failed to get on monitoring task %ls, err: %x",
                     name.c_str(), found);
      continue;
    }
    MonitoringTaskConfig config;
    Require(271, "productConfig->GetMonitoringTaskConfig(taskName, config)",
            configuration.GetMonitoringTaskConfig(name, config));
    if (!config.settings) {
      TraceFormatted(nullptr, 500,
                     OPERATIONS_TAG
                     "NOT applying settings to monitoring task %ls - settings invalid",
                     name.c_str());
      continue;
    }
    TraceFormatted(nullptr, 500, OPERATIONS_TAG "Applying settings to monitoring task %ls",
                   name.c_str());
    if (programs) TakePresentAppIds(*programs, config.settings);
    Apply(*task, name, config, startStop.contains(name));
  }
}

// A copy that may stand in a trace: secrets hide in blobs, too.
qon::StorageContent WithoutSecrets(const qon::StorageContent& content) {
  qon::StorageContent shown = content;
  for (auto& member : shown.members) {
    if (IsSecretName(member.name) || member.value.GetIf<qon::Blob>()) {
      member.value = u"***";
      member.node = nullptr;
    } else if (member.node) {
      member.node = std::make_shared<qon::StorageContent>(WithoutSecrets(*member.node));
    }
  }
  return shown;
}

result_t WriteXml(qon::IXmlStorageFactory& storages, qon::IStorageSerializer& serializer,
                  const qon::anyptr_t& configuration, std::u16string& xml) {
  qon::objptr_t<qon::IStorage> storage;
  qon::StorageContent content;
  result_t result = storages.CreateXmlStorageFromString(xml, /*readOnly=*/false, storage.Ref());
  if (qon::QON_SUCCEEDED(result)) result = serializer.Serialize(storage.Get(), configuration);
  if (qon::QON_SUCCEEDED(result)) result = storage->GetContent(content);
  if (qon::QON_SUCCEEDED(result)) result = storage->SetContent(WithoutSecrets(content));
  return qon::QON_SUCCEEDED(result) ? storage->Flush() : result;
}

void TraceConfig(const qon::anyptr_t& configuration, const std::u16string& name) {
  const auto tracer = ModuleTracer();
  const auto storages = qon::TryGetInterface<qon::IXmlStorageFactory>(ts_qon::GetSL());
  const auto serializer = qon::TryGetInterface<qon::IStorageSerializer>(ts_qon::GetSL());
  if (!storages || !serializer) return;
  // Nothing is written out while the level is off.
  qon::TraceRecord begin(tracer, 500);
  if (!begin) return;
  qon::TraceStream(begin) << "UPGR\t" << name << " config >>> ";
  std::u16string xml;
  const result_t result = WriteXml(*storages, *serializer, configuration, xml);
  if (!qon::QON_SUCCEEDED(result)) {
    TraceFormatted(nullptr, 300, "UPGR\tFailed to serialize %ls config, err: %x", name.c_str(),
                   result);
    return;
  }
  QON_TRACE(tracer, 500) << "UPGR\t" << xml;
  QON_TRACE(tracer, 500) << "UPGR\t<<< end of " << name << " config";
}

void ApplyServiceSettings(IProductConfig& configuration, const Names& leaveOut,
                          ServiceNames* stored) {
  const auto manager = GetService<qon::ISettingsManager>(
      318, "qon::GetInterface(ts_qon::GetSL(), settingsManager.Ref())");
  std::vector<std::u16string> names;
  Require(321, "productConfig->GetServiceList(services)", configuration.GetServiceList(names));
  LeaveOut(leaveOut, names);
  for (const std::u16string& name : names) {
    qon::anyptr_t settings;
    Require(327, "productConfig->GetServiceConfig(service, config)",
            configuration.GetServiceConfig(name, settings));
    if (!settings) {
      TraceFormatted(nullptr, 300, OPERATIONS_TAG "service %ls settings are empty", name.c_str());
      continue;
    }
    TraceFormatted(nullptr, 500, OPERATIONS_TAG "Applying settings to service %ls", name.c_str());
    TraceConfig(settings, name);
    const result_t result =
        TryThreeTimes([&] { return manager->SetServiceSettings(name, settings); });
    if (qon::QON_SUCCEEDED(result)) {
      if (stored) stored->insert(name);
    } else {
      TraceFormatted(nullptr, 300, OPERATIONS_TAG "failed to set service %ls settings, err: %x",
                     name.c_str(), result);
    }
  }
}

template <class Step>
result_t Run(std::uint32_t line, const char* call, Step&& step) {
  try {
    step();
    return qon::sOk;
  } catch (const qon::CheckResultFailedException& failure) {
    return qon::TraceFailedResult(ModuleTracer().Get(), kSource, line, call, failure.Result());
  }
}

}  // namespace

result_t ApplyProductConfig(IProductConfig& configuration,
                            const std::set<std::u16string>& tasksStartStopOnEnabledChanged,
                            const std::set<std::u16string>& leaveOut, ServiceNames* storedServices,
                            FormerPrograms* programs) {
  TraceFormatted(nullptr, 500, "UPGR\tApplyProductConfig start");
  result_t result = Run(357, "ApplyOnDemandTaskSettings(productConfig)",
                        [&] { ApplyOnDemandTaskSettings(configuration, leaveOut); });
  if (qon::QON_SUCCEEDED(result)) {
    result =
        Run(358, "ApplyMonitoringTaskSettings(productConfig, tasksStartStopOnEnabledChanged)", [&] {
          ApplyMonitoringTaskSettings(configuration, tasksStartStopOnEnabledChanged, leaveOut,
                                      programs);
        });
  }
  if (qon::QON_SUCCEEDED(result)) {
    result = Run(359, "ApplyServiceSettings(productConfig)",
                 [&] { ApplyServiceSettings(configuration, leaveOut, storedServices); });
  }
  if (qon::QON_SUCCEEDED(result)) TraceFormatted(nullptr, 500, "UPGR\tApplyProductConfig finished");
  return result;
}

}  // namespace bl::upgrade
