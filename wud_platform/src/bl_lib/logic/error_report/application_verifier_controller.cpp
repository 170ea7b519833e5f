#include "application_verifier_controller.h"

#include <cstdio>

#include "platform/qon/host_control.h"
#include "qon/datetime.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/bl_lib/settings_reader.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\application_verifier_controller";
constexpr std::uint32_t kNeededReboots = 3;

}  // namespace

const LogicConstructor kConstructor =
    Constructs<ApplicationVerifierController, IRebootCounters>(0x7D323FEE);

ApplicationVerifierController::ApplicationVerifierController(
    LogicEnvironment& environment, qon::objptr_t<IRebootCounters> rebootCounters)
    : Logic(environment, "ApplicationVerifierController"),
      m_rebootCounters(std::move(rebootCounters)) {
  Connect(Signals().OnStartup, &ApplicationVerifierController::UpdateApplicationVerifier);
}

// What fails leaves the system's checks as they are.
void ApplicationVerifierController::UpdateApplicationVerifier(bool) {
  qon::objptr_t<qon::IDiagnosticsControl> control;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), control), kSource, 32);
  AppVerifierParams params;
  SettingsReader reader(GetServiceLocator(), ExpandEnvironmentString(u"%Data%"));
  if (!qon::QON_SUCCEEDED(reader.ParseConfig(params))) return;
  if (!IsWanted(params)) {
    control->SetPageHeapMode(0, 0);
    return;
  }
  QON_TRACE(Tracer(), 700) << "AppVerifier on with PageHeapRandomProbability "
                           << params.PageHeapRandomProbability;
  control->SetPageHeapMode(params.UntilPeriod, params.PageHeapRandomProbability);
}

bool ApplicationVerifierController::IsWanted(const AppVerifierParams& params) const {
  if (qon::FileTimeToUnixSeconds(qon::GetCurrentUtcTime()) > params.UntilPeriod) {
    QON_TRACE(Tracer(), 700) << "AppVerifier off because untilPeriod is " << params.UntilPeriod;
    return false;
  }
  if (GetMachineSpecificPercent() >= params.ProbabilityPercent) {
    QON_TRACE(Tracer(), 700) << "AppVerifier off because of percent " << params.ProbabilityPercent;
    return false;
  }
  const std::uint32_t reboots = m_rebootCounters->GetRebootsSinceInstall();
  if (reboots < kNeededReboots) {
    QON_TRACE(Tracer(), 700) << "AppVerifier off because there was " << reboots << " reboots";
    return false;
  }
  return true;
}

std::uint32_t ApplicationVerifierController::GetMachineSpecificPercent() const {
  const std::string id = qon::ToUtf8(ExpandEnvironmentString(u"%PCID%"));
  unsigned parts[6] = {};
  const int read = std::sscanf(id.c_str(), "{%8X-%4X-%4X-%4X-%8X%4X}", &parts[0], &parts[1],
                               &parts[2], &parts[3], &parts[4], &parts[5]);
  std::uint32_t all = 0;
  for (const unsigned part : parts) all ^= part;
  // Machines without an id are chosen last, or all of them would be in the smallest share.
  const std::uint32_t percent = read == std::ssize(parts) ? all % 100 : 99;
  QON_TRACE(Tracer(), 700) << "Machine specific percent is " << percent;
  return percent;
}

}  // namespace bl
