#include "cost_aware_networking.h"

#include "platform/product/bases.h"
#include "platform/tessel/messages.h"
#include "platform/tessel/records/product_settings.h"
#include "platform/tessel/records/requests.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/last_error.h"
#include "qon/datetime.h"
#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

constexpr const char* kMode = resource_saving_mode::kCostAwareNetworking;
constexpr result_t kPaidConnection = qon::Code(0xA1910009);
constexpr char kSection[] = "CostAwareNetworking";
using qon::in_file_time::kDay;
constexpr std::uint64_t kOldAge = 2 * kDay;
constexpr result_t kAnswered = 1, kNoUserInterface = 2;
constexpr std::uint32_t kYes = 1;

// Milliseconds.
constexpr std::uint32_t kStopTimeout = 5000;

bool IsWindows8OrLater() {
  qon::OsVersion version;
  return qon::QON_SUCCEEDED(qon::GetOsVersion(version)) &&
         (version.major > 6 || (version.major == 6 && version.minor >= 2));
}

bool IsPaidConnectionCost(windows::NetworkCostType type) {
  return type == windows::NetworkCostType::kFixed || type == windows::NetworkCostType::kVariable;
}

// An unknown date counts as old, one that lies ahead does not.
bool IsOld(qon::FileTime time) {
  const qon::FileTime now = qon::GetCurrentUtcTime();
  return time == 0 || (time < now && now - time >= kOldAge);
}

}  // namespace

const LogicConstructor kConstructor =
    Constructs<CostAwareNetworking, IResourceSavingTaskManager, IUpdaterControl,
               IPersistentStorage>(0xF843FA8E, Inside<ICostAwareNetworking>());

CostAwareNetworking::CostAwareNetworking(LogicEnvironment& environment,
                                         qon::objptr_t<IResourceSavingTaskManager> taskManager,
                                         qon::objptr_t<IUpdaterControl> updater,
                                         const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "cost_aware"),
      m_taskManager(std::move(taskManager)),
      m_updater(std::move(updater)),
      m_lastQuestion(storage, kSection, "LastQuestion"),
      m_hasUserAgreed(storage, kSection, "HasUserAgreed"),
      m_nextReading(MakeRetriedStep([this] {
        PushUpdate(/*forceNotify=*/false);
        return qon::eNotReady;  // until one has succeeded
      })) {
  if (!IsWindows8OrLater()) return;
  Connect(Signals().OnStartupDelayed, &CostAwareNetworking::OnStartupDelayed);
  Connect(Signals().OnStop, &CostAwareNetworking::OnStop);
  Connect(Signals().OnSettingsApplied, &CostAwareNetworking::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &CostAwareNetworking::OnSettingsChanged);
  AddConnection(m_taskManager->SubscribeTaskSuppressed(
      MakeTrackedHandler(&CostAwareNetworking::OnTaskSuppressed)));
}

result_t CostAwareNetworking::SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {
  return m_taskManager->SetModeTaskTypes(kMode, types, kPaidConnection);
}

Connection CostAwareNetworking::SubscribePaidConnection(std::function<void(bool isPaid)> handler) {
  return m_onPaidConnection.Connect(std::move(handler));
}

// Without the driver nothing is held back.
void CostAwareNetworking::OnStartupDelayed() {
  if (m_pipeline || !IsVarnAvailable()) return;
  m_pipeline = CreatePipeline();
  m_isWatching = true;
  PushUpdate(/*forceNotify=*/false);
  m_statusEvents.emplace(MakeTrackedHandler(&CostAwareNetworking::OnNetworkStatusChanged));
}

void CostAwareNetworking::OnStop() {
  m_isWatching = false;
  m_statusEvents.reset();
  if (!m_pipeline) return;
  const auto ended = std::make_shared<qon::Event>();
  ended->Create(false);
  const auto end = LogicPipelineTask::Create([ended] { ended->Set(); }, u"Stop");
  result_t waited = m_pipeline->Enqueue(end.Get());
  if (qon::QON_SUCCEEDED(waited)) waited = qon::WaitForHandle(*ended, kStopTimeout);
  if (waited != qon::sOk) {
    QON_TRACE(Tracer(), 600) << "Waiting of network information thread failed, rc = "
                             << qon::Hex(waited);
  }
}

void CostAwareNetworking::OnSettingsApplied(qon::RecordRef settings) {
  const auto* own = settings.As<tessel::cBLBaseSettings>();
  if (!own) return;
  const bool limitsTraffic = own->limitTrafficOnMeteredConnections;
  QON_TRACE(Tracer(), 700) << "Use limitTrafficOnMeteredConnections = " << limitsTraffic;
  if (m_limitsTraffic.exchange(limitsTraffic) != limitsTraffic) PushUpdate(/*forceNotify=*/true);
}

void CostAwareNetworking::PushUpdate(bool forceNotify) {
  if (forceNotify) m_isNotifyForced = true;
  if (!m_isWatching) return;
  QON_TRACE(Tracer(), 700) << "Network status update task was pushed, forceNotify = "
                           << forceNotify;
  TryThreeTimes([this] {
    const auto update = MakeTrackedHandler(&CostAwareNetworking::UpdateNetworkState);
    return m_pipeline->Enqueue(LogicPipelineTask::Create(update, u"UpdateNetworkState").Get());
  });
}

// A failure leaves all as it was for the moment: the network may stay as it is for weeks.
void CostAwareNetworking::UpdateNetworkState() {
  if (!m_isWatching) return;
  QON_TRACE(Tracer(), 700) << "UpdateNetworkState started";
  windows::ConnectionCost cost;
  const std::int32_t result = windows::GetInternetConnectionCost(cost);
  if (result < 0) {
    QON_TRACE(Tracer(), 300) << "GetConnectionCost failed: " << qon::Hex(result)
                             << "; GetLastError: " << windows::GetLastError();
    if (!m_nextReading.IsAwaited()) m_nextReading.TakeLater();
    return;
  }
  m_nextReading.Cancel();
  if (cost.roaming) QON_TRACE(Tracer(), 700) << "Roaming: " << *cost.roaming;
  if (cost.overDataLimit) QON_TRACE(Tracer(), 700) << "OverDataLimit: " << *cost.overDataLimit;
  if (cost.approachingDataLimit) {
    QON_TRACE(Tracer(), 700) << "ApproachingDataLimit: " << *cost.approachingDataLimit;
  }
  const bool wasPaid = IsPaidConnectionCost(m_costType.exchange(cost.type));
  const bool isPaid = IsPaidConnectionCost(cost.type);
  QON_TRACE(Tracer(), 700) << "Connection cost type: " << cost.type << ", is paid = " << isPaid;
  const bool isForced = m_isNotifyForced.exchange(false);
  if (isPaid != wasPaid || isForced) RetryUntilDone(&CostAwareNetworking::NotifyPaidConnection);
}

void CostAwareNetworking::NotifyPaidConnection() {
  const bool isPaid = IsPaidConnectionCost(m_costType) && m_limitsTraffic;
  isPaid ? m_taskManager->EnableMode(kMode) : m_taskManager->DisableMode(kMode);
  m_onPaidConnection(isPaid);
}

// Told again and again of the same update, which may have been held back when the databases were
// still new.
void CostAwareNetworking::OnTaskSuppressed(const std::string& taskType, const std::string&) {
  if (tessel::task_type::kUpdater != taskType || !ShouldAskAboutUpdate()) return;
  if (!IsQuestionResting()) {
    m_question.Ask(MakeTrackedHandler(&CostAwareNetworking::AskUserAboutPaidUpdate));
  } else if (m_hasUserAgreed.Get()) {
    FireAsync([this] { m_updater->StartUpdater(UpdateStartLevel::kScheduled); });
  }
}

// Not when the update could not run anyway.
bool CostAwareNetworking::ShouldAskAboutUpdate() {
  if (!IsPaidConnectionCost(m_costType)) return false;
  std::set<std::string> modes;
  m_taskManager->GetSuppressingModes(tessel::task_type::kUpdater, tessel::profile::kUpdater,
                                     /*isManual=*/true, modes);
  return modes.empty() && IsAvBasesTooOld();
}

bool CostAwareNetworking::IsAvBasesTooOld() const {
  try {
    product::DatabasesInfo info;
    const auto service = qon::GetInterface<product::IDatabasesInfo>(GetServiceLocator());
    qon::CheckResult(service->GetInfo(info), "logic\\cost_aware_networking", 337);
    return IsOld(info.releaseTime);
  } catch (...) {
    qon::ManageException(Tracer(), 300, "bl::CostAwareNetworking::IsAvBasesTooOld failed: ");
    return false;
  }
}

void CostAwareNetworking::AskUserAboutPaidUpdate() {
  if (ShouldAskAboutUpdate() && DoesUserAgree()) {
    m_updater->StartUpdater(UpdateStartLevel::kScheduled);
  }
}

// A question that lies far ahead is from before the clock was set back.
bool CostAwareNetworking::IsQuestionResting() const {
  const auto last = m_lastQuestion.Get();
  const qon::FileTime now = qon::GetCurrentUtcTime();
  return (last < now ? now - last : last - now) < kDay;
}

// What he says holds until the next question. When nobody was there, he has yet to be asked.
bool CostAwareNetworking::DoesUserAgree() {
  if (IsQuestionResting()) return m_hasUserAgreed.Get();
  QON_TRACE(Tracer(), 700) << "Asking user about update in paid Internet";
  tessel::cGuiQuestion question;
  question.m_sTaskType = tessel::task_type::kUpdater;
  question.m_sTaskName = tessel::profile::kUpdater;
  question.action = 1;
  const result_t result =
      Environment().GetTM().AskAction(0, tessel::kAskUseMeteredConnection, question);
  const bool agrees = result == kAnswered && question.answer == kYes;
  QON_TRACE(Tracer(), 700) << "Asking user about update in paid Internet result: " << agrees;
  const bool wasNobodyThere = !qon::QON_SUCCEEDED(result) || result == kNoUserInterface;
  if (!wasNobodyThere) {
    m_hasUserAgreed.Set(agrees);
    m_lastQuestion.Set(qon::GetCurrentUtcTime());
  }
  return agrees;
}

}  // namespace bl
