/*
 * Turns one settings change made by an unwanted program into one report and passes it to the road.
 * ProcessPupwareEvent reads the engine's context through PupwareDetectEvent, and since the result
 * of each read goes through CheckResult, a failed read ends the work before anything is reported.
 * An action that another program tracks gets a short report of its own. Otherwise the change type
 * picks the browser or the system event, and FillPupwareCommon adds what both have in common just
 * before AddReport.
 */
#include "reporting/intake/pupware_reports.h"

#include <algorithm>

#include "platform/tessel/task_names.h"

namespace bl::reporting {
namespace {

using antimalware::pupware::EventKind;
using antimalware::pupware::PupwareApplicationInfo;
using antimalware::pupware::PupwareDetectEvent;

// Gathered step by step in ProcessPupwareEvent. The action starts as the caller's and may still be
// replaced there, so this must be complete before FillPupwareCommon copies it.
struct Circumstances {
  PupwareApplicationInfo application;
  PupwareSettingsChangeResultEnum action{};
  bool isRepeated = false;
};

// What the user was asked about is no news to him, and stands as blocked.
template <class Event>
void FillPupwareCommon(Event& event, const Circumstances& circumstances) {
  using enum PupwareSettingsChangeResultEnum;
  // BlockedByUser does not reach the report: it becomes Blocked with reportAsNew false, even for a
  // first occurrence. A plain Blocked that is not repeated keeps its result and has reportAsNew
  // true.
  const bool byUser = circumstances.action == BlockedByUser;
  event.result = byUser ? Blocked : circumstances.action;
  event.reportAsNew = !circumstances.isRepeated && !byUser;
  event.pupwarePath = circumstances.application.imagePath;
  event.pupwarePid = circumstances.application.uniqueProcessId;
}

// Works on its own copy, so the caller has to assign the result back.
BrowserSettingChange ToReported(BrowserSettingChange change) {
  using enum PupwareBrowserSettingsTypeEnum;
  if (change.settingsType == SearchEngine) {
    change.oldValue = antimalware::pupware::CutSearchEngineValue(change.oldValue);
    change.newValue = antimalware::pupware::CutSearchEngineValue(change.newValue);
  }
  // Relies on the order of the enum: types from Toolbar to Extension keep their path, and those
  // before or after lose it. A new enumerator placed between the two would keep its path as well.
  if (change.settingsType < Toolbar || change.settingsType > Extension) {
    change.extensionPath.clear();
  }
  return change;
}

BrowserSettingsChangedEvent OnBrowserSettingsChanged(qon::ITracer* tracer,
                                                     const PupwareDetectEvent& detected) {
  BrowserSettingsChangedEvent event;
  qon::CheckResult(detected.GetBrowserSettingsChangeInfo(event.browser, event.settings),
                   kIntakeSource, 3406);
  for (BrowserSettingChange& change : event.settings) {
    // Traced before ToReported, so that the trace shows the search engine values uncut.
    QON_TRACE(tracer, 700) << "Browser settings changed. "
                           << " Setting type " << change.settingsType << " old value "
                           << change.oldValue << " new value " << change.newValue;
    change = ToReported(std::move(change));
  }
  // Orders the changes by type for the report. std::sort is not stable, so changes of the same
  // type may end up in a different order than they were read in.
  std::sort(event.settings.begin(), event.settings.end(),
            [](const auto& a, const auto& b) { return a.settingsType < b.settingsType; });
  return event;
}

PupwareSystemSettingsChangedEvent OnSystemSettingsChanged(const PupwareDetectEvent& detected) {
  using enum PupwareSystemSettingsTypeEnum;
  PupwareSystemSettingsChangedEvent event;
  qon::CheckResult(detected.GetChangeType(event.changeType), kIntakeSource, 3438);
  // Each type fills different fields: a default browser change has old and new values, the other
  // two just a setting name. An unlisted type is still reported, with these fields empty.
  switch (event.changeType) {
    case DefaultBrowserChange:
      qon::CheckResult(detected.GetDefaultBrowserChangeInfo(event.oldValue, event.newValue),
                       kIntakeSource, 3444);
      break;
    case NetworkSettingsChange:
      qon::CheckResult(detected.GetNetworkSettingsChangeInfo(event.settingName), kIntakeSource,
                       3449);
      break;
    case SystemSettingsChange:
      qon::CheckResult(detected.GetSystemSettingsChangeInfo(event.settingName), kIntakeSource,
                       3452);
      break;
    default:
      break;
  }
  return event;
}

}  // namespace

void ProcessPupwareEvent(const ReportRoad& road, std::uint32_t taskId,
                         product::IThreatContext& context, PupwareSettingsChangeResultEnum action) {
  const ReportTaskInfo task{tessel::profile::kSystemWatcher, tessel::task_type::kSystemWatcher,
                            taskId};
  const PupwareDetectEvent detected(road.Tracer(), context);
  Circumstances circumstances{.action = action};
  auto& application = circumstances.application;
  bool shouldTrack = false;
  qon::CheckResult(detected.GetTrackingStatus(shouldTrack), kIntakeSource, 3306);
  // Read before shouldTrack is tested, because the report of an ignored action needs the path and
  // process id too.
  qon::CheckResult(detected.GetApplicationInfo(application), kIntakeSource, 3307);
  if (!shouldTrack) {
    QON_TRACE(road.Tracer(), 700) << "Ignoring pupware event for process 0x" << std::hex
                                  << application.uniqueProcessId << ", path "
                                  << application.imagePath;
    PupwareActionTrackedByOtherProgramEvent event;
    event.pupwarePath = application.imagePath;
    event.pupwarePid = application.uniqueProcessId;
    return road.AddReport(task, event);
  }

  EventKind kind{};
  PupwareSystemSettingsTypeEnum changeType{};
  qon::CheckResult(detected.IsEventRepeated(circumstances.isRepeated), kIntakeSource, 3323);
  qon::CheckResult(detected.GetEventType(kind), kIntakeSource, 3324);
  qon::CheckResult(detected.GetChangeType(changeType), kIntakeSource, 3325);
  QON_TRACE(road.Tracer(), 700) << std::hex << "Processing pupware event 0x" << kind
                                << ", pupware path " << application.imagePath << ", pupware upid 0x"
                                << application.uniqueProcessId << ", change type 0x" << changeType
                                << ", action to report 0x" << action << ", is repeated 0x"
                                << std::uint32_t{circumstances.isRepeated};
  // The engine's word that the change was not undone outranks the caller's action. With
  // BlockedByUser passed in, the result becomes RollbackFailed, and FillPupwareCommon no longer
  // sees a user's decision: reportAsNew is then true unless the event is repeated.
  if (kind == EventKind::kNotUndone) {
    circumstances.action = PupwareSettingsChangeResultEnum::RollbackFailed;
  }
  if (changeType == PupwareSystemSettingsTypeEnum::BrowserSettingsChange) {
    auto event = OnBrowserSettingsChanged(road.Tracer(), detected);
    FillPupwareCommon(event, circumstances);
    road.AddReport(task, event);
  } else {
    auto event = OnSystemSettingsChanged(detected);
    FillPupwareCommon(event, circumstances);
    road.AddReport(task, event);
  }
}

}  // namespace bl::reporting
