#include "alert_logic.h"

#include <algorithm>

#include "common/address_credentials.h"
#include "common/notification_settings.h"
#include "platform/product/anti_malware.h"
#include "platform/product/application_control.h"
#include "platform/product/safe_browsers.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/task_names.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"

namespace bl {
namespace {

using namespace tessel;

constexpr const char* kSource = "logic\\alert_logic";
constexpr std::uint32_t kLateNotification = 0x200000;
constexpr std::uint32_t kAddToGroupAlert = 40, kFailSafeAlert = 66;
constexpr std::uint32_t kWebCamera = 58, kAudioSource = 59;
constexpr std::uint32_t kHeuristicDetect = 3;
constexpr std::uint32_t kPasswordProtectedType = 7;
constexpr std::uint32_t kMediumDanger = 2;
constexpr std::uint32_t kRemoval =
    ask_action::kQuarantine | ask_action::kDelete | ask_action::kDeleteArchive;

bool IsAddToGroupAlert(const cTaskObjectAskAction& alert) {
  return (alert.m_sTaskType == task_type::kHipsGroup ||
          alert.m_sTaskType == task_type::kHipsTask) &&
         alert.m_nAlertType == kAddToGroupAlert;
}

bool IsRiskware(const cAskObjectAction& question) {
  const auto& categories = question.m_aVerdictCategories;
  return std::any_of(categories.begin(), categories.end(),
                     [](std::uint32_t category) { return category >= 1001 && category <= 1004; });
}

// Why a task's alert is shown though the user is not to be asked; null for one that is not.
const char* ReasonToShow(const cTaskObjectAskAction& alert) {
  if (alert.m_sTaskType == task_type::kFirewall && alert.m_nAlertType == kFailSafeAlert) {
    return "It is fail safe alert";
  }
  if (alert.m_sTaskType != task_type::kHipsTask) return nullptr;
  if (alert.m_nObjectType == kWebCamera) return "It is a web camera access alert";
  return alert.m_nObjectType == kAudioSource ? "It is an audio source access alert" : nullptr;
}

const char* ReasonToShow(const cAskObjectAction& threat) {
  if (threat.m_sTaskType == task_type::kSystemWatcher &&
      !(threat.m_nAllActions & ask_action::kRollback) &&
      threat.m_nDetectStatus == kHeuristicDetect) {
    return "It is SW heuristic alert";
  }
  return IsRiskware(threat) ? "It is riskware alert" : nullptr;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AlertLogic>(0xF353FD5F, Inside<IAlertDecider>());

AlertLogic::AlertLogic(LogicEnvironment& environment)
    : Logic(environment, "AlertLogic"), m_routing(GetServiceLocator(), Tracer()) {
  Connect(Signals().OnSettingsApplied, &AlertLogic::ApplyInteractiveMode);
  Connect(Signals().OnSettingsChanged, &AlertLogic::OnSettingsChanged);
  Connect(Signals().AutomaticAnswer, &AlertLogic::SetAutomaticAnswer);
  Connect(Signals().AlertCustomization, &AlertLogic::CustomizeAlert);
}

void AlertLogic::ApplyInteractiveMode(qon::RecordRef settings) {
  const auto* own = settings.As<cBLBaseSettings>();
  if (!own) return;
  m_isInteractive = own->m_bInteractive != 0;
  m_tellInteractiveMode.Take();
}

result_t AlertLogic::TellInteractiveMode() const {
  const auto hips = qon::TryGetInterface<product::IHipsServiceStateController>(GetServiceLocator());
  if (hips) return hips->SetInteractiveMode(m_isInteractive);
  QON_TRACE(Tracer(), 500) << "Can't get app_ctrl::IHipsServiceStateController";
  return qon::eNotFound;
}

void AlertLogic::OnSettingsChanged(qon::RecordRef before, qon::RecordRef now) {
  const auto* old = before.As<cBLBaseSettings>();
  const auto* changed = now.As<cBLBaseSettings>();
  if (old && changed && old->m_bInteractive != changed->m_bInteractive) ApplyInteractiveMode(now);
}

bool AlertLogic::IsDecidedForAll(AlertDecision& decision) const {
  if (ReadProductSetting(Environment().Core(), &cBLBaseSettings::m_bInteractive)) {
    QON_TRACE(Tracer(), 700) << "Non-interactive mode is disabled";
    decision = AlertDecision::kUndecided;
    return true;
  }
  QON_TRACE(Tracer(), 600) << "Non-interactive mode is enabled";
  if (GetEnvironmentNumber(u"ShowNonInteractiveAlerts", 1) != 0) return false;
  QON_TRACE(Tracer(), 600) << "Alert skipped (environment)";
  decision = AlertDecision::kHide;
  return true;
}

result_t AlertLogic::DecideTaskAlert(AlertDecision& decision, const cProfileBase&,
                                     const qon::anyptr_t& alert) {
  return Guard([&] {
    if (IsDecidedForAll(decision)) return;
    const bool isUndecided = alert && alert.Type()->serid == kUndecidedTaskAlert;
    decision = isUndecided ? AlertDecision::kUndecided : AlertDecision::kHide;
  });
}

result_t AlertLogic::DecideAlert(AlertDecision& decision, std::uint32_t, qon::RecordRef alert) {
  return Guard([&] {
    if (!IsDecidedForAll(decision)) decision = Decide(alert);
  });
}

AlertDecision AlertLogic::Decide(qon::RecordRef alert) {
  if (const auto* question = alert.As<cTaskAskAction>()) {
    const auto* notify = alert.As<cFirewallNotifyAskAction>();
    if (notify && notify->m_nFlags & kLateNotification) {
      QON_TRACE(Tracer(), 600) << "It is notify when network connected late firewall alert";
      return AlertDecision::kUndecided;
    }
    if (question->m_bAlwaysAsk == 0) {
      QON_TRACE(Tracer(), 600) << "Alert skipped (cTaskAskAction)";
      return AlertDecision::kHide;
    }
  }
  const auto* traffic = alert.As<cTrafficSelfAskAction>();
  if (traffic && traffic->m_nSslResult >= 0) {
    QON_TRACE(Tracer(), 600) << "Alert skipped (cTrafficSelfAskAction)";
    return AlertDecision::kHide;
  }
  if (const auto* phishing = alert.As<cAntiPhishingLateAskAction>()) {
    QON_TRACE(Tracer(), 600) << "antiphishing late detection: url = "
                             << WithoutCredentials(phishing->m_sUrl);
    return AlertDecision::kUndecided;
  }
  const auto* question = alert.As<cAskObjectAction>();
  return question ? DecideObjectAlert(alert, *question) : AlertDecision::kUndecided;
}

AlertDecision AlertLogic::DecideObjectAlert(qon::RecordRef alert,
                                            const cAskObjectAction& question) {
  const auto* taskAlert = alert.As<cTaskObjectAskAction>();
  if (taskAlert && IsAddToGroupAlert(*taskAlert)) {
    QON_TRACE(Tracer(), 600) << "It is HIPS add-to-group alert. Not need showing for auto-mode.";
    return AlertDecision::kHide;
  }
  const char* reason = taskAlert ? ReasonToShow(*taskAlert) : nullptr;
  if (!reason && question.m_nTaskId == product::kAntimalwareService) reason = "It is avs alert";
  if (!reason && alert.As<cPasswordAskAction>()) reason = "It is password alert";
  if (!reason && alert.As<cPupwareAskAction>()) return DecidePupwareAlert(alert);
  if (!reason) reason = ReasonToShow(question);
  QON_TRACE(Tracer(), 600) << (reason ? reason : "Alert skipped (cAskObjectAction)");
  return reason ? AlertDecision::kUndecided : AlertDecision::kHide;
}

AlertDecision AlertLogic::DecidePupwareAlert(qon::RecordRef alert) {
  QON_TRACE(Tracer(), 600) << "It is pupware alert";
  const auto* change = alert.As<cPupwareBrowserSettingsChangeAskAction>();
  const bool isShown = !change || IsBrowserInstalled(*change);
  return isShown ? AlertDecision::kUndecided : AlertDecision::kHide;
}

// Whenever this cannot be found out, the alert is better shown.
bool AlertLogic::IsBrowserInstalled(const cPupwareBrowserSettingsChangeAskAction& question) {
  if (question.m_nBrowser < 1 || question.m_nBrowser > 3) {
    QON_TRACE(Tracer(), 700)
        << "Unknown browser, will show browser settings changed alert, browser "
        << question.m_nBrowser;
    return true;
  }
  const std::uint32_t browser = question.m_nBrowser + 1;  // as the list has it
  QON_TRACE(Tracer(), 700) << "Checking if browser " << browser << " is installed";
  auto processId = static_cast<std::uint32_t>(question.m_nPid);
  std::uint64_t routing = 0;
  const result_t result = m_routing.GetRoutingParams(processId, routing);
  if (!qon::QON_SUCCEEDED(result) || processId == AlertRouting::kNoProcess) {
    QON_TRACE(Tracer(), 300) << "Failed to get live pid, will show browser settings changed alert "
                             << qon::Hex(result);
    return true;
  }
  const auto installed = GetInstalledBrowsers(processId);
  if (!installed) return true;
  if (std::find(installed->begin(), installed->end(), browser) != installed->end()) return true;
  QON_TRACE(Tracer(), 700) << "Browser " << question.m_nBrowser << " not found, no showing alert";
  return false;
}

std::optional<std::vector<std::uint32_t>> AlertLogic::GetInstalledBrowsers(
    std::uint32_t processId) const {
  qon::objptr_t<product::ISafeBrowsersListGetter> getter;
  result_t result = qon::TraceFailedResult(
      Tracer(), kSource, 0, "qon::GetInterface(GetServiceLocator(), browsersGetter.Ref())",
      qon::GetInterface(GetServiceLocator(), getter),
      "Failed to get ISafeBrowsersListGetter, will show browser settings changed alert");
  if (!qon::QON_SUCCEEDED(result)) return std::nullopt;
  std::vector<std::uint32_t> installed;
  result = qon::TraceFailedResult(
      Tracer(), kSource, 0, "browsersGetter->GetBrowsersList(pid, instralledBrowsers)",
      getter->GetBrowsersList(processId, installed),
      "Failed to get instralledBrowsers, will show browser settings changed alert");
  return qon::QON_SUCCEEDED(result) ? std::optional(installed) : std::nullopt;
}

bool AlertLogic::SetAutomaticAnswer(std::uint32_t, qon::RecordRef alert) {
  if (auto* question = alert.As<cTaskAskAction>()) {
    question->m_nResultAction = question->m_nDefaultAction;
    QON_TRACE(Tracer(), 600) << "Automatic answer for cTaskAskAction: "
                             << qon::Hex(question->m_nResultAction);
    return true;
  }
  if (auto* traffic = alert.As<cTrafficSelfAskAction>()) {
    traffic->m_nResult = traffic->m_nSslResult >= 0;
    QON_TRACE(Tracer(), 600) << "Automatic answer for cTrafficSelfAskAction "
                             << qon::Hex(traffic->m_nResult) << " (ssl result "
                             << static_cast<std::uint32_t>(traffic->m_nSslResult) << ")";
    return true;
  }
  auto* question = alert.As<cAskObjectAction>();
  if (!question) return false;
  question->m_nResultAction = ChooseAction(alert, *question);
  QON_TRACE(Tracer(), 600) << "Automatic answer for cAskObjectAction "
                           << qon::Hex(question->m_nResultAction) << ", default was "
                           << qon::Hex(question->m_nDefaultAction);
  return true;
}

std::uint32_t AlertLogic::ChooseAction(qon::RecordRef alert, cAskObjectAction& question) const {
  std::uint32_t action = question.m_nDefaultAction;
  if (const auto* taskAlert = alert.As<cTaskObjectAskAction>()) {
    action = IsAddToGroupAlert(*taskAlert) ? ask_action::kQuarantine : ask_action::kAllow;
  }
  if (alert.As<cPupwareAskAction>()) {
    QON_TRACE(Tracer(), 600) << "Action changed to ALLOW, APPLYTOALL_FALSE for pupware alert";
    question.m_bApplyToAll = 0;
    action = ask_action::kAllow;
  }
  if (action & kRemoval && question.m_nDetectType != kPasswordProtectedType &&
      question.m_nDangerLevel == kMediumDanger &&
      !ReadProductSetting(Environment().Core(), &cBLBaseSettings::m_bDeleteMediumDangerObjects)) {
    QON_TRACE(Tracer(), 600)
        << "Delete action changed to cancel for medium danger object (by settings)";
    action = ask_action::kCancel;
  }
  const auto writeProtected = static_cast<std::uint32_t>(product::NotCuredReason::kWriteProtected);
  if (question.m_nNotCuredReason == writeProtected && action != ask_action::kCancel) {
    QON_TRACE(Tracer(), 600) << "Action changed to cancel for NCREASON_WRITEPROTECT";
    action = ask_action::kCancel;
  }
  return action;
}

void AlertLogic::CustomizeAlert(qon::RecordRef alert, std::uint32_t, std::uint64_t* routing,
                                bool*) {
  if (auto* question = alert.As<cAskObjectAction>()) {
    question->m_bPlaySound = PlaysSound(question->m_nDangerLevel);
  }
  const auto* header = alert.As<TesselStruct161600>();
  if (!routing || !header) return;
  auto processId = static_cast<std::uint32_t>(header->m_nPid);
  const result_t result = m_routing.GetRoutingParams(processId, *routing);
  if (result == qon::sOk) return;
  QON_TRACE(Tracer(), 300) << "AskAction failed to set routing params, error " << qon::Hex(result);
}

bool AlertLogic::PlaysSound(std::uint32_t dangerLevel) const {
  const std::uint32_t eventId = dangerLevel == 1 ? 1 : dangerLevel == kMediumDanger ? 3 : 4;
  const ProductSyncDataAccessor data(Environment().Core(), false);
  const cProductSettings& settings = data.GetData().GetStateData().Settings();
  if (!settings.m_bSoundsEnabled) return false;
  const auto* notification = FindNotification(settings.m_NotificationSettings, eventId, 1);
  return notification && notification->m_bSound;
}

}  // namespace bl
