/*
 * Carries out stop, import and exit commands, each in a plain form and in one that takes a
 * password. The password forms ask m_passwordHandler first and go on to the plain form only when
 * it answers exactly sOk; any other answer goes back to the caller unchanged. The plain forms work
 * through the task manager, the settings transfer service and the exit locker. GetForCaller makes
 * a second facade that differs only in its password handler, so commands given through it run the
 * same code.
 */
#include "shell_service_facade.h"

#include "platform/qon/host_control.h"
#include "platform/tessel/task_manager.h"
#include "qon/system.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSettingsArea = "Settings";
constexpr const char* kExitArea = "Exit";

// Users know the firewall by the name of one of its parts.
std::string ProfileToStop(const std::string& taskName) {
  // "Firewall" becomes the name of the group, which the test sees as "FirewallGroup"; any other
  // name passes through, "Updater" as "Updater".
  return tessel::profile::kFirewall == taskName ? std::string(tessel::profile::kFirewallGroup)
                                                : taskName;
}

}  // namespace

// The two interfaces named after the class match the constructor's parameters after the
// environment, in the same order.
const LogicConstructor kConstructor =
    Constructs<ShellServiceFacade, IPasswordHandler, IProductExitLocker>(0x8E9A921E,
                                                                         Inside<ICallerService>());

ShellServiceFacade::ShellServiceFacade(LogicEnvironment& environment,
                                       qon::objptr_t<IPasswordHandler> passwordHandler,
                                       qon::objptr_t<IProductExitLocker> exitLocker)
    : Logic(environment, "ShellServiceFacade"),
      m_passwordHandler(std::move(passwordHandler)),
      m_exitLocker(std::move(exitLocker)) {}

// A monitoring task would be started again: it ends by being disabled, until the next start.
result_t ShellServiceFacade::StopTask(const std::string& taskName) {
  return Guard([&] {
    tessel::ITaskManager& tasks = Environment().GetTM();
    tessel::cProfileBase profile;
    // The lookup uses the name as the caller gave it, before ProfileToStop changes it, so an
    // unknown name ends here and no command is sent.
    if (taskName.empty() || !qon::QON_SUCCEEDED(tasks.GetProfileInfo(taskName, profile))) {
      return qon::eInvalidArgument;
    }
    const std::string name = ProfileToStop(taskName);
    // Whether the task is monitoring comes from the profile that was asked for, while the command
    // goes to name, which for the firewall is its group.
    const result_t result = profile.isMonitoring
                                ? tasks.EnableProfile(name, /*enable=*/false, /*store=*/false)
                                : tasks.SetProfileState(name, tessel::TaskRequest::kStop);
    if (qon::QON_SUCCEEDED(result)) return qon::sOk;
    // Only these two failures reach the caller as they are. A task manager that answers eNotReady,
    // for instance, is reported as eUnspecified.
    const bool isTold = result == qon::eNotSupported || result == qon::eLocked;
    return isTold ? result : qon::eUnspecified;
  });
}

result_t ShellServiceFacade::Import(const std::u16string& path) {
  return Guard([&] {
    qon::objptr_t<qon::ISettingsTransfer> transfer;
    const result_t result = qon::GetInterface(GetServiceLocator(), transfer);
    return qon::QON_SUCCEEDED(result) ? transfer->Import(path) : result;
  });
}

result_t ShellServiceFacade::Exit() {
  return Guard([&] {
    QON_TRACE(Tracer(), 700) << "Exit command";
    bool isExitLocked = false;
    // isExitLocked counts only if the query itself succeeded; a failed query ends the command
    // without an exit.
    const result_t result =
        qon::TraceFailedResult(Tracer(), "logic\\shell_service_facade", 118,
                               "m_exitLocker->IsProductExitLocked(isExitLocked)",
                               m_exitLocker->IsProductExitLocked(isExitLocked));
    if (!qon::QON_SUCCEEDED(result)) return result;
    if (isExitLocked) {
      QON_TRACE(Tracer(), 700) << "Skip exit because product exit is locked";
      return qon::eLocked;
    }
    return ts_qon::TesselErrorToQonResult(Environment().GetTM().Exit(0));
  });
}

result_t ShellServiceFacade::CheckPassword(const std::u16string& password,
                                           const std::string& area) {
  return m_passwordHandler->CheckPasswordForArea(password, area);
}

result_t ShellServiceFacade::Stop(const std::string& taskName, const std::u16string& password) {
  QON_TRACE(Tracer(), 700) << "Stop " << taskName << " command";
  const result_t answer = CheckPassword(password, kSettingsArea);
  // Compared with sOk itself and not through QON_SUCCEEDED: sFalse for a wrong password and
  // kAreaNotProtected must both end the command here. An area without protection therefore refuses
  // the command rather than letting it through.
  return answer == qon::sOk ? StopTask(taskName) : answer;
}

result_t ShellServiceFacade::Import(const std::u16string& path, const std::u16string& password) {
  QON_TRACE(Tracer(), 700) << "Import " << path << " command";
  const result_t answer = CheckPassword(password, kSettingsArea);
  return answer == qon::sOk ? Import(path) : answer;
}

result_t ShellServiceFacade::SecureExit(const std::u16string& password) {
  QON_TRACE(Tracer(), 700) << "Secure exit command";
  const result_t answer = CheckPassword(password, kExitArea);
  // The right password does not override the lock: Exit() still asks the exit locker and may
  // answer eLocked.
  return answer == qon::sOk ? Exit() : answer;
}

// Whoever tries passwords does so in his own name.
result_t ShellServiceFacade::GetForCaller(std::uint32_t processId, qon::InterfaceId id,
                                          void** out) {
  return Guard([&] {
    const auto passwords = qon::query_interface_cast<ICallerService>(m_passwordHandler);
    qon::objptr_t<IPasswordHandler> ofCaller;
    const result_t result =
        passwords->GetForCaller(processId, IPasswordHandler::iid, ofCaller.RefVoid());
    if (!qon::QON_SUCCEEDED(result)) return result;
    // The new facade shares m_exitLocker, so a lock on the exit holds for this caller too. The
    // pointer from MakeLogic ends with this statement; what keeps the facade alive afterwards is
    // the reference that QueryInterface puts into out.
    return MakeLogic<ShellServiceFacade>(Environment(), ofCaller, m_exitLocker)
        ->QueryInterface(id, out);
  });
}

}  // namespace bl
