// The settings of the product itself: those of the profile "Product". Fields are found by their
// names as well, so a name is part of the format. Numbers in comments are the fields' places in the
// 32-bit layout.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/tessel/records/task_settings.h"
#include "qon/record.h"

namespace tessel {

enum InitMode : std::uint32_t {
  BL_INITMODE_INIT = 1u << 0,  // the user interface has not done its first steps yet
  BL_INITMODE_UPGRADE = 1u << 6,
  BL_INITMODE_REBOOTONLY = 1u << 8,
  BL_INITMODE_OSUPGRADE = 1u << 9,
};

// Which notifications are shown and heard. A node without an event id groups those below it.
struct cNotificationSettings {
  static constexpr qon::SerialId serid = 0x00228600;
  static constexpr std::uint32_t declaredSize = 44;
  std::uint32_t eventId = 0;
  std::uint32_t subId = 0;
  std::uint32_t m_bTray = 1;
  std::uint32_t m_bSound = 1;
  std::uint32_t value24 = 0;
  std::uint32_t value28 = 0;
  std::vector<cNotificationSettings> children;
  QON_FIELDS(cNotificationSettings, eventId, subId, m_bTray, m_bSound, value24, value28, children)
};

struct cBLBaseSettings : cTaskSettings {
  using Base = cTaskSettings;
  using Extended = cBLBaseSettings;
  static constexpr qon::SerialId serid = 0x00220400;

  std::uint32_t InitMode = 0;
  std::uint32_t EnableSelfProtection = 1;  // 52
  std::uint32_t AllowServiceStop = 0;      // 56; the host is told when it changes
  std::uint32_t EnableAutostart = 1;
  std::uint32_t HypervisorAllowed = 1;
  std::uint32_t EnableQscan = 1;
  std::uint32_t EnableThreatSettings = 1;
  std::uint32_t SaveBattery = 1;  // 72

  // Limits on what is kept; each holds while its switch is on.
  std::uint32_t LimitBackupTime = 1;  // 80
  std::uint32_t BackupDays = 30;
  std::uint32_t LimitQuarantineTime = 1;  // 88
  std::uint32_t QuarantineDays = 30;
  std::uint32_t LimitReportsSize = 1;
  std::uint32_t ReportsMegabytes = 1024;
  std::uint32_t LimitReportsTime = 1;
  std::uint32_t ReportsDays = 30;
  std::uint32_t NonCriticalReports = 0;  // 96

  std::uint32_t GiveWayToPrograms = 1;  // 100; tasks leave the processor to other programs
  std::uint32_t BasesVeryOldDays = 14;  // 104
  std::uint32_t BasesOldDays = 7;       // 108
  std::uint32_t IdleTasksDelay = 300;   // seconds of idleness before the tasks for it start
  std::uint32_t limitTrafficOnMeteredConnections = 1;

  // Password protection: the salted hash and what it guards.
  std::uint32_t EnablePswrdProtect = 0;  // 120
  std::u16string m_PrtctPassword;        // 356
  std::uint32_t AskWhenExitApp = 1;      // 152
  std::uint32_t AskWhenSaveSetting = 1;
  std::uint32_t AskOnUninstall = 1;
  std::uint32_t value164 = 0;

  std::uint32_t m_bGuiEnabled = 1;   // 124; the module may open windows
  std::uint32_t m_bInteractive = 1;  // 128; the user is asked
  std::uint32_t m_bDeleteMediumDangerObjects = 0;
  std::uint32_t m_bSoundsEnabled = 1;
  cNotificationSettings m_NotificationSettings;  // 368

  std::uint32_t UIStatCacheAmount = 100;
  std::uint32_t UIStatFlushingTimeout = 86400;  // seconds
  std::uint32_t SendUpdaterErrorCodes = 1;

  // Carried over by upgrades; what they mean is the host's affair.
  std::u16string text492;
  std::uint32_t value692 = 0;
  std::u16string text696;
  std::u16string text736;
  std::u16string text748;

  QON_FIELDS(cBLBaseSettings, InitMode, EnableSelfProtection, AllowServiceStop, EnableAutostart,
             HypervisorAllowed, EnableQscan, EnableThreatSettings, SaveBattery, LimitBackupTime,
             BackupDays, LimitQuarantineTime, QuarantineDays, LimitReportsSize, ReportsMegabytes,
             LimitReportsTime, ReportsDays, NonCriticalReports, GiveWayToPrograms, BasesVeryOldDays,
             BasesOldDays, IdleTasksDelay, limitTrafficOnMeteredConnections, EnablePswrdProtect,
             m_PrtctPassword, AskWhenExitApp, AskWhenSaveSetting, AskOnUninstall, value164,
             m_bGuiEnabled, m_bInteractive, m_bDeleteMediumDangerObjects, m_bSoundsEnabled,
             m_NotificationSettings, UIStatCacheAmount, UIStatFlushingTimeout,
             SendUpdaterErrorCodes, text492, value692, text696, text736, text748)
};

// The proxy of older versions, kept for upgrades.
struct cProxySettings {
  static constexpr qon::SerialId serid = 0x00220101;
  std::uint32_t UseProxy = 0;
  std::uint32_t UseSystemProxy = 1;
  std::uint32_t BypassProxyForLocal = 1;
  std::u16string ProxyHost;
  std::uint32_t ProxyPort = 0;
  std::u16string ProxyUser;
  std::u16string ProxyPassword;
  std::uint32_t UseProxyAuthentication = 0;
  QON_FIELDS(cProxySettings, UseProxy, UseSystemProxy, BypassProxyForLocal, ProxyHost, ProxyPort,
             ProxyUser, ProxyPassword, UseProxyAuthentication)
};

// What the profile "Product" holds.
struct cProductSettings : cBLBaseSettings {
  using Base = cBLBaseSettings;
  static constexpr qon::SerialId serid = 0x00220100;

  std::u16string SettingsVersion = u"16.0.1.596";  // of the product that wrote them
  cProxySettings ProxySettings;
  std::uint32_t NewVersionNotifications = 1;  // 2: the user wants no new versions
  QON_FIELDS(cProductSettings, SettingsVersion, ProxySettings, NewVersionNotifications)
};

}  // namespace tessel
