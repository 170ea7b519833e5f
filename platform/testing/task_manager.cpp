/*
 * Plays the product's task manager: a tree of profiles whose tasks start, pause and stop, with
 * schedules, questions and settings. Most public calls first consult a result scripted by the
 * test, then work through Impl. Impl changes the tree under its lock and queues events there;
 * SendEvents delivers them with the lock free, because receivers and the module may call back. The
 * module, reached through the core, is asked before a start and may change settings on their way.
 * SetCore brings the module in and, with null, ends the product.
 */
#include "platform/testing/task_manager.h"

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <optional>

#include "platform/qon/document.h"
#include "platform/qon/record_content.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/profile_tree.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/statistics.h"
#include "platform/tessel/records/task_settings.h"
#include "platform/tessel/scheduler_service.h"
#include "platform/tessel/structure.h"
#include "platform/tessel/timetable.h"
#include "platform/windows/clock.h"
#include "platform/windows/machine.h"
#include "qon/sync.h"

namespace fake {
namespace {

using namespace tessel;
using qon::anyptr_t;
using qon::RecordRef;
using qon::result_t;

constexpr result_t kNotFound = qon::Code(0x800000C5);  // of the older framework
// The answer when neither the module nor the test handles a question. It is positive, so a check
// for negative codes does not take it for a failure.
constexpr result_t kNoUserInterface = 2;
constexpr std::uint32_t kQuestions[] = {kQuestionClass};
// OnMessage handles these two; the constructor and destructor must go through the same list.
constexpr std::uint32_t kHeardClasses[] = {kSettingsChangedClass, kProductClass};

std::uint32_t UnixSeconds() {
  // File time counts 100 ns steps from 1601. Division gives seconds, and 11644473600 of them lie
  // between 1601 and 1970: 116444736000000000 becomes 0.
  return static_cast<std::uint32_t>(windows::GetSystemTimeAsFileTime() / 10000000 - 11644473600);
}

// Works in both directions, so a caller may ask with a base or with a derived record. A null on
// either side gives false, and Fill goes on to its next case.
bool IsOneBasedOnTheOther(RecordRef a, RecordRef b) {
  return a && b && (a.IsBasedOn(b.Type()->serid) || b.IsBasedOn(a.Type()->serid));
}

// A copy that may be changed: the users' settings are its own, too.
anyptr_t CopyToChange(RecordRef settings) {
  const anyptr_t copy = settings.Copy();
  if (auto* const users = copy.As<cPerUserSettings>()) {
    // Gives each user's settings a record of their own, so that changing them does not reach the
    // original.
    for (cUserSettings& user : users->users) user.settings = RecordRef(user.settings).Copy();
  }
  return copy;
}

void CopySettings(cProfileBase& profile) {
  profile.m_cfg.m_settings = CopyToChange(profile.m_cfg.m_settings);
}
void CopySettings(cProfileTree& profile) {
  // The cast picks the overload for the base. Without it this function would call itself with the
  // same profile for ever.
  CopySettings(static_cast<cProfileBase&>(profile));
  for (cProfileTree& child : profile.children) CopySettings(child);
}

// Puts into a record the part of the profile that it stands for.
result_t Fill(RecordRef record, const cProfileBase& profile) {
  // The type of the record chooses the part: whole profile, configuration, schedule, settings or
  // statistics, tried in this order. Settings are copied on the way out, so the caller may change
  // what it gets.
  if (!record) return qon::eInvalidArgument;
  if (auto* whole = record.As<cProfileBase>()) {
    *whole = profile;
    CopySettings(*whole);
  } else if (auto* configuration = record.As<cCfg>()) {
    *configuration = profile.m_cfg;
    configuration->m_settings = CopyToChange(profile.m_cfg.m_settings);
  } else if (auto* schedule = record.As<cTaskSchedule>()) {
    *schedule = profile.m_cfg.schedule;
  } else if (IsOneBasedOnTheOther(record, profile.m_cfg.m_settings)) {
    return Assign(record, CopyToChange(profile.m_cfg.m_settings));
  } else if (IsOneBasedOnTheOther(record, profile.m_statistics)) {
    return Assign(record, profile.m_statistics);
  } else {
    // The record matches no part of this profile, for instance settings of some other task.
    return qon::eInvalidType;
  }
  return 0;
}

// Of the alarm for a start that was requested.
std::string StartKey(const std::string& profile) { return "start/" + profile; }

// The words open a log entry such as "Pause scan", which is also the key under which a test
// scripts the result.
std::string TextOf(TaskRequest request) {
  return request == TaskRequest::kStart   ? "Start "
         : request == TaskRequest::kPause ? "Pause "
                                          : "Stop ";
}

}  // namespace

// Holds the state and does the work for TaskManager. It hears messages and questions on the root
// from construction to destruction.
struct TaskManager::Impl final : IMessageReceiver, Object {
  Impl(Tessel& host, std::shared_ptr<CallLog> callLog)
      : tessel(host), calls(callLog ? std::move(callLog) : std::make_shared<CallLog>()) {
    // A test's AddService under the same name replaces this entry.
    services[task_service::kScheduler] = &scheduler;
    for (const std::uint32_t heard : kHeardClasses) {
      tessel.Root().RegisterReceiver(nullptr, heard, ReceiverKind::kOrdinary, this);
    }
    tessel.Root().RegisterObject(nullptr, kQuestions, this);
  }
  ~Impl() {
    // Done first, while the members are still alive, so that no message reaches a half-destroyed
    // object.
    tessel.Root().UnregisterObject(nullptr, kQuestions, this);
    for (const std::uint32_t heard : kHeardClasses) {
      tessel.Root().UnregisterReceiver(nullptr, heard, ReceiverKind::kOrdinary, this);
    }
  }

  // The answer that a test has set for a call; 0 when it is to be carried out.
  result_t Scripted(const std::string& call);
  result_t Log(const std::string& call);

  // With the lock held. What happened is told by SendEvents, which needs it free.
  void Tell(TaskMessage message, const ProfileEntry& profile);
  void ChangeState(ProfileEntry& profile, TaskState state, result_t error = 0);
  void Stamp(ProfileEntry& profile);
  void EndProduct();
  void SendEvents();

  ILegacyBlService* Service();
  result_t Ask(const cProfileBase& profile, PreprocessReason reason, RecordRef argument);
  void Customize(const std::string& name, RecordRef record, enCustomizeSettingsDirection direction,
                 std::uint32_t value = 0);

  result_t Request(const std::string& name, TaskRequest request, Object* requester);
  result_t Start(const std::string& name, bool isScheduled, Object* requester,
                 bool isLater = false);
  result_t Begin(const cProfileBase& profile, bool isScheduled, Object* requester);
  void Resume(const cProfileBase& profile, const std::string& name);
  result_t Refuse(const std::string& name, result_t reason);
  void RunTask(const std::string& name, const anyptr_t& settings);
  result_t Pause(const std::string& name);
  result_t Stop(const std::string& name, TaskState end);
  void EndTasks();
  using Filter = std::function<bool(const ProfileEntry&)>;
  std::vector<std::string> NamesOfChildren(const std::string& name, const Filter& filter);
  std::string NameOfTask(std::uint32_t taskId);

  result_t Enable(const std::string& name, bool enable, bool store);
  result_t StoreConfiguration(const std::string& name, const cCfg& configuration, bool keepTask);
  result_t StoreSettings(const std::string& name, RecordRef settings, bool keepTask);
  result_t StoreSchedule(const std::string& name, const cTaskSchedule& schedule);
  // `due`: when one that was set before would have run next; 0 for a new one.
  void SetAlarm(const std::string& name, const cTaskSchedule& schedule, std::uint64_t due = 0);
  StoredRuns NextRuns();
  void RunSchedule(const std::string& name);
  result_t OnMessage(const Message& message) override;
  void FetchProductSettings();
  result_t MsgReceive(const Message& question) override;
  result_t AskAction(std::uint32_t actionId, RecordRef request);
  Answer FindAnswer(std::uint32_t actionId, std::uint64_t userInterface);

  // Carries a copy of the profile as it was when the event was queued. Receivers therefore see
  // each state in turn, even if the tree has moved on.
  struct Event {
    TaskMessage message;
    cProfileBase profile;
  };

  Tessel& tessel;
  const std::shared_ptr<CallLog> calls;

  std::mutex lock;  // guards the following; others are called without it
  // Not owned, and null while no product runs.
  Object* core = nullptr;
  ProfileTree tree;
  // Starts from the low 32 bits of the clock's seconds; the first task gets the number after it.
  std::uint32_t lastTaskId =
      static_cast<std::uint32_t>(windows::GetSystemTimeAsFileTime() / 10'000'000);
  // Without a value, the message that the product is going to stop leaves the tasks as they are.
  std::optional<TaskState> endAtStop;
  // When set, a requested start runs from an alarm, after the request has returned.
  bool asksAfterAnswer = false;
  std::deque<Event> events;
  // Marks that some call is already delivering the queue; see SendEvents.
  bool isSending = false;
  struct ScriptedResult {
    result_t result;
    // How many more calls get the result; 0 or less means no limit.
    int calls;
  };
  std::map<std::string, ScriptedResult> results;
  // By action id. These win over the answers below, which are kept by session.
  std::map<std::uint32_t, Answer> answers;
  std::map<std::uint32_t, Answer> sessions;
  // The plain pointers are not owned. std::less<> allows a lookup by string_view.
  std::map<std::string, Object*, std::less<>> services;

  SchedulerService scheduler{tessel.Root(), alarms};
  Alarms alarms;  // ends first
};

// Counts down the scripted uses. With calls = 2 the first use leaves 1, the second reaches 0 and
// erases the entry, and the third gets 0, so the call is carried out. With calls = 0 the entry
// stays.
result_t TaskManager::Impl::Scripted(const std::string& call) {
  std::scoped_lock guard(lock);
  const auto found = results.find(call);
  if (found == results.end()) return 0;
  // Copied first, as erasing the entry ends the reference.
  const result_t result = found->second.result;
  if (found->second.calls > 0 && --found->second.calls == 0) results.erase(found);
  return result;
}

// For calls that belong in the log. Plain queries use Scripted alone and leave no entry.
result_t TaskManager::Impl::Log(const std::string& call) {
  calls->Add(call);
  return Scripted(call);
}

void TaskManager::Impl::Tell(TaskMessage message, const ProfileEntry& profile) {
  events.push_back({message, ProfileTree::Describe(profile)});
  // The event names the entry's task number whatever state the task is in.
  events.back().profile.m_nRuntimeId = profile.taskId;
}

// The time is set before Stamp, which copies it into the statistics, and Tell comes last, so that
// the event describes the finished change. Leaving out the error clears an earlier one.
void TaskManager::Impl::ChangeState(ProfileEntry& profile, TaskState state, result_t error) {
  profile.data.state = state;
  profile.data.lastError = error;
  profile.data.stateTime = UnixSeconds();
  Stamp(profile);
  Tell(kTaskStateChanged, profile);
}

// Keeps the times of the task in its statistics.
void TaskManager::Impl::Stamp(ProfileEntry& profile) {
  // A new run begins with empty statistics, of the kind that fits the task type; those of the last
  // run are gone.
  if (profile.data.state == kTaskStarting) {
    profile.data.type == task_type::kOds ? profile.statistics.Set(cODSStatistics())
                                         : profile.statistics.Set(cTaskStatistics());
  } else if (profile.IsAlive()) {
    // Between start and end no time is recorded.
    return;
  }
  // Changes a copy and puts it back, so a record handed out before keeps its values.
  const anyptr_t changed = RecordRef(profile.statistics.Get()).Copy();
  auto* times = changed.As<cTaskStatistics>();
  // Statistics of another type, which a test may have set, have no such times and stay as they
  // are.
  if (!times) return;
  (profile.IsAlive() ? times->startTime : times->finishTime) = profile.data.stateTime;
  profile.statistics.Set(changed);
}

// The caller holds the lock. Undelivered events and requested starts are dropped, and enabling
// that was not stored is undone. Freezing the records here pairs with Thaw in SetCore.
void TaskManager::Impl::EndProduct() {
  events.clear();
  tree.ForEach([this](ProfileEntry& profile) {
    alarms.Remove(StartKey(qon::ToUtf8(profile.data.name)));
    profile.data.m_cfg.enabled = profile.enabledAtStart;
    for (KeptRecord* record : profile.Records()) record->Freeze();
  });
  // A second pass, when every profile has its own enabled flag back. The state is set directly, so
  // nobody is told.
  tree.ForEach([](ProfileEntry& profile) {
    profile.data.state = profile.RunsWithProduct() ? kTaskAwaitsStart : kTaskNeverRan;
  });
}

// One call at a time drains the queue. If a receiver of event A stops a task, that nested call
// returns at once and its event follows after A has been sent, which keeps the order. A caller may
// thus return before its own events are out.
void TaskManager::Impl::SendEvents() {
  std::unique_lock guard(lock);
  if (isSending) return;
  isSending = true;
  while (!events.empty()) {
    // Taken out of the queue before the lock is released, since receivers may add events
    // meanwhile.
    Event event = std::move(events.front());
    events.pop_front();
    guard.unlock();
    tessel.Send(kTaskMessageClass, event.message, RecordRef(event.profile));
    guard.lock();
  }
  isSending = false;
}

// Takes the lock, so it must be called without it. The result is null when there is no core.
ILegacyBlService* TaskManager::Impl::Service() {
  std::scoped_lock guard(lock);
  return core ? core->GetBlService() : nullptr;
}

result_t TaskManager::Impl::Ask(const cProfileBase& profile, PreprocessReason reason,
                                RecordRef argument) {
  ILegacyBlService* service = Service();
  const result_t answer =
      service ? service->AskAction(&profile, reason, argument, nullptr, nullptr) : kNotHandled;
  // A missing module or an unhandled question counts as consent. AskModule, by contrast, passes
  // kNotHandled on.
  return answer == kNotHandled ? 0 : answer;
}

// Lets the module change the record in place. A null record or a missing module changes nothing,
// and the module's answer is not used.
void TaskManager::Impl::Customize(const std::string& name, RecordRef record,
                                  enCustomizeSettingsDirection direction, std::uint32_t value) {
  ILegacyBlService* service = record ? Service() : nullptr;
  std::uint32_t extra = 0;
  if (service) service->CustomizeSettings(name, record, value, direction, &extra);
}

result_t TaskManager::Impl::Request(const std::string& name, TaskRequest request,
                                    Object* requester) {
  switch (request) {
    case TaskRequest::kStart:
      // Only starts can be put off; pausing and stopping are carried out within the call.
      return Start(name, false, requester, qon::CopyUnder(lock, asksAfterAnswer));
    case TaskRequest::kPause:
      return Pause(name);
    case TaskRequest::kStop:
      return Stop(name, kTaskStopped);
  }
  // Reached for a value outside the enumeration.
  return qon::eInvalidArgument;
}

// Each step tells or asks others, who may change the tree: the profile is looked up anew after it.
result_t TaskManager::Impl::Start(const std::string& name, bool isScheduled, Object* requester,
                                  bool isLater) {
  cProfileBase profile;
  {
    std::scoped_lock guard(lock);
    const ProfileEntry* found = tree.Find(name);
    if (!found) return kNotFound;
    // A task that is active already counts as a success and is not started again.
    if (found->data.state & kTaskStateActive) return 0;
    // The enabled flag holds back monitoring tasks only; others start regardless.
    if (found->data.isMonitoring && !found->data.m_cfg.enabled) return qon::eProhibited;
    profile = ProfileTree::Describe(*found);
  }
  if (!isLater) return Begin(profile, isScheduled, requester);
  // Due at once, so the alarm carries out the start apart from this call. The caller gets 0 before
  // the module is asked, and a refusal then shows only as an event. The lambda copies the profile
  // but not the requester, which must still exist.
  alarms.Set(StartKey(name), {.first = windows::GetSystemTimeAsFileTime()},
             [=, this] { Begin(profile, isScheduled, requester); });
  return 0;
}

result_t TaskManager::Impl::Begin(const cProfileBase& profile, bool isScheduled,
                                  Object* requester) {
  const std::string name = qon::ToUtf8(profile.name);
  // A paused task goes on under its old number and settings. The module is told of it but cannot
  // refuse.
  if (profile.state == kTaskPaused) {
    Resume(profile, name);
    return 0;
  }
  cPreprocessStartTaskParams parameters;
  parameters.isScheduled = isScheduled;
  parameters.requester = requester;
  const result_t answer = Ask(profile, kPreprocessStartTask, parameters);
  // Only a negative answer refuses; positive codes let the start go on.
  if (answer < 0) return Refuse(name, answer);

  // The module adapts a copy meant for this run, so the stored settings keep their values.
  const anyptr_t settings = RecordRef(profile.m_cfg.m_settings).Copy();
  Customize(name, settings, kSettingsToTask);
  RunTask(name, settings);
  return 0;
}

void TaskManager::Impl::Resume(const cProfileBase& profile, const std::string& name) {
  Ask(profile, kPreprocessContinueTask, {});
  {
    std::scoped_lock guard(lock);
    ProfileEntry* found = tree.Find(name);
    // The lock was free during the question, so the profile may be gone or in another state.
    if (!found || found->data.state != kTaskPaused) return;
    // Both steps are queued at once, so listeners see the transition and then the result.
    ChangeState(*found, kTaskResuming);
    ChangeState(*found, kTaskRunning);
  }
  SendEvents();
}

// Records why a start failed and returns the reason for the caller to pass on.
result_t TaskManager::Impl::Refuse(const std::string& name, result_t reason) {
  {
    std::scoped_lock guard(lock);
    if (ProfileEntry* profile = tree.Find(name)) {
      // The task no longer waits; any other state stays. Listeners get kTaskCannotRun and no
      // change of state.
      if (profile->data.state == kTaskAwaitsStart) profile->data.state = kTaskNeverRan;
      profile->data.lastError = reason;
      Tell(kTaskCannotRun, *profile);
    }
  }
  SendEvents();
  return reason;
}

void TaskManager::Impl::RunTask(const std::string& name, const anyptr_t& settings) {
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    // Start has checked this too, but the module was asked in between, and someone may have
    // started the task.
    if (!profile || (profile->data.state & kTaskStateActive)) return;
    // A number given out by CreateTask is used for this one run. If it was 41 and is still the
    // last, this run is 41 and the next one 42.
    if (!profile->isTaskNew) profile->taskId = ++lastTaskId;
    profile->isTaskNew = false;
    profile->taskSettings.Set(settings);
    ChangeState(*profile, kTaskStarting);
  }
  SendEvents();
  // Children of the first stage all start before those of the second, and the parent stays in
  // kTaskStarting until both rounds are over.
  for (const bool secondStage : {false, true}) {
    // Runs under the lock, inside NamesOfChildren, and so must only look at the entry.
    const auto startsNow = [=](const ProfileEntry& child) {
      return child.data.isMonitoring && child.data.m_cfg.enabled && !child.data.flags &&
             bool(child.data.m_cfg.secondStage) == secondStage;
    };
    // Start leads back here for the child, so a whole branch comes up depth first. A child's
    // failure to start does not stop its siblings.
    for (const std::string& child : NamesOfChildren(name, startsNow)) Start(child, false, nullptr);
  }
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    // Receivers or children may have stopped the task meanwhile; its newer state must not be
    // overwritten.
    if (!profile || profile->data.state != kTaskStarting) return;
    // Looks at direct children only. A fault further down counts once it has made its own parent
    // faulty.
    const bool isFaulty =
        std::any_of(profile->children.begin(), profile->children.end(),
                    [](const auto& child) { return child->data.state & kTaskStateMalfunction; });
    // A failure set by FailTask comes before the children's faults.
    if (profile->failure) {
      ChangeState(*profile, kTaskFailed, profile->failure);
    } else {
      ChangeState(*profile, isFaulty ? kTaskRunningFaulty : kTaskRunning);
    }
  }
  SendEvents();
}

// Pauses this task alone, not its children. A task that is not active is left as it is, with
// success.
result_t TaskManager::Impl::Pause(const std::string& name) {
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    if (!(profile->data.state & kTaskStateActive)) return 0;
    ChangeState(*profile, kTaskPausing);
    ChangeState(*profile, kTaskPaused);
  }
  SendEvents();
  return 0;
}

// Stops a branch from the top: the parent goes to kTaskStopping, its live children are stopped in
// full, and then the parent reaches its end state.
result_t TaskManager::Impl::Stop(const std::string& name, TaskState end) {
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    // A task that awaits its start will not have it.
    const bool isWaiting = profile->data.state == kTaskAwaitsStart;
    if (!isWaiting && !profile->IsAlive()) return 0;
    // A task that waits has nothing to wind down and goes to its end state directly.
    ChangeState(*profile, isWaiting ? end : kTaskStopping);
  }
  SendEvents();
  const auto isAlive = [](const ProfileEntry& child) { return child.IsAlive(); };
  // The children end as stopped even when the parent ends otherwise, for instance as disabled.
  for (const std::string& child : NamesOfChildren(name, isAlive)) Stop(child, kTaskStopped);
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    // False for a task that was only waiting, so its end state is not told twice.
    if (profile && profile->data.state == kTaskStopping) ChangeState(*profile, end);
  }
  SendEvents();
  return 0;
}

// Called when the product is about to stop. Live tasks go straight to the chosen state, without
// kTaskStopping in between.
void TaskManager::Impl::EndTasks() {
  {
    std::scoped_lock guard(lock);
    if (!endAtStop) return;
    tree.ForEach([this](ProfileEntry& profile) {
      if (profile.IsAlive()) ChangeState(profile, *endAtStop);
    });
  }
  SendEvents();
}

// Gives names, not pointers, because the caller acts on them with the lock free and entries may
// vanish. The filter runs with the lock held and must not take it.
std::vector<std::string> TaskManager::Impl::NamesOfChildren(const std::string& name,
                                                            const Filter& filter) {
  std::vector<std::string> names;
  std::scoped_lock guard(lock);
  const ProfileEntry* profile = tree.Find(name);
  if (!profile) return names;
  for (const auto& child : profile->children) {
    if (filter(*child)) names.push_back(qon::ToUtf8(child->data.name));
  }
  return names;
}

std::string TaskManager::Impl::NameOfTask(std::uint32_t taskId) {
  std::scoped_lock guard(lock);
  const ProfileEntry* profile = tree.FindTask(taskId);
  // An empty name means that no profile has this task.
  return profile ? qon::ToUtf8(profile->data.name) : std::string();
}

// Enabling a monitoring task also starts it, and disabling stops it. For other tasks only the flag
// changes.
result_t TaskManager::Impl::Enable(const std::string& name, bool enable, bool store) {
  bool isGuard;
  bool runsNow;
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    profile->data.m_cfg.enabled = enable;
    // Without this the change lasts until the product ends, when EndProduct restores the earlier
    // flag.
    if (store) profile->enabledAtStart = enable;
    isGuard = profile->data.isMonitoring;
    // A child whose parent is not active waits: RunTask starts it along with the parent.
    runsNow = !profile->parent || (profile->parent->data.state & kTaskStateActive);
    Tell(kProfileModified, *profile);
    Tell(kProfileSettingsChanged, *profile);
  }
  SendEvents();
  if (isGuard && !enable) return Stop(name, kTaskDisabled);
  if (isGuard && runsNow) return Start(name, false, nullptr);
  return 0;
}

// Splits a configuration among the functions that know what follows from each part: a schedule
// moves an alarm, settings go to the running task, enabling starts or stops it.
result_t TaskManager::Impl::StoreConfiguration(const std::string& name, const cCfg& configuration,
                                               bool keepTask) {
  cCfg changed = configuration;
  // The assignment above may leave both configurations with one settings record, so the copy gets
  // its own before the module changes it.
  changed.m_settings = RecordRef(configuration.m_settings).Copy();
  Customize(name, changed, kSettingsStored);
  bool isEnabled;
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    cCfg& stored = profile->data.m_cfg;
    // Only remembered here. Enable sets the flag, and the comparison below needs the old value.
    isEnabled = stored.enabled;
    stored.level = changed.level;
    stored.policyLocks = changed.policyLocks;
    stored.secondStage = changed.secondStage;
    stored.runAs = changed.runAs;
  }
  result_t result = StoreSchedule(name, changed.schedule);
  if (result >= 0 && changed.m_settings) result = StoreSettings(name, changed.m_settings, keepTask);
  // Comes last, so that a task started by this already gets the new settings and schedule.
  if (result >= 0 && isEnabled != bool(changed.enabled)) Enable(name, changed.enabled, true);
  return result;
}

// The settings must not be null, as their type is read; the callers check that.
result_t TaskManager::Impl::StoreSettings(const std::string& name, RecordRef settings,
                                          bool keepTask) {
  anyptr_t changed;
  {
    std::scoped_lock guard(lock);
    const ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    // Works on a copy, so the stored record stays whole while the module is asked without the
    // lock.
    changed = RecordRef(profile->settings.Get()).Copy();
  }
  // Settings of a base leave the rest as it was.
  if (RecordRef(changed).IsBasedOn(settings.Type()->serid)) {
    // Reached when the given type is the stored one or a base of it.
    Assign(changed, CopyToChange(settings));
  } else {
    // Any other type replaces the stored settings altogether.
    changed = CopyToChange(settings);
  }
  Customize(name, changed, kSettingsStored);
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    profile->settings.Set(changed);
    // A live task takes the new settings over at once, unless the caller wants it to keep those it
    // started with.
    if (!keepTask && profile->IsAlive()) profile->taskSettings.Set(changed);
    Tell(kProfileSettingsChanged, *profile);
  }
  // Product settings also go to the module, before listeners hear of the change. Service takes the
  // lock, so this stands outside the block.
  ILegacyBlService* service = changed.As<cProductSettings>() ? Service() : nullptr;
  if (service) service->SetSettings(changed);
  SendEvents();
  return 0;
}

// A schedule that is already stored changes nothing, and nobody hears of it.
result_t TaskManager::Impl::StoreSchedule(const std::string& name, const cTaskSchedule& schedule) {
  {
    std::scoped_lock guard(lock);
    const ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    if (IsEqual(profile->data.m_cfg.schedule, schedule)) return 0;
  }
  cTaskSchedule changed = schedule;
  Customize(name, changed, kSettingsStored);
  {
    std::scoped_lock guard(lock);
    ProfileEntry* profile = tree.Find(name);
    if (!profile) return kNotFound;
    profile->data.m_cfg.schedule = changed;
    Tell(kProfileModified, *profile);
  }
  // No due time is passed, so a changed schedule is reckoned afresh from now.
  SetAlarm(name, changed);
  SendEvents();
  return 0;
}

// Its prefix differs from that of StartKey: "profile/scan" and "start/scan" are two alarms, and
// neither replaces the other.
static std::string AlarmKey(const std::string& profile) { return "profile/" + profile; }

// The caller holds the lock. Manual schedules have no alarm and are left out; Load then finds no
// run for them and passes 0.
StoredRuns TaskManager::Impl::NextRuns() {
  StoredRuns stored;
  tree.ForEach([&](ProfileEntry& profile) {
    if (profile.data.m_cfg.schedule.mode == ScheduleMode::kManual) return;
    const std::string name = qon::ToUtf8(profile.data.name);
    stored.runs.push_back({name, alarms.GetDue(AlarmKey(name))});
  });
  return stored;
}

void TaskManager::Impl::SetAlarm(const std::string& name, const cTaskSchedule& schedule,
                                 std::uint64_t due) {
  const std::string key = AlarmKey(name);
  if (schedule.mode == ScheduleMode::kManual) {
    // Needed when a schedule has become manual: the alarm of the old one would still fire.
    alarms.Remove(key);
    return;
  }
  const std::uint64_t now = windows::GetSystemTimeAsFileTime();
  const Timetable times = MakeTimetable(schedule, now, /*isLocalTime=*/true);
  // A time of day that was missed is left out unless the schedule wants it made up for.
  if (due < now && schedule.firstRun != 0 && !schedule.runMissed) due = 0;
  // A due time from before is kept, and 0 means the timetable's first run. The alarm remembers the
  // name rather than the entry, which may be gone when it fires.
  alarms.Resume(key, times, due ? due : times.first, [this, name] { RunSchedule(name); });
}

// Runs from the alarm. The profile may have been deleted by then, which is no error.
void TaskManager::Impl::RunSchedule(const std::string& name) {
  cProfileBase profile;
  {
    std::scoped_lock guard(lock);
    const ProfileEntry* found = tree.Find(name);
    if (!found) return;
    profile = ProfileTree::Describe(*found);
  }
  const cTaskSchedule schedule = profile.m_cfg.schedule;
  // The module may veto this run with a negative answer. The alarm itself is not touched.
  if (Ask(profile, kPreprocessScheduledEvent, schedule) >= 0) Start(name, true, nullptr);
}

// Returns 0 for every message: it listens and never objects.
result_t TaskManager::Impl::OnMessage(const Message& message) {
  if (message.messageClass == kSettingsChangedClass) FetchProductSettings();
  if (message.messageClass == kProductClass && message.messageId == kProductGoingToStop) EndTasks();
  return 0;
}

// Lets the module fill in a copy of the stored product settings and puts it back. If the module
// fails, the stored ones stay; no event is sent.
void TaskManager::Impl::FetchProductSettings() {
  ILegacyBlService* service = Service();
  anyptr_t settings;
  {
    std::scoped_lock guard(lock);
    const ProfileEntry* product = tree.Find(profile::kProduct);
    if (product) settings = RecordRef(product->settings.Get()).Copy();
  }
  if (!service || !settings || service->GetSettings(settings) < 0) return;
  std::scoped_lock guard(lock);
  // Looked up again, as the lock was free during the call to the module.
  if (ProfileEntry* product = tree.Find(profile::kProduct)) product->settings.Set(settings);
}

TaskManager::TaskManager(Tessel& tessel, std::shared_ptr<CallLog> calls)
    : m_impl(std::make_unique<Impl>(tessel, std::move(calls))) {}
TaskManager::~TaskManager() = default;

// The order differs by direction. At the end the alarms stop first, so that none starts a task
// while the product is taken down; at the start they are enabled last, when the module already has
// its settings.
void TaskManager::SetCore(Object* core) {
  if (!core) m_impl->alarms.Enable(false);  // schedules wait for the next start
  anyptr_t settings;
  {
    std::scoped_lock guard(m_impl->lock);
    m_impl->core = core;
    if (core) {
      m_impl->tree.ForEach([](ProfileEntry& profile) {
        // Undoes Freeze from EndProduct. It must come before the product's settings are read
        // below.
        for (KeptRecord* record : profile.Records()) record->Thaw();
      });
      const ProfileEntry* product = m_impl->tree.Find(profile::kProduct);
      if (product) settings = product->settings.Get();
    } else {
      m_impl->EndProduct();
    }
  }
  ILegacyBlService* service = settings ? m_impl->Service() : nullptr;
  if (service) service->SetSettings(settings);
  if (core) m_impl->alarms.Enable(true);
}

// The next task gets number 1. Running tasks lose their numbers too and can no longer be found by
// them.
void TaskManager::NumberTasksAnew() {
  std::scoped_lock guard(m_impl->lock);
  m_impl->lastTaskId = 0;
  m_impl->tree.ForEach([](ProfileEntry& profile) { profile.taskId = kNoTask; });
}

cProfileBase TaskManager::Profile(const ProfileName& name) const {
  std::scoped_lock guard(m_impl->lock);
  const ProfileEntry* profile = m_impl->tree.Find(name.Text());
  // An unknown name gives a default profile, not an error.
  return profile ? ProfileTree::Describe(*profile) : cProfileBase();
}

// Goes past the log and the scripted results, unlike SetProfileState. The same holds for StopTask.
result_t TaskManager::StartTask(const ProfileName& name, bool isScheduled) {
  return m_impl->Start(name.Text(), isScheduled, nullptr);
}

result_t TaskManager::StopTask(const ProfileName& name) {
  return m_impl->Stop(name.Text(), kTaskStopped);
}

// Puts the task in the given state directly, as if it had ended by itself: children are not
// touched and the module is not asked.
void TaskManager::Finish(const ProfileName& name, TaskState state, result_t error) {
  {
    std::scoped_lock guard(m_impl->lock);
    ProfileEntry* profile = m_impl->tree.Find(name.Text());
    if (profile) m_impl->ChangeState(*profile, state, error);
  }
  m_impl->SendEvents();
}

// Nobody is told. The next start replaces these statistics with empty ones.
void TaskManager::SetStatistics(const ProfileName& name, RecordRef statistics) {
  std::scoped_lock guard(m_impl->lock);
  if (ProfileEntry* profile = m_impl->tree.Find(name.Text())) profile->statistics.Set(statistics);
}

void TaskManager::EndTasksAtStop(TaskState end) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->endAtStop = end;
}

void TaskManager::AskAfterAnswer(bool later) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->asksAfterAnswer = later;
}

// Asks as the manager would, but returns kNotHandled if there is no module or it does not answer.
result_t TaskManager::AskModule(const ProfileName& name, PreprocessReason reason,
                                RecordRef argument) {
  ILegacyBlService* service = m_impl->Service();
  const cProfileBase profile = Profile(name);
  return service ? service->AskAction(&profile, reason, argument, nullptr, nullptr) : kNotHandled;
}

result_t TaskManager::SendTaskMessage(const ProfileName& name, std::uint32_t messageClass,
                                      std::uint32_t messageId, RecordRef data) {
  ILegacyBlService* service = m_impl->Service();
  const std::uint32_t taskId = Profile(name).m_nRuntimeId;
  // The module sees the message before the receivers do. Its answer is not used, and the message
  // goes out in any case.
  if (service) service->FilterTaskMessage(taskId, 0, messageClass, messageId, data);
  return m_impl->tessel.Send(messageClass, messageId, data);
}

// Changes nothing at once: RunTask reads the value at the end of a start. It holds for later
// starts too, until it is set to 0.
void TaskManager::FailTask(const ProfileName& name, result_t error) {
  std::scoped_lock guard(m_impl->lock);
  if (ProfileEntry* profile = m_impl->tree.Find(name.Text())) profile->failure = error;
}

void TaskManager::AddProfile(const ProfileName& parent, const cProfileTree& profile) {
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* added = m_impl->tree.Add(parent.Text(), profile);
    if (added) m_impl->Tell(kProfileAdded, *added);
  }
  // Takes place with the lock free, like the other calls of SetAlarm.
  m_impl->SetAlarm(qon::ToUtf8(profile.name), profile.m_cfg.schedule);
  m_impl->SendEvents();
}

// The key is the text of the log entry, such as "EnableProfile scan". A second call for it
// replaces both the result and the remaining count.
void TaskManager::SetResult(const std::string& call, result_t result, int calls) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->results[call] = {result, calls};
}

// Questions that arrive as messages are not logged, unlike those through TaskManager::AskAction.
result_t TaskManager::Impl::MsgReceive(const Message& question) {
  return AskAction(question.messageId, question.Record());
}

// The module comes first. If it does not handle the question, it may still have chosen the session
// whose answer is wanted.
result_t TaskManager::Impl::AskAction(std::uint32_t actionId, RecordRef request) {
  std::uint64_t userInterface = ~0ull;
  if (ILegacyBlService* service = Service()) {
    std::uint32_t wait = 0;
    const result_t result = service->AskAction(nullptr, actionId, request, &userInterface, &wait);
    if (result != kNotHandled) return result;
  }
  const Answer answer = FindAnswer(actionId, userInterface);
  // Called on a copy with the lock free, so the answer may itself use the manager.
  return answer ? answer(request) : kNoUserInterface;
}

TaskManager::Answer TaskManager::Impl::FindAnswer(std::uint32_t actionId,
                                                  std::uint64_t userInterface) {
  // All bits set means that no session was chosen; the one at the console is taken.
  const auto session = userInterface == ~0ull ? windows::WTSGetActiveConsoleSessionId()
                                              : static_cast<std::uint32_t>(userInterface);
  std::scoped_lock guard(lock);
  const auto found = answers.find(actionId);
  // An empty function under the action counts as none, so setting one brings the session's answer
  // back into play.
  if (found != answers.end() && found->second) return found->second;
  const auto ofSession = sessions.find(session);
  return ofSession == sessions.end() ? Answer() : ofSession->second;
}

void TaskManager::SetAnswerOfSession(std::uint32_t session, Answer answer) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->sessions[session] = std::move(answer);
}

void TaskManager::SetAnswer(std::uint32_t actionId, Answer answer) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->answers[actionId] = std::move(answer);
}

void TaskManager::AddService(std::string name, Object* service) {
  std::scoped_lock guard(m_impl->lock);
  m_impl->services[std::move(name)] = service;
}

std::string TaskManager::Save() const {
  const auto schedules = std::make_shared<qon::StorageContent>();
  // The scheduler is saved before the lock is taken.
  ToContent(m_impl->scheduler.Save(), *schedules);
  std::scoped_lock guard(m_impl->lock);
  const auto profiles = std::make_shared<qon::StorageContent>(m_impl->tree.Save());
  const auto runs = std::make_shared<qon::StorageContent>();
  ToContent(m_impl->NextRuns(), *runs);
  // Load finds the three parts by position, so their order must stay as it is.
  return ToXml(
      {.members = {{"profiles", {}, profiles}, {"schedules", {}, schedules}, {"runs", {}, runs}}});
}

// Reads the parts first and replaces the tree only if all are usable. Schedules are gathered under
// the lock and their alarms set after it.
result_t TaskManager::Load(const std::string& saved) {
  qon::StorageContent content;
  if (const result_t result = FromXml(saved, content); result < 0) return result;
  StoredSchedules stored;
  StoredRuns next;
  const auto& parts = content.members;
  const bool isWhole = parts.size() == 3 && parts[0].node && parts[1].node && parts[2].node &&
                       FromContent(*parts[1].node, stored) >= 0 &&
                       FromContent(*parts[2].node, next) >= 0;
  if (!isWhole) return qon::eInvalidArgument;

  std::vector<std::pair<std::string, cTaskSchedule>> schedules;
  {
    std::scoped_lock guard(m_impl->lock);
    const result_t result = m_impl->tree.Load(*parts[0].node);
    if (result < 0) return result;
    m_impl->tree.ForEach([&](ProfileEntry& profile) {
      schedules.emplace_back(qon::ToUtf8(profile.data.name), profile.data.m_cfg.schedule);
    });
  }
  // Nothing may run while the state is being restored. SetCore enables the alarms again once there
  // is a core.
  m_impl->alarms.Enable(false);
  for (const auto& [name, schedule] : schedules) {
    // A profile without a saved run gets 0 and is treated like one with a new schedule.
    const auto run = std::find_if(next.runs.begin(), next.runs.end(),
                                  [&](const StoredRun& r) { return r.profile == name; });
    m_impl->SetAlarm(name, schedule, run == next.runs.end() ? 0 : run->due);
  }
  m_impl->scheduler.Restore(stored);
  return 0;
}

result_t TaskManager::PrepareToStop() {
  // What becomes due from now on waits for the next start: nobody would hear of it.
  m_impl->alarms.Enable(false);
  return m_impl->tessel.Send(kLifeCycleClass, kPrepareToStop);
}

result_t TaskManager::Start(std::uint32_t) {
  if (const result_t result = m_impl->Log("StartProduct")) return result;
  const result_t agreed = m_impl->tessel.Send(kLifeCycleClass, kStartUp);
  // Any answer other than 0 prevents the start, even a positive one.
  if (agreed != 0) return agreed;
  const result_t result = m_impl->Start(profile::kProduct, false, nullptr);
  // Sent whether or not the product's task could start; the caller gets the result of the start.
  m_impl->tessel.Send(kLifeCycleClass, kStartUpFinished);
  return result;
}

result_t TaskManager::GetProfileInfo(const ProfileName& name, RecordRef record, Extent extent) {
  if (const result_t result = m_impl->Scripted("GetProfileInfo " + name.Text())) return result;
  const bool withSettings = extent == kWhole;
  cProfileBase profile;
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* found = m_impl->tree.Find(name.Text());
    if (!found) return kNotFound;
    // Handled here and not in Fill, which knows a single profile without its children.
    if (auto* tree = record.As<cProfileTree>()) {
      *tree = ProfileTree::DescribeTree(*found, withSettings);
      // The settings of the whole branch are copied, so the caller's changes do not reach the
      // tree.
      CopySettings(*tree);
      return 0;
    }
    profile = ProfileTree::Describe(*found, withSettings);
  }
  return Fill(record, profile);
}

// The type of the record decides what is stored. Whatever is no schedule, configuration or profile
// is taken for settings.
result_t TaskManager::SetProfileInfo(const ProfileName& name, RecordRef record, Object*,
                                     bool keepTask) {
  if (const result_t result = m_impl->Log("SetProfileInfo " + name.Text())) return result;
  if (!record) return qon::eInvalidArgument;
  if (const auto* schedule = record.As<cTaskSchedule>()) {
    return m_impl->StoreSchedule(name.Text(), *schedule);
  }
  if (const auto* configuration = record.As<cCfg>()) {
    return m_impl->StoreConfiguration(name.Text(), *configuration, keepTask);
  }
  if (const auto* given = record.As<cProfileBase>()) {
    cProfileBase profile = *given;
    m_impl->Customize(name.Text(), profile, kSettingsProfile);
    // Of a whole profile only the configuration is stored; its name, state and statistics are
    // ignored.
    return m_impl->StoreConfiguration(name.Text(), profile.m_cfg, keepTask);
  }
  return m_impl->StoreSettings(name.Text(), record, keepTask);
}

// Looks for settings stored for the level, then for installed ones of the present type, and
// otherwise makes a fresh record. The module may then adapt them as the defaults of that level.
result_t TaskManager::GetSettingsByLevel(const ProfileName& name, std::int32_t level, bool,
                                         RecordRef record) {
  if (const result_t result = m_impl->Scripted("GetSettingsByLevel " + name.Text())) return result;
  cProfileBase profile;
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* found = m_impl->tree.Find(name.Text());
    if (!found) return kNotFound;
    profile = ProfileTree::Describe(*found);
    const auto stored = found->levels.find(level);
    if (stored != found->levels.end()) {
      // A copy, because the module changes the record in place below.
      profile.m_cfg.m_settings = RecordRef(stored->second.Get()).Copy();
    } else if (const anyptr_t present = found->settings.Get()) {
      const RecordRef installed = ProfileTree::GetInstalledSettings(*found);
      profile.m_cfg.m_settings = installed && installed.Type() == present.Type()
                                     ? installed.Copy()
                                     : anyptr_t(*present.Type(), present.Type()->create());
    }
  }
  profile.m_cfg.level = level;
  m_impl->Customize(name.Text(), profile.m_cfg.m_settings, kSettingsDefaults, level);
  return Fill(record, profile);
}

result_t TaskManager::SetSettingsByLevel(const ProfileName& name, std::int32_t level, bool,
                                         RecordRef settings) {
  if (const result_t result = m_impl->Log("SetSettingsByLevel " + name.Text())) return result;
  {
    std::scoped_lock guard(m_impl->lock);
    ProfileEntry* profile = m_impl->tree.Find(name.Text());
    if (!profile) return kNotFound;
    // Without settings, only the profile's level number changes, and nobody is told.
    if (settings) profile->levels[level].Set(settings);
    if (level < 0) return 0;  // such a level is only looked up
    profile->data.m_cfg.level = level;
  }
  // Outside the block, since StoreSettings takes the lock. It also passes the settings to a live
  // task.
  return settings ? m_impl->StoreSettings(name.Text(), settings, false) : 0;
}

result_t TaskManager::EnableProfile(const ProfileName& name, bool enable, bool store, Object*) {
  const char* call = enable ? "EnableProfile " : "DisableProfile ";
  if (const result_t result = m_impl->Log(call + name.Text())) return result;
  return m_impl->Enable(name.Text(), enable, store);
}

// A query, so it can be scripted but is not logged.
result_t TaskManager::IsProfileEnabled(const ProfileName& name, std::uint32_t& enabled) {
  if (const result_t result = m_impl->Scripted("IsProfileEnabled " + name.Text())) return result;
  std::scoped_lock guard(m_impl->lock);
  const ProfileEntry* profile = m_impl->tree.Find(name.Text());
  if (!profile) return kNotFound;
  enabled = profile->data.m_cfg.enabled;
  return 0;
}

// With the flag 1 only the record is filled.
result_t TaskManager::CloneProfile(const ProfileName& source, RecordRef record, std::uint32_t flags,
                                   Object*) {
  if (const result_t result = m_impl->Log("CloneProfile " + source.Text())) return result;
  auto* clone = record.As<cProfileBase>();
  if (!clone) return qon::eInvalidArgument;
  // The wanted name comes in through the record and must be read before the record is overwritten.
  const std::u16string name = clone->name;
  cProfileTree copy;
  std::string parent;
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* found = m_impl->tree.Find(source.Text());
    if (!found) return kNotFound;
    static_cast<cProfileBase&>(copy) = ProfileTree::Describe(*found);
    if (found->parent) parent = qon::ToUtf8(found->parent->data.name);
  }
  copy.name = name;
  // The clone has its source's configuration, but neither its state nor its task.
  copy.state = kTaskNeverRan;
  copy.m_nRuntimeId = kNoTask;
  CopySettings(static_cast<cProfileBase&>(copy));
  *clone = copy;
  if (flags & 1) return 0;
  // A root has no parent to put the clone under. By now the record is filled in all the same.
  if (name.empty() || parent.empty()) return qon::eInvalidArgument;
  AddProfile(parent, copy);
  return 0;
}

// Stops the task with its children, removes its alarm and then takes it out of the tree. An
// unknown name ends at the stop.
result_t TaskManager::DeleteProfile(const ProfileName& name, std::uint32_t) {
  if (const result_t result = m_impl->Log("DeleteProfile " + name.Text())) return result;
  const result_t stopped = m_impl->Stop(name.Text(), kTaskStopped);
  if (stopped < 0) return stopped;
  m_impl->alarms.Remove(AlarmKey(name.Text()));
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* profile = m_impl->tree.Find(name.Text());
    if (!profile) return kNotFound;
    // Must come before the removal, since it describes the entry. The event has its own copy and
    // can be sent afterwards.
    m_impl->Tell(kProfileRemoved, *profile);
    m_impl->tree.Remove(name.Text());
  }
  m_impl->SendEvents();
  return 0;
}

result_t TaskManager::SetProfileState(const ProfileName& name, TaskRequest request,
                                      Object* requester, std::uint32_t, std::uint32_t* taskId) {
  if (const result_t result = m_impl->Log(TextOf(request) + name.Text())) return result;
  const result_t result = m_impl->Request(name.Text(), request, requester);
  std::scoped_lock guard(m_impl->lock);
  const ProfileEntry* profile = m_impl->tree.Find(name.Text());
  // Written even when the request failed. After a start that was put off this may still be the
  // number of the previous run.
  if (profile && taskId) *taskId = profile->taskId;
  return result;
}

result_t TaskManager::CreateTask(std::uint32_t& taskId, const ProfileName& name, std::uint32_t,
                                 Object*) {
  if (const result_t result = m_impl->Log("CreateTask " + name.Text())) return result;
  std::scoped_lock guard(m_impl->lock);
  ProfileEntry* profile = m_impl->tree.Find(name.Text());
  if (!profile) return kNotFound;
  profile->taskId = taskId = ++m_impl->lastTaskId;
  // Tells RunTask to keep this number instead of taking another.
  profile->isTaskNew = true;
  return 0;
}

result_t TaskManager::SetTaskState(std::uint32_t taskId, TaskRequest request, Object* requester,
                                   std::uint32_t timeout) {
  const std::string name = m_impl->NameOfTask(taskId);
  // Goes on by name, so the log shows the profile and not the number.
  return name.empty() ? kNotFound : SetProfileState(name, request, requester, timeout, nullptr);
}

result_t TaskManager::GetTaskInfo(std::uint32_t taskId, RecordRef record) {
  const std::string name = m_impl->NameOfTask(taskId);
  if (const result_t result = m_impl->Scripted("GetTaskInfo " + name)) return result;
  cProfileBase profile;
  {
    std::scoped_lock guard(m_impl->lock);
    const ProfileEntry* found = m_impl->tree.FindTask(taskId);
    if (!found) return kNotFound;
    profile = ProfileTree::Describe(*found);
    profile.m_nRuntimeId = taskId;
    // Shows what the task runs with, which may differ from the stored settings after the module
    // adapted them or a change spared the task.
    profile.m_cfg.m_settings = found->taskSettings.Get();
  }
  return Fill(record, profile);
}

result_t TaskManager::SetTaskFlags(std::uint32_t taskId, std::uint32_t flags) {
  // The flags are kept nowhere; a test finds them in the log, as in "SetTaskFlags scan 3".
  return m_impl->Log("SetTaskFlags " + m_impl->NameOfTask(taskId) + ' ' + std::to_string(flags));
}

result_t TaskManager::AskAction(std::uint32_t, std::uint32_t actionId, RecordRef request) {
  if (const result_t result = m_impl->Log("AskAction " + std::to_string(actionId))) return result;
  return m_impl->AskAction(actionId, request);
}

result_t TaskManager::AskOsRestart(std::uint32_t taskId, std::uint32_t, RecordRef request) {
  const result_t result = m_impl->Log("AskOsRestart " + m_impl->NameOfTask(taskId));
  // The record's type serves as the action id. The module is not asked, and a scripted result
  // other than 0 keeps the test's answer from being called.
  const Answer answer = m_impl->FindAnswer(request.Type()->serid, ~0ull);
  return result == 0 && answer ? answer(request) : result;
}

result_t TaskManager::GetService(Object*, std::string_view name, Object** service) {
  if (const result_t result = m_impl->Log("GetService " + std::string(name))) return result;
  {
    std::scoped_lock guard(m_impl->lock);
    const auto found = m_impl->services.find(name);
    // The test's services and the scheduler come before those of the module.
    if (found != m_impl->services.end()) return *service = found->second, 0;
  }
  ILegacyBlService* module = m_impl->Service();
  return module && module->GetProductService(name, service) >= 0 ? 0 : kNotFound;
}

result_t TaskManager::ReleaseService(Object*) { return m_impl->Log("ReleaseService"); }

result_t TaskManager::Exit(std::uint32_t) { return m_impl->Log("Exit"); }

}  // namespace fake
