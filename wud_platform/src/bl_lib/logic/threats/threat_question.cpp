/*
 * Turns a request and a threat context into a filled question record, handed out through an
 * anyptr_t. InitAskAction chooses the path: pupware verdicts get one of four record types, and
 * other threats get a cThreatDisinfectionAskAction. Both paths begin with InitCommonAskActionData,
 * which sets the actions, the process and the task, and then add their own facts. The record is
 * built in a local variable and moved out as the last step, so a failure leaves the caller's
 * pointer as it was. Failures come back as result codes, except for one that is thrown.
 */
#include "threat_question.h"

#include "common/threat_info.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/filesystem.h"
#include "qon/tessel_result.h"
#include "qon/trace.h"
#include "reporting/intake/pupware_detect_event.h"
#include "reporting/writer/application_finder.h"
#include "threat_actions.h"
#include "wud_platform/bl/interfaces/threat_processing_context.h"
#include "wud_platform/bl/retried_step.h"

namespace bl {
namespace {

using antimalware::pupware::EventKind;
using product::IThreatContext;
using qon::result_t;
using reporting::BrowserSettingChange;
using reporting::PupwareBrowserSettingsTypeEnum;
using reporting::PupwareSystemSettingsTypeEnum;
using namespace tessel;
namespace property = product::threat_property_id;

constexpr const char* kSource = "logic\\ask_threat_disinfect_action";
constexpr std::uint32_t kPupwareDetectType = 23, kVulnerabilityDetectType = 60;
constexpr std::u16string_view kVulnerabilityName = u"Host.Vulnerability";
constexpr std::u16string_view kVulnerabilityTask = u"vul";
constexpr std::uint32_t kSourceFlag = 1u << 2;
constexpr std::uint32_t kSpecialAssociation = 3;

// A verdict that cannot be read counts as no pupware, so such a threat takes the ordinary path
// instead of failing here.
bool IsPupwareDetect(IThreatContext& context) {
  product::VerdictInfo verdict;
  return qon::QON_SUCCEEDED(context.GetVerdictInfo(verdict)) &&
         verdict.detectType == kPupwareDetectType;
}

// Either sign is enough: type 60 under another name, or the name in whatever case under another
// type.
bool IsVulnerability(const cAskObjectAction& question) {
  return question.m_nDetectType == kVulnerabilityDetectType ||
         windows::EqualNoCase(question.m_sDetectName, kVulnerabilityName);
}

// Maps 1 to 7 and 2 to 17; other values, such as the 0 that FillSourceFacts starts with, give 0.
std::uint32_t ToOrigin(std::uint32_t origin) { return origin == 1 ? 7 : origin == 2 ? 17 : 0; }

// The calls are chained with && because source may be used only after QueryService has succeeded.
// A failure on the way means false, not an error.
bool HasSpecialAssociation(IThreatContext& context) {
  qon::objptr_t<product::IThreatAssociation> source;
  product::ThreatAssociation association;
  return qon::QON_SUCCEEDED(
             context.QueryService(product::IThreatAssociation::iid, 0, source.RefVoid())) &&
         qon::QON_SUCCEEDED(source->GetAssociation(association)) &&
         association.kind == kSpecialAssociation;
}

// Only sOk itself counts as having the property; another success code is treated as if it were
// missing. The bag is then still null, so FromPropertyBag has to accept a null pointer.
ThreatProcessingContext GetProcessingContext(qon::IObject& source) {
  qon::objptr_t<qon::IObject> object;
  qon::objptr_t<IPropertyBag> properties;
  if (GetThreatProperty(source, property::kProcessingContext, object) == qon::sOk && object) {
    object->QueryInterface(IPropertyBag::iid, properties.RefVoid());
  }
  return ThreatProcessingContext::FromPropertyBag(properties.Get());
}

// These facts are extras: without a source the fields keep their defaults and the question is
// still made. The results of GetThreatProperty are not looked at, which is why each local starts
// at zero instead of being left unset.
void FillSourceFacts(IThreatContext& context, cThreatDisinfectionAskAction& question) {
  qon::objptr_t<qon::IObject> source;
  if (!qon::QON_SUCCEEDED(context.GetThreatSource(source.Ref())) || !source) return;
  question.m_bAssociatedKind3 = HasSpecialAssociation(context);
  std::uint32_t flags = 0, origin = 0;
  GetThreatProperty(*source, property::kSourceFlags, flags);
  question.m_bSourceFlag2 = (flags & kSourceFlag) != 0;
  GetThreatProperty(*source, property::kThreatOrigin, origin);
  question.m_nThreatOrigin = ToOrigin(origin);
  std::int32_t value = 0;
  GetThreatProperty(*source, property::kSourceValue, value);
  question.m_nSourceValue = value;
  const ThreatProcessingContext processing = GetProcessingContext(*source);
  question.m_nProcessingMode = processing.ProcessingMode;
  question.m_bCancelActiveDisinfection = processing.CancelActiveDisinfection;
}

// An empty new value means the old one is shown: old "a" and new "" give "a". If both are empty,
// so is the text taken. Search engine values are cut down before they are returned.
std::u16string GetSettingChangeText(const BrowserSettingChange& change) {
  const std::u16string& text = change.newValue.empty() ? change.oldValue : change.newValue;
  const bool isSearchEngine = change.settingsType == PupwareBrowserSettingsTypeEnum::SearchEngine;
  return isSearchEngine ? antimalware::pupware::CutSearchEngineValue(text) : text;
}

// Decides whether FillChange passes on extensionPath; a setting kind not listed here gets an empty
// value there.
bool IsExtension(const BrowserSettingChange& change) {
  using enum PupwareBrowserSettingsTypeEnum;
  return change.settingsType == Toolbar || change.settingsType == Plugin ||
         change.settingsType == Extension;
}

}  // namespace

// Callers wrap a call in this and go on with what it returns. The expression is text written by
// the caller, so it does not follow when the wrapped call changes.
result_t ThreatQuestionMaker::Check(std::uint32_t line, const char* expression, result_t result,
                                    std::string_view message) const {
  return qon::TraceFailedResult(m_tracer, kSource, line, expression, result, message);
}

result_t ThreatQuestionMaker::InitAskAction(const ThreatRequest& request, IThreatContext& context,
                                            qon::anyptr_t& question) const {
  if (!IsPupwareDetect(context)) return InitThreatQuestion(request, context, question);
  QON_TRACE(m_tracer, 700) << "It is pupware detect.";
  return InitPupwareQuestion(request, context, question);
}

result_t ThreatQuestionMaker::InitThreatQuestion(const ThreatRequest& request,
                                                 IThreatContext& context,
                                                 qon::anyptr_t& out) const {
  cThreatDisinfectionAskAction question;
  // The common data has to come first, because the task type it sets is tested further down.
  result_t result = Check(418,
                          "InitCommonAskActionData(availableActions, allActions, "
                          "systemCriticalTimeout, context, action, *askObjAction)",
                          InitCommonAskActionData(request, context, question));
  if (!qon::QON_SUCCEEDED(result)) return result;
  result = Context2InfectedObjectInfo(context, question);
  if (!qon::QON_SUCCEEDED(result)) {
    // This failure is thrown, unlike the others here, so callers must be ready for an exception as
    // well as a failed result.
    throw qon::CheckResultFailedException(kSource, 508, result,
                                          u"Context2InfectedObjectInfo failed");
  }
  // Runs after Context2InfectedObjectInfo, since the common data sets neither the detect type nor
  // the name that IsVulnerability reads. Only tasks of type kOds are renamed: a vulnerability
  // found by another task keeps that task's type.
  if (question.m_sTaskType == task_type::kOds && IsVulnerability(question)) {
    question.m_sTaskType = kVulnerabilityTask;
  }
  FillSourceFacts(context, question);
  out = qon::anyptr_t(std::move(question));
  return qon::sOk;
}

result_t ThreatQuestionMaker::InitCommonAskActionData(const ThreatRequest& request,
                                                      IThreatContext& context,
                                                      cAskObjectAction& question) const {
  question.m_nAllActions = ToAskActions(request.allActions);
  question.m_nAvailableActions = ToAskActions(request.availableActions);
  question.m_nDefaultAction = ToAskActions(request.defaultAction);
  // The result starts as the default action and holds it until something else is written.
  question.m_nResultAction = question.m_nDefaultAction;
  question.m_nTimeout = request.systemCriticalTimeout;
  question.m_nPid = static_cast<std::int32_t>(GetProcessIdOrZero(context));

  qon::objptr_t<qon::IObject> source;
  result_t result = Check(364, "context->GetThreatSource(askSource.Ref())",
                          context.GetThreatSource(source.Ref()), "GetThreatSource failed");
  if (!qon::QON_SUCCEEDED(result)) return result;
  // A call that succeeds may still give no source. That ends the question here, because the task
  // id is read from the source.
  if (!source) return qon::eNotFound;
  result = Check(365, "GetTesselTaskID(askSource, static_cast<uint32_t&>(askObjAction.m_nTaskId))",
                 GetThreatTaskId(*source, question.m_nTaskId), "GetTesselTaskID failed");
  return qon::QON_SUCCEEDED(result) ? FillTask(question) : result;
}

result_t ThreatQuestionMaker::FillTask(cAskObjectAction& question) const {
  // This id is answered from constants and never looked up in the task manager. For other ids a
  // failed lookup fails the whole question, and the name and type stay unset.
  if (question.m_nTaskId == product::kAntimalwareService) {
    QON_TRACE(m_tracer, 700) << "InitAskAction for AVS task";
    question.m_sTaskType = task_type::kAntimalwareService;
    question.m_sTaskName = kAntimalwareServiceName;
    return qon::sOk;
  }
  cProfileBase task;
  const result_t error = m_tasks.GetTaskInfo(question.m_nTaskId, task);
  // The task manager has its own error codes, so the value is converted before QON_SUCCEEDED may
  // judge it. The trace keeps the raw code.
  const result_t result = ts_qon::TesselErrorToQonResult(error);
  if (!qon::QON_SUCCEEDED(result)) {
    QON_TRACE(m_tracer, 300) << "InitAskAction: Error " << qon::Hex(error)
                             << " getting info for task id=" << question.m_nTaskId;
    return result;
  }
  QON_TRACE(m_tracer, 700) << "InitAskAction: Task id: " << question.m_nTaskId
                           << ", name: " << task.name << ", type: " << task.type
                           << ", runtimeId: " << task.m_nRuntimeId
                           << ", lastErr: " << task.lastError << ", state: " << task.state;
  question.m_sTaskName = task.name;
  question.m_sTaskType = task.type;
  return qon::sOk;
}

result_t ThreatQuestionMaker::InitPupwareQuestion(const ThreatRequest& request,
                                                  IThreatContext& context,
                                                  qon::anyptr_t& question) const {
  const PupwareDetect pupwareDetect(m_tracer, context);
  EventKind event{};
  PupwareSystemSettingsTypeEnum change{};
  result_t result =
      Check(440, "pupwareDetect.GetEventType(eventType)", pupwareDetect.GetEventType(event));
  if (!qon::QON_SUCCEEDED(result)) return result;
  result =
      Check(442, "pupwareDetect.GetChangeType(changeType)", pupwareDetect.GetChangeType(change));
  if (!qon::QON_SUCCEEDED(result)) return result;

  // The value is checked as a number, with SystemSettingsChange as the upper limit. An enumerator
  // added after it would be refused here until the limit is moved.
  const auto number = static_cast<std::uint32_t>(change);
  if (number > static_cast<std::uint32_t>(PupwareSystemSettingsTypeEnum::SystemSettingsChange)) {
    QON_TRACE(m_tracer, 300) << "Unexpected change type: " << number;
    return qon::eUnexpected;
  }
  const auto eventNumber = static_cast<std::uint32_t>(event);
  // Event 0 is a detected change and 1 a rollback; from 2 on the call fails before a record type
  // is chosen.
  if (eventNumber > 1) return qon::eUnexpected;
  const bool isRollback = eventNumber == 1;
  const bool isBrowser = change == PupwareSystemSettingsTypeEnum::BrowserSettingsChange;
  QON_TRACE(m_tracer, 700) << (isRollback ? "It is rollback pupware changes in "
                                          : "It is detected pupware changes in ")
                           << (isBrowser ? "browser settings alert." : "system settings alert.");
  // The type_identity argument carries a record type without building a record, so the four cases
  // below share one call. The captures are references, which is fine as the lambda is used only
  // within this call.
  const auto make = [&]<class Question>(std::type_identity<Question>) {
    return MakePupwareQuestion<Question>(request, context, pupwareDetect, question);
  };
  if (isBrowser) {
    return isRollback ? make(std::type_identity<cPupwareBrowserSettingsChangeRollbackAskAction>())
                      : make(std::type_identity<cPupwareBrowserSettingsChangeAskAction>());
  }
  // Takes in each change that is not a browser settings change, the default browser and the proxy
  // settings among them.
  return isRollback ? make(std::type_identity<cPupwareSystemSettingsChangeRollbackAskAction>())
                    : make(std::type_identity<cPupwareSystemSettingsChangeAskAction>());
}

template <class Question>
result_t ThreatQuestionMaker::MakePupwareQuestion(const ThreatRequest& request,
                                                  IThreatContext& context,
                                                  const PupwareDetect& pupwareDetect,
                                                  qon::anyptr_t& out) const {
  // Chooses trace texts and numbers only. Which FillChange runs is decided by overload: the record
  // must convert to PupwareBrowserChange or to PupwareSystemChange, but not to both, or the call
  // is ambiguous.
  constexpr bool isBrowser = std::is_base_of_v<PupwareBrowserChange, Question>;
  Question question;
  result_t result = Check(isBrowser ? 462 : 485,
                          "InitCommonAskActionData(availableActions, allActions, "
                          "systemCriticalTimeout, context, action, *askObjAction)",
                          InitCommonAskActionData(request, context, question));
  if (!qon::QON_SUCCEEDED(result)) return result;
  result = FillApplication(pupwareDetect, isBrowser ? 578 : 636, question);
  // The record is passed twice, once to be read as the application's data and once to be filled as
  // the change. FillApplication must come first, since FillChange traces the name and path it
  // sets.
  if (qon::QON_SUCCEEDED(result)) result = FillChange(pupwareDetect, question, question);
  // Takes the outcome of both fill steps. They have already passed their own failure through
  // Check, so it goes through twice, first as the inner call and then as the whole step.
  result = Check(isBrowser ? 463 : 486,
                 isBrowser ? "FillPupwareAskAction(pupwareDetect, "
                             "static_cast<cPupwareBrowserSettingsChangeAskAction&>(*askObjAction))"
                           : "FillPupwareAskAction(pupwareDetect, "
                             "static_cast<cPupwareSystemSettingsChangeAskAction&>(*askObjAction))",
                 result);
  if (!qon::QON_SUCCEEDED(result)) return result;
  question.m_bApplyToAll = 1;
  out = qon::anyptr_t(std::move(question));
  return qon::sOk;
}

result_t ThreatQuestionMaker::FillApplication(const PupwareDetect& pupwareDetect,
                                              std::uint32_t line,
                                              cPupwareAskAction& question) const {
  antimalware::pupware::PupwareApplicationInfo application;
  const result_t result = Check(line, "pupwareDetect.GetApplicationInfo(pupwareInfo)",
                                pupwareDetect.GetApplicationInfo(application));
  if (!qon::QON_SUCCEEDED(result)) return result;
  question.m_sApplicationPath = application.imagePath;
  question.m_sApplicationName = GetApplicationName(application.imagePath);
  return qon::sOk;
}

// The name of the file stands in for a program that nobody knows.
std::u16string ThreatQuestionMaker::GetApplicationName(const std::u16string& path) const {
  std::u16string name;
  // A name is not worth losing the question for: if the finder throws, name is still empty and the
  // file name is used below.
  try {
    name = reporting::ApplicationFinder(m_locator, m_tracer).OfPath(path).name;
  } catch (...) {
    qon::ManageException(m_tracer, "");
  }
  // A finder that merely returns the path, in whatever case, has not found a name. For
  // C:\Apps\Tool.exe the result is then Tool.exe. The folder end must not lie beyond the path's
  // length, or substr throws, and here no handler catches it.
  const bool isKnown = !name.empty() && !windows::EqualNoCase(name, path);
  return isKnown ? name : path.substr(qon::filesystem::FindFolderPartEnd(path));
}

result_t ThreatQuestionMaker::FillChange(const PupwareDetect& pupwareDetect,
                                         const cPupwareAskAction& question,
                                         PupwareBrowserChange& change) const {
  reporting::PupwareBrowserTypeEnum browser{};
  std::vector<BrowserSettingChange> settings;
  const result_t result =
      Check(580, "pupwareDetect.GetBrowserSettingsChangeInfo(settingsChangesInfo)",
            pupwareDetect.GetBrowserSettingsChangeInfo(browser, settings));
  if (!qon::QON_SUCCEEDED(result)) return result;
  change.m_nBrowser = static_cast<std::uint32_t>(browser);
  // Adds one entry per setting in the order given; no settings means an empty list and still
  // success. A toolbar with old value "Bar", no new value and path C:\bar.dll becomes setting
  // "Bar" with value C:\bar.dll.
  for (const BrowserSettingChange& setting : settings) {
    change.m_aSettingChanges.push_back(
        {.kind = static_cast<std::uint32_t>(setting.settingsType),
         .setting = GetSettingChangeText(setting),
         .value = IsExtension(setting) ? setting.extensionPath : std::u16string()});
  }
  QON_TRACE(m_tracer, 700) << "Pupware " << question.m_sApplicationName << "("
                           << question.m_sApplicationPath << ") changes browser "
                           << change.m_nBrowser << " settings, (" << change.m_aSettingChanges.size()
                           << " changes).";
  return qon::sOk;
}

result_t ThreatQuestionMaker::FillChange(const PupwareDetect& pupwareDetect,
                                         const cPupwareAskAction& question,
                                         PupwareSystemChange& change) const {
  using enum PupwareSystemSettingsTypeEnum;
  PupwareSystemSettingsTypeEnum type{};
  result_t result =
      Check(638, "pupwareDetect.GetChangeType(changeType)", pupwareDetect.GetChangeType(type));
  if (!qon::QON_SUCCEEDED(result)) return result;
  change.m_nChangeType = static_cast<std::uint32_t>(type);
  // Only a change of the default browser fills the old and new values, and it leaves the setting
  // name alone. The other two branches do the reverse, the last one serving all types not named
  // before it.
  if (type == DefaultBrowserChange) {
    result =
        Check(648, "pupwareDetect.GetDefaultBrowserChangeInfo(oldValue, newValue)",
              pupwareDetect.GetDefaultBrowserChangeInfo(change.m_sOldValue, change.m_sNewValue));
  } else if (type == ProxySettingsChange) {
    result = Check(658, "pupwareDetect.GetNetworkSettingsChangeInfo(settingName)",
                   pupwareDetect.GetNetworkSettingsChangeInfo(change.m_sSettingName));
  } else {
    result = Check(665, "pupwareDetect.GetSystemSettingsChangeInfo(settingName)",
                   pupwareDetect.GetSystemSettingsChangeInfo(change.m_sSettingName));
  }
  // One test serves all three branches, so a new branch must also store its outcome in result.
  if (!qon::QON_SUCCEEDED(result)) return result;
  // Leaves out the quotes along with an empty text: "a" gives " from 'a'", while "" adds nothing
  // to the trace.
  const auto part = [](const char16_t* before, const std::u16string& text, const char16_t* after) {
    return text.empty() ? text : before + text + after;
  };
  QON_TRACE(m_tracer, 700) << "Pupware " << question.m_sApplicationName << "("
                           << question.m_sApplicationPath << ") changes system setting "
                           << change.m_sSettingName << " (type=" << change.m_nChangeType << ")"
                           << part(u" from '", change.m_sOldValue, u"'")
                           << part(u" to '", change.m_sNewValue, u"'");
  return qon::sOk;
}

}  // namespace bl
