/*
 * Turns the counts of untreated threats into a single item of the product's state. Reports of
 * threats, the startup and the end of the last scan all lead to Update, which reads the counts
 * through a queue in UpdateItems and hands them to SetItems. The set of running scans, the counts
 * from before them and the flag of a result still due decide how loudly the item is set. These
 * three are shared between threads, so they are touched only under the lock, which is let go
 * before the engine or the product's state is called.
 */
#include "threats_state.h"

#include "platform/tessel/task_names.h"
#include "wud_platform/bl/interfaces/product_state_items.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/outside_calls.h"
#include "wud_platform/src/bl_lib/startup_helpers.h"

namespace bl {
namespace {

using namespace state_item;

constexpr const char* kSource = "threats_state";

// Empty when there are none. Threats of no known kind count as malware.
std::string_view WorstUntreated(const product::ThreatStatistics& threats) {
  // The order is the ranking, and the numbers do not weigh: 1 malware beside 3 suspicious objects
  // gives the malware item.
  if (threats.untreatedMalware) return kThreatsMalwareUntreated;
  if (threats.untreatedSuspicious) return kThreatsSuspiciousUntreated;
  if (threats.untreatedRiskware) return kThreatsRiskwareUntreated;
  return threats.untreated ? kThreatsMalwareUntreated : std::string_view();
}

}  // namespace

const LogicConstructor kConstructor = Constructs<ThreatsState, IProductStates>(0x0DD4BC40);

ThreatsState::ThreatsState(LogicEnvironment& environment,
                           const qon::objptr_t<IProductStates>& productStates)
    : Logic(environment, "ThreatsState"), m_productStates(productStates) {
  Connect(Signals().OnStartup, &ThreatsState::OnStartup);
  Connect(Signals().OnTaskStateChanged, &ThreatsState::OnTaskStateChanged);
}

result_t ThreatsState::FinalConstruct() {
  SubscribeEvents<product::IThreatsEventsSource>(this, nullptr, [this] { OnStartupDelayed(); });
  // After a late subscription: the component that knows the threats may come after this one.
  Connect(Signals().OnStartupDelayed, &ThreatsState::OnStartupDelayed);
  // Construction succeeds even if the source of the events is not ready yet; startup and scans
  // still lead to an update.
  return qon::sOk;
}

void ThreatsState::OnStartup(bool) {
  m_threatsOperations = qon::TryGetInterface<product::IThreatsOperations>(GetServiceLocator());
  // Not a reason to stop: the counts come through another interface, so the update below is tried
  // all the same.
  if (!m_threatsOperations) {
    QON_TRACE(Tracer(), 300)
        << "Failed to get antimwalware::IThreatsOperations. AM facade is not loaded";
  }
  // Protection waits a second at most for the engine to count. It does wait, as a user interface
  // that is ready already looks once for what it has missed.
  OutsideCallsInProgress().Add(std::make_shared<OutsideCalls>(),
                               MakeTrackedHandler(&ThreatsState::Update));
}

// The list of changes is not looked at. The counts are read anew as a whole, so a report that
// comes twice or late does no harm.
result_t ThreatsState::OnThreatsChanged(const std::vector<product::ThreatChange>&) {
  QON_TRACE(Tracer(), 700) << "OnThreatsChanged called";
  Update();
  return qon::sOk;
}

void ThreatsState::OnTaskStateChanged(const tessel::cProfileBase& task) {
  if (IsStopping() || !IsOrdinaryProfile(task) || task.type != tessel::task_type::kOds) return;
  // Pausing and resuming have no case and change nothing. A paused scan counts as resting, and
  // when it runs again it counts as a new start.
  switch (task.state) {
    case tessel::kTaskStarting:
    case tessel::kTaskRunning:
      return OnScanRuns(task.m_nRuntimeId);
    case tessel::kTaskPaused:
    case tessel::kTaskStopped:
    case tessel::kTaskCompleted:
    case tessel::kTaskDisabled:
    case tessel::kTaskFailed:
      return OnScanRests(task.m_nRuntimeId);
  }
}

void ThreatsState::OnScanRuns(std::uint32_t taskId) {
  {
    std::scoped_lock lock(Lock());
    // Only the first scan passes. With the ids 1, 2 and 1 again, the second makes the size 2 and
    // the third is not inserted, so neither replaces the counts taken before.
    if (!m_runningScans.insert(taskId).second || m_runningScans.size() != 1) return;
  }
  product::ThreatStatistics statistics;
  if (!qon::QON_SUCCEEDED(ReadStatistics(statistics))) return;
  std::scoped_lock lock(Lock());
  // If the result of earlier scans could not be told yet, their older counts stay, so that the
  // comparison at the end covers both rounds.
  if (!m_isScanResultDue) m_beforeScans = statistics;
}

void ThreatsState::OnScanRests(std::uint32_t taskId) {
  {
    std::scoped_lock lock(Lock());
    // The end of a scan whose start was not seen does not count.
    if (m_runningScans.erase(taskId) == 0 || !m_runningScans.empty()) return;
    // Set before Update, which looks at it. If the counts cannot be read, it stays set and a later
    // try still tells the user.
    m_isScanResultDue = true;
  }
  Update();
}

// The service is looked up at each call, so one that registers late is found. Either failure is
// traced and returned, which makes Update try again later.
result_t ThreatsState::ReadStatistics(product::ThreatStatistics& statistics) const {
  qon::objptr_t<product::IThreatStatistics> source;
  const result_t found = qon::TraceFailedResult(
      Tracer(), kSource, 95, "qon::GetInterface(GetServiceLocator(), statistics.Ref())",
      GetServiceLocator()->GetService(product::IThreatStatistics::iid, 0, source.RefVoid()),
      "Failed to get threats::IStatistics");
  if (!qon::QON_SUCCEEDED(found)) return found;
  return qon::TraceFailedResult(Tracer(), kSource, 98, "statistics->GetInfo(0, info)",
                                source->GetInfo(0, statistics), "Failed to get threats::StatInfo");
}

void ThreatsState::Update() {
  if (!qon::QON_SUCCEEDED(UpdateInTurn())) m_retry.TakeLater();
}

result_t ThreatsState::UpdateInTurn() {
  return Guard([this] {
    result_t result = qon::sOk;
    // The entry carries no data, as each delivery reads the counts afresh. The result is that of
    // the last delivery made by this call.
    m_updates.Add({});
    m_updates.DeliverAll([&](auto) { result = Guard([this] { return UpdateItems(); }); });
    return result;
  });
}

result_t ThreatsState::UpdateItems() {
  std::unique_lock lock(Lock());
  const bool isScanning = !m_runningScans.empty();
  // Taken before the counts are read. If the last scan ends during the reading, this run leaves
  // the flag alone, and the update that OnScanRests asks for tells the result.
  const bool tellsScanResult = !isScanning && m_isScanResultDue;
  lock.unlock();
  product::ThreatStatistics statistics;
  const result_t result = ReadStatistics(statistics);
  if (!qon::QON_SUCCEEDED(result)) return result;

  lock.lock();
  // An empty m_beforeScans equals no counts, so the result is then told.
  const bool isAsBefore = statistics == m_beforeScans;
  // With 2 before the scans, a fall to 1 and a rise back to 2 would look unchanged although one
  // threat is new. Forgetting the old counts at the fall prevents that.
  if (isScanning && m_beforeScans && statistics.untreated < m_beforeScans->untreated) {
    m_beforeScans.reset();
  }
  if (tellsScanResult) m_isScanResultDue = false;
  lock.unlock();
  const auto afterScans = tellsScanResult && !isAsBefore ? NotifyAlways : NotifyIfNew;
  SetItems(statistics, isScanning ? NotifyNone : afterScans);
  return qon::sOk;
}

void ThreatsState::SetItems(const product::ThreatStatistics& statistics,
                            ItemNotificationMode mode) {
  const std::string_view item = WorstUntreated(statistics);
  ProductStateWriterGuard writer(m_productStates.Get());
  for (std::string_view other :
       {kThreatsMalwareUntreated, kThreatsRiskwareUntreated, kThreatsSuspiciousUntreated}) {
    // The item that stays is not removed first, or NotifyIfNew would take it for new each time. An
    // empty item differs from all three, so all go.
    if (other != item) writer->RemoveItem(other);
  }
  if (!item.empty()) writer->AddItem(item, mode);
}

}  // namespace bl
