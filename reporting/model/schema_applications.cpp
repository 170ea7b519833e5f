// What watches programs: the system watcher and application control.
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
  DeclareMonitoringTask("SystemWatcher", u"SW2");
  DeclareEnums<SystemWatcherActionEnum, SystemWatcherRollbackResultEnum>();

  using Rollback = SystemWatcherRollbackProcessedEvent;
  DeclareEvent<Rollback>(Hi)
      .Columns(&Rollback::result, &Rollback::infectedObjectName, &Rollback::detectName,
               &Rollback::rolledBackObjectName)
      .Column("appName", [name = ProgramName()](const Rollback& rollback) {
        const bool isKnown = rollback.processId || !rollback.imagePath.empty();
        return isKnown ? name(rollback) : rollback.infectedObjectName;
      });
  using Malware = SystemWatcherMalwareProcessedEvent;
  DeclareEvent<Malware>(Normal)
      .Columns(&Malware::result, &Malware::infectedObjectName, &Malware::detectName)
      .Column("appName", ProgramName());
}

template <class Event>
void SchemaDeclarer::DeclareDetectedProgram() {
  DeclareEvent<Event>(Medium)
      .Columns(&Event::result, &Event::infectedObjectName, &Event::detectName)
      .Column("appName", ProgramName())
      .Column("appPath", ProgramPath());
}

void SchemaDeclarer::DeclareApplicationControl() {
  DeclareComponentTable("ApplicationControl");
  DeclareMonitoringTask("ApplicationControl", u"hipstask");
  DeclareEnums<
      ApplicationControlGroupChangeActionEnum, ApplicationControlGroupChangeReasonEnum,
      ApplicationControlGroupEnum, ApplicationControlResultEnum,
      ApplicationControlMalwareProcessedResultEnum, ApplicationControlAdwareProcessedResultEnum,
      ApplicationControlRiskwareProcessedResultEnum, ApplicationControlSuspicionProcessedResultEnum,
      ApplicationControlApplicationActionEnum>();

  using Group = ApplicationControlGroupChangedEvent;
  auto& groups = DeclareEvent<Group>(Normal)
                     .Columns(&Group::action, &Group::reason, &Group::acgroup, &Group::detectName)
                     .Column("appName", ProgramName())
                     .Column("appPath", ProgramPath());
  DeclareIndex(groups, "ApplicationControlGroupChangedEventAppPathIndex", "appPath");
  using Action = ApplicationControlActionProcessedEvent;
  DeclareEvent<Action>(SeverityOfAction)
      .Columns(&Action::action, &Action::result, &Action::objectName)
      .Column("appName", ProgramName())
      .Column("appPath", ProgramPath());
  DeclareDetectedProgram<ApplicationControlMalwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlAdwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlRiskwareProcessedEvent>();
  DeclareDetectedProgram<ApplicationControlSuspicionProcessedEvent>();
  DeclareDefaultDeny();
}

void SchemaDeclarer::DeclareDefaultDeny() {
  DeclareEnums<DefaultDenyModeChangeReasonEnum, DefaultDenyActualStateEnum>();

  using Mode = DefaultDenyModeChangedEvent;
  DeclareEvent<Mode>(Normal).Columns(&Mode::modeChangeReason, &Mode::enabled);
  DeclareEvent<DefaultDenyActualStateChangedEvent>(Normal).Columns(
      &DefaultDenyActualStateChangedEvent::state);
  using Start = DefaultDenyApplicationStartBlockedEvent;
  DeclareEvent<Start>(Normal)
      .Column("appName", ApplicationName(&Start::applicationId))
      .Column("appPath", ApplicationPath(&Start::applicationId));
  using Load = DefaultDenyModuleLoadBlockedEvent;
  DeclareEvent<Load>(Normal)
      .Columns(&Load::module)
      .Column("appName", ProcessName(&Load::processId))
      .Column("appPath", ProcessPath(&Load::processId));

  using Inventory = DefaultDenyInventoryScanStateChangedEvent;
  auto& inventory = DeclareEvent<Inventory>([](const Inventory& event) {
                      return event.state == OnDemandTaskStateEnum::TaskFailed ? Hi : Normal;
                    }).Columns(&Inventory::state);
  AddEventHandler<TaskStateChangedEvent>(
      [&inventory](const ReportTaskInfo& task, const TaskStateChangedEvent& event) {
        const bool isInventory =
            task.taskType == u"ods" && ShortTaskName(task.taskName) == u"Inventory_Scan";
        if (!isInventory) return DbOperation();
        return inventory.MakeRow(task, {static_cast<OnDemandTaskStateEnum>(event.taskState)});
      });
}

}  // namespace bl::reporting
