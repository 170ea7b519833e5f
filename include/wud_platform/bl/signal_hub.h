// The event bus of the product's components. The core, the life cycle and some components fire
// these signals; components connect to them (see LogicBase::Connect).
//
// The number beside a signal is its place in the host's documentation of the hub, which calls it
// also by the names in brackets, or as here without "On". Handlers run in the thread that fires:
// the host's message threads, timers or the thread pool.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/record.h"
#include "qon/variant.h"
#include "wud_platform/bl/signal.h"

namespace tessel {
struct cProfileBase;
}

namespace bl {

struct ProductStateChange;

enum class PostInstallReason : std::uint32_t { kInstall = 0, kUpgrade = 1, kSilentUpdate = 3 };

struct SignalHub {
  using Profile = const tessel::cProfileBase&;
  using Record = qon::RecordRef;
  template <class... Arguments>
  using Event = Signal<void(Arguments...)>;
  // Scanners ask from all their threads, and none waits for another.
  template <class Signature, class Rule = CallAll>
  struct Question : Signal<Signature, Rule> {
    Question() : Signal<Signature, Rule>(kManyThreads) {}
  };

  // Life cycle.
  Signal<result_t(), FirstFailure> OnObjectInitDone;  // 0
  Event<PostInstallReason> OnPostInstall;             // 1
  Event<> OnPostMigrate;                              // 2
  Event<> OnPostOsUpgrade;                            // 3
  // Whether this is the first start since a reboot or installation.
  Event<bool> OnStartup;      // 4 (StartupDone)
  Event<> OnStartupFinished;  // 5
  // Protection runs: time for everything that can wait.
  Event<> OnStartupDelayed;  // 6 (DelayedStartup, DeferredWork)
  Event<> OnAnnounceStop;    // 7
  Event<> OnStop;            // 8 (GoingToStop)

  // User interfaces, by process id.
  Event<std::uint32_t> OnGuiReady;         // 9 (UI connected)
  Event<std::uint32_t> OnGuiDisconnected;  // 10

  // Product settings: the first ones at start-up, then every change (old, new).
  Event<Record> OnSettingsApplied;          // 11 (SettingsSet, InitialSettings)
  Event<Record, Record> OnSettingsChanged;  // 12

  Event<std::uint32_t> OnScheduledEvent;  // 13 (ScheduleFired)

  // Tasks.
  Signal<result_t(Profile, Record), FirstFailure> OnTaskStart;  // 19 (StartAdmission)
  Event<Profile, Record, result_t> OnTaskPreprocessed;          // 20 (StartAdmissionDone)
  Signal<bool(Profile), AnyTrue> OnTaskContinue;                // 21
  Event<Profile> OnTaskStateChanged;                            // 22 (ProfileStateChanged)
  Event<Profile> OnTaskFinished;                                // 23 (ProfileTaskFinished)
  Signal<result_t(const std::u16string&), FirstFailure> OnCheckComponentUpdate;  // 24
  Event<> OnUpdateFinished;                                                      // 25
  Event<> OnUpdaterTaskFinished;  // 26 (LastUpdateTimeChanged)
  // False cancels the task.
  Signal<bool(Profile, Record), AllTrue> OnScheduledTaskStart;  // 27 (ScheduledStartCheck)
  Event<Profile, Record, bool> OnScheduledTaskStartDone;        // 28
  // A message on its way from a task: task, session, class and id of the message, data.
  Event<std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, Record> OnTaskMessage;  // 29
  Event<> OnStartupTaskData;                                                                // 31

  // Settings of tasks and services.
  Event<const std::string&, Record, std::uint32_t, std::uint32_t> OnCustomizeSettings4;  // 32
  Event<const std::string&, Record, Record>
      OnProfileSettingsChanging;  // 33 (ProfileSettingsChanged)
  Event<const std::string&, Record, std::uint32_t, std::uint32_t, std::uint32_t*>
      OnCustomizeSettings;                                         // 34 (SettingsCustomization)
  Event<const std::string&, const qon::anyptr_t&> OnServiceHook5;  // 35
  Event<const std::string&, qon::anyptr_t&> OnConfigureService;    // 36 (ObjectConfiguration)
  Event<const std::string&, const qon::anyptr_t&> OnServiceHook4;  // 37
  Signal<result_t(const std::string&, void**), FirstAnswer> OnNamedObject;  // 38
  Event<Profile> OnProfileAdded;                                            // 39
  Event<Profile> OnProfileRemoved;                                          // 40
  Event<Profile> OnProfileModified;                                         // 41 (ProfileChanged)
  Event<Profile> OnTaskChanged;                     // 42 (ProfileSettingsChanged)
  Event<tessel::cProfileBase&> OnCustomizeProfile;  // 43 (ProfileCustomization)

  // Questions to the user, in the order in which they are routed (by action id and its data).
  Question<result_t(std::uint32_t, Record), FirstAnswer> LegacyAskAction;  // 46 (structure query)
  Question<void(std::uint32_t, Record)> AlertNotification;                 // 47
  Question<bool(std::uint32_t, Record), AnyTrue> DefaultActionChange;      // 49
  Question<std::optional<bool>(std::uint32_t, Record), LastValue> ShouldShowAlert;  // 44
  Question<std::optional<bool>(Profile, const qon::anyptr_t&), LastValue>
      ShouldShowTaskAlert;                                         // 45
  Question<bool(std::uint32_t, Record), AnyTrue> AutomaticAnswer;  // 48 (AskActionQuery)
  Question<void(Record, std::uint32_t, std::uint64_t*, bool*)>
      AlertCustomization;  // 50 (AskActionRouting)

  // The user has said, somewhere, what is to become of these threats: what he has said of them
  // before is not repeated any more. This one is the module's own.
  Event<const std::vector<std::uint64_t>&> OnThreatsDecided;

  // State of the product.
  Event<const std::string&, const qon::anyptr_t&> OnServiceSettingsChanged;  // 51
  Event<const ProductStateChange&> OnProductStateChanged;                    // 52
  Event<std::uint32_t, std::uint32_t> OnMigrationStateChanged;               // 53
  Event<> OnComponentsPendingInstall;                                   // 54 (HotfixUpdateStarted)
  Event<const std::u16string&> OnComponentsInstalled;                   // 55 (NewHotfixArrived)
  Event<const std::string&, const std::string&> OnLocalizationChanged;  // 56
  Event<> OnEulaAccepted;                                               // 57

  // Statistics, and what else is asked of all components.
  Signal<result_t(Record), FirstAnswer> OverrideStatistics;  // 59
  Signal<result_t(Record), FirstAnswer> GetStatistics;       // 60
  Event<Record> CollectStatistics;                           // 61 (StatisticsCollection)
  Event<bool> OnSystemIdle;                                  // 62
  Event<bool> OnIdleTasksStart;                              // 63 (IdleTaskStartStateChanged)
  Signal<bool(), AnyTrue> UpdateOnlyPatches;                 // 64
  Event<> OnReportDbCreated;                                 // 65

  SignalHub();
  ~SignalHub();
};

}  // namespace bl
