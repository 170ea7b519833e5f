// The messages that the host, the tasks and the module send one another, by class and id. What one
// carries stands beside it: nothing, unless it says so. Receivers register with the root or, where
// it says "from the source", with the message source.
#pragma once

#include <cstdint>

namespace tessel {

// How the host drives the module, once its core object is initialised.
inline constexpr std::uint32_t kLifeCycleClass = 0xA4094CA0;
enum LifeCycleMessage : std::uint32_t {
  kStartUp = 0x384E7D1C,
  kStartUpFinished = 0x75A544A4,
  kPrepareToStop = 0xCDF441E7,
  kDeinitialise = 0x3E82504E,
  kUserInterfaceConnected = 0x506E3AE5,     // the user interface's Object
  kUserInterfaceDisconnected = 0x387E4B05,  // the same
  kHostProcessConnected = 0xFFFF2A4E,       // number: process id
  kHostProcessDisconnected = 0xFFFF2A4F,    // the same
  kLifeCycleReserved = 0xFFFF2A50,
};

// What concerns the whole product: the module and the host tell each other.
inline constexpr std::uint32_t kProductClass = 0x2937151D;
enum ProductMessage : std::uint32_t {
  kProductGoingToStop = 0xCDE441E7,  // one digit apart from kPrepareToStop
  kProductStateChanged = 0xC1D5EFA5,
  kStartDelayedTasks = 0x484F9C0F,
  kProductMigration = 0x4A66A44F,
  kAdvancedDisinfectionStarted = 0x3B55B230,
  kUpdateInfoReport = 0x30D72505,
};

// From the module to the host.
inline constexpr std::uint32_t kSettingsChangedClass = 0x214EBCA6;
inline constexpr std::uint32_t kSettingsChanged = 0;
inline constexpr std::uint32_t kStateNotificationClass = 0x3DDA8C63;
inline constexpr std::uint32_t kStateNotification = 0x2F87FC6C;
inline constexpr std::uint32_t kTextClass = 0x7CF3D716;
inline constexpr std::uint32_t kExpandText = 0x4EED86CA;  // a text, replaced in place
inline constexpr std::uint32_t kGuiProcessClass = 0xB37F57B2;
inline constexpr std::uint32_t kRestartGui = 0x1002;
inline constexpr std::uint32_t kReportDbClass = 0x828F2F82;
inline constexpr std::uint32_t kFlushReportDb = 0x6D649E90;

// From the module to the user interface: cGuiNavigation. Any other id is a command that only the
// caller and the user interface know.
inline constexpr std::uint32_t kUserInterfaceClass = 0x0AB3FB34;
inline constexpr std::uint32_t kActivateUserInterface = 0x58E29A24;  // nothing
inline constexpr std::uint32_t kGuiCommandClass = 0x45728DC5;        // "msg_GUI_DO_COMMAND"
enum GuiCommand : std::uint32_t {
  kGuiOpenWindow = 0xDAF80E46,
  kGuiShowText = 0x1A3E335A,
};

// The task manager tells of its tasks, from the source: cProfileBase.
inline constexpr std::uint32_t kTaskMessageClass = 0xC5F5A72E;
enum TaskMessage : std::uint32_t {
  kTaskStateChanged = 0x1000,
  kProfileAdded = 0x1002,
  kProfileRemoved = 0x1003,
  kProfileModified = 0x1004,  // schedule or state of being enabled
  kProfileSettingsChanged = 0x1005,
  kTaskCannotRun = 0x1009,
};

// The host tells of the machine.
inline constexpr std::uint32_t kMachineEventsClass = 0xB009161E;
enum MachineMessage : std::uint32_t {
  kPowerEvent = 0x3453242F,        // cPowerEvent
  kUserSessionEvent = 0x18D57E4C,  // cBLUserSessionMessage
};
inline constexpr std::uint32_t kSystemTimeClass = 0x7CDAD711;
inline constexpr std::uint32_t kSystemTimeChanged = 0;
inline constexpr std::uint32_t kLocalizationClass = 0x15B04E90;  // any id; from the source
inline constexpr std::uint32_t kNetDetectClass = 0xA3556212;
enum NetDetectMessage : std::uint32_t {
  kProxyChanged1 = 0x1000,
  kProxyChanged2 = 0x1001,
  // The updater asks for the rest.
  kNetDetectImpersonate = 0x1002,
  kNetDetectProxyAddress = 0x1003,
  kNetDetectPingFlag = 0x1004,  // number, to be set
  kNetDetectServerUrls = 0x1005,
};

// The host asks for something.
inline constexpr std::uint32_t kNameRequestClass = 0xE8285947;  // any id: cNameRequest, to fill
inline constexpr std::uint32_t kBalloonClass = 0xF1F532D2;
inline constexpr std::uint32_t kShowMissedBalloons = 0xFCFBC360;
inline constexpr std::uint32_t kFsSyncClass = 0xAE5E2EA3;  // from the source: cFSSyncRequest
enum FsSyncMessage : std::uint32_t {
  kFsSyncOn = 0x1000,
  kFsSyncOff = 0x1001,
  kRegisterInvisible = 0x1002,
};
inline constexpr std::uint32_t kReservedReceiverClass = 0x6124E161;  // never sent

// The scheduler service; the id is the schedule's.
inline constexpr std::uint32_t kScheduleClass = 0x66A39C45;

// What guards and engines tell.
inline constexpr std::uint32_t kEngineClass = 0xE7491CD3;
inline constexpr std::uint32_t kEngineStarted = 0x1005;
inline constexpr std::uint32_t kSelfDefenceClass = 0xFFFF1000;
inline constexpr std::uint32_t kProtectionNotify = 0x19C0F5F7;   // cProtectionNotify
inline constexpr std::uint32_t kNetworkGuardClass = 0x0F37FBB1;  // from the source
enum NetworkGuardMessage : std::uint32_t {                       // cNetworkGuardEvent
  kNetworkGuardOn = 0x0556238C,
  kNetworkGuardOff = 0x145D5814,
};
inline constexpr std::uint32_t kPhishingClass = 0x14E3BF80;      // any id: cAPhishExPhishingDetect
inline constexpr std::uint32_t kLatePhishingClass = 0x57701BA6;  // cAntiPhishingLateAskAction
inline constexpr std::uint32_t kLatePhishingDetected = 0;

// What tasks tell of objects: a cDetectObjectInfo or a record based on it, or a cNetworkAttackInfo.
inline constexpr std::uint32_t kImportantEventsClass = 0x10F87D4C;  // any id in the first three
inline constexpr std::uint32_t kCriticalEventsClass = 0xBFCA8487;
inline constexpr std::uint32_t kTaskEventsClass = 0xCDF85662;
inline constexpr std::uint32_t kObjectEventsClass = 0xE532519D;
inline constexpr std::uint32_t kObjectProcessed = 0xD22E5C9B;
inline constexpr std::uint32_t kUpdaterEventsClass = 0x53F2C66C;
inline constexpr std::uint32_t kReservedStatisticsClass = 0x1E028874;

// The module tells the older reports of threats and attacks: cInfectedObjectInfo.
inline constexpr std::uint32_t kDetectionClass = 0x2B06C137;
inline constexpr std::uint32_t kObjectDetected = 0;
inline constexpr std::uint32_t kNetworkAttackClass = 0xEB3C8145;
inline constexpr std::uint32_t kNetworkAttackDetected = 0;

// Questions that go to the user: a cAskObjectAction, which brings the answer back. The sender gets
// 2 when there is no user interface. Their ids are action ids, too.
inline constexpr std::uint32_t kQuestionClass = 0xB63C2113;

// What is asked of ITaskManager::AskAction. Other questions have their record's id.
enum ActionId : std::uint32_t {
  kAskOpenFromToolbar = 0x00130101,       // cGuiAction
  kAskOpenTaskWindow = 0x00130104,        // cGuiAction
  kAskAboutProduct = 0x00130107,          // cGuiQuestion; 1 stands for no, 2 for yes
  kAskUseMeteredConnection = 0x00130114,  // cGuiQuestion
  kAskSystemInfo = 0x00130115,            // cGuiQuestion
  kAskServiceRestart = 0x00134200,        // cServiceRestartQuestion
  kAskObjectAction = 0x000F0800,          // cAskObjectAction
  kAskAdvancedDisinfection = 0x000F0804,  // the same, with advanced disinfection among the actions
  kRunAdvancedDisinfection = 0x000F0805,  // the same; the engine asks for it
};

}  // namespace tessel
