// What watches programs: the system watcher and application control.
#include "platform/tessel/task_names.h"
#include "reporting/model/records/application_control.h"
#include "reporting/model/records/system_watcher.h"
#include "reporting/model/schema_declarer.h"

namespace bl::reporting {
namespace {

using enum EventSeverityEnum;

EventSeverityEnum SeverityOfAction(const ApplicationControlActionProcessedEvent& event) {
  using enum ApplicationControlApplicationActionEnum;
  if (event.result == ApplicationControlResultEnum::Allowed) return Medium;
  return event.action == OpenVideoCamera || event.action == OpenAudioDevice ? Normal : Hi;
}

}  // namespace

void SchemaDeclarer::DeclareSystemWatcher() {
  DeclareComponentTable("SystemWatcher");
  DeclareMonitoringTaskEvents("SystemWatcher", tessel::task_type::kSystemWatcher);
  DeclareEnums<SystemWatcherActionEnum, SystemWatcherRollbackResultEnum>();

  using Rollback = SystemWatcherRollbackProcessedEvent;
  DeclareEventTable<Rollback>(Hi)
      .AddMemberColumns(&Rollback::result, &Rollback::infectedObjectName, &Rollback::detectName,
                        &Rollback::rolledBackObjectName)
      .AddComputedColumn("appName", [&programs = m_programs](const Rollback& rollback) {
        if (const auto process = programs.FindProcess(rollback.processId.value_or(0))) {
          return process->name;
        }
        return rollback.imagePath.empty() ? rollback.infectedObjectName
                                          : programs.OfPath(rollback.imagePath).name;
      });
  using Malware = SystemWatcherMalwareProcessedEvent;
  DeclareEventTable<Malware>(Normal)
      .AddMemberColumns(&Malware::result, &Malware::infectedObjectName, &Malware::detectName)
      .AddComputedColumn("appName", ProgramName());
}

template <class Event>
void SchemaDeclarer::DeclareDetectedProgram() {
  DeclareEventTable<Event>(Medium)
      .AddMemberColumns(&Event::result, &Event::infectedObjectName, &Event::detectName)
      .AddComputedColumn("appName", ProgramName())
      .AddComputedColumn("appPath", ProgramPath());
}

void SchemaDeclarer::DeclareApplicationControl() {
  DeclareComponentTable("ApplicationControl");
  DeclareMonitoringTaskEvents("ApplicationControl", tessel::task_type::kHipsTask);
  DeclareEnums<
      ApplicationControlGroupChangeActionEnum, ApplicationControlGroupChangeReasonEnum,
      ApplicationControlGroupEnum, ApplicationControlResultEnum,
      ApplicationControlMalwareProcessedResultEnum, ApplicationControlAdwareProcessedResultEnum,
      ApplicationControlRiskwareProcessedResultEnum, ApplicationControlSuspicionProcessedResultEnum,
      ApplicationControlApplicationActionEnum>();

  using Group = ApplicationControlGroupChangedEvent;
  auto& groups =
      DeclareEventTable<Group>(Normal)
          .AddMemberColumns(&Group::action, &Group::reason, &Group::acgroup, &Group::detectName)
          .AddComputedColumn("appName", ProgramName())
          .AddComputedColumn("appPath", ProgramPath());
  DeclareIndex(groups, "ApplicationControlGroupChangedEventAppPathIndex", "appPath");
  using Action = ApplicationControlActionProcessedEvent;
  DeclareEventTable<Action>(SeverityOfAction)
      .AddMemberColumns(&Action::action, &Action::result, &Action::objectName)
      .AddComputedColumn("appName", ProgramName())
      .AddComputedColumn("appPath", ProgramPath());
  DeclareDetectedProgram<ApplicationControlMalwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlAdwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlRiskwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlSuspicionProcessedEvent>();
  DeclareDefaultDeny();
}

void SchemaDeclarer::DeclareDefaultDeny() {
  DeclareEnums<DefaultDenyModeChangeReasonEnum, DefaultDenyActualStateEnum>();

  using Mode = DefaultDenyModeChangedEvent;
  DeclareEventTable<Mode>(Normal).AddMemberColumns(&Mode::modeChangeReason, &Mode::enabled);
  DeclareEventTable<DefaultDenyActualStateChangedEvent>(Normal).AddMemberColumns(
      &DefaultDenyActualStateChangedEvent::state);
  using Start = DefaultDenyApplicationStartBlockedEvent;
  DeclareEventTable<Start>(Normal)
      .AddComputedColumn("appName", ApplicationName(&Start::applicationId))
      .AddComputedColumn("appPath", ApplicationPath(&Start::applicationId));
  using Load = DefaultDenyModuleLoadBlockedEvent;
  DeclareEventTable<Load>(Normal)
      .AddMemberColumns(&Load::module)
      .AddComputedColumn("appName", ProcessName(&Load::processId))
      .AddComputedColumn("appPath", ProcessPath(&Load::processId));

  using Inventory = DefaultDenyInventoryScanStateChangedEvent;
  auto& inventory = DeclareEventTable<Inventory>([](const Inventory& event) {
                      return event.state == OnDemandTaskStateEnum::TaskFailed ? Hi : Normal;
                    }).AddMemberColumns(&Inventory::state);
  AddEventHandler<TaskStateChangedEvent>([&inventory](const ReportTaskInfo& task,
                                                      const TaskStateChangedEvent& event) {
    const bool isInventory = task.taskType == tessel::task_type::kOds &&
                             ShortTaskName(task.taskName) == tessel::profile::kInventoryScan;
    if (!isInventory) return DbOperation();
    return inventory.MakeEventInsert(task, {static_cast<OnDemandTaskStateEnum>(event.taskState)});
  });
}

}  // namespace bl::reporting
