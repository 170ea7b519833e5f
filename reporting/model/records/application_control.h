// What programs were allowed to do, and the mode in which only trusted ones start.
#pragma once

#include <optional>
#include <string>

#include "qon/record.h"
#include "reporting/model/enum_model.h"
#include "reporting/model/records/tasks.h"

namespace bl::reporting {

// ApplicationControlApplicationActionEnum leaves out 14, 40, 47, 62 and 63, and EnumModel::Check
// refuses them there; 40 and 47 are the two numbers of ApplicationControlGroupChangeActionEnum, so
// these two lists don't overlap. The four lists of processing results do overlap and differ: 4 is
// MalwareCured and SuspicionCured, but AdwareWillBeDeletedOnReboot and
// RiskwareWillBeDeletedOnReboot. A number therefore means something only together with its
// enumeration.
REPORT_ENUM(ApplicationControlGroupChangeActionEnum, ApplicationAddedToGroup = 40,
            ApplicationGroupChanged = 47)
REPORT_ENUM(ApplicationControlGroupChangeReasonEnum, Unknown = 0, AddBySignature = 1,
            AddByZTSRL = 2, AddByEmulRating = 3, AddByScanDetected = 4, AddByUser = 5,
            AddByUserRules = 6, RestoreDefaultZoneByUser = 7, AddByExternalCategorizer = 8,
            AddByApplicationCategorizer = 9)
REPORT_ENUM(ApplicationControlGroupEnum, Trusted = 0, RestrictedLow = 1, RestrictedHigh = 2,
            Untrusted = 3)
REPORT_ENUM(ApplicationControlResultEnum, Allowed = 34, Blocked = 33, Terminated = 38)
REPORT_ENUM(ApplicationControlMalwareProcessedResultEnum, MalwareDetected = 0,
            MalwareTerminated = 1, MalwareDeleted = 2, MalwareIgnored = 3, MalwareCured = 4,
            MalwareWillBeDeletedOnReboot = 5, MalwareWillBeCuredOnReboot = 6)
REPORT_ENUM(ApplicationControlAdwareProcessedResultEnum, AdwareDetected = 0, AdwareTerminated = 1,
            AdwareDeleted = 2, AdwareIgnored = 3, AdwareWillBeDeletedOnReboot = 4)
REPORT_ENUM(ApplicationControlRiskwareProcessedResultEnum, RiskwareDetected = 0,
            RiskwareTerminated = 1, RiskwareDeleted = 2, RiskwareIgnored = 3,
            RiskwareWillBeDeletedOnReboot = 4)
REPORT_ENUM(ApplicationControlSuspicionProcessedResultEnum, SuspicionDetected = 0,
            SuspicionTerminated = 1, SuspicionDeleted = 2, SuspicionIgnored = 3, SuspicionCured = 4,
            SuspicionWillBeDeletedOnReboot = 5, SuspicionWillBeCuredOnReboot = 6)
REPORT_ENUM(ApplicationControlApplicationActionEnum, Open = 1, Create = 2, Read = 3, Write = 4,
            Delete = 5, Rename = 6, OtherProcessStart = 7, ProcessStop = 8, LoadModule = 9,
            UnloadModule = 10, SendDataOverNetwork = 11, ReceiveDataOverNetwork = 12,
            TerminateProcess = 13, HiddenRegistryAction = 15, SetHook = 16, CodeInject = 17,
            WindowsShutDown = 18, KeyLogger = 19, SetHardLink = 20, Suspend = 21,
            SchedulerStart = 22, SendWindowMessageToOtherProcess = 23, StartDrivers = 24,
            StartServices = 25, CaptureScreenshot = 26, SelfStart = 27,
            PerformLowLevelDiskAccess = 28, PerformLowLevelFilesystemAccess = 29,
            ClipboardAcceess = 30, CriticalSystemObjectAccess = 31, FileStreamAccess = 32,
            DirectMemoryAccess = 33, ReadOtherProcessMemory = 34, SetDebugPrivilege = 35,
            ChangeObjectAccessRights = 36, UseBrowserCommandLine = 37, UseBrowserAPI = 38,
            UseDNSQuery = 39, RegistrySave = 41, PrivateStorageAccess = 42, NetworkAccess = 43,
            UseHiddenSendingDataOverNetwork = 44, AccessInternalBrowserData = 45,
            AccessUserAccountSettings = 46, OlePortAccess = 48, ChangeSystemModules = 49,
            DuplicateHandle = 50, SuspiciousProcessInteraction = 51, ManagePrinterDrivers = 52,
            DeleteService = 53, ServiceStart = 54, ControlService = 55, ChangeServiceConfig = 56,
            OpenService = 57, ReadOpenService = 58, CreateService = 59, AttachThreadInput = 60,
            AccessMemoryOfAnotherProcess = 61, OpenVideoCamera = 64, OpenAudioDevice = 65)
REPORT_ENUM(DefaultDenyModeChangeReasonEnum, Auto = 0, User = 1)
REPORT_ENUM(DefaultDenyActualStateEnum, Enabled = 0, Disabled = 1, Failed = 2)

struct ApplicationControlGroupChangedEvent {
  static constexpr qon::SerialId serid = 0xF6DEE770;
  // 0 is not declared in this enumeration, so EnumModel::Check refuses an unset action.
  ApplicationControlGroupChangeActionEnum action{};
  ApplicationControlGroupChangeReasonEnum reason{};
  // Unset, this is 0 and reads Trusted, a declared value that EnumModel::Check lets pass, so
  // whoever fills the record has to set the group.
  ApplicationControlGroupEnum acgroup{};
  std::u16string detectName;
  // Empty and 0 are different here, yet Programs::FindProcess answers nothing for 0, as it does
  // for an unknown process.
  std::optional<std::uint64_t> processId;
  std::u16string imagePath;  // of the program, when its process is unknown
  QON_FIELDS(ApplicationControlGroupChangedEvent, action, reason, acgroup, detectName, processId,
             imagePath)
};

// Result and action both start at 0, which neither enumeration declares. The results aren't
// declared by rising number: Allowed, 34, comes before Blocked, 33, and the rows keep that order.
struct ApplicationControlActionProcessedEvent {
  static constexpr qon::SerialId serid = 0x84196531;
  ApplicationControlResultEnum result{};
  ApplicationControlApplicationActionEnum action{};
  std::u16string objectName;
  std::optional<std::uint64_t> processId;
  std::u16string imagePath;
  bool flag = false;
  QON_FIELDS(ApplicationControlActionProcessedEvent, result, action, objectName, processId,
             imagePath, flag)
};

// Shared fields of the four detection records below. It has no serid and no field list of its own:
// each derived record names these fields in its QON_FIELDS, ahead of its result, so a field added
// here has to be written into those four lists too.
struct ApplicationControlDetectedObjectInfo {
  std::u16string infectedObjectName;
  std::u16string detectName;
  std::optional<std::uint64_t> processId;
  std::u16string imagePath;
};

struct ApplicationControlMalwareProcessedEvent : ApplicationControlDetectedObjectInfo {
  static constexpr qon::SerialId serid = 0x2BB19C18;
  ApplicationControlMalwareProcessedResultEnum result{};
  QON_FIELDS(ApplicationControlMalwareProcessedEvent, infectedObjectName, detectName, processId,
             imagePath, result)
};

// The adware results have no cure, so they end at 4, where the malware results go on to 6.
struct ApplicationControlAdwareProcessedEvent : ApplicationControlDetectedObjectInfo {
  static constexpr qon::SerialId serid = 0xF328A6BF;
  ApplicationControlAdwareProcessedResultEnum result{};
  QON_FIELDS(ApplicationControlAdwareProcessedEvent, infectedObjectName, detectName, processId,
             imagePath, result)
};

// Numbered like the adware results, but the types differ, so turning one into the other takes a
// cast.
struct ApplicationControlRiskwareProcessedEvent : ApplicationControlDetectedObjectInfo {
  static constexpr qon::SerialId serid = 0xF9A2E583;
  ApplicationControlRiskwareProcessedResultEnum result{};
  QON_FIELDS(ApplicationControlRiskwareProcessedEvent, infectedObjectName, detectName, processId,
             imagePath, result)
};

// Numbered like the malware results from 0 to 6; an unset result reads SuspicionDetected.
struct ApplicationControlSuspicionProcessedEvent : ApplicationControlDetectedObjectInfo {
  static constexpr qon::SerialId serid = 0xD18F01C5;
  ApplicationControlSuspicionProcessedResultEnum result{};
  QON_FIELDS(ApplicationControlSuspicionProcessedEvent, infectedObjectName, detectName, processId,
             imagePath, result)
};

struct DefaultDenyModeChangedEvent {
  static constexpr qon::SerialId serid = 0xB143DBF8;
  DefaultDenyModeChangeReasonEnum modeChangeReason{};
  // Here false is off, while 0 in DefaultDenyActualStateChangedEvent is Enabled, so the two can't
  // be copied into each other as numbers.
  bool enabled = false;
  QON_FIELDS(DefaultDenyModeChangedEvent, modeChangeReason, enabled)
};

struct DefaultDenyActualStateChangedEvent {
  static constexpr qon::SerialId serid = 0x7A6B4A65;
  DefaultDenyActualStateEnum state{};
  QON_FIELDS(DefaultDenyActualStateChangedEvent, state)
};

struct DefaultDenyApplicationStartBlockedEvent {
  static constexpr qon::SerialId serid = 0xC5EE0713;
  // An application id, for Programs::OfApplication; the module event below holds a process id, for
  // Programs::OfProcess. Both are std::uint64_t, so the compiler accepts one in place of the
  // other. OfApplication has no special case for 0: it asks the lookup and, if that throws, turns
  // to number 2.
  std::uint64_t applicationId = 0;
  QON_FIELDS(DefaultDenyApplicationStartBlockedEvent, applicationId)
};

struct DefaultDenyModuleLoadBlockedEvent {
  static constexpr qon::SerialId serid = 0x5719F9DA;
  std::u16string module;
  // For 0, Programs::OfProcess goes straight to application 2 without asking ofProcess.
  std::uint64_t processId = 0;
  QON_FIELDS(DefaultDenyModuleLoadBlockedEvent, module, processId)
};

struct DefaultDenyInventoryScanStateChangedEvent {
  static constexpr qon::SerialId serid = 0xDC3ED1F7;
  // The same enumeration as in the backup records, so a change to it touches both.
  OnDemandTaskStateEnum state{};
  QON_FIELDS(DefaultDenyInventoryScanStateChangedEvent, state)
};

}  // namespace bl::reporting
