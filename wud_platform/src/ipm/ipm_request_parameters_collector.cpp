#include "ipm_request_parameters_collector.h"

#include "common/product_environment.h"
#include "platform/product/morvath_fan.h"
#include "platform/qon/system_info.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/custom_build_info.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/text_scanner.h"

namespace bl::ipm {
namespace {

constexpr const char* kSource = "ipm_request_parameters";
constexpr std::uint32_t kProtocolVersion = 2;
constexpr std::uint32_t kWindows = 1;

std::uint32_t TakeNumber(std::u16string_view& text) {
  const std::uint32_t number = ParseUnsigned(text);
  text.remove_prefix(std::min(text.find(u'.'), text.size() - 1) + 1);
  return number;
}

ApplicationVersion ParseVersion(std::u16string_view text) {
  ApplicationVersion version;
  for (std::uint32_t* number :
       {&version.major, &version.minor, &version.build, &version.compilation}) {
    if (!text.empty()) *number = TakeNumber(text);
  }
  return version;
}

std::uint32_t GetOsBits(qon::IServiceLocator* locator) {
  const auto system = qon::TryGetInterface<qon::ISystemInfo>(locator);
  std::uint32_t unused = 0;
  bool is64Bit = false;
  return system && qon::QON_SUCCEEDED(system->Is64BitSystem(unused, is64Bit)) && is64Bit ? 64 : 32;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<IPMRequestParametersCollector, IMachineIdService,
                                                 Optional<IRequestParametersExtension>>(0x21A3AAEF);

IPMRequestParametersCollector::IPMRequestParametersCollector(
    LogicEnvironment& environment, qon::objptr_t<IMachineIdService> machineId,
    const qon::objptr_t<IRequestParametersExtension>&)
    : Logic(environment, "IPMRequestParametersCollector"),
      m_machineId(std::move(machineId)),
      m_environment(CreateProductEnvironment(GetServiceLocator())) {
  m_environment->Initialize(&environment);
}

result_t IPMRequestParametersCollector::FillRequestParameters(Request& request) {
  return Guard([&] {
    std::unique_lock lock(m_lastLock);
    if (!m_last) {
      lock.unlock();
      const Request gathered = Gather();
      lock.lock();
      m_last = gathered;
    }
    request = *m_last;
  });
}

result_t IPMRequestParametersCollector::CheckRequestParametersChanged(bool& changed, bool store) {
  return Guard([&] {
    changed = false;
    const std::optional<Request> last = qon::CopyUnder(m_lastLock, m_last);
    if (!last) {
      QON_TRACE(Tracer(), 700) << "This is first request";
      return;
    }
    const Request present = Gather();
    changed = present != *last;
    QON_TRACE(Tracer(), 700) << (changed ? "Requests parameters changed, we have to run update"
                                         : "Requests are the same, skipping update");
    if (!changed || !store) return;
    std::scoped_lock lock(m_lastLock);
    m_last = present;
  });
}

Request IPMRequestParametersCollector::Gather() {
  Request request;
  request.protocolVersion = kProtocolVersion;
  const auto build = qon::TryGetInterface<ICustomBuildInfo>(GetServiceLocator());
  Succeeds("ApplicationID",
           build ? build->GetApplicationId(request.applicationInfo.id) : qon::eNotFound);
  request.applicationInfo.version = GetProductVersion();
  Succeeds("WODKID", m_environment->GetNumber("%WodkID%", request.wodkId));
  request.machineId = GetMachineId();
  ContentLocale locale;
  if (Succeeds("Locale", m_environment->GetLocale(locale))) {
    request.localization = locale.language;
    request.rebrandingCode = locale.country;
  }
  request.qpxStatus = GetQpxStatus();
  request.osPlatform = kWindows;
  qon::OsVersion os;
  qon::GetOsVersion(os);
  request.osVersion = {os.major, os.minor, os.build, 0};
  request.osBits = GetOsBits(GetServiceLocator());
  request.morvathFan = GetFanStatus();
  return request;
}

bool IPMRequestParametersCollector::Succeeds(const char* name, result_t result) {
  if (qon::QON_SUCCEEDED(result)) return true;
  QON_TRACE(Tracer(), 300) << "Failed to initialize \"" << name << "\", err = " << qon::Hex(result);
  return false;
}

ApplicationVersion IPMRequestParametersCollector::GetProductVersion() {
  const std::u16string variable = u"%ProductVersion%";
  std::u16string text;
  const bool isKnown = Succeeds("%ProductVersion%", m_environment->ExpandString(variable, text)) &&
                       !text.empty() && text != variable;
  return isKnown ? ParseVersion(text) : ApplicationVersion{16, 0, 1, 596};
}

std::string IPMRequestParametersCollector::GetMachineId() {
  std::u16string id;
  return Succeeds("MachineID", m_machineId->GetMachineId(id)) ? qon::ToUtf8(id) : std::string();
}

std::uint32_t IPMRequestParametersCollector::GetQpxStatus() {
  qon::objptr_t<IQpxStatus> portal;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), portal), kSource, 336);
  std::uint32_t status = 0;
  if (!qon::QON_SUCCEEDED(portal->GetStatus(status))) status = 0;
  return status <= 2 ? status + 1 : 0;
}

std::uint32_t IPMRequestParametersCollector::GetFanStatus() {
  const auto settings = qon::TryGetInterface<product::IMorvathFanSettings>(GetServiceLocator());
  bool isFan = false;
  const bool isKnown =
      Succeeds("MorvathFanStatus", settings ? settings->GetStatus(isFan) : qon::eNotFound);
  return isKnown && isFan ? 1 : 2;
}

}  // namespace bl::ipm
