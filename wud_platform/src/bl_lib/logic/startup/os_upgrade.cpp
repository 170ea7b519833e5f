#include "os_upgrade.h"

#include "platform/qon/system_info.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

QON_RECORD(bl::AdaptationDoneStruct)

namespace bl {
namespace {
constexpr const char* kSource = "logic\\os_upgrade";
}  // namespace

const LogicConstructor kConstructor =
    Constructs<OsUpgrade, IPersistentStorage, IBalloonQueue, IRebootCounters>(0x0D9520ED);

OsUpgrade::OsUpgrade(LogicEnvironment& environment,
                     const qon::objptr_t<IPersistentStorage>& storage,
                     qon::objptr_t<IBalloonQueue> balloons,
                     qon::objptr_t<IRebootCounters> rebootCounters)
    : Logic(environment, "OsUpgrade"),
      m_silentAdaptationDone(storage, "", "SilentAdaptationDone"),
      m_isAdaptationRequired(storage, "", "IsAdaptationRequired"),
      m_balloons(std::move(balloons)),
      m_rebootCounters(std::move(rebootCounters)) {
  const auto lifeCycle = GetStateProvider();
  qon::Check(bool(lifeCycle), kSource, 87);
  if (lifeCycle->IsStartAfterReboot()) Guard([this] { CheckOsVersion(); });
}

void OsUpgrade::CheckOsVersion() {
  const auto systemInfo = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  bool isChanged = false;
  if (!systemInfo) return;
  if (!qon::QON_SUCCEEDED(systemInfo->IsOsVerChangedAndAdaptationRequired(isChanged))) return;
  isChanged ? OnOsVersionChanged(*systemInfo) : OnOsVersionKept();
}

void OsUpgrade::OnOsVersionChanged(qon::ISystemInfo& systemInfo) {
  QON_TRACE(Tracer(), 600) << "OS Version has been changed!";
  std::uint32_t version = 0;
  bool is64Bit = false;
  systemInfo.GetOsVersion(version, is64Bit);
  if (version == 0) return;
  m_isAdaptationRequired.Set(true);
  ResetRebootCounters();
}

// What was to be adapted has been adapted since the last look. The user is told when the product
// has its settings, which say whether he wants to be.
void OsUpgrade::OnOsVersionKept() {
  if (m_isAdaptationRequired.Get() || m_silentAdaptationDone.Get()) {
    Connect(Signals().OnStartup, &OsUpgrade::ShowAdaptationDoneBalloon);
  }
}

void OsUpgrade::ShowAdaptationDoneBalloon(bool) {
  m_isAdaptationRequired.Set(false);
  m_silentAdaptationDone.Set(false);
  m_balloons->ShowBalloon(eNtfAdaptationDoneAfterOsVerChanged,
                          qon::anyptr_t(AdaptationDoneStruct()));
}

void OsUpgrade::ResetRebootCounters() {
  m_rebootCounters->SetRebootsSinceInstall(0);
  m_rebootCounters->SetRebootsInUserMode(0);
  m_rebootCounters->SetFirstStartInUserMode(~std::uint64_t{0});
}

result_t OsUpgrade::IsAdaptationRequired() {
  return Guard([this] {
    qon::objptr_t<qon::ISystemInfo> systemInfo;
    qon::RequireResult(Tracer(), kSource, 61,
                       "qon::GetInterface(GetServiceLocator(), systemInfo.Ref())",
                       qon::GetInterface(GetServiceLocator(), systemInfo));
    bool isChanged = false;
    qon::RequireResult(Tracer(), kSource, 62,
                       "systemInfo->IsOsVerChangedAndAdaptationRequired(isOsVersionChanged)",
                       systemInfo->IsOsVerChangedAndAdaptationRequired(isChanged));
    return isChanged ? qon::sOk : qon::sFalse;
  });
}

result_t OsUpgrade::GetAdaptationCommand(std::u16string& program, std::u16string& arguments,
                                         bool& flag) {
  return Guard([&] {
    const std::u16string productCode = GetEnvironmentString(u"ProductCode");
    if (productCode.empty()) return qon::eInvalidState;
    program = u"msiexec.exe";
    arguments = u"/i " + productCode +
                u" /qb REINSTALL=ALL REINSTALLMODE=s REBOOT=Force EXTERNAL_UI=1 OSUPGRADE=1";
    flag = true;
    return qon::sOk;
  });
}

}  // namespace bl
