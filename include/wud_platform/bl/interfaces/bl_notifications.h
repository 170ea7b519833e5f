// Notifications as their sources make them, on their way to the notification centre: numbers, which
// the centre turns into their names. A record travels as std::any.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "qon/enum_names.h"
#include "qon/variant.h"

namespace bl::notification_center {

QON_ENUM(ThreatNotificationId, std::uint32_t, ThreatsNeedReboot, ThreatsMalwareUntreated,
         ThreatsSuspiciousUntreated, ThreatsPackedUntreated, ThreatsRiskwareUntreated, ThreatGroup,
         NoThreats)
QON_ENUM(ThreatActionId, std::uint32_t, ProcessThreat, ProcessAllThreats, DiscardThreat,
         DiscardAllThreats, AddThreatToExclusionList, OpenThreatFolder, OpenThreatInfo,
         OpenThreatReport, ShowAllThreats, RebootOS)

QON_ENUM(BasesNotificationId, std::uint32_t, BasesCorrupted, BasesVeryOld, BasesOld,
         BasesVeryOldGrace, BasesOldGrace, BasesUpdatedAndRebootNeeded,
         BasesUpdatedAndRestartNeeded, SomeBasesNeedUpdate, BasesUpdateInProgress,
         ObsoletteBasesUpdateInProgress, BasesRollbackInProgress, ObsoletteBasesRollbackInProgress,
         BasesRelevant, BasesLimited, BasesLimitedGrace)
QON_ENUM(BasesActionId, std::uint32_t, ShowUpdaterSettings, ShowUpdaterReports, Reboot,
         RestartApplication, UpdateBases, StopUpdate, ShowKnowledgeBase)

QON_ENUM(RecommendationNotificationId, std::uint32_t, UpdateNotAuto, NewVersionAvailable,
         NyqDisabled, UpgradeNeedReboot, ParctlNotRunning, ParctlNoPass, BackupNoTask,
         YumpIsNotInstalled, WendrowInstalled, CompatibilityMode, CompatibilityModeRebootNeeded,
         IEPluginIsNotInstalled)
QON_ENUM(RecommendationActionId, std::uint32_t, EnableAutoUpdate, UpdaterSettings,
         LaunchVersionUpdate, EnableNyq, RestartOs, ShowPasswordSettings,
         ShowParentalControlSettings, ShowBackupSettings, BackupLearnMore, YumpLearnMore,
         InstallPluginLearnMore, TurnOffParentalControl, ShowCompatibilitySettings, InstallIEPlugin)

QON_ENUM(IpmNewsNotificationId, std::uint32_t, UnreadNews, AllNewsAreRead)
QON_ENUM(IpmNewsActionId, std::uint32_t, NavigateToNews)

// Throws "invalid argument" for a number that is not in the list.
std::string GetPublishedName(std::string_view list, std::uint32_t id);
// The name of the value, as it is published.
template <class Id>
requires requires(Id id) { EnumItems(id); }
std::string ToString(Id id) {
  return GetPublishedName(EnumItems(id), static_cast<std::uint32_t>(id));
}

template <class Id, class Action, std::uint32_t initialSeverity = 0>
struct BlNotification {
  std::vector<Action> actions;  // in the order in which they are offered
  Id id{};
  std::uint32_t severity = initialSeverity;
  qon::anyptr_t data;                 // ThreatData, ThreatGroupData, IpmNewsData or nothing
  std::optional<std::string> userId;  // the SID of the only user who is to see it
};

using ThreatNotification = BlNotification<ThreatNotificationId, ThreatActionId>;
using BasesNotification = BlNotification<BasesNotificationId, BasesActionId>;
using RecommendationsNotification =
    BlNotification<RecommendationNotificationId, RecommendationActionId>;
using IpmNewsNotification = BlNotification<IpmNewsNotificationId, IpmNewsActionId, 1>;

}  // namespace bl::notification_center
