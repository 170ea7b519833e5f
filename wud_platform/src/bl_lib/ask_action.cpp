// Questions of tasks: the components answer them, or leave them to the user.
#include "common/address_credentials.h"
#include "common/serialize_to_string.h"
#include "common/wildcard.h"
#include "host_signals.h"
#include "platform/product/process_monitor.h"
#include "platform/tessel/records/alerts.h"
#include "qon/tessel_result.h"
#include "startup_helpers.h"

namespace bl {
namespace {

constexpr result_t kAnswered = 1;
// PreprocessTask returns it for a continued task when the signal yields true; false gives
// eNotHandled instead.
constexpr result_t kContinuesLater = 0x00027002;

bool IsUserInterfaceAction(qon::RecordRef info) {
  return info.As<tessel::cGuiAction>() || info.As<tessel::cGuiQuestion>();
}

std::string DescribeForTrace(qon::RecordRef info) {
  return SerializeToString(RecordWithoutCredentials(info).Get());
}

}  // namespace

// A profile marks a question about a task, which PreprocessTask decides; without one it is an
// alert or interface request for AskUser. The two output pointers are used in the second case
// alone. Whatever is thrown becomes eNotHandled, the same result as when nobody answers.
result_t HostSignals::AskAction(const tessel::cProfileBase* profile, std::uint32_t action,
                                qon::RecordRef info, std::uint64_t* userInterface,
                                std::uint32_t* waitForUserInterface) {
  try {
    return profile ? PreprocessTask(*profile, action, info)
                   : AskUser(action, info, userInterface, waitForUserInterface);
  } catch (...) {
    qon::ManageException(Tracer(), "AskAction: ");
    return eNotHandled;
  }
}

// "Not handled" leaves the question to the caller, who shows it to the user.
result_t HostSignals::AskUser(std::uint32_t action, qon::RecordRef info,
                              std::uint64_t* userInterface, std::uint32_t* waitForUserInterface) {
  QON_TRACE(Tracer(), 700) << "AskAction: received action id " << qon::Hex(action);
  // The legacy service goes first, and any result other than eNotHandled ends the question here,
  // before the alert signals below are raised.
  const result_t answer = Signals().LegacyAskAction(action, info);
  if (answer != eNotHandled) {
    QON_TRACE(Tracer(), 700) << "AskAction: legacy BL service returns error: " << qon::Hex(answer);
    return answer;
  }
  if (!info) {
    QON_TRACE(Tracer(), 300) << "AskAction: alert without action info";
    return eNotHandled;
  }
  if (IsUserInterfaceAction(info)) {
    QON_TRACE(Tracer(), 700) << "AskAction: legacy GUI action, actionId is " << action
                             << ", actionInfo is " << DescribeForTrace(info);
    return eNotHandled;
  }
  QON_TRACE(Tracer(), 600) << "AskAction: alert, actionId is " << action << ", actionInfo is "
                           << DescribeForTrace(info);
  // The order matters: listeners learn of the alert, then may change its default action, and
  // ShouldBeShown comes after both, so an automatic answer is sought with a changed default
  // already in place.
  Signals().AlertNotification(action, info);
  const bool hasNewDefault = Signals().DefaultActionChange(action, info);
  if (const auto* alert = info.As<tessel::cAskObjectAction>(); alert && hasNewDefault) {
    QON_TRACE(Tracer(), 700) << "Default action for actionId - " << action << " is changed on "
                             << static_cast<std::int32_t>(alert->m_nDefaultAction);
  }
  if (!ShouldBeShown(action, info)) return kAnswered;

  QON_TRACE(Tracer(), 700) << "Alert will be shown, adjusting appearance";
  bool wait = false;
  Signals().AlertCustomization(info, action, userInterface, &wait);
  if (waitForUserInterface) {
    *waitForUserInterface = wait;
    QON_TRACE(Tracer(), 700) << "Alert should wait for GUI: " << (wait ? "yes" : "no");
  }
  return eNotHandled;
}

// An alert that is not to be shown needs an answer; without one the user gets it after all.
bool HostSignals::ShouldBeShown(std::uint32_t action, qon::RecordRef info) {
  // With no opinion from the components the alert is shown: an empty result counts as true.
  if (Signals().ShouldShowAlert(action, info).value_or(true)) return true;
  QON_TRACE(Tracer(), 700) << "Alert will not be shown, looking for default action";
  if (Signals().AutomaticAnswer(action, info)) return false;
  QON_TRACE(Tracer(), 300) << "Unknown alert, no answer was set, lets show it";
  return true;
}

// Returns what the handler for the reason decided. Restarting a task and starting a service need
// no decision and give sOk, while an unknown reason gives eNotHandled.
result_t HostSignals::PreprocessTask(Profile profile, std::uint32_t reason,
                                     qon::RecordRef argument) {
  const char* name = PreprocessStateName(reason);
  QON_TRACE(Tracer(), 700) << name << " for " << profile.name << " received";
  result_t result = qon::sOk;
  switch (reason) {
    case tessel::kPreprocessScheduledEvent:
      result = OnScheduledTaskStart(profile, argument);
      break;
    case tessel::kPreprocessStartTask:
      result = OnTaskStart(profile, argument);
      break;
    case tessel::kPreprocessRestartTask:
    case tessel::kPreprocessStartService:
      break;
    case tessel::kPreprocessSleepingMode:
      result = CheckSleepingMode(argument);
      break;
    case tessel::kPreprocessContinueTask:
      result = Signals().OnTaskContinue(profile) ? kContinuesLater : eNotHandled;
      break;
    default:
      QON_TRACE(Tracer(), 300) << "Unknown TM action";
      return eNotHandled;
  }
  QON_TRACE(Tracer(), 700) << name << " returned error: " << qon::Hex(result);
  // Translation applies to the start of a task; CheckSleepingMode already translates the failures
  // of its enumeration, and kContinuesLater leaves here as it is.
  return reason == tessel::kPreprocessStartTask ? ts_qon::QonResultToTesselError(result) : result;
}

namespace {

// The path of a process's program; empty when it cannot be had.
std::u16string GetImagePath(product::IProcess& process) {
  qon::objptr_t<product::IApplication> application;
  qon::objptr_t<product::IImage> image;
  std::u16string path;
  // The chain stops at the first failure, so application and image are not dereferenced unless the
  // call before has succeeded.
  const bool found = qon::QON_SUCCEEDED(process.GetApplication(application.Ref())) &&
                     qon::QON_SUCCEEDED(application->GetImage(image.Ref())) &&
                     qon::QON_SUCCEEDED(image->GetPath(path));
  return found ? path : std::u16string();
}

// Looks for a process whose path matches the pattern, stopping at the first. A failed Restart is
// returned with running false; a result other than sOk from Next just ends the search.
result_t IsRunning(product::IProcessEnumerator& processes, const std::u16string& pattern,
                   bool& running) {
  running = false;
  // CheckSleepingMode reuses one enumerator for its entries, so without this the search for the
  // second pattern would begin where the first one stopped.
  const result_t result = processes.Restart();
  if (result != qon::sOk) return result;
  qon::objptr_t<product::IProcess> process;
  while (!running && processes.Next(process.Ref()) == qon::sOk) {
    const std::u16string path = GetImagePath(*process);
    // An empty path means that it could not be read, and must not match a pattern such as a lone
    // asterisk.
    running = !path.empty() && WildcardMatch(path, pattern);
  }
  return qon::sOk;
}

}  // namespace

// Tells whether a program that must not be disturbed has been started since the last question. The
// request itself remembers which ones ran then.
result_t HostSignals::CheckSleepingMode(qon::RecordRef argument) {
  auto* request = argument.As<tessel::cSleepingModeRequest>();
  if (!request) return qon::eInvalidArgument;
  // The monitor is not even asked for unless scheduled tasks are allowed and IsVarnAvailable
  // agrees; either refusal ends in eNotReady like a missing monitor.
  const bool isObserved = m_areScheduledTasksAllowed && IsVarnAvailable();
  const auto monitor =
      isObserved ? qon::TryGetInterface<product::IProcessMonitor>(GetServiceLocator()) : nullptr;
  if (!monitor) {
    QON_TRACE(Tracer(), 300) << "Process monitor is not available";
    return qon::eNotReady;
  }
  qon::objptr_t<product::IProcessEnumerator> processes;
  const result_t enumerated = monitor->EnumerateProcesses(processes.Ref());
  if (enumerated != qon::sOk) return ts_qon::QonResultToTesselError(enumerated);

  // Stands when no checked entry has a running program. Take one checked entry with running 0:
  // once its program starts, the answer is 1 and the flag is set; asked again with the same
  // request it is 0; after the program ends it is eNotFound and the flag is cleared, so that a new
  // start gives 1 again.
  result_t answer = qon::eNotFound;
  for (tessel::cSleepingModeEntry& entry : request->entries) {
    if (entry.check == 0) continue;
    bool running = false;
    const result_t result = IsRunning(*processes, entry.imagePattern, running);
    if (result != qon::sOk) return ts_qon::QonResultToTesselError(result);
    if (running) answer = entry.running == 0 ? 1 : 0;
    // Must follow the comparison above, which needs the old value.
    entry.running = running;
  }
  return answer;
}

}  // namespace bl
