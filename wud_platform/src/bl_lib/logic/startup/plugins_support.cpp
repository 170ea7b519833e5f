#include "plugins_support.h"

#include "platform/tessel/records/product_settings.h"
#include "platform/windows/child_process.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "wud_platform/bl/interfaces/machine_id.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\plugins_support_logic";
constexpr std::uint32_t kAllPlugins = kInternetExplorerPlugin | kChromePlugin | kFirefoxPlugin;
constexpr std::uint32_t kSetupMilliseconds = 10 * 1000;

const char16_t* BrowserName(std::uint32_t browsers) {
  if (browsers == kChromePlugin) return u"chrome";
  if (browsers == kFirefoxPlugin) return u"firefox";
  return u"ie";
}

std::u16string SetupCommand(const std::u16string& productRoot, const std::u16string& setup,
                            std::uint32_t browsers) {
  const std::u16string configuration =
      qon::filesystem::Join(productRoot, u"skin\\resources\\neutral\\locs\\plugins_config.lt");
  return u"\"" + setup + u"\" --install --browser=" + BrowserName(browsers) + u" --config=\"" +
         configuration + u"\"";
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<PluginsSupportLogic, IPersistentStorage>(0xE5CF7D80);

PluginsSupportLogic::PluginsSupportLogic(LogicEnvironment& environment,
                                         const qon::objptr_t<IPersistentStorage>& storage)
    : PipelinedLogic(environment, "PluginsSupport"),
      m_installed(storage, "", "PluginsInstalled", kAllPlugins) {
  Connect(Signals().OnPostInstall, &PluginsSupportLogic::OnPostInstall);
}

result_t PluginsSupportLogic::GetDeviceId(std::u16string& id) {
  return Guard([&] {
    qon::objptr_t<IMachineIdService> machineId;
    const result_t found = TraceFailedResult(
        Tracer(), kSource, 60, "qon::GetInterface(GetServiceLocator(), machineIdService.Ref())",
        qon::GetInterface(GetServiceLocator(), machineId));
    if (!qon::QON_SUCCEEDED(found)) return found;
    return TraceFailedResult(Tracer(), kSource, 61,
                             "machineIdService->GetMachineIdString(deviceId)",
                             machineId->GetMachineId(id));
  });
}

result_t PluginsSupportLogic::IsPluginMissing(std::uint32_t browsers) {
  return Guard([&]() -> result_t { return (m_installed.Get() & browsers) != browsers; });
}

// The setup takes its time: the plug-in counts as installed until it turns out that nothing has
// started. The lock keeps that from being found out too early.
result_t PluginsSupportLogic::InstallPlugin(std::uint32_t browsers) {
  return Guard([&]() -> result_t {
    std::scoped_lock lock(Lock());
    const std::uint32_t missing = browsers & ~m_installed.Get();
    if (missing == 0) return qon::sOk;
    const result_t queued = RunAsync(
        Environment().Core().get(),
        [run = MakeTrackedHandler(&PluginsSupportLogic::RunSetups), missing] { run(missing); });
    if (!qon::QON_SUCCEEDED(queued)) {
      return TraceFailedResult(Tracer(), kSource, 73, "rc", queued, "Cannot install plugin");
    }
    SetPluginInstalled(missing, true);
    return qon::sOk;
  });
}

// The setup is told one browser at a time.
void PluginsSupportLogic::RunSetups(std::uint32_t browsers) {
  constexpr std::uint32_t kBrowsers[] = {~(kChromePlugin | kFirefoxPlugin), kChromePlugin,
                                         kFirefoxPlugin};
  for (const std::uint32_t one : kBrowsers) {
    const std::uint32_t browser = browsers & one;
    if (browser == 0) continue;
    QON_TRACE(Tracer(), 700) << "Install plugin for " << BrowserName(browser);
    if (IsStopping() || !StartSetupAndWait(browser)) SetPluginInstalled(browser, false);
  }
}

bool PluginsSupportLogic::StartSetupAndWait(std::uint32_t browsers) const {
  const std::u16string root = GetEnvironmentString(u"ProductRoot");
  const std::u16string setup = qon::filesystem::Join(root, u"plugins-setup.exe");
  const std::u16string command = SetupCommand(root, setup, browsers);
  QON_TRACE(Tracer(), 700) << "Create process " << setup << ", cmd: " << command
                           << ", startFolder = " << root;
  windows::StartedProcess process;
  if (!process.Create({.path = setup, .commandLine = command}, root)) {
    QON_TRACE(Tracer(), 300) << "Create process err: " << windows::GetLastError();
    return false;
  }
  const windows::WaitResult waited = process.Wait(kSetupMilliseconds);
  QON_TRACE(Tracer(), 700) << "Wait res: " << waited;
  QON_TRACE(Tracer(), 700) << "Process exit code = "
                           << static_cast<std::int32_t>(process.GetExitCode().value_or(-1));
  return true;
}

void PluginsSupportLogic::SetPluginInstalled(std::uint32_t browsers, bool installed) {
  std::scoped_lock lock(Lock());
  const auto before = m_installed.Get();
  m_installed.Set(installed ? before | browsers : before & ~browsers);
  PostTask([this, browsers, installed] {
    NotifySinks(&IPluginsSupportEvents::OnPluginsInstalledChanged, browsers, installed);
  });
}

// Windows 10 comes without the old browser's plug-in.
void PluginsSupportLogic::OnPostInstall(PostInstallReason) {
  std::uint32_t major = 0;
  qon::GetOsVersionMajor(major);
  if (major >= 10 && !IsUpgrade()) SetPluginInstalled(kInternetExplorerPlugin, false);
}

bool PluginsSupportLogic::IsUpgrade() const {
  return ReadProductSetting(Environment().Core(), &tessel::cProductSettings::InitMode) &
         tessel::BL_INITMODE_UPGRADE;
}

}  // namespace bl
