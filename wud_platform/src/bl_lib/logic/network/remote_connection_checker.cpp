#include "remote_connection_checker.h"

#include <algorithm>

#include "caller_service_locator.h"
#include "common/product_version_info.h"
#include "platform/product/process_monitor.h"
#include "platform/windows/machine.h"
#include "platform/windows/text_case.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"
#include "wud_platform/src/ipm/filtering/ipm_filter_match_helpers.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\remote_connection_checker";
constexpr const char* ShellExtensionClientId = "{8104F165-786B-4A1C-AEED-F9D2D3765388}";

}  // namespace

namespace shellex {
namespace {

class RemoteServiceLocator final : public qon::Object<qon::IServiceLocator> {
 public:
  RemoteServiceLocator(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_locator(locator), m_tracer(tracer) {}

  result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override {
    QON_TRACE(m_tracer, 700) << "shellex::RemoteServiceLocator, query interface iid = "
                             << qon::Hex(id);
    *out = nullptr;
    if (std::find(std::begin(kAllowed), std::end(kAllowed), id) != std::end(kAllowed)) {
      const result_t result = m_locator->GetService(id, clsid, out);
      if (result != qon::eNoInterface) return result;
    } else {
      QON_TRACE(m_tracer, 300)
          << "shellex::RemoteServiceLocator, no appropriated interface available, iid = "
          << qon::Hex(id);
    }
    *out = nullptr;
    return qon::eNoInterface;
  }

 private:
  static constexpr qon::InterfaceId kAllowed[] = {0xEA513970, 0xF224B269, 0x2D3C1251};

  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
};

}  // namespace
}  // namespace shellex

const LogicConstructor kConstructor = Constructs<RemoteConnectionChecker>(0x68A04806);

RemoteConnectionChecker::RemoteConnectionChecker(LogicEnvironment& environment)
    : Logic(environment, "RemoteConnectionChecker"),
      m_userInterfaceName(LoadProductVersionInfo().record.uiExecutable),
      m_wasOsChanged(IsOsVersionChanged()) {
  // Before anybody logs on who could keep the file from being read.
  Connect(Signals().OnObjectInitDone, &RemoteConnectionChecker::OnObjectInitDone);
}

result_t RemoteConnectionChecker::OnObjectInitDone() {
  FireAsync([this] { ReadKeys(); });
  return qon::sOk;
}

result_t RemoteConnectionChecker::OnRemoteConnection(std::uint32_t processId,
                                                     const std::string& clientId, bool& fullAccess,
                                                     IServiceLocatorReceiver* receiver) {
  return Guard([&] {
    fullAccess = true;
    const Verdict verdict = CheckRemoteConnection(processId);
    if (verdict != Verdict::kUnchecked && clientId == ShellExtensionClientId) {
      const auto limited =
          qon::MakeObject<shellex::RemoteServiceLocator>(GetServiceLocator(), Tracer());
      receiver->SetServiceLocator(limited.Get());
      QON_TRACE(Tracer(), 600) << "Setup limited service locator for remote connection, pid = "
                               << processId;
      fullAccess = false;
      return qon::sOk;
    }
    if (verdict == Verdict::kForeign) return qon::eAccessDenied;
    receiver->SetServiceLocator(
        qon::MakeObject<CallerServiceLocator>(GetServiceLocator(), processId).Get());
    return qon::sOk;
  });
}

// Until the product is adapted to another version of the system, and started anew, its driver is
// off, but its programs are signed as ever.
bool RemoteConnectionChecker::IsDefenceMissing() const {
  return !IsVarnAvailable() && !m_wasOsChanged && !IsOsVersionChanged();
}

RemoteConnectionChecker::Verdict RemoteConnectionChecker::CheckRemoteConnection(
    std::uint32_t processId) {
  if (IsDefenceMissing()) {
    QON_TRACE(Tracer(), 700) << "Varn driver not available";
    return Verdict::kUnchecked;
  }
  if (!IsSelfProtectionOn()) return Verdict::kUnchecked;
  const std::u16string productRoot = GetProductRoot();
  // One that nobody can identify is in no place and has no signature.
  const Module module = FindModule(processId);
  if (IsSkippedByMask(module.path)) return Verdict::kUnchecked;

  const bool isInPlace =
      windows::EqualNoCase(module.path, qon::filesystem::Join(productRoot, m_userInterfaceName));
  QON_TRACE(Tracer(), 600) << "Verifying path of module '" << module.path
                           << "': " << (isInPlace ? "ok" : "failed");
  bool isOurs;
  if (isInPlace) {
    isOurs = IsVerifiedByDriver(processId) || VerifyModuleSignature(module.path);
  } else {
    isOurs = module.isSigned;
    if (!isOurs) {
      QON_TRACE(Tracer(), 600) << "The signature of the module isn't available or failed";
    }
  }
  if (isOurs) return Verdict::kOurs;
  QON_TRACE(Tracer(), 600) << "Rejecting full access";
  return Verdict::kForeign;
}

bool RemoteConnectionChecker::IsSelfProtectionOn() const {
  return ReadProductSetting(Environment().Core(),
                            &tessel::cProductSettings::EnableSelfProtection) != 0;
}

std::u16string RemoteConnectionChecker::GetProductRoot() const {
  std::u16string root = ExpandEnvironmentString(u"%ProductRoot%");
  if (root.empty()) {
    throw qon::RuntimeError(kSource, 0, u"Failed to expand product root path");
  }
  return root;
}

// While the application control is away the system knows where a program lies, but not who has
// signed it: only the user interface in its place can be checked then.
RemoteConnectionChecker::Module RemoteConnectionChecker::FindModule(std::uint32_t processId) const {
  Module module;
  const result_t asked = Guard([&] { module = AskApplicationControl(processId); });
  if (qon::QON_SUCCEEDED(asked)) return module;
  const auto process = windows::FindProcess(processId);
  return {.path = process && !process->terminated ? process->imagePath : u""};
}

// It still knows programs that have ended, and their ids are given again.
RemoteConnectionChecker::Module RemoteConnectionChecker::AskApplicationControl(
    std::uint32_t processId) const {
  const auto monitor = qon::GetInterface<product::IProcessMonitor>(GetServiceLocator());
  qon::objptr_t<product::IProcess> process;
  qon::objptr_t<product::IApplication> application;
  qon::objptr_t<product::IImage> image;
  qon::CheckResult(monitor->GetProcessByPid(processId, process.Ref()), kSource, 0);
  std::uint32_t exitCode = 0, attributes = 0;
  const result_t hasEnded = process->IsTerminated(exitCode);
  qon::CheckResult(hasEnded, kSource, 0);
  if (hasEnded == qon::sOk) return {};
  qon::CheckResult(process->GetApplication(application.Ref()), kSource, 0);
  qon::CheckResult(application->GetImage(image.Ref()), kSource, 0);
  Module module;
  qon::CheckResult(image->GetPath(module.path), kSource, 0);
  qon::CheckResult(image->GetAttributes(attributes), kSource, 0);
  module.isSigned = attributes & product::kImageSigned;
  return module;
}

bool RemoteConnectionChecker::IsSkippedByMask(const std::u16string& modulePath) const {
  const std::u16string mask = GetEnvironmentString(u"SkipRemoteConnectionCheckMask");
  if (mask.empty() || !ipm::MatchWildcard(modulePath, mask)) return false;
  QON_TRACE(Tracer(), 600) << "Skipped by mask";
  return true;
}

bool RemoteConnectionChecker::IsVerifiedByDriver(std::uint32_t processId) const {
  qon::objptr_t<product::IProcessTools> processTools;
  std::uint32_t processFlags = 0;
  const bool isKnown =
      qon::QON_SUCCEEDED(qon::TraceFailedResult(
          Tracer(), kSource, 0, "qon::GetInterface(GetServiceLocator(), processTools.Ref())",
          qon::GetInterface(GetServiceLocator(), processTools))) &&
      qon::QON_SUCCEEDED(qon::TraceFailedResult(
          Tracer(), kSource, 0, "processTools->GetProcessFlags(pid, processFlags)",
          processTools->GetProcessFlags(processId, processFlags)));
  if (!isKnown || !(processFlags & product::IProcessTools::kSignatureVerified)) return false;
  QON_TRACE(Tracer(), 600) << "Faster verification of module signature: ok";
  return true;
}

// Any program may keep the file to itself for a while, and updates replace it.
signature::Registries RemoteConnectionChecker::ReadKeys() {
  signature::Registries keys;
  const bool isRead =
      signature::ReadCompanionFile(qon::filesystem::Join(GetProductRoot(), u"dbghelp.prg"), keys) ==
      signature::kModuleVerified;
  std::scoped_lock lock(Lock());
  if (isRead) m_keys = std::move(keys);
  return m_keys;
}

bool RemoteConnectionChecker::VerifyModuleSignature(const std::u16string& modulePath) {
  std::uint32_t code = 0;
  signature::CheckModuleSignature(modulePath, ReadKeys(), code);
  if (code > signature::kModuleNotVerified) return false;
  const char* outcome = "verified successfully";
  if (code == signature::kModuleNotVerified) {
    outcome = "is not valid";
  } else if (code >= signature::kModuleNotRead) {
    outcome = "could not be verified due to file system error";
  } else if (code != signature::kModuleVerified) {
    outcome = "could not be verified due to internal error";
  }
  const bool isVerified = code == signature::kModuleVerified;
  QON_TRACE(Tracer(), isVerified ? 600u : 300u)
      << "Signature of '" << modulePath << "' " << outcome;
  return isVerified;
}

}  // namespace bl
