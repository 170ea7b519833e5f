/*
 * Turns a threat that the anti-malware component reports into a message to the user interface, and
 * the user's answer back into an action, while the calling thread waits in AskAction. Offers of
 * advanced disinfection first pass WaitForTurn, which lets one thread per session ask at a time,
 * and they end once somebody has chosen it. A wish to exclude something is kept in m_exclusions
 * and retried in the background until the component takes it, it expires or a later decision takes
 * it back. Session changes and task states arrive as events on other threads, so the turns have a
 * lock of their own and the exclusions use the component's.
 */
#include "ask_threat_disinfect_action.h"

#include "common/service_manager.h"
#include "common/threat_info.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/alerts.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/clock.h"
#include "platform/windows/machine.h"
#include "platform/windows/text_case.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "qon/utf.h"
#include "threat_actions.h"
#include "wud_platform/bl/interfaces/active_disinfection.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/active_disinfection_task.h"

QON_RECORD(bl::ThreatsDisinfectionSettings)

namespace bl {
namespace {

using namespace tessel;
namespace threat = product::threat_action;
using windows::EqualNoCase;

constexpr const char* kSource = "logic\\ask_threat_disinfect_action";
constexpr const char16_t* kSettingsSection = u"threats_disinfection";
constexpr std::uint32_t kSilentProcessing = 1;
constexpr std::uint32_t kNobody = 0xFFFFFFFF;              // between two users of the machine
constexpr std::uint64_t kExclusionPatience = 10 * 60'000;  // milliseconds

constexpr result_t kNoUserInterface = 2;
constexpr result_t kUserInterfaceGone = qon::Code(0x8002D001);

// The tasks that raise such questions, by type.
constexpr struct {
  std::u16string_view type;
  std::u16string_view profile;
} kAskingTasks[] = {
    {task_type::kOas, profile::kFileMonitoring},
    {task_type::kMc, profile::kMailMonitoring},
    {task_type::kWm, profile::kWebMonitoring},
    {task_type::kHips, profile::kHips},
    {task_type::kHipsTask, profile::kHipsTask},
    {task_type::kOds, profile::kObjectsScan},
    {task_type::kSystemWatcher, profile::kSystemWatcher},
};

// Questions about threats share an action id; the others have their record's own.
std::uint32_t GetMessageId(qon::RecordRef question, bool offersAdvancedDisinfection) {
  if (!question.As<cThreatDisinfectionAskAction>()) return question.Type()->serid;
  return offersAdvancedDisinfection ? kAskAdvancedDisinfection : kAskObjectAction;
}

// "Report only" and "skip" are one answer to the user: what was offered tells which one he meant.
std::uint32_t GetAnswer(const cAskObjectAction& question, std::uint32_t availableActions) {
  // An answer of "skip" arrives here with both bits set. If skip and cure were offered, the mask
  // clears only the report bit and leaves skip. If neither of the two was offered, both go. Other
  // bits pass even when they were not offered.
  const std::uint32_t answer = ToThreatActions(question.m_nResultAction);
  constexpr std::uint32_t kAlike = threat::kReportOnly | threat::kSkip;
  return answer & (availableActions | ~kAlike);
}

// The variants of a threat share the first three parts of its name.
std::u16string GetFamilyMask(const std::u16string& name) {
  // "Worm.Win32.Abc.d" has its third dot at index 14 and becomes "Worm.Win32.Abc.*". A name with
  // fewer than three dots, such as "Worm.Win32.Abc" or an empty one, comes back whole and without
  // an asterisk.
  std::size_t end = 0;
  for (int part = 0; part < 3; ++part) {
    end = name.find(u'.', part == 0 ? 0 : end + 1);
    if (end == name.npos) return name;
  }
  return name.substr(0, end) + u".*";
}

// Also when another task has found it.
bool Covers(const product::ExclusionRule& rule, const std::u16string& object,
            const std::u16string& threat) {
  // Masks are compared as text without regard to case, not as patterns. A rule without an object
  // mask fits any object, and one without a threat mask any threat. A family rule fits because the
  // threat's own name is turned into the same mask: "Worm.Win32.Abc.e" meets "Worm.Win32.Abc.*".
  return (!rule.hasObjectMask || EqualNoCase(rule.objectMask, object)) &&
         (rule.threatMask.empty() || EqualNoCase(rule.threatMask, threat) ||
          EqualNoCase(rule.threatMask, GetFamilyMask(threat)));
}

product::ExclusionRule MakeExclusionRule(const cAskObjectAction& question, bool isSpecialAlert) {
  product::ExclusionRule rule;
  // Such a rule names neither object nor task, so it holds for the whole family wherever it is
  // found.
  if (isSpecialAlert) {
    rule.threatMask = GetFamilyMask(question.m_sDetectName);
    return rule;
  }
  rule.objectMask = question.m_sObjectName;
  rule.hasObjectMask = !rule.objectMask.empty();
  rule.isObjectMaskLiteral = true;
  rule.threatMask = question.m_sDetectName;
  const std::u16string& task = question.m_sTaskType;
  // Without a task type, or for the service itself, the list of tasks stays empty.
  if (!task.empty() && task != task_type::kAntimalwareService) rule.tasks = {task};
  return rule;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<AskThreatDisinfectAction>(
    0xF6918BA4, Inside<IThreatContextAlertDecider, IThreatsDisinfectionSettings>());

AskThreatDisinfectAction::AskThreatDisinfectAction(LogicEnvironment& environment)
    : Logic(environment, "AskThreatDisinfectAction"), m_routing(GetServiceLocator(), Tracer()) {
  // These events undo what was remembered: a failed disinfection may be offered again, a decided
  // threat ends waiting exclusions, and a change of session wakes the threads that wait for their
  // turn.
  Connect(Signals().OnTaskStateChanged, &AskThreatDisinfectAction::OnTaskStateChanged);
  Connect(Signals().OnThreatsDecided, &AskThreatDisinfectAction::OnThreatsDecided);
  SubscribeEvents<qon::ISessionEventsSource>(this);
}

void AskThreatDisinfectAction::OnTaskStateChanged(const cProfileBase& task) {
  if (HasDisinfectionFailed(task)) ForgetAdvancedDisinfection();
}

// Without an answer all exclusions end: the user would rather be asked again.
void AskThreatDisinfectAction::OnThreatsDecided(const std::vector<std::uint64_t>& threatIds) {
  {
    // Held just for this look, so that the lookup of the threats below keeps nobody else waiting.
    std::scoped_lock lock(Lock());
    if (m_exclusions.empty()) return;  // there may be very many threats
  }
  std::vector<product::ThreatInfo> threats;
  const result_t known = TryThreeTimes([&] {
    return qon::GetInterface<product::IThreatsInfoProvider>(GetServiceLocator())
        ->GetThreatsByIDs(threatIds, threats);
  });
  // An exclusion goes if its threat's id was decided, or if its rule covers a decided threat by
  // path and name. The second case needs the lookup, which is why a failed lookup ends them all.
  TakeBackExclusions([&](const Exclusion& exclusion) {
    return !qon::QON_SUCCEEDED(known) || std::ranges::count(threatIds, exclusion.threatId) != 0 ||
           std::ranges::any_of(threats, [&](const product::ThreatInfo& threat) {
             return Covers(exclusion.rule, threat.objectPath, threat.detectName);
           });
  });
}

result_t AskThreatDisinfectAction::AskAction(std::uint32_t availableActions,
                                             std::uint32_t allActions,
                                             std::uint32_t systemCriticalTimeout,
                                             product::IThreatContext* context,
                                             std::uint32_t& action, bool& applyToAll) {
  return Guard([&]() -> result_t {
    QON_TRACE(Tracer(), 600) << "AskAction: Available actions "
                             << ThreatActionsText(availableActions) << ", all actions "
                             << ThreatActionsText(allActions) << ", default action "
                             << ThreatActionsText(action)
                             << ", timeout = " << systemCriticalTimeout;
    if (!context) return qon::eInvalidArgument;
    // Only traced: the question is still asked, and an unanswered one leaves this default to the
    // caller.
    if (action & ~availableActions) {
      QON_TRACE(Tracer(), 300) << "Default action is not listed in available actions";
    }
    // Keeps the caller's default, because the answer overwrites action and a lost race has to put
    // it back.
    const ThreatRequest request{availableActions, allActions, systemCriticalTimeout, action};
    return availableActions & threat::kAdvancedDisinfection
               ? OfferAdvancedDisinfection(request, *context, action, applyToAll)
               : Ask(request, *context, action, applyToAll);
  });
}

result_t AskThreatDisinfectAction::OfferAdvancedDisinfection(const ThreatRequest& request,
                                                             product::IThreatContext& context,
                                                             std::uint32_t& action,
                                                             bool& applyToAll) {
  // Must live until the return, as its end lets the next thread ask. The check below comes after
  // the wait because the one who asked before may have chosen the disinfection meanwhile.
  const auto turn = WaitForTurn(context);
  if (!MayOfferAdvancedDisinfection()) return qon::eCancelled;
  const result_t result = Ask(request, context, action, applyToAll);
  // An error or another answer does not use up the offer, so the next such threat raises it again.
  if (result != qon::sOk || action != threat::kAdvancedDisinfection) return result;
  // Another user may have chosen it meanwhile.
  if (!m_isAdvancedDisinfectionChosen.exchange(true)) return qon::sOk;
  action = request.defaultAction;
  return qon::eCancelled;
}

bool AskThreatDisinfectAction::MayOfferAdvancedDisinfection() const {
  if (m_isAdvancedDisinfectionChosen) return false;
  const auto manager = qon::TryGetInterface<IActiveDisinfectionManager>(GetServiceLocator());
  // Without a registered manager nothing is known to be done, and the offer stands.
  return !manager || !manager->IsDisinfectionDone();
}

std::shared_ptr<void> AskThreatDisinfectAction::WaitForTurn(product::IThreatContext& context) {
  // Starts as the default route, which stands for whoever is at the console when no session can be
  // found for the process.
  std::uint64_t concerned = AlertRouting::kDefault;
  Guard([&] {
    std::uint32_t processId = GetProcessIdOrZero(context);
    return m_routing.GetRoutingParams(processId, concerned);
  });
  const auto self = std::this_thread::get_id();
  std::uint64_t session = concerned;
  std::unique_lock lock(m_turnsLock);
  // The console is read anew at each wake-up. If session 1 is being asked and session 2 comes to
  // the console, a waiter on the default route finds no turn for 2 and goes on. While nobody is
  // there, it keeps to the last session. A thread that already has the turn passes at once;
  // otherwise it would wait for itself.
  m_turnsChanged.wait(lock, [&] {
    const std::uint32_t atConsole = windows::WTSGetActiveConsoleSessionId();
    if (concerned == AlertRouting::kDefault && atConsole != kNobody) session = atConsole;
    const auto turn = m_turns.find(session);
    return turn == m_turns.end() || turn->second == self;
  });
  // The inner call gets no handle, so that its end does not give away the turn that the outer call
  // still needs.
  if (!m_turns.emplace(session, self).second) return nullptr;  // within a question of this thread
  // The pointer serves only as a handle: its deleter destroys nothing but removes the turn. It
  // uses the session in which the turn began, even if the console has changed hands since. All
  // waiters are woken because they may wait for different sessions.
  return {this, [this, session](void*) {
            std::scoped_lock ended(m_turnsLock);
            m_turns.erase(session);
            m_turnsChanged.notify_all();
          }};
}

result_t AskThreatDisinfectAction::OnSessionChange(qon::SessionChange) {
  // The console's session is not guarded by this lock. Taking it here still keeps a waiter from
  // missing the event between its check and its sleep.
  std::scoped_lock lock(m_turnsLock);
  m_turnsChanged.notify_all();
  return qon::sOk;
}

result_t AskThreatDisinfectAction::Ask(const ThreatRequest& request,
                                       product::IThreatContext& context, std::uint32_t& action,
                                       bool& applyToAll) {
  qon::anyptr_t question;
  const ThreatQuestionMaker maker(GetServiceLocator(), Tracer(), Environment().GetTM());
  result_t result = qon::TraceFailedResult(
      Tracer(), kSource, 715,
      "InitAskAction(availableActions, allActions, systemCriticalTimeout, context, action, "
      "askObjAction, associatedIo)",
      maker.InitAskAction(request, context, question), "Failed to init ask action");
  // Nothing is sent for a threat that cannot be described, and action and applyToAll stay as they
  // were.
  if (!qon::QON_SUCCEEDED(result)) return result;

  const bool offersAdvanced = request.availableActions & threat::kAdvancedDisinfection;
  result = SendQuestion(GetMessageId(question, offersAdvanced), question);
  // With nobody to answer, the caller's action stands for this one threat only.
  if (result == qon::eInvalidState) applyToAll = false;
  if (!qon::QON_SUCCEEDED(result)) return result;

  const auto& answered = *question.As<cAskObjectAction>();
  action = GetAnswer(answered, request.availableActions);
  applyToAll = answered.m_bApplyToAll != 0;
  QON_TRACE(Tracer(), 600) << "AskAction: Result action is " << ThreatActionsText(action)
                           << ", applyToAll = " << applyToAll;
  // Only this answer adds an exclusion. With another one the user has changed his mind, and
  // pending exclusions that cover the same object and threat are dropped.
  if (action & threat::kAddToExclusions) {
    const auto isSpecial = IsSpecialAlert(answered.m_sTaskType);
    if (isSpecial) AddToExclude(answered, *isSpecial);
  } else {
    TakeBackExclusions([&](const Exclusion& exclusion) {
      return Covers(exclusion.rule, answered.m_sObjectName, answered.m_sDetectName);
    });
  }
  return qon::sOk;
}

// Comes back with the answer in the question, or with "invalid state" without a user interface.
result_t AskThreatDisinfectAction::SendQuestion(std::uint32_t messageId,
                                                qon::RecordRef question) const {
  const qon::FileTime start = qon::GetCurrentUtcTime();
  const result_t error = Environment().SendMessage(kQuestionClass, messageId, question);
  // Compared as they arrive, before the conversion below: all three mean that no answer came, and
  // the caller gets one code for them.
  if (error == kNoUserInterface || error == kUserInterfaceGone || error == qon::eTimeout) {
    QON_TRACE(Tracer(), 500) << "AskAction: "
                             << (error == kNoUserInterface ? "No UI available"
                                                           : "UI has disconnected")
                             << ", return " << qon::Hex(qon::eInvalidState);
    return qon::eInvalidState;
  }
  const result_t result = ts_qon::TesselErrorToQonResult(error);
  if (!qon::QON_SUCCEEDED(result)) {
    // File times count steps of 100 nanoseconds, so a difference of 20,000 is 2,000 microseconds.
    const std::uint64_t microseconds = (qon::GetCurrentUtcTime() - start) / 10;
    qon::TraceFailedResult(
        Tracer(), kSource, 743, "ts_qon::TesselErrorToQonResult(err)", result,
        "AskAction: Failed, call duration - " + std::to_string(microseconds) + " microseconds.");
  }
  return result;
}

std::optional<bool> AskThreatDisinfectAction::IsSpecialAlert(const std::u16string& taskType) const {
  // Comes first because the service is not in the table and would otherwise count as a task
  // without exclusions.
  if (EqualNoCase(taskType, task_type::kAntimalwareService)) return false;
  const auto asking =
      std::find_if(std::begin(kAskingTasks), std::end(kAskingTasks),
                   [&](const auto& task) { return EqualNoCase(task.type, taskType); });
  ITaskManager& tasks = Environment().GetTM();
  cCfg configuration;
  if (asking == std::end(kAskingTasks)) return std::nullopt;
  // Only success matters here; the configuration that was read is not used.
  const result_t known = tasks.GetProfileInfo(asking->profile, configuration);
  if (!qon::QON_SUCCEEDED(known)) return std::nullopt;
  // True makes the exclusion one of the whole family, false one of this object and threat. A scan
  // always gets the first; file monitoring gets it only while a profile named by the task type
  // itself is running.
  if (EqualNoCase(taskType, task_type::kOds)) return true;
  if (!EqualNoCase(taskType, task_type::kOas)) return false;
  cProfileTree profile;
  return qon::QON_SUCCEEDED(tasks.GetProfileInfo(taskType, profile)) &&
         profile.state == kTaskRunning;
}

void AskThreatDisinfectAction::AddToExclude(const cAskObjectAction& question, bool isSpecialAlert) {
  QON_TRACE(Tracer(), 700) << "AddToExclude, is special alert = " << isSpecialAlert;
  const std::uint64_t threatId = question.m_qwThreatId;
  // This decision ends no exclusion that covers the threat, too.
  auto exclusions = qon::TakeUnder(Lock(), m_exclusions);
  if (threatId != 0) Signals().OnThreatsDecided({threatId});
  // The end is exclusive: made at tick 1,000,000, it is valid up to 1,599,999 and over at
  // 1,600,000.
  const auto exclusion =
      std::make_shared<const Exclusion>(threatId, MakeExclusionRule(question, isSpecialAlert),
                                        windows::GetTickCount64() + kExclusionPatience);
  exclusions.push_back(exclusion);
  {
    std::scoped_lock lock(Lock());
    // Inserts instead of assigning, since another thread may have added exclusions while the list
    // was empty.
    m_exclusions.insert(m_exclusions.end(), exclusions.begin(), exclusions.end());
  }
  // The same object, threat and id give the same key, as in "C:\a.exe|Worm.Win32.Abc.d|7", which
  // marks a repeated wish as one that is already being retried.
  const std::u16string thing = exclusion->rule.objectMask + u'|' + exclusion->rule.threatMask +
                               u'|' + qon::FromUtf8(std::to_string(threatId));
  // Holds the exclusion weakly, so that removing it from m_exclusions is enough to end the
  // retries. A wish that is gone or expired returns sOk, since any failure would have it tried
  // again.
  RetryUntilDone(thing, [this, wanted = std::weak_ptr(exclusion)] {
    const auto exclusion = wanted.lock();
    const bool isWanted = exclusion && windows::GetTickCount64() < exclusion->end;
    return isWanted ? Exclude(*exclusion) : qon::sOk;
  });
}

void AskThreatDisinfectAction::TakeBackExclusions(
    const std::function<bool(const Exclusion&)>& isMeant) {
  const std::uint64_t now = windows::GetTickCount64();
  std::scoped_lock lock(Lock());
  // Expired ones leave on each call, whatever was meant. The predicate runs under the lock, so it
  // should stay short.
  std::erase_if(m_exclusions, [&](const auto& exclusion) {
    return now >= exclusion->end || isMeant(*exclusion);
  });
}

result_t AskThreatDisinfectAction::Exclude(const Exclusion& exclusion) const {
  qon::objptr_t<product::IThreatsOperations> operations;
  const result_t found = qon::TraceFailedResult(
      Tracer(), kSource, 816, "qon::GetInterface(GetServiceLocator(), threatOperations.Ref())",
      qon::GetInterface(GetServiceLocator(), operations));
  if (!qon::QON_SUCCEEDED(found)) return found;
  if (exclusion.threatId != 0) {
    const result_t result =
        TryThreeTimes([&] { return operations->ExcludeThreat(exclusion.threatId); });
    // Does not stop the rule from being added, and the result depends on the rule alone. If that
    // is refused, the next retry comes through here again.
    if (!qon::QON_SUCCEEDED(result)) {
      QON_TRACE(Tracer(), 300) << "Failed to exclude threat, res = " << qon::Hex(result);
    }
  }
  const product::ExclusionRule& rule = exclusion.rule;
  if (rule.objectMask.empty() && rule.threatMask.empty()) {
    // It would exclude everything.
    QON_TRACE(Tracer(), 300) << "Nothing to exclude: neither the object nor the threat has a name";
    return qon::sOk;
  }
  const result_t result = operations->AddExclusionRule(rule);
  // A rule that is already in force is what was wanted; as a failure it would be retried to the
  // end.
  if (result == qon::eAlreadyExists || result == qon::eAlreadyDone) return qon::sOk;
  return qon::TraceFailedResult(Tracer(), kSource, 874,
                                "threatOperations->AddExclusionRule(exclusionRule)", result);
}

result_t AskThreatDisinfectAction::DecideTaskAlert(AlertDecision& decision, const cProfileBase&,
                                                   const qon::anyptr_t&) {
  decision = AlertDecision::kUndecided;
  return qon::sOk;
}

result_t AskThreatDisinfectAction::DecideAlert(AlertDecision& decision, std::uint32_t,
                                               qon::RecordRef alert) {
  // Set before the check, so that a decision left over from the caller does not pass for one made
  // here.
  decision = AlertDecision::kUndecided;
  const auto* question = alert.As<cThreatDisinfectionAskAction>();
  if (question && question->m_nProcessingMode == kSilentProcessing) {
    QON_TRACE(Tracer(), 700) << "Alert is disabled by threat processing context";
    decision = AlertDecision::kHide;
  }
  return qon::sOk;
}

result_t AskThreatDisinfectAction::SetThreatsDisinfectionFlags(bool value) {
  return Guard([&] {
    const ServiceManager manager(qon::GetInterface<qon::ISettingsManager>(GetServiceLocator()));
    ThreatsDisinfectionSettings settings;
    // Reads the stored record first, so that flag1 is written back as it was. If there is none,
    // the failure ends this function before anything is written.
    manager.GetServiceSettings(kSettingsSection, settings);
    // Saves the write when both flags already have the value.
    if (settings.flag0 == value && settings.flag2 == value) return;
    settings.flag0 = settings.flag2 = value;
    manager.SetServiceSettings(kSettingsSection, settings);
  });
}

}  // namespace bl
