#include "wud_platform/src/orvik/safe_browser_profiles_controller.h"

#include "platform/qon/accounts.h"
#include "platform/tessel/records/banking_settings.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/task_manager.h"
#include "qon/filesystem.h"
#include "qon/security_token.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/src/orvik/browser_path.h"
#include "wud_platform/src/orvik/safe_browser_folders.h"

namespace bl {
namespace {

constexpr const char* kSource = "safe_browser_profiles_controller";
constexpr std::uint32_t kBrowsers[] = {orvik::kChrome, orvik::kFirefox, orvik::kInternetExplorer};

void Require(result_t result) { qon::CheckResult(result, kSource, 0); }

std::uint32_t ToBrowserType(std::uint32_t pluginBrowser) {
  using Entry = tessel::cPluginActivatorEntry;
  switch (pluginBrowser) {
    case Entry::kChrome:
      return orvik::kChrome;
    case Entry::kFirefox:
      return orvik::kFirefox;
    case Entry::kInternetExplorer:
      return orvik::kInternetExplorer;
    default:
      return 0;
  }
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<SafeBrowserProfilesController, IPersistentStorage>(0xD2A81391);

SafeBrowserProfilesController::SafeBrowserProfilesController(
    LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "kelmo\tProfilesController"),
      m_areProfilesAdjusted(storage, "SafeBrowserProfiles", "AreProfilesAdjusted") {
  if (!IsVarnAvailable()) {
    QON_TRACE(Tracer(), 500) << "IsVarnAvailable is false. Not subscribe to events";
    return;
  }
  Connect(Signals().OnStartupDelayed, &SafeBrowserProfilesController::OnDelayedStartup);
  Connect(Signals().OnCustomizeSettings, &SafeBrowserProfilesController::CustomizeSettings);
}

void SafeBrowserProfilesController::OnDelayedStartup() {
  RetryUntilDone(&SafeBrowserProfilesController::Start);
}

result_t SafeBrowserProfilesController::Start() {
  if (!m_profilesInfo) {
    const result_t found = qon::GetInterface(GetServiceLocator(), m_profilesInfo);
    if (!qon::QON_SUCCEEDED(found)) return found;
  }
  // Those that refuse are asked again anyway.
  if (!m_isListening.exchange(true)) {
    SubscribeEvents<product::IUiHostEventsSource>(this, nullptr,
                                                  [this] { HandleStartedUiSessions(); });
    SubscribeEvents<product::ISafeBrowsersEventsSource>(this);
  }
  // Beside the rest of the start: while a company's server is away, each account takes seconds.
  FireAsync([this] { RetryUntilDone(&SafeBrowserProfilesController::FindProfiles); });
  return qon::sOk;
}

void SafeBrowserProfilesController::FindProfiles() {
  HandleStartedUiSessions();
  RefreshAccountProfiles();
  ApplyPluginsSettings();
  AdjustProfiles();
}

void SafeBrowserProfilesController::HandleStartedUiSessions() {
  const auto sessions = qon::GetInterface<product::IUiHostSessionManager>(GetServiceLocator());
  std::vector<std::uint32_t> processIds;
  sessions->GetUiHostProcessIds(processIds);
  QON_TRACE(Tracer(), 700) << "Has " << processIds.size() << " already started UI sessions";
  for (const std::uint32_t processId : processIds) OnUiHostStarted(processId);
}

// What was known before does not count any more.
void SafeBrowserProfilesController::RefreshAccountProfiles() {
  std::vector<std::u16string> accounts;
  qon::objptr_t<qon::IUserAccountInfo> accountInfo;
  Require(qon::GetInterface(GetServiceLocator(), accountInfo));
  Require(accountInfo->GetAccounts(accounts));
  Profiles profiles;
  FindAccountProfiles(profiles, orvik::kChrome, accounts);
  FindAccountProfiles(profiles, orvik::kFirefox, accounts);
  std::scoped_lock lock(Lock());
  m_profiles = std::move(profiles);
}

void SafeBrowserProfilesController::FindAccountProfiles(
    Profiles& profiles, std::uint32_t browserType,
    const std::vector<std::u16string>& accounts) const {
  for (const std::u16string& account : accounts) {
    std::u16string path;
    Require(IsStopping() ? qon::eCancelled
                         : m_profilesInfo->GetAccountProfile(account, browserType, path));
    if (path.empty() || qon::filesystem::CheckExists(path) != qon::sOk) continue;
    profiles[browserType].insert(path);
    QON_TRACE(Tracer(), 700) << "Profile path found: [" << path << "]";
  }
}

bool SafeBrowserProfilesController::RegisterProfile(std::uint32_t browserType,
                                                    const std::u16string& path) {
  std::scoped_lock lock(Lock());
  return m_profiles[browserType].insert(path).second;
}

result_t SafeBrowserProfilesController::OnUiHostStarted(std::uint32_t processId) {
  return Guard([&] {
    bool hasNew = false;
    for (const std::uint32_t browserType : kBrowsers) {
      std::u16string path;
      Require(IsStopping() ? qon::eCancelled
                           : m_profilesInfo->GetProfile(processId, browserType, path));
      if (path.empty() || !RegisterProfile(browserType, path)) continue;
      QON_TRACE(Tracer(), 700) << "Preregistered profile: [" << path << "]";
      hasNew = true;
    }
    if (hasNew) ApplyPluginsSettings();
  });
}

result_t SafeBrowserProfilesController::OnSafeBrowserEvent(const product::SafeBrowserEvent& event,
                                                           std::uint32_t processId, bool flag) {
  if (!flag || event.value16) return qon::sOk;
  return Guard([&] {
    std::uint32_t browserType = 0;
    std::u16string path;
    Require(m_profilesInfo->GetBrowserType(processId, browserType));
    Require(m_profilesInfo->GetProfile(processId, browserType, path));
    if (path.empty()) {
      QON_TRACE(Tracer(), 700) << "Skip processing empty profile path for browser with type "
                               << browserType;
      return;
    }
    EnsureUserFolder(processId);
    if (!RegisterProfile(browserType, path)) return;
    QON_TRACE(Tracer(), 700) << "New profile created: [" << path << "]";
    ApplyPluginsSettings();
  });
}

void SafeBrowserProfilesController::EnsureUserFolder(std::uint32_t processId) const {
  windows::Token user;
  Require(qon::OpenProcessTokenById(processId, user));
  const std::u16string sid = windows::ConvertSidToStringSid(user.user);
  orvik::EnsureUserFolder(Tracer(), orvik::GetUserSafeBrowserTraceFolder(GetServiceLocator(), sid),
                          sid);
}

void SafeBrowserProfilesController::AdjustProfiles() {
  const bool isFirstTime = !m_areProfilesAdjusted.Get();
  orvik::AdjustProfileFolders(Tracer(), orvik::GetSafeBrowserTraceFolder(GetServiceLocator()),
                              isFirstTime);
  if (isFirstTime) m_areProfilesAdjusted.Set(true);
}

void SafeBrowserProfilesController::ApplyPluginsSettings() {
  RetryUntilDone(&SafeBrowserProfilesController::UpdatePluginsSettings);
}

void SafeBrowserProfilesController::UpdatePluginsSettings() {
  QON_TRACE(Tracer(), 700) << "UpdatePluginsSettings";
  constexpr auto kTask = tessel::profile::kPluginActivator;
  std::scoped_lock settingsLock(m_settingsLock);
  tessel::ITaskManager& tasks = Environment().GetTM();
  tessel::cPluginActivatorSettings settings;
  const result_t read = tasks.GetProfileInfo(kTask, settings);
  if (!qon::QON_SUCCEEDED(read)) {
    throw qon::ResultCodeException(kSource, 0, read, u"Can't get settings");
  }
  if (settings.entries.empty()) {
    QON_TRACE(Tracer(), 600) << std::string_view(kTask) << " empty settings!";
    return;
  }
  if (!AddProfiles(settings)) return;
  QON_TRACE(Tracer(), 600) << "Update settings for " << std::string_view(kTask);
  const result_t written = tasks.SetProfileInfo(kTask, settings);
  if (!qon::QON_SUCCEEDED(written)) {
    throw qon::ResultCodeException(kSource, 0, written, u"Can't set settings");
  }
}

// False when the settings have them all.
bool SafeBrowserProfilesController::AddProfiles(tessel::cPluginActivatorSettings& settings) {
  std::scoped_lock lock(Lock());
  bool hasChanged = false;
  for (tessel::cPluginActivatorEntry& entry : settings.entries) {
    const auto known = m_profiles.find(ToBrowserType(entry.browser));
    if (known == m_profiles.end()) continue;
    QON_TRACE(Tracer(), 700) << "Process settings for browser type: " << known->first;
    for (const std::u16string& path : known->second) {
      const auto end = entry.profilePaths.end();
      if (std::find(entry.profilePaths.begin(), end, path) != end) continue;
      QON_TRACE(Tracer(), 800) << "Add profile path: " << path;
      entry.profilePaths.push_back(path);
      hasChanged = true;
    }
  }
  return hasChanged;
}

void SafeBrowserProfilesController::CustomizeSettings(const std::string& task,
                                                      qon::RecordRef settings, std::uint32_t,
                                                      std::uint32_t direction, std::uint32_t*) {
  if (tessel::profile::kHips != task) return;
  QON_TRACE(Tracer(), 700) << "CustomizeSettings for " << task << " direction: " << direction;
  Guard([&] {
    auto* configuration = settings.As<tessel::cCfg>();
    auto* hips = configuration ? configuration->m_settings.As<tessel::CHipsSettings>()
                               : settings.As<tessel::CHipsSettings>();
    qon::Check(hips != nullptr, kSource, 0);
    orvik::ApplyHipsProtection(Tracer(), *hips,
                               orvik::GetSafeBrowserTraceFolder(GetServiceLocator()));
  });
}

}  // namespace bl
