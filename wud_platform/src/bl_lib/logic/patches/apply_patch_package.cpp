/*
 * Runs one patch through the Windows Installer without windows, turns its error codes into results
 * and keeps the last raw code for the whole process.
 */
#include "apply_patch_package.h"

#include <atomic>

#include "platform/windows/last_error.h"
#include "platform/windows/msi.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

std::atomic<std::uint32_t> g_lastMsiError{0};

}  // namespace

qon::result_t MapMsiError(std::uint32_t error) {
  g_lastMsiError = error;
  return error == windows::ERROR_NO_MORE_ITEMS ? qon::eNotFound : qon::Win32ErrorToResult(error);
}

std::uint32_t GetLastMsiError() { return g_lastMsiError; }

qon::result_t ApplyPatchPackage(const std::u16string& package, const std::u16string& commandLine,
                                bool& needsRestart) {
  const std::uint32_t previous = windows::MsiSetInternalUI(windows::INSTALLUILEVEL_NONE);
  if (previous == 0) {
    QON_TRACE(ModuleTracer(), 300) << "Failed to change UILevel";
    return qon::eUnspecified;
  }
  const std::uint32_t error =
      windows::MsiApplyPatch(package, commandLine + u" REBOOT=ReallySuppress");
  // The level holds for the whole process, so the former one comes back before the answer is
  // looked at, after a failure too.
  windows::MsiSetInternalUI(previous);
  const qon::result_t result = MapMsiError(error);
  needsRestart = error == windows::ERROR_SUCCESS_REBOOT_REQUIRED ||
                 error == windows::ERROR_SUCCESS_REBOOT_INITIATED;
  // 3010 and 1641 differ from ERROR_SUCCESS although the patch is in place, so both become success
  // here.
  return needsRestart ? qon::sOk : result;
}

}  // namespace bl
