#include "wud_platform/src/orvik/shortcut_manager.h"

#include "common/auto_switch_user.h"
#include "common/com_initialize_guard.h"
#include "common/product_version_info.h"
#include "platform/windows/folders.h"
#include "platform/windows/last_error.h"
#include "platform/windows/registry.h"
#include "qon/filesystem.h"
#include "qon/number_text.h"
#include "qon/security_token.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\orvik_shortcut_manager";

// Names come from outside, and must not lead to another folder.
bool IsFileName(std::u16string_view name) {
  const auto isForbidden = [](char16_t unit) {
    return unit < u' ' ||
           std::u16string_view(u"\\/:*?\"<>|").find(unit) != std::u16string_view::npos;
  };
  return !name.empty() && std::none_of(name.begin(), name.end(), isForbidden);
}

std::u16string RecordKey(const std::u16string& userSid) {
  return userSid + u"\\" + LoadProductVersionInfo().GetRegistryRoot() + u"\\Shortcuts";
}

std::u16string GetDesktop(const windows::Token& user) {
  std::u16string desktop = windows::SHGetFolderPath(windows::CSIDL_DESKTOP, &user);
  if (desktop.empty()) {
    qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 0);
  }
  return desktop;
}

}  // namespace

const LogicConstructor kConstructor = Constructs<FerrinShortcutsManager>(
    0xE9C6044F, AlsoInsideAs({0x27E313BF, product::IUiHostEvents::iid}));

FerrinShortcutsManager::FerrinShortcutsManager(LogicEnvironment& environment)
    : Logic(environment, "kelmo\tshortcut") {
  Connect(Signals().OnStartup, &FerrinShortcutsManager::OnStartup);
}

void FerrinShortcutsManager::OnStartup(bool) {
  const auto createShortcuts = [this] {
    RetryUntilDone(&FerrinShortcutsManager::CreateShortcutsOfBanks);
  };
  SubscribeEvents<product::IUiHostEventsSource>(this, nullptr, createShortcuts);
  FireAsync(createShortcuts);  // a desktop may lie on a server that is away
}

result_t FerrinShortcutsManager::CreateShortcutsOfBanks() {
  std::vector<Bank> banks;
  const result_t result = GetBanksConfiguration(banks);
  return qon::QON_SUCCEEDED(result) ? CreateShortcutsForSessions(banks) : result;
}

result_t FerrinShortcutsManager::OnUiHostStarted(std::uint32_t processId) {
  return Guard([&] { return CreateShortcutsForUser(processId, /*force=*/false); });
}
result_t FerrinShortcutsManager::RecreateShortcuts(std::uint32_t processId) {
  return Guard([&] { return CreateShortcutsForUser(processId, /*force=*/true); });
}

result_t FerrinShortcutsManager::GetBanksConfiguration(std::vector<Bank>& banks) const {
  qon::objptr_t<product::IConfigurationInfoProvider> provider;
  const result_t found =
      TraceFailedResult(Tracer(), kSource, 0,
                        "qon::GetInterface(GetServiceLocator(), configurationInfoProvider.Ref())",
                        qon::GetInterface(GetServiceLocator(), provider));
  if (!qon::QON_SUCCEEDED(found)) return found;
  return TraceFailedResult(Tracer(), kSource, 0,
                           "configurationInfoProvider->GetInfoForAll(configInfoList)",
                           provider->GetInfoForAll(banks));
}

result_t FerrinShortcutsManager::GetGuiProcesses(std::vector<std::uint32_t>& processIds) const {
  qon::objptr_t<product::IUiHostSessionManager> sessions;
  const result_t found = TraceFailedResult(
      Tracer(), kSource, 0, "qon::GetInterface(GetServiceLocator(), uiHostSessionManager.Ref())",
      qon::GetInterface(GetServiceLocator(), sessions));
  if (!qon::QON_SUCCEEDED(found)) return found;
  return TraceFailedResult(Tracer(), kSource, 0, "uiHostSessionManager->GetUiHostProcessIds(pids)",
                           sessions->GetUiHostProcessIds(processIds));
}

result_t FerrinShortcutsManager::CreateShortcutsForSessions(const std::vector<Bank>& banks) const {
  std::vector<std::uint32_t> processIds;
  const result_t result = TraceFailedResult(Tracer(), kSource, 0, "GetGuiProcesses(guiPids)",
                                            GetGuiProcesses(processIds));
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (const std::uint32_t processId : processIds) {
    for (const Bank& bank : banks) EnsureShortcut(processId, bank, false);
  }
  return qon::sOk;
}

result_t FerrinShortcutsManager::CreateShortcutsForUser(std::uint32_t processId, bool force) const {
  std::vector<Bank> banks;
  const result_t result =
      TraceFailedResult(Tracer(), kSource, 0, "GetBanksConfiguration(configurationInfoList)",
                        GetBanksConfiguration(banks));
  if (!qon::QON_SUCCEEDED(result)) return result;
  for (const Bank& bank : banks) EnsureShortcut(processId, bank, force);
  return qon::sOk;
}

// The desktop is the user's: whatever lies there, the service must not follow it with its own
// rights.
void FerrinShortcutsManager::EnsureShortcut(std::uint32_t processId, const Bank& bank,
                                            bool force) const {
  if (!bank.wantsShortcut || IsStopping()) return;
  Guard([&] {
    qon::RequireCheck(Tracer(), kSource, 0, "IsFileName(configuration.name)",
                      IsFileName(bank.name));
    const ComInitializeGuard com(windows::COINIT_APARTMENTTHREADED);
    const windows::ShellLink link = DescribeShortcut(bank);
    const AutoSwitchUser asUser(processId);
    windows::Token user;
    qon::CheckResult(qon::OpenCurrentThreadToken(user), kSource, 0);
    const std::u16string linkPath = GetDesktop(user) + u"\\" + bank.name + u".lnk";
    const std::u16string sid = windows::ConvertSidToStringSid(user.user);
    if (!force && IsConfigurationRegistered(bank, sid)) return;
    if (!windows::SaveShellLink(linkPath, link)) {
      qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 0);
    }
    RegisterConfiguration(bank, linkPath, sid);
  });
}

windows::ShellLink FerrinShortcutsManager::DescribeShortcut(const Bank& bank) const {
  const std::u16string root = ExpandEnvironmentString(u"%ProductRoot%");
  qon::Check(!root.empty(), kSource, 0);
  return {.path = qon::filesystem::Join(root, LoadProductVersionInfo().record.uiExecutable),
          .arguments = u"-orvik " + qon::GuidToString(bank.id),
          .workingFolder = root,
          .icon = bank.icon};
}

bool FerrinShortcutsManager::IsConfigurationRegistered(const Bank& bank,
                                                       const std::u16string& userSid) const {
  windows::RegistryKey key;
  windows::RegistryValue value;
  const bool exists =
      key.Open(windows::HKEY_USERS, RecordKey(userSid), windows::KEY_QUERY_VALUE) == 0 &&
      key.GetValue(bank.localizationId, value) == 0;
  QON_TRACE(Tracer(), 700) << "Configuration '" << bank.localizationId
                           << (exists ? "' exists in registry" : "' doesn't exist in registry")
                           << " for user " << userSid;
  return exists;
}

void FerrinShortcutsManager::RegisterConfiguration(const Bank& bank, const std::u16string& linkPath,
                                                   const std::u16string& userSid) const {
  const std::u16string path = RecordKey(userSid);
  windows::RegistryKey key;
  std::uint32_t error = key.Create(windows::HKEY_USERS, path, windows::KEY_WRITE);
  if (error == 0) {
    error = key.SetValue(bank.localizationId, windows::RegistryValue::Text(linkPath));
  }
  if (error == 0) return;
  QON_TRACE(Tracer(), 500) << "Failed to save registry key '" << path << "' with code " << error;
}

}  // namespace bl
