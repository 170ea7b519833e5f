// The names of the items of the product's state (product_states.h). They last as long as the
// service runs; who sets one also removes it, unless a comment says otherwise.
#pragma once

#include <string_view>

namespace bl::state_item {

// Databases. "Grace" is the time in which the next automatic update is still expected.
inline constexpr std::string_view kBasesVeryOldGrace = "BasesVeryOldGrace";
inline constexpr std::string_view kBasesVeryOld = "BasesVeryOld";
inline constexpr std::string_view kBasesOldGrace = "BasesOldGrace";
inline constexpr std::string_view kBasesOld = "BasesOld";
inline constexpr std::string_view kBasesCorrupted = "BasesCorrupted";
inline constexpr std::string_view kSomeBasesNeedUpdate = "SomeBasesNeedUpdate";
inline constexpr std::string_view kUpdateNotAuto = "UpdateNotAuto";
inline constexpr std::string_view kUpdateNeedReboot = "UpdateNeedReboot";  // never removed
inline constexpr std::string_view kProductNeedRestart = "ProductNeedRestart";

// Threats. At most one of the three untreated ones is there: the worst.
inline constexpr std::string_view kThreatsMalwareUntreated = "ThreatsMalwareUntreated";
inline constexpr std::string_view kThreatsSuspiciousUntreated = "ThreatsSuspiciousUntreated";
inline constexpr std::string_view kThreatsRiskwareUntreated = "ThreatsRiskwareUntreated";
inline constexpr std::string_view kThreatsNeedReboot = "ThreatsNeedReboot";  // never removed

// Protection.
inline constexpr std::string_view kProtectionNotInstalled = "ProtectionNotInstalled";
inline constexpr std::string_view kProtectionSafeMode = "ProtectionSafeMode";
inline constexpr std::string_view kProtectionDisabled = "ProtectionDisabled";
inline constexpr std::string_view kProtectionNotRunning = "ProtectionNotRunning";
inline constexpr std::string_view kTasksMalfunction = "TasksMalfunction";
inline constexpr std::string_view kHighRiskTasksNotRunning = "HighRiskTasksNotRunning";
inline constexpr std::string_view kHighRiskTasksDisabled = "HighRiskTasksDisabled";
inline constexpr std::string_view kTasksDisabled = "TasksDisabled";
inline constexpr std::string_view kTasksNotRunning = "TasksNotRunning";
inline constexpr std::string_view kNotImportantTasksDisabled = "NotImportantTasksDisabled";
inline constexpr std::string_view kTasksDisabledByPolicy = "TasksDisabledByPolicy";

// The product itself.
inline constexpr std::string_view kProductNotProtected = "ProductNotProtected";  // self-defence
inline constexpr std::string_view kProductNotAutoRun = "ProductNotAutoRun";
inline constexpr std::string_view kNewVersionAvailable = "NewVersionAvailable";
inline constexpr std::string_view kProductForceUpdateNeedReboot =
    "ProductForceUpdateNeedReboot";  // never removed

// Nothing in this module sets these.
inline constexpr std::string_view kProductNoEula = "ProductNoEula";
inline constexpr std::string_view kProductHasUnreadNews = "ProductHasUnreadNews";
inline constexpr std::string_view kFirewallBlockAll = "FirewallBlockAll";
inline constexpr std::string_view kProductAdminPolicy = "ProductAdminPolicy";
inline constexpr std::string_view kProductIsBeta = "ProductIsBeta";
inline constexpr std::string_view kAntiSpamNeedTraining = "AntiSpamNeedTraining";

}  // namespace bl::state_item
