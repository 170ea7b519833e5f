#include "ark_drivers_checker.h"

#include "platform/windows/file.h"
#include "platform/windows/folders.h"
#include "platform/windows/object_directory.h"
#include "platform/windows/text_case.h"
#include "qon/exception.h"
#include "qon/sync.h"
#include "qon/wow64_fs_redirection_guard.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSection = "Win10Support";

// The anti-rootkit monitor names its devices after its version and the driver that they serve:
// "tivgar_010800_varn".
constexpr std::u16string_view kMonitorPrefix = u"tivgar_";
constexpr std::size_t kVersionStart = 7;
constexpr std::size_t kDriverStart = 14;

bool StartsWithNoCase(std::u16string_view text, std::u16string_view start) {
  return windows::EqualNoCase(text.substr(0, start.size()), start);
}

bool IsMonitorOf(std::u16string_view device, std::u16string_view driver) {
  return device.size() >= kDriverStart && StartsWithNoCase(device, kMonitorPrefix) &&
         StartsWithNoCase(device.substr(kDriverStart), driver);
}

// 0 for what is no number.
int TwoDigits(std::u16string_view text) {
  const auto isDigit = [](char16_t unit) { return unit >= u'0' && unit <= u'9'; };
  return isDigit(text[0]) && isDigit(text[1]) ? (text[0] - u'0') * 10 + (text[1] - u'0') : 0;
}

bool IsRecentMonitor(std::u16string_view device) {
  const int major = TwoDigits(device.substr(kVersionStart));
  const int minor = TwoDigits(device.substr(kVersionStart + 2));
  return major > 1 || (major == 1 && minor >= 8);
}

// A 32-bit process finds another folder in the place of the system's, and never a driver in it.
bool IsAnyThere(const std::u16string& mask, qon::ITracer* tracer) {
  std::optional<qon::Wow64FsRedirectionGuard> asOnTheMachine;
  qon::Guard(tracer, [&] { asOnTheMachine.emplace(); });
  windows::EntryData data;
  return windows::FileSearch().FindFirst(mask, data);
}

const char* SupportText(bool supported) { return supported ? "supported" : "not supported"; }

}  // namespace

const LogicConstructor kConstructor = Constructs<ArkDriversChecker, IPersistentStorage>(0xDA4EC206);

ArkDriversChecker::ArkDriversChecker(LogicEnvironment& environment,
                                     const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "ArkDriversChecker"),
      m_isTivgarSupported(storage, kSection, "IsTivgarSupported"),
      m_isDeviceGuardSupported(storage, kSection, "IsDeviceGuardSupported") {
  const result_t subscribed = SubscribeEvents<IBasesInfoEventsSubscription>(this);
  if (!qon::QON_SUCCEEDED(subscribed)) {
    QON_TRACE(Tracer(), 300) << "Cannot subscribe to bl::IBasesInfoEventsSubscription, rc ="
                             << qon::ResultText{subscribed};
  }
  Connect(Signals().OnStartupDelayed, &ArkDriversChecker::CheckDeviceGuardSupport);
}

result_t ArkDriversChecker::IsDeviceGuardSupported(bool& supported) {
  return Guard([&] { supported = m_isDeviceGuardSupported.Get(); });
}
result_t ArkDriversChecker::IsTivgarSupported(bool& supported) {
  return Guard([&] { supported = m_isTivgarSupported.Get(); });
}

result_t ArkDriversChecker::SetDriverNames(const std::u16string& first,
                                           const std::u16string& second) {
  {
    std::scoped_lock lock(Lock());
    m_driverNames = {first, second};
  }
  QON_TRACE(Tracer(), 700) << "varn " << first << ", zt1 " << second;
  return qon::sOk;
}

result_t ArkDriversChecker::OnBasesInfoChanged(const product::BasesInfo&, product::BasesType,
                                               BasesInfoEventReason) {
  return Guard([this] { FireAsync([this] { CheckTivgarSupport(); }); });
}

void ArkDriversChecker::CheckTivgarSupport() {
  const bool supported = IsTivgarSupportedNow();
  m_isTivgarSupported.Set(supported);
  QON_TRACE(Tracer(), 700) << "Base loaded: tivgar is " << SupportText(supported);
}

bool ArkDriversChecker::IsTivgarSupportedNow() {
  constexpr std::u16string_view kDevices = u"\\Device";
  std::vector<std::u16string> devices;
  const std::uint32_t status = windows::QueryDirectoryObjects(kDevices, devices);
  if (status != 0) {
    QON_TRACE(Tracer(), 300) << "Can't open directory " << kDevices << " with status "
                             << qon::Hex(status);
    return false;
  }
  const auto drivers = qon::CopyUnder(Lock(), m_driverNames);
  bool supported = false;
  for (const std::u16string& device : devices) {
    if (!IsMonitorOf(device, drivers.varn) && !IsMonitorOf(device, drivers.zt1)) continue;
    QON_TRACE(Tracer(), 700) << "Found product string " << device;
    supported = supported || IsRecentMonitor(device);
  }
  QON_TRACE(Tracer(), 700) << "Tivgar on Windows 10 is " << SupportText(supported);
  return supported;
}

void ArkDriversChecker::CheckDeviceGuardSupport() {
  m_isDeviceGuardSupported.Set(HasUpdatableDrivers());
}

bool ArkDriversChecker::HasUpdatableDrivers() {
  const std::u16string system = windows::SHGetFolderPath(windows::CSIDL_SYSTEM);
  if (system.empty()) {
    QON_TRACE(Tracer(), 300) << "Can't get system directory";
    QON_TRACE(Tracer(), 300) << "Can't retrieve folder to search ark drivers";
    return false;
  }
  const auto drivers = qon::CopyUnder(Lock(), m_driverNames);
  const std::u16string mask = system + u"\\Drivers\\ztupd_" + drivers.varn + u"_*.sys";
  QON_TRACE(Tracer(), 700) << "Checking driver mask " << mask;
  const bool found = IsAnyThere(mask, Tracer());
  QON_TRACE(Tracer(), 700) << (found ? "Drivers found" : "Drivers not found");
  return found;
}

}  // namespace bl
