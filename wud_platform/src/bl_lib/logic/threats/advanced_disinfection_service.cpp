/*
 * Turns a request for an advanced disinfection into one running Active_Disinfect task. The request
 * is copied and handled asynchronously: the task's profile is written, the scan that asked is told
 * to stop, the product is asked for its consent, the task is created, the question about the
 * restart is put, and only then is the task started. m_isStarted admits one run at a time; a start
 * or task that fails clears it, and so does a stop of the product. m_news wakes the wait for the
 * user's answer when something happens that could end it.
 */
#include "advanced_disinfection_service.h"

#include "platform/qon/system_info.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/windows/machine.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/interfaces/ask_threat_disinfect_action.h"
#include "wud_platform/bl/interfaces/gui_service.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/product_sync_data.h"
#include "wud_platform/src/bl_lib/active_disinfection_task.h"

namespace bl {
namespace {

using namespace tessel;

constexpr std::uint32_t kSpecialObjectKind = 0x9D137F53;
constexpr std::uint32_t kCloneIntoRecord = 1;
constexpr std::uint32_t kTaskFlags = 0xC0000000;

// With the second one it depends on the treatment of threats.
enum QuestionMode : std::uint32_t { kAsk = 1, kAskByTreatment = 4 };

enum ScanObjectType : std::uint32_t {
  kObject = 3,
  kMemory = 4,
  kBootSectors = 11,
  kStartupObjects = 17,
  kSpecialObject = 19,
  kThreatsOfTask = 20,
};

// Returns a copy, because the accessor that gives the settings ends with this call.
cBLBaseSettings ReadProductSettings(const LogicEnvironment& environment) {
  ProductSyncDataAccessor data(environment.Core(), false);
  return data.GetData().GetStateData().Settings();
}

// True for exactly one 1 beside a 0: {1, 0} and {0, 1} qualify, while {0, 0}, {1, 1} and {2, 0} do
// not.
bool AsksByTreatment(const cScanSettings& settings) {
  const std::uint32_t first = settings.treatment74[0], second = settings.treatment74[1];
  return (first == 1 && second == 0) || (first == 0 && second == 1);
}

// A product that is not interactive, with treatment {1, 0}, gives kAsk even without a user
// interface. Otherwise the user interface decides: enabled gives kAsk, except for reason 4, which
// gives kAskByTreatment just as a disabled one does.
std::uint32_t ChooseQuestionMode(const cScanSettings& settings, const cBLBaseSettings& product,
                                 const cAskObjectAction& request) {
  if (!product.m_bInteractive && AsksByTreatment(settings)) return kAsk;
  return product.m_bGuiEnabled && request.m_nDetectNotCuredReason != 4 ? kAsk : kAskByTreatment;
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<AdvancedDisinfectionService>(0x5DD19386, Inside<IAdvancedDisinfectionService>());

AdvancedDisinfectionService::AdvancedDisinfectionService(LogicEnvironment& environment)
    : Logic(environment, "AdvancedDisinfectionService") {
  Connect(Signals().OnStop, &AdvancedDisinfectionService::OnStop);
  Connect(Signals().LegacyAskAction, &AdvancedDisinfectionService::OnLegacyAskAction);
  Connect(Signals().OnTaskStateChanged, &AdvancedDisinfectionService::OnTaskStateChanged);
  SubscribeMessage(kTaskMessageClass, kTaskCannotRun,
                   &AdvancedDisinfectionService::OnTaskCannotRun);
  SubscribeEvents<qon::ISessionEventsSource>(this, nullptr, [this] { m_news->Tell(); });
}

void AdvancedDisinfectionService::OnStop() {
  m_isStarted = false;
  // Without this, a run that waits in AskOsRestart would not notice the stop; once woken it finds
  // IsStopping() and gives up.
  m_news->Tell();
}

result_t AdvancedDisinfectionService::OnSessionChange(qon::SessionChange) {
  m_news->Tell();
  return qon::sOk;
}

void AdvancedDisinfectionService::OnTaskStateChanged(const cProfileBase& task) {
  if (HasDisinfectionFailed(task)) Forget();
}

// The task manager may change its mind after it has agreed to the start.
void AdvancedDisinfectionService::OnTaskCannotRun(const cProfileBase& task) {
  if (task.name == profile::kActiveDisinfection) Forget();
}

// The user has chosen it: he may be asked again.
void AdvancedDisinfectionService::Forget() {
  // Cleared before the question is forgotten, so that a new answer does not meet the old flag.
  m_isStarted = false;
  const auto questions = qon::TryGetInterface<IAskThreatDisinfectAction>(GetServiceLocator());
  if (questions) questions->ForgetAdvancedDisinfection();
}

bool AdvancedDisinfectionService::IsDone() const {
  const auto manager = qon::TryGetInterface<IActiveDisinfectionManager>(GetServiceLocator());
  return manager && manager->IsDisinfectionDone();
}

result_t AdvancedDisinfectionService::OnLegacyAskAction(std::uint32_t actionId,
                                                        qon::RecordRef request) {
  return actionId == kRunAdvancedDisinfection ? StartAdvancedDisinfectionAsync(request)
                                              : eNotHandled;
}

result_t AdvancedDisinfectionService::StartAdvancedDisinfectionAsync(qon::RecordRef request) {
  const auto* question = request.As<Request>();
  if (!question) return qon::eInvalidArgument;
  return Guard([&] {
    QON_TRACE(Tracer(), 600) << "Starting AD asynchronous by " << question->m_sObjectName;
    // The run takes place later, when the caller's record may be gone; hence the copy. How the run
    // ends is not in the result returned here.
    FireAsync([this, copy = *question] { RunAdvancedDisinfection(copy); });
  });
}

void AdvancedDisinfectionService::RunAdvancedDisinfection(const Request& request) {
  std::uint32_t taskId = 0;
  const auto result = StartOnce([&] { return StartRequested(request, taskId); });
  if (!result) QON_TRACE(Tracer(), 700) << "Task is already started";
  if (result && qon::QON_SUCCEEDED(*result) && ReadProductSettings(Environment()).m_bGuiEnabled) {
    OpenTaskWindow(taskId, request.m_nPid);
  }
}

std::optional<result_t> AdvancedDisinfectionService::StartOnce(
    const std::function<result_t()>& start) {
  // IsDone() comes first so that the flag stays untouched after a completed disinfection. Of two
  // callers at once, exchange gives false to one, which goes on, and true to the other, which gets
  // nothing.
  if (IsDone() || m_isStarted.exchange(true)) return std::nullopt;
  const result_t result = Guard(start);
  if (!qon::QON_SUCCEEDED(result)) Forget();
  return result;
}

result_t AdvancedDisinfectionService::StartRequested(const Request& request,
                                                     std::uint32_t& taskId) {
  if (!ConfigureActiveDisinfectTask(request)) {
    QON_TRACE(Tracer(), 300) << "Failed to configure AD";
    return qon::eUnspecified;
  }
  if (request.m_nTaskId != 0 && request.m_sTaskType == task_type::kOds) {
    StopAskingScan(Environment().GetTM(), request.m_nTaskId);
  }
  if (!IsAdmitted(Environment().GetTM())) {
    QON_TRACE(Tracer(), 500) << "Start of Active_Disinfect was cancelled";
    return qon::eCancelled;
  }
  return CreateAndStartTask(/*waitForStart=*/false, taskId);
}

// Starts from a copy of the objects scan's profile and stores the result under the disinfection's
// own name, so the objects scan keeps its settings. False if the copy fails, holds another kind of
// settings or can't be stored.
bool AdvancedDisinfectionService::ConfigureActiveDisinfectTask(const Request& request) const {
  QON_TRACE(Tracer(), 700) << "Configuring Active_Disinfect task...";
  ITaskManager& tasks = Environment().GetTM();
  cProfileBase task;
  task.name = profile::kActiveDisinfection;
  if (!qon::QON_SUCCEEDED(tasks.CloneProfile(profile::kObjectsScan, task, kCloneIntoRecord))) {
    return false;
  }
  auto* settings = task.m_cfg.m_settings.As<cObjectsScanSettings>();
  if (!settings) return false;
  settings->treatment60[0] = settings->treatment60[1] = 0;
  settings->options[2] = 0;
  settings->values9C[13] = 1;
  settings->questionMode =
      ChooseQuestionMode(*settings, ReadProductSettings(Environment()), request);
  // Whatever the copied profile would scan is dropped; AddScanObjects alone builds the new list.
  settings->objects.clear();
  settings->extraObjects.clear();
  AddScanObjects(request, *settings);
  return qon::QON_SUCCEEDED(
      tasks.SetProfileInfo(profile::kActiveDisinfection, task.m_cfg.m_settings));
}

void AdvancedDisinfectionService::AddScanObjects(const Request& request,
                                                 cObjectsScanSettings& settings) const {
  const auto add = [&](std::uint32_t type, const cScanSettings& how, std::u16string name = {}) {
    cTaskScanObject object;
    object.type = type;
    object.name = std::move(name);
    object.settings = how;
    // Repeated here because the request's settings have not been through the changes made to the
    // task's own.
    object.settings.values9C[13] = 1;
    settings.extraObjects.push_back(std::move(object));
  };
  if (request.m_nObjectType == 0) {
    const std::uint32_t type =
        request.m_nObjectKind == kSpecialObjectKind ? kSpecialObject : kObject;
    add(type, request.m_scanSettings, request.m_sObjectName);
    QON_TRACE(Tracer(), 700) << "Added object " << request.m_sObjectName << ", type " << type;
  }
  if (request.m_nTaskId != 0) {
    // The id is written as a signed number: 0xFFFFFFFF becomes "-1".
    const auto taskId = static_cast<std::int32_t>(request.m_nTaskId);
    add(kThreatsOfTask, request.m_scanSettings, qon::FromUtf8(std::to_string(taskId)));
    QON_TRACE(Tracer(), 700) << "Added task " << taskId << " threats";
  }
  // The threat is scanned with the settings of the request, the general areas below with those of
  // the task.
  const cScanSettings how = settings;
  add(kMemory, how);
  QON_TRACE(Tracer(), 700) << "Added memory";
  add(kStartupObjects, how);
  QON_TRACE(Tracer(), 700) << "Added qscan";
  add(kBootSectors, how);
  QON_TRACE(Tracer(), 700) << "Added boot sectors";
}

// The scan may have other questions open, which nobody answers: it ends when it can.
void AdvancedDisinfectionService::StopAskingScan(ITaskManager& tasks, std::uint32_t taskId) {
  QON_TRACE(Tracer(), 600) << "Stopping task " << taskId;
  // May still run after the wait below has ended, so it holds its own tracer and id and nothing of
  // this object.
  const auto stop = [&tasks, taskId, tracer = qon::objptr_t<qon::ITracer>(Tracer())] {
    const result_t result = tasks.SetTaskState(taskId, TaskRequest::kStop, nullptr, 0xFFFFFFFF);
    QON_TRACE(tracer, 600) << "Task " << taskId << " stopped, err = " << qon::ResultText{result};
  };
  m_scans.Wait(m_scans.Add(stop), OutsideCalls::Clock::now() + OutsideCalls::kPatience);
}

bool AdvancedDisinfectionService::IsAdmitted(ITaskManager& tasks) const {
  cProfileBase task;
  tasks.GetProfileInfo(profile::kActiveDisinfection, task);
  const auto product = GetStateProvider();
  return product && qon::QON_SUCCEEDED(product->OnTaskStart(task, cPreprocessStartTaskParams()));
}

result_t AdvancedDisinfectionService::CreateAndStartTask(bool waitForStart, std::uint32_t& taskId) {
  QON_TRACE(Tracer(), 700) << "Creating AD task...";
  taskId = 0;
  ITaskManager& tasks = Environment().GetTM();
  if (!qon::QON_SUCCEEDED(tasks.CreateTask(taskId, profile::kActiveDisinfection, kTaskFlags))) {
    QON_TRACE(Tracer(), 300) << "Failed to create AD task";
    return qon::eUnspecified;
  }
  // The question needs the id of a task that exists, so it comes after the creation. False leads
  // to eCancelled, and StartOnce then makes room for the next run.
  if (!AskOsRestart(tasks, taskId)) return qon::eCancelled;
  // The user has agreed to it, and is not asked again.
  const result_t result = TryThreeTimes([&] {
    return tasks.SetProfileState(profile::kActiveDisinfection, TaskRequest::kStart, nullptr,
                                 waitForStart ? 0xFFFFFFFF : 0);
  });
  if (qon::QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 600) << "Task Active_Disinfect has started";
  } else {
    QON_TRACE(Tracer(), 300) << "Failed to start Active_Disinfect task, err = "
                             << qon::ResultText{result};
  }
  return result;
}

// The user may save his documents before he answers. He may also have left with the question on his
// screen: once somebody else is at the machine, nobody waits for him. False when the product stops.
bool AdvancedDisinfectionService::AskOsRestart(ITaskManager& tasks, std::uint32_t taskId) const {
  const std::uint32_t asked = windows::WTSGetActiveConsoleSessionId();
  // Ends with the call, whether it is made, throws or is dropped.
  std::shared_ptr<void> open(nullptr, [news = m_news](void*) { news->Tell(); });
  // Taken before the move, after which open is empty and the call below is the only owner. The
  // owner count drops to zero before the deleter runs, so a wait woken by its Tell() already finds
  // the question expired.
  const std::weak_ptr<void> question = open;
  OutsideCalls().Add(
      [&tasks, taskId, tracer = qon::objptr_t<qon::ITracer>(Tracer()), open = std::move(open)] {
        const result_t result = tasks.AskOsRestart(taskId, 0, cOsRestartRequest());
        QON_TRACE(tracer, 800) << "Ask OS restart result " << qon::ResultText{result};
      });
  for (;;) {
    // Read before the conditions: a Tell() between the checks and the wait changes the count, and
    // wait returns at once. With 5 read and 6 there by then, wait(5) does not sleep; read later,
    // that wake-up would be missed.
    const std::uint32_t known = m_news->count;
    if (IsStopping()) return false;
    if (question.expired() || IsSomebodyElseAtConsole(asked)) return true;
    m_news->count.wait(known);
  }
}

// The logon screen has a session, too, but nobody is active in it.
bool AdvancedDisinfectionService::IsSomebodyElseAtConsole(std::uint32_t session) const {
  const std::uint32_t present = windows::WTSGetActiveConsoleSessionId();
  const auto systemInfo = qon::TryGetInterface<qon::ISystemInfo>(GetServiceLocator());
  // For a question put in session 1, session 1 still present gives false, an active session 2
  // gives true and an inactive one false. Windows reports 0xFFFFFFFF when no session is attached;
  // that differs from 1 too and is left to IsSessionActive.
  if (present == session || !systemInfo) return false;
  bool isActive = false;
  TryThreeTimes([&] { return systemInfo->IsSessionActive(present, isActive); });
  return isActive;
}

void AdvancedDisinfectionService::OpenTaskWindow(std::uint32_t taskId, std::int64_t processId) {
  QON_TRACE(Tracer(), 700) << "Open UI window about AD";
  const auto userInterface = qon::TryGetInterface<IGUIService>(GetServiceLocator());
  if (!userInterface) return;
  m_windows.Add([userInterface, taskId, processId] {
    userInterface->OpenTaskWindow(profile::kActiveDisinfection, taskId, processId);
  });
}

result_t AdvancedDisinfectionService::StartActiveDisinfectTask(bool waitForStart,
                                                               std::uint32_t& taskId) {
  // Starts the task with its profile as it stands: nothing is configured, no scan is stopped and
  // no window opens. A disinfection that is done refuses the start just like one that runs.
  const auto result = StartOnce([&] { return CreateAndStartTask(waitForStart, taskId); });
  if (result) return *result;
  QON_TRACE(Tracer(), 500) << "Failed to start AD since it already running";
  return qon::eUnexpected;
}

}  // namespace bl
