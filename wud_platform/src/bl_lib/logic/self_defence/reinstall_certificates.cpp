#include "reinstall_certificates.h"

#include "platform/product/drivers.h"
#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\win10support\\reinstall_certificates";
}  // namespace

const LogicConstructor kConstructor = Constructs<ReinstallCertificates>(0xE96ED7EF);

ReinstallCertificates::ReinstallCertificates(LogicEnvironment& environment)
    : Logic(environment, "ReinstallCertificates") {
  Connect(Signals().OnPostOsUpgrade, &ReinstallCertificates::ReinstallAfterOsUpgrade);
}

bool ReinstallCertificates::IsWindows10() const {
  constexpr std::uint32_t kWindows10 = 19;
  const auto systemInfo = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  std::uint32_t version = 0;
  bool is64Bit = false;
  if (systemInfo) systemInfo->GetOsVersion(version, is64Bit);
  return version == kWindows10;
}

void ReinstallCertificates::ReinstallAfterOsUpgrade() {
  if (!IsWindows10()) return;
  Guard([this] {
    qon::objptr_t<product::ICertificatesReinstaller> certificates;
    qon::CheckResult(qon::GetInterface(GetServiceLocator(), certificates), kSource, 0);
    qon::CheckResult(certificates->Reinstall(), kSource, 0);
    QON_TRACE(Tracer(), 700) << "Certificates reinstalled";
  });
}

}  // namespace bl
