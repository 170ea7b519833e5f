/*
 * Answers small questions for the start and the life cycle of tasks. Those about the machine go to
 * services of the host through AskHost, which tries again on failure, and end in a plain yes or
 * no, with "no" standing for an unanswered question. The rest are pure functions of their
 * arguments.
 */
#include "startup_helpers.h"

#include "platform/product/self_defence.h"
#include "platform/qon/system_info.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/root.h"
#include "platform/tessel/task_names.h"
#include "qon/exception.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/tessel_imports.h"

namespace bl {

bool IsOsVersionChanged() {
  bool changed = false;
  const qon::result_t result = AskHost<qon::ISystemInfo>(ts_qon::GetSL(), [&](auto& info) {
    return info.IsOsVerChangedAndAdaptationRequired(changed);
  });
  // The flag counts only after a success; otherwise the system is taken as unchanged, which lets
  // IsSelfDefenceAvailable go on to ask the driver's service.
  if (qon::QON_SUCCEEDED(result)) return changed;
  QON_TRACE(ModuleTracer(), 300) << "bl\tFailed to check whether OS version was changed";
  return false;
}

bool IsWorkingOnBattery() {
  bool onBattery = false;
  const qon::result_t result = AskHost<qon::ISystemInfo>(
      ts_qon::GetSL(), [&](auto& info) { return info.IsOnBattery(onBattery); });
  return qon::QON_SUCCEEDED(result) && onBattery;
}

bool IsSelfDefenceAvailable() {
  // The import may be null, which forbids nothing; any answer other than 0 does.
  if (g_tesselImports.IsSelfDefenceForbidden && g_tesselImports.IsSelfDefenceForbidden() != 0) {
    return false;
  }
  if (IsOsVersionChanged()) return false;
  // The answer holds for the whole run: it must not rest on a driver that is busy for a moment.
  return qon::QON_SUCCEEDED(AskHost<product::ISelfDefenceControl>(
      ts_qon::GetSL(), [](auto& control) { return control.CheckAvailable(); }));
}

// The tracer is needed first, to report a missing switch. Without a tracer the switch is not even
// looked for, and the tracer's failure is returned.
qon::result_t EnableBsodAssert(qon::IServiceLocator* locator) {
  qon::objptr_t<qon::ITracer> tracer;
  const qon::result_t traced = locator->GetService(qon::ITracer::iid, 0, tracer.RefVoid());
  if (!qon::QON_SUCCEEDED(traced)) return traced;
  qon::objptr_t<product::IBsodAssert> bsodAssert;
  const qon::result_t result = qon::TraceFailedResult(
      tracer.Get(), "include\\varnpp/bsod_assert", 72, "res",
      locator->GetService(product::IBsodAssert::iid, 0, bsodAssert.RefVoid()),
      "Cannot Get interface varn::IBsodAssert.");
  return qon::QON_SUCCEEDED(result) ? bsodAssert->Enable() : result;
}

const char* PreprocessStateName(std::uint32_t reason) {
  switch (reason) {
    case tessel::kPreprocessScheduledEvent:
      return "PREPROCESS_SHEDULED_EVENT";
    case tessel::kPreprocessStartTask:
      return "PREPROCESS_START_TASK";
    case tessel::kPreprocessRestartTask:
      return "PREPROCESS_RESTART_TASK";
    case tessel::kPreprocessSleepingMode:
      return "PREPROCESS_SLEEPING_MODE";
    case tessel::kPreprocessContinueTask:
      return "PREPROCESS_CONTINUE_TASK";
    case tessel::kPreprocessStartService:
      return "PREPROCESS_START_SERVICE";
    default:
      return "UNKNOWN";
  }
}

// File times count steps of 100 nanoseconds from 1601, which is 11,644,473,600 seconds before
// 1970. So (0, 0) gives 116,444,736,000,000,000, and (1, 5) gives 10,000,050 more: ten million for
// the second and 50 for the microseconds.
std::uint64_t ToFileTime(std::uint64_t secondsSince1970, std::uint64_t microseconds) {
  return ((secondsSince1970 + 11'644'473'600) * 1'000'000 + microseconds) * 10;
}

// Any flag at all rules a profile out, whatever its name.
bool IsOrdinaryProfile(const tessel::cProfileBase& profile) {
  return profile.flags == 0 && profile.name != tessel::profile::kProduct &&
         profile.name != tessel::profile::kProtection;
}

bool IsTaskOver(std::uint32_t state) {
  return state == tessel::kTaskStopped || state == tessel::kTaskCompleted ||
         state == tessel::kTaskFailed;
}

}  // namespace bl
