/*
 * Connects the names of the threat actions with what is done when the user picks one. The
 * constructor registers them in three steps: actions on one threat, actions on a group, and those
 * that open something in the user interface. Decisions go to IThreatsNotificationActions, except
 * for the exclusion, which calls the product's operations directly, and the views are sent to the
 * interface as commands. The callbacks hold their own smart pointers and none of them refers to
 * this object.
 */
#include "threats_actions_registrator_logic.h"

#include <algorithm>

#include "platform/product/threats.h"
#include "qon/filesystem.h"
#include "qon/utf.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl::notification_center {
namespace {

using Threat = NotificationWithThreatData;
using Group = NotificationWithThreatGroupData;
using Locator = qon::objptr_t<qon::IServiceLocator>;

// What is found inside of an archive has "//" behind the archive's path.
std::u16string FolderOf(std::u16string_view objectPath) {
  // For C:/a/b.zip//c/d.exe the search stops at position 10, which leaves C:/a/b.zip and, as its
  // parent, C:/a. Without "//" the search gives npos and the whole path is used.
  std::u16string folder(
      qon::filesystem::GetParentPath(objectPath.substr(0, objectPath.find(u"//"))));
  // Comes after the cut, because the search above needs the "//" as it is. C:/a becomes C:\a.
  std::replace(folder.begin(), folder.end(), u'/', u'\\');
  return folder;
}

result_t OpenThreatFolder(qon::ITracer* tracer, qon::IServiceLocator* locator, const Threat& threat,
                          IUiExecuter* ui) {
  QON_TRACE(tracer, 700) << "OpenThreatsFolder for " << threat.detectName << " at "
                         << threat.objectPath;
  const OpenFolderCommand command{FolderOf(threat.objectPath)};
  if (command.path.empty()) {
    QON_TRACE(tracer, 700) << "PathGetDirectory for " << threat.objectPath
                           << " returned empty string";
    // With no folder to open nothing is sent to the interface, and the caller gets sFalse rather
    // than an error.
    return qon::sFalse;
  }
  QON_TRACE(tracer, 700) << "Calling uiExecuter with " << command.path
                         << " action serid:" << qon::Hex(command.serid);
  return SendToUi(locator, ui, command);
}

}  // namespace

// The interfaces stand in the order of the constructor's parameters behind the environment, so
// change both together.
const LogicConstructor kConstructor =
    Constructs<ThreatsActionsRegistratorLogic, IThreatsNotificationActions, IActionRegistry>(
        0xF6DAB306);

ThreatsActionsRegistratorLogic::ThreatsActionsRegistratorLogic(
    LogicEnvironment& environment, const qon::objptr_t<IThreatsNotificationActions>& threats,
    const qon::objptr_t<IActionRegistry>& registry)
    : Logic(environment, "ThreatsActionsRegistratorLogic"), m_registrator(registry) {
  RegisterThreatActions(threats);
  RegisterGroupActions(threats);
  RegisterViews();
}

void ThreatsActionsRegistratorLogic::RegisterThreatActions(
    const qon::objptr_t<IThreatsNotificationActions>& threats) {
  m_registrator.Register(
      "ProcessThreat", MakeActionFor<Threat>(false, [threats](const Threat& threat, IUiExecuter*) {
        return threats->ProcessThreat(threat.threatId, {});
      }));
  m_registrator.Register(
      "DiscardThreat", MakeActionFor<Threat>(false, [threats](const Threat& threat, IUiExecuter*) {
        return threats->DiscardThreat(threat.threatId);
      }));
  const Locator locator(GetServiceLocator());
  m_registrator.Register(
      "AddThreatToExclusionList",
      MakeActionFor<Threat>(false, [locator](const Threat& threat, IUiExecuter*) {
        // Does not pass through the notification logic, so a failure is not kept there for
        // repetition: these attempts are all there is. The interface is asked for anew in each of
        // them.
        return TryThreeTimes([&] {
          return qon::GetInterface<product::IThreatsOperations>(locator.Get())
              ->ExcludeThreat(threat.threatId);
        });
      }));
}

void ThreatsActionsRegistratorLogic::RegisterGroupActions(
    const qon::objptr_t<IThreatsNotificationActions>& threats) {
  m_registrator.Register("ProcessAllThreats",
                         MakeActionFor<Group>(false, [threats](const Group& group, IUiExecuter*) {
                           return threats->ProcessThreats(group.groupId, {});
                         }));
  m_registrator.Register("DiscardAllThreats",
                         MakeActionFor<Group>(false, [threats](const Group& group, IUiExecuter*) {
                           // The number that the user saw goes along as a limit, because threats
                           // may have joined since. If he saw 12 and the group now has 13, the
                           // logic refuses with eInvalidState. ProcessAllThreats has no such
                           // limit.
                           return threats->DiscardSeenThreats(group.groupId, group.threatCount);
                         }));
}

void ThreatsActionsRegistratorLogic::RegisterViews() {
  const Locator locator(GetServiceLocator());
  const qon::objptr_t<qon::ITracer> tracer(Tracer());
  // The flag is true for the views, which need the IUiExecuter, and false for the decisions above,
  // which ignore it.
  m_registrator.Register(
      "OpenThreatFolder",
      MakeActionFor<Threat>(true, [tracer, locator](const Threat& threat, IUiExecuter* ui) {
        return OpenThreatFolder(tracer.Get(), locator.Get(), threat, ui);
      }));
  m_registrator.Register(
      "OpenThreatInfo",
      MakeActionFor<Threat>(true, [locator](const Threat& threat, IUiExecuter* ui) {
        const KnowledgeBaseCommand command{.argument = qon::ToUtf8(threat.virusLink)};
        return SendToUi(locator.Get(), ui, command);
      }));
  const auto showReport = [locator](IUiExecuter* ui) {
    return SendToUi(locator.Get(), ui, ReportCommand{.argument = "Scan"});
  };
  m_registrator.Register("OpenThreatReport", MakeAction(true, showReport));
  m_registrator.Register("ShowAllThreats",
                         MakeActionFor<Group>(true, [showReport](const Group&, IUiExecuter* ui) {
                           // The group is not passed on: this opens the same report as
                           // OpenThreatReport.
                           return showReport(ui);
                         }));
}

}  // namespace bl::notification_center
