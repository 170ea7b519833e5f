// The names of the product's tasks: each has a profile and a type, and several profiles may share a
// type. Profiles are found whatever the case of the name; code compares names as they stand here.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace tessel {

// A name in plain ASCII. It compares with texts of either width, and becomes either.
template <std::size_t size>
class TaskName {
 public:
  consteval TaskName(const char (&name)[size]) {
    for (std::size_t i = 0; i < size; ++i) {
      m_narrow[i] = name[i];
      m_wide[i] = static_cast<char16_t>(name[i]);
    }
  }
  constexpr operator std::string_view() const { return {m_narrow, size - 1}; }
  constexpr operator std::u16string_view() const { return {m_wide, size - 1}; }
  operator std::string() const { return {m_narrow, size - 1}; }
  operator std::u16string() const { return {m_wide, size - 1}; }

  friend constexpr bool operator==(const TaskName& name, std::string_view text) {
    return std::string_view(name) == text;
  }
  friend constexpr bool operator==(const TaskName& name, std::u16string_view text) {
    return std::u16string_view(name) == text;
  }

 private:
  char m_narrow[size];
  char16_t m_wide[size];
};

namespace profile {
inline constexpr TaskName kProduct("Product");  // above all others
inline constexpr TaskName kProtection("Protection");
inline constexpr TaskName kFileMonitoring("File_Monitoring");
inline constexpr TaskName kMailMonitoring("Mail_Monitoring");
inline constexpr TaskName kWebMonitoring("Web_Monitoring");
inline constexpr TaskName kImMonitoring("IM_Monitoring");
inline constexpr TaskName kAntiSpam("Anti_Spam");
inline constexpr TaskName kFirewallGroup("FirewallGroup");
inline constexpr TaskName kFirewall("Firewall");
inline constexpr TaskName kHips("Hips");
inline constexpr TaskName kHipsTask("HipsTask");
inline constexpr TaskName kSystemWatcher("SW2");
inline constexpr TaskName kParentalControl("ParCtl");
inline constexpr TaskName kWebToolBar("WebToolBar");
inline constexpr TaskName kBackup("Backup");  // what backups of other profiles are made of
inline constexpr TaskName kPluginActivator("PluginActivator");
inline constexpr TaskName kUpdater("Updater");
inline constexpr TaskName kRollbackUpdate("RollbackUpdate");

// Scans. A scan that is started for one occasion has a profile of its own, whose name goes on after
// these with digits or with "$" and more.
inline constexpr TaskName kFullScan("Scan_My_Computer");
inline constexpr TaskName kStartupScan("Scan_Startup");
inline constexpr TaskName kCriticalAreasScan("Scan_Critical_Areas");
inline constexpr TaskName kObjectsScan("Scan_Objects");
inline constexpr TaskName kVulnerabilityScan("Scan_Vulnerabilities");
inline constexpr TaskName kRootkitScan("Scan_Rootkits");
inline constexpr TaskName kActiveDisinfection("Active_Disinfect");
inline constexpr TaskName kIdleScan("Scan_IdleScan");
inline constexpr TaskName kInventoryScan("Inventory_Scan");
inline constexpr TaskName kSystemMemoryScan("Scan_System_Memory");
inline constexpr TaskName kQuickScan("Scan_Qscan");
inline constexpr TaskName kSystemCheck("OHV_Scan_Vulnerabilities");
}  // namespace profile

namespace task_type {
inline constexpr TaskName kProduct("product");
inline constexpr TaskName kProtection("protection");
inline constexpr TaskName kOas("oas");  // on-access scan
inline constexpr TaskName kOds("ods");  // on-demand scan
inline constexpr TaskName kMc("mc");    // mail
inline constexpr TaskName kWm("wm");    // web
inline constexpr TaskName kImc("imc");  // instant messengers
inline constexpr TaskName kAntiSpam("antispam");
inline constexpr TaskName kGroup("group");
inline constexpr TaskName kFirewall("firewall");
inline constexpr TaskName kHips("hips");
inline constexpr TaskName kHipsTask("hipstask");
inline constexpr TaskName kSystemWatcher("SW2");
inline constexpr TaskName kParentalControl("parctl");
inline constexpr TaskName kWebToolBar("webtoolbar");
inline constexpr TaskName kBackup("backup");
inline constexpr TaskName kPlugins("plugins");
inline constexpr TaskName kUpdater("updater");
inline constexpr TaskName kRollbackUpdate("rollbackupdate");
inline constexpr TaskName kOhv("ohv");  // system check
// These two are the names of their profiles as well.
inline constexpr TaskName kHttpScan("httpscan");
inline constexpr TaskName kSecureBanking("Orvik");

// They come with events; no profile of the installed product has them.
inline constexpr TaskName kNetworkAttackBlocker("ids");
inline constexpr TaskName kAdBlocker("adblocker");
inline constexpr TaskName kScriptScan("sc");
inline constexpr TaskName kProactiveDefence("pdm");
inline constexpr TaskName kHipsGroup("hips_group");
inline constexpr TaskName kAntimalwareService("avs");  // no task, but the service behind them
}  // namespace task_type

// The task name that goes with the type "avs".
inline constexpr TaskName kAntimalwareServiceName("AVService");

// What ITaskManager::GetService finds.
namespace task_service {
inline constexpr TaskName kScheduler("scheduler");
inline constexpr TaskName kNetWatch("NetWatch");
inline constexpr TaskName kProductServices("ProductServices");
inline constexpr TaskName kCryptoHelper("CryptoHelperService");
}  // namespace task_service

}  // namespace tessel
