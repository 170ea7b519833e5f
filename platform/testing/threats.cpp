/*
 * Plays the threat store from what a test has put in. Statistics, threats, descriptions and
 * settings lie under one lock, and every query copies its answer out. Operations on threats change
 * nothing: they go to the call log and return the result that Refuse sets. That result is atomic
 * and needs no lock.
 */
#include "platform/testing/threats.h"

#include <algorithm>

#include "platform/testing/host_service.h"
#include "qon/utf.h"
#include "wud_platform/bl/interfaces/property_bag.h"

namespace fake {
namespace {
// The list repeats the interfaces that Threats implements.
const HostService<Threats, product::IThreatStatistics, product::IThreatsInfoProvider,
                  product::IThreatsManager, product::IThreatsOperations,
                  product::IThreatsManagementSettings>
    kThreats;
const HostService<ThreatsEvents, product::IThreatsEventsSource> kEvents;
}  // namespace

Threats::Threats(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
Threats::~Threats() = default;

void Threats::SetStatistics(const product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  m_statistics = statistics;
}

void Threats::SetTaskStatistics(std::uint32_t taskId, const TaskStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  m_taskStatistics[taskId] = statistics;
}

void Threats::Set(std::vector<product::ThreatInfo> threats) {
  std::scoped_lock lock(m_lock);
  m_threats = std::move(threats);
}

void Threats::Describe(product::ThreatDescription description) {
  std::scoped_lock lock(m_lock);
  // The key is read before the description is emptied: std::move is only a cast, and the move
  // itself happens in the assignment. A second description for an id replaces the first.
  m_descriptions[description.threatId] = std::move(description);
}

result_t Threats::GetInfo(std::uint32_t, product::ThreatStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  statistics = m_statistics;
  return m_result;
}

// The filter is ignored: all ids come back, in the order of Set.
result_t Threats::GetThreatsByFilter(product::ThreatFilter, Ids& ids) {
  std::scoped_lock lock(m_lock);
  ids.clear();
  for (const product::ThreatInfo& threat : m_threats) ids.push_back(threat.id);
  return qon::sOk;
}

result_t Threats::GetThreatsByIDs(const Ids& ids, std::vector<product::ThreatInfo>& threats) {
  std::scoped_lock lock(m_lock);
  threats.clear();
  // Unknown ids are skipped, so the answer can be shorter than the question: of {7, 9} with only 7
  // stored, one threat comes back. An id asked for twice comes back twice.
  for (const std::uint64_t id : ids) {
    const auto found = std::find_if(m_threats.begin(), m_threats.end(),
                                    [id](const auto& threat) { return threat.id == id; });
    if (found != m_threats.end()) threats.push_back(*found);
  }
  return qon::sOk;
}

result_t Threats::GetTaskThreatStatistics(std::uint32_t taskId, std::uint32_t,
                                          TaskStatistics& statistics) {
  std::scoped_lock lock(m_lock);
  const auto found = m_taskStatistics.find(taskId);
  if (found == m_taskStatistics.end()) return qon::eNotFound;
  statistics = found->second;
  return qon::sOk;
}

result_t Threats::GetThreatDescription(std::uint64_t id, product::ThreatDescription& description) {
  std::vector<product::ThreatInfo> threats;
  // Must run before the lock is taken: GetThreatsByIDs locks the same mutex, which is not
  // recursive.
  GetThreatsByIDs({id}, threats);
  std::scoped_lock lock(m_lock);
  const auto found = m_descriptions.find(id);
  // A description from the test comes first, even for an id that is not among the threats. Only
  // without one is it made up from the threat.
  if (found != m_descriptions.end()) return description = found->second, qon::sOk;
  if (threats.empty()) return qon::eNotFound;
  description = {.kind = threats[0].kind,
                 .threatId = id,
                 .detectName = qon::ToUtf8(threats[0].detectName),
                 .objectName = threats[0].objectPath};
  return qon::sOk;
}

result_t Threats::ProcessThreatsWithContextAsync(const Ids& ids, bl::IPropertyBag* context) {
  qon::variant_t mode, cancel;
  // Without a context both variants stay empty, and the log shows 0 and false.
  if (context) context->Get(0, mode), context->Get(1, cancel);
  const auto* number = mode.GetIf<std::uint32_t>();
  const auto* flag = cancel.GetIf<bool>();
  return Log("ProcessThreats", ids, number ? *number : 0, flag && *flag);
}

result_t Threats::SetSettings(const product::ThreatStorageSettings& settings) {
  std::scoped_lock lock(m_lock);
  // A refused call leaves the former settings in place.
  if (m_result == qon::sOk) m_settings = settings;
  return m_result;
}

result_t Threats::GetSettings(product::ThreatStorageSettings& settings) {
  std::scoped_lock lock(m_lock);
  settings = m_settings;
  return m_result;
}

}  // namespace fake
