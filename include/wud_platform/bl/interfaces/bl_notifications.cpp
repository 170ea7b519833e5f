#include "wud_platform/bl/interfaces/bl_notifications.h"

#include "qon/exception.h"

namespace bl::notification_center {
namespace {

[[noreturn]] void ThrowUnknownId() {
  throw qon::InvalidArgumentException("bl_notifications", 0, qon::eInvalidArgument,
                                      u"Current id is not available");
}

}  // namespace

#define NAME(id) \
  case Id::id:   \
    return #id;

const char* ToString(ThreatNotificationId id) {
  using Id = ThreatNotificationId;
  switch (id) {
    NAME(ThreatsNeedReboot)
    NAME(ThreatsMalwareUntreated)
    NAME(ThreatsSuspiciousUntreated)
    NAME(ThreatsPackedUntreated)
    NAME(ThreatsRiskwareUntreated)
    NAME(ThreatGroup)
    NAME(NoThreats)
  }
  ThrowUnknownId();
}

const char* ToString(ThreatActionId id) {
  using Id = ThreatActionId;
  switch (id) {
    NAME(ProcessThreat)
    NAME(ProcessAllThreats)
    NAME(DiscardThreat)
    NAME(DiscardAllThreats)
    NAME(AddThreatToExclusionList)
    NAME(OpenThreatFolder)
    NAME(OpenThreatInfo)
    NAME(OpenThreatReport)
    NAME(ShowAllThreats)
    NAME(RebootOS)
  }
  ThrowUnknownId();
}

const char* ToString(BasesNotificationId id) {
  using Id = BasesNotificationId;
  switch (id) {
    NAME(BasesCorrupted)
    NAME(BasesVeryOld)
    NAME(BasesOld)
    NAME(BasesVeryOldGrace)
    NAME(BasesOldGrace)
    NAME(BasesUpdatedAndRebootNeeded)
    NAME(BasesUpdatedAndRestartNeeded)
    NAME(SomeBasesNeedUpdate)
    NAME(BasesUpdateInProgress)
    NAME(ObsoletteBasesUpdateInProgress)
    NAME(BasesRollbackInProgress)
    NAME(ObsoletteBasesRollbackInProgress)
    NAME(BasesRelevant)
    NAME(BasesLimited)
    NAME(BasesLimitedGrace)
  }
  ThrowUnknownId();
}

const char* ToString(BasesActionId id) {
  using Id = BasesActionId;
  switch (id) {
    NAME(ShowUpdaterSettings)
    NAME(ShowUpdaterReports)
    NAME(Reboot)
    NAME(RestartApplication)
    NAME(UpdateBases)
    NAME(StopUpdate)
    NAME(ShowKnowledgeBase)
  }
  ThrowUnknownId();
}

const char* ToString(RecommendationNotificationId id) {
  using Id = RecommendationNotificationId;
  switch (id) {
    NAME(UpdateNotAuto)
    NAME(NewVersionAvailable)
    NAME(NyqDisabled)
    NAME(UpgradeNeedReboot)
    NAME(ParctlNotRunning)
    NAME(ParctlNoPass)
    NAME(BackupNoTask)
    NAME(YumpIsNotInstalled)
    NAME(WendrowInstalled)
    NAME(CompatibilityMode)
    NAME(CompatibilityModeRebootNeeded)
    NAME(IEPluginIsNotInstalled)
  }
  ThrowUnknownId();
}

const char* ToString(RecommendationActionId id) {
  using Id = RecommendationActionId;
  switch (id) {
    NAME(EnableAutoUpdate)
    NAME(UpdaterSettings)
    NAME(LaunchVersionUpdate)
    NAME(EnableNyq)
    NAME(RestartOs)
    NAME(ShowPasswordSettings)
    NAME(ShowParentalControlSettings)
    NAME(ShowBackupSettings)
    NAME(BackupLearnMore)
    NAME(YumpLearnMore)
    NAME(InstallPluginLearnMore)
    NAME(TurnOffParentalControl)
    NAME(ShowCompatibilitySettings)
    NAME(InstallIEPlugin)
  }
  ThrowUnknownId();
}

const char* ToString(IpmNewsNotificationId id) {
  using Id = IpmNewsNotificationId;
  switch (id) {
    NAME(UnreadNews)
    NAME(AllNewsAreRead)
  }
  ThrowUnknownId();
}

const char* ToString(IpmNewsActionId id) {
  using Id = IpmNewsActionId;
  switch (id) { NAME(NavigateToNews) }
  ThrowUnknownId();
}

#undef NAME

}  // namespace bl::notification_center
