// Potentially unwanted programs (pupware): the settings that they change, what they install and the
// advertising that they show. Repeated changes are counted into one row.
#pragma once

#include <string>
#include <vector>

#include "qon/datetime.h"
#include "qon/record.h"
#include "reporting/model/enum_model.h"

namespace bl::reporting {

REPORT_ENUM(PupwareBrowserTypeEnum, Undefined = 0, InternetExplorer = 1, FireFox = 2,
            GoogleChrome = 3, Opera = 4, Safari = 5, YandexBrowser = 6, AppleApplicationSupport = 7)
REPORT_ENUM(PupwareBrowserSettingsTypeEnum, Undefined = 0, ConfigurationFile = 1, StartPage = 2,
            Toolbar = 3, Plugin = 4, Extension = 5, SearchEngine = 6)
REPORT_ENUM(PupwareSystemSettingsTypeEnum, BrowserSettingsChange = 0, DefaultBrowserChange = 1,
            ProxySettingsChange = 2, NetworkSettingsChange = 3, SystemSettingsChange = 4)
REPORT_ENUM(PupwareSettingsChangeResultEnum, Undefined = 0, Allowed = 1, Blocked = 2,
            BlockedByUser = 3, RollbackFailed = 4)

struct PupwareAction {
  std::u16string pupwarePath;
  std::uint64_t pupwarePid = 0;
};

// Filled when the event is counted.
struct PupwareStatistics {
  std::u16string pupwareName;
  std::uint32_t eventsCount = 0;
  qon::datetime_t interval;
  qon::datetime_t firstEventTimestamp;
  qon::datetime_t lastEventTimestamp;
};

struct BrowserSettingChange {
  static constexpr qon::SerialId serid = 0xB5E77C01;
  PupwareBrowserSettingsTypeEnum settingsType{};
  std::u16string oldValue;
  std::u16string newValue;
  std::u16string extensionPath;
  QON_FIELDS(BrowserSettingChange, settingsType, oldValue, newValue, extensionPath)
};

struct BrowserSettingsChangedEvent : PupwareAction {
  static constexpr qon::SerialId serid = 0x11FBF26B;
  bool reportAsNew = true;
  PupwareSettingsChangeResultEnum result{};
  PupwareBrowserTypeEnum browser{};
  std::vector<BrowserSettingChange> settings;
  QON_FIELDS(BrowserSettingsChangedEvent, pupwarePath, pupwarePid, reportAsNew, result, browser,
             settings)
};

struct PupwareSystemSettingsChangedEvent : PupwareAction, PupwareStatistics {
  static constexpr qon::SerialId serid = 0x9AC28AF4;
  bool reportAsNew = true;
  PupwareSettingsChangeResultEnum result{};
  PupwareSystemSettingsTypeEnum changeType{};
  std::u16string settingName;
  std::u16string oldValue;
  std::u16string newValue;
  QON_FIELDS(PupwareSystemSettingsChangedEvent, pupwarePath, pupwarePid, pupwareName, eventsCount,
             interval, firstEventTimestamp, lastEventTimestamp, reportAsNew, result, changeType,
             settingName, oldValue, newValue)
};

struct PupwareActionTrackedByOtherProgramEvent : PupwareAction, PupwareStatistics {
  static constexpr qon::SerialId serid = 0x9B751A36;
  bool reportAsNew = true;
  QON_FIELDS(PupwareActionTrackedByOtherProgramEvent, pupwarePath, pupwarePid, pupwareName,
             eventsCount, interval, firstEventTimestamp, lastEventTimestamp, reportAsNew)
};

// The row of one changed setting.
struct PupwareBrowserSettingsChangedEvent : PupwareAction, PupwareStatistics, BrowserSettingChange {
  static constexpr qon::SerialId serid = 0xE5E0833F;
  PupwareSettingsChangeResultEnum result{};
  PupwareBrowserTypeEnum browser{};
  QON_FIELDS(PupwareBrowserSettingsChangedEvent, pupwarePath, pupwarePid, pupwareName, eventsCount,
             interval, firstEventTimestamp, lastEventTimestamp, settingsType, oldValue, newValue,
             extensionPath, result, browser)
};

struct PupwareInstallationStartedEvent : PupwareAction {
  static constexpr qon::SerialId serid = 0xD48350C0;
  QON_FIELDS(PupwareInstallationStartedEvent, pupwarePath, pupwarePid)
};

struct InstallationAssistantProgramParametersChangedEvent {
  static constexpr qon::SerialId serid = 0xB76766E4;
  std::uint64_t processId = 0;
  std::uint32_t numberOfChangedParameters = 0;
  QON_FIELDS(InstallationAssistantProgramParametersChangedEvent, processId,
             numberOfChangedParameters)
};

struct AdvertisingBlockedEvent {
  static constexpr qon::SerialId serid = 0xDC1F9EE5;
  std::uint64_t uniquePid = 0;
  std::u16string domain;
  QON_FIELDS(AdvertisingBlockedEvent, uniquePid, domain)
};

// The row of a program whose advertising was blocked.
struct InstallationAssistantAdvertisingBlockedEvent {
  static constexpr qon::SerialId serid = 0xF6A95590;
  std::u16string uniquePid;
  std::u16string appName;
  std::u16string appPath;
  std::u16string domain;
  QON_FIELDS(InstallationAssistantAdvertisingBlockedEvent, uniquePid, appName, appPath, domain)
};

}  // namespace bl::reporting
