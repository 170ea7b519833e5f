/*
 * Runs the product's tool as a child process, has it describe the machine in a temporary file, and
 * copies that file to where the caller wants it. SaveSystemInfo builds the command line,
 * RunZarnAndWaitForCompletion starts the program and turns its exit code into a result, and
 * WaitForEnd watches over it meanwhile, ending it when it takes too long or is no longer wanted.
 * Nothing is copied unless the tool has ended by itself with code 0.
 */
#include "system_info_saver_logic.h"

#include "common/temp_file.h"
#include "platform/windows/child_process.h"
#include "platform/windows/clock.h"
#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/sync.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\error_report\\system_info_saver_logic";
// Half an hour for the tool's work, and one minute more for it to disappear once it has been
// terminated.
constexpr std::uint64_t kTimeout = 1'800'000, kTerminationTimeout = 60'000;  // milliseconds
// Also about how long a wish to stop may go unnoticed, as needToStop is asked only between two
// waits.
constexpr std::uint32_t kPollInterval = 1'000;

std::u16string GetTempFolder() {
  std::u16string folder = windows::GetTempPath();
  qon::Check(!folder.empty(), kSource, 76);
  if (folder.back() == u'\\') folder.pop_back();
  return folder;
}

// "Timeout" or "cancelled" for a program that was ended here.
result_t WaitForEnd(windows::StartedProcess& process, const std::function<bool()>& needToStop,
                    qon::ITracer* tracer) {
  std::uint64_t deadline = windows::GetTickCount64() + kTimeout;
  result_t status = qon::sOk;
  // Does not leave the loop: the status is remembered and the deadline set anew, and the waiting
  // goes on until the process is really gone, since it may still hold the temporary file.
  const auto terminate = [&](result_t reason, const char* text) {
    QON_TRACE(tracer, 300) << text;
    process.Terminate();
    status = reason;
    deadline = windows::GetTickCount64() + kTerminationTimeout;
  };
  result_t waited;
  // qon::sFalse means that the interval has passed and the process still runs. One that ends
  // within the first interval is never asked about stopping.
  while ((waited = qon::WaitForHandle(process, kPollInterval)) == qon::sFalse) {
    const bool isOverdue = windows::GetTickCount64() > deadline;
    if (status != qon::sOk) {
      QON_TRACE(tracer, 500) << "Waiting for ZARN termination";
      // A driver may hold it for ever.
      if (isOverdue) return status;
    } else if (isOverdue) {
      terminate(qon::eTimeout, "ZARN execution timeout occured");
    } else if (needToStop && needToStop()) {
      terminate(qon::eCancelled, "ZARN execution interrupted");
    }
  }
  qon::TraceFailedResult(tracer, kSource, 123, "waitResult", waited);
  // A wait that itself failed reports its own code. Otherwise the status counts, so a program that
  // was ended here gives timeout or cancelled and not its exit code.
  return qon::QON_SUCCEEDED(waited) ? status : waited;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<SystemInfoSaverLogic>(0xED49340A, Inside<ICallerService>());

SystemInfoSaverLogic::SystemInfoSaverLogic(LogicEnvironment& environment)
    : Logic(environment, "SystemInfoSaverLogic") {}

result_t SystemInfoSaverLogic::SaveSystemInfo(const std::u16string& path, std::uint32_t kind,
                                              const std::function<bool()>& needToStop) {
  return Guard([&] {
    const std::u16string folder = GetTempFolder();
    // A new GUID for each call keeps runs at the same time apart. The extension is missing because
    // the tool appends .txt itself.
    const std::u16string name = u"{" + qon::GuidToString(qon::CreateGuid()) + u"}_~sysinfo";
    // What the tool has written so far goes with the request.
    const TempFile result{folder + u"\\" + name + u".txt"};
    // The program's name is not part of it.
    std::u16string arguments =
        u" /nozip /qn /quiet /filename=\"" + name + u"\" /path=\"" + folder + u"\" /eula=1 /l=";
    qon::AppendNumber(arguments, kind);
    const result_t saved = qon::TraceFailedResult(
        Tracer(), kSource, 46,
        "RunZarnAndWaitForCompletion(GetZarnExePath(), zarnArguments, needToStop)",
        RunZarnAndWaitForCompletion(GetZarnExePath(), arguments, needToStop));
    // The copy is tried only after the tool has succeeded. A file that is already at the target is
    // not overwritten but makes the call fail.
    if (!qon::QON_SUCCEEDED(saved) || windows::CopyFile(result.Path(), path, /*failIfExists=*/true))
      return saved;
    // Fetched before the trace is written, as other calls may change the last error.
    const result_t copied = qon::Win32ErrorToResult(windows::GetLastError());
    QON_TRACE(Tracer(), 300) << "Failed to copy ZARN result from " << result.Path() << " to "
                             << path << " : " << qon::ResultText{copied};
    return copied;
  });
}

// The environment may name another program; otherwise it is HostVitals.exe in the product's
// folder.
std::u16string SystemInfoSaverLogic::GetZarnExePath() const {
  std::u16string path = ExpandEnvironmentString(u"%ProductRoot%");
  qon::filesystem::Append(path, GetEnvironmentString(u"ZarnExeFileName", u"HostVitals.exe"));
  return path;
}

// The caller learns only that the tool failed, not how: an exit code of 3 becomes eUnspecified,
// and the 3 is found in the trace alone. A program that could not be started gives the system's
// error.
result_t SystemInfoSaverLogic::RunZarnAndWaitForCompletion(
    const std::u16string& path, const std::u16string& arguments,
    const std::function<bool()>& needToStop) const {
  QON_TRACE(Tracer(), 700) << "ZARN exe path: [" << path << "], arguments: [" << arguments << "]";
  windows::StartedProcess process;
  const bool isStarted = process.Create({.path = path, .commandLine = arguments}, u"");
  const result_t started = qon::TraceFailedResult(
      Tracer(), kSource, 93,
      "qon::windows::CreateProcessAsCurrentUser(zarnExePath.c_str(), zarnArguments.c_str(), "
      "process)",
      isStarted ? qon::sOk : qon::Win32ErrorToResult(windows::GetLastError()));
  if (!isStarted) return started;
  QON_TRACE(Tracer(), 700) << "ZARN started successfully";
  const result_t ended = WaitForEnd(process, needToStop, Tracer());
  // Asked in any case: the system keeps a program that has ended until somebody does.
  const std::optional<std::uint32_t> exitCode = process.GetExitCode();
  if (ended != qon::sOk) return ended;
  if (!qon::TraceFailedCheck(Tracer(), kSource, 131, "::GetExitCodeProcess(process, &exitCode)",
                             exitCode.has_value())) {
    return qon::eUnexpected;
  }
  if (*exitCode == 0) {
    QON_TRACE(Tracer(), 700) << "ZARN exited normally";
    return qon::sOk;
  }
  QON_TRACE(Tracer(), 300) << "ZARN exited with code " << *exitCode;
  return qon::eUnspecified;
}

}  // namespace bl
