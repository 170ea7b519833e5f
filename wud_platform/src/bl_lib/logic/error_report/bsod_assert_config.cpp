#include "bsod_assert_config.h"

#include "platform/qon/host_control.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor = Constructs<BsodAssertConfig>(0xA8431AEE);

BsodAssertConfig::BsodAssertConfig(LogicEnvironment& environment)
    : Logic(environment, "BsodAssertConfig") {
  Connect(Signals().OnPostInstall, &BsodAssertConfig::OnPostInstall);
  Connect(Signals().OnStartup, &BsodAssertConfig::OnStartup);
}

void BsodAssertConfig::Apply() {
  if (GetEnvironmentNumber(u"EnableBsodAsserts", 0) != 1) {
    QON_TRACE(Tracer(), 700) << "BSOD asserts disabled";
    return;
  }
  if (GetEnvironmentNumber(u"NoDumpOnAssert", 0) == 1) {
    QON_TRACE(Tracer(), 700) << "Asserts disabled";
    return;
  }
  if (m_isEnabled) return;
  qon::objptr_t<qon::IBsodAssertConfig> config;
  const result_t found = qon::GetInterface(GetServiceLocator(), config);
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Failed to get IBsodAssertConfig, err = " << qon::Hex(found);
    return;
  }
  const result_t result = config->EnableAsserts();
  QON_TRACE(Tracer(), 600) << "BSOD asserts enabled with result: " << qon::Hex(result);
  m_isEnabled = qon::QON_SUCCEEDED(result);
}

}  // namespace bl
