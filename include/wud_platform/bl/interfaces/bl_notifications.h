// Notifications as their sources make them, on their way to the notification centre: numbers, which
// the centre turns into their names. A record travels as std::any.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "qon/variant.h"

namespace bl::notification_center {

enum class ThreatNotificationId : std::uint32_t {
  ThreatsNeedReboot,
  ThreatsMalwareUntreated,
  ThreatsSuspiciousUntreated,
  ThreatsPackedUntreated,
  ThreatsRiskwareUntreated,
  ThreatGroup,
  NoThreats,
};
enum class ThreatActionId : std::uint32_t {
  ProcessThreat,
  ProcessAllThreats,
  DiscardThreat,
  DiscardAllThreats,
  AddThreatToExclusionList,
  OpenThreatFolder,
  OpenThreatInfo,
  OpenThreatReport,
  ShowAllThreats,
  RebootOS,
};

enum class BasesNotificationId : std::uint32_t {
  BasesCorrupted,
  BasesVeryOld,
  BasesOld,
  BasesVeryOldGrace,
  BasesOldGrace,
  BasesUpdatedAndRebootNeeded,
  BasesUpdatedAndRestartNeeded,
  SomeBasesNeedUpdate,
  BasesUpdateInProgress,
  ObsoletteBasesUpdateInProgress,
  BasesRollbackInProgress,
  ObsoletteBasesRollbackInProgress,
  BasesRelevant,
  BasesLimited,
  BasesLimitedGrace,
};
enum class BasesActionId : std::uint32_t {
  ShowUpdaterSettings,
  ShowUpdaterReports,
  Reboot,
  RestartApplication,
  UpdateBases,
  StopUpdate,
  ShowKnowledgeBase,
};

enum class RecommendationNotificationId : std::uint32_t {
  UpdateNotAuto,
  NewVersionAvailable,
  NyqDisabled,
  UpgradeNeedReboot,
  ParctlNotRunning,
  ParctlNoPass,
  BackupNoTask,
  YumpIsNotInstalled,
  WendrowInstalled,
  CompatibilityMode,
  CompatibilityModeRebootNeeded,
  IEPluginIsNotInstalled,
};
enum class RecommendationActionId : std::uint32_t {
  EnableAutoUpdate,
  UpdaterSettings,
  LaunchVersionUpdate,
  EnableNyq,
  RestartOs,
  ShowPasswordSettings,
  ShowParentalControlSettings,
  ShowBackupSettings,
  BackupLearnMore,
  YumpLearnMore,
  InstallPluginLearnMore,
  TurnOffParentalControl,
  ShowCompatibilitySettings,
  InstallIEPlugin,
};

enum class IpmNewsNotificationId : std::uint32_t { UnreadNews, AllNewsAreRead };
enum class IpmNewsActionId : std::uint32_t { NavigateToNews };

// The name of the value, as it is published. Throws "invalid argument" for a number without one.
const char* ToString(ThreatNotificationId id);
const char* ToString(ThreatActionId id);
const char* ToString(BasesNotificationId id);
const char* ToString(BasesActionId id);
const char* ToString(RecommendationNotificationId id);
const char* ToString(RecommendationActionId id);
const char* ToString(IpmNewsNotificationId id);
const char* ToString(IpmNewsActionId id);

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
