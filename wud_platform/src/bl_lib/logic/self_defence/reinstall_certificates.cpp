#include "reinstall_certificates.h"

#include "platform/product/drivers.h"
#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\win10support\\reinstall_certificates";
}  // namespace

const LogicConstructor kConstructor =
    Constructs<ReinstallCertificates, IPersistentStorage>(0xE96ED7EF);

ReinstallCertificates::ReinstallCertificates(LogicEnvironment& environment,
                                             const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ReinstallCertificates"),
      m_isDue(storage, "ReinstallCertificates", "IsDue") {
  Connect(Signals().OnPostOsUpgrade, &ReinstallCertificates::ReinstallAfterOsUpgrade);
  Connect(Signals().OnStartup, &ReinstallCertificates::ReinstallIfDue);
}

void ReinstallCertificates::ReinstallAfterOsUpgrade() {
  m_isDue.Set(true);
  ReinstallIfDue();
}

void ReinstallCertificates::ReinstallIfDue(bool) {
  if (m_isDue.Get()) RetryUntilDone(&ReinstallCertificates::Reinstall);
}

result_t ReinstallCertificates::Reinstall() {
  if (IsWindows10()) {
    const auto certificates =
        qon::GetInterface<product::ICertificatesReinstaller>(GetServiceLocator());
    qon::CheckResult(certificates->Reinstall(), kSource, 0);
    QON_TRACE(Tracer(), 700) << "Certificates reinstalled";
  }
  m_isDue.Set(false);
  return qon::sOk;
}

bool ReinstallCertificates::IsWindows10() const {
  constexpr std::uint32_t kWindows10 = 19;
  const auto systemInfo = qon::GetInterface<qon::ISystemInfo>(GetServiceLocator());
  std::uint32_t version = 0;
  bool is64Bit = false;
  qon::CheckResult(systemInfo->GetOsVersion(version, is64Bit), kSource, 0);
  return version == kWindows10;
}

}  // namespace bl
