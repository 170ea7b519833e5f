/*
 * Keeps the list of untreated threats in step with the anti-malware component. Update queues a set
 * of changes or a request for a full reading and handles the queue one by one. Changes either
 * remove a threat, switch its processing flag or fetch its details anew; a full reading fetches
 * the details in parts and then drops what is no longer listed. The provider is called before the
 * lock is taken, so a slow answer does not hold up readers of the list. Results are merged with
 * std::min, which needs failures to sort below sOk and sOk below sFalse.
 */
#include "untreated_threats.h"

#include <algorithm>

#include "qon/exception.h"
#include "qon/trace.h"
#include "threat_notification_set.h"
#include "wud_platform/bl/interfaces/notification_center.h"

namespace bl::notification_center {
namespace {

using qon::result_t;

constexpr const char* kSource = "logic\\notification_center\\threats_notification_logic";
constexpr std::size_t kPartSize = 10'000;

}  // namespace

UntreatedThreats::UntreatedThreats(qon::IServiceLocator* locator, qon::ITracer* tracer,
                                   std::recursive_mutex& lock, Tell tell,
                                   std::function<void()> showPart)
    : m_locator(locator),
      m_tracer(tracer),
      m_tell(std::move(tell)),
      m_showPart(std::move(showPart)),
      m_lock(lock) {}

// The starting value is what the caller gets when its entry is not handled in this call: sFalse
// for changes, eLocked for a reading. A full reading replaces the results before it, since it
// renews the whole list, while changes can only lower the result.
result_t UntreatedThreats::Update(std::optional<Changes> changes) {
  // Another thread that is at it may have read the list too early.
  result_t result = changes ? qon::sFalse : qon::eLocked;
  m_updates.Add(std::move(changes));
  m_updates.DeliverAll([&](const std::optional<Changes>& next) {
    result = qon::Guard(m_tracer.Get(),
                        [&] { return next ? std::min(result, Apply(*next)) : ReadAll(); });
  });
  return result;
}

// When the ids cannot be listed, the list and m_isKnown stay as they were.
result_t UntreatedThreats::ReadAll() {
  Ids ids;
  result_t result = List(ids);
  if (!qon::QON_SUCCEEDED(result)) return result;
  // An empty list passes through once with an empty part and still reaches DropAllBut, which then
  // removes everything. With 10'001 ids the parts are 0 to 10'000 and 10'000 to 10'001, and
  // m_showPart runs once between them.
  for (std::size_t begin = 0;; begin += kPartSize) {
    const std::size_t end = std::min(begin + kPartSize, ids.size());
    result = std::min(result, ReadPart(Ids(ids.begin() + begin, ids.begin() + end)));
    if (end == ids.size()) break;
    m_showPart();
  }
  // Correct even if a part failed, because the ids come from the listing and not from the details.
  DropAllBut(std::move(ids));
  std::scoped_lock lock(m_lock);
  m_isKnown = true;
  return result;
}

result_t UntreatedThreats::ReadPart(const Ids& ids) {
  Infos threats;
  const result_t fetched = Fetch(ids, threats);
  std::scoped_lock lock(m_lock);
  for (const product::ThreatInfo& threat : threats) {
    // A known threat keeps its group, and a new one gets the current group.
    Set({threat.id, Known(threat.id).groupId, SeverityOf(threat), threat.isProcessing});
  }
  if (qon::QON_SUCCEEDED(fetched)) return fetched;
  // Fetch has emptied the details, so the loop above did nothing. Known threats keep their records
  // and new ones are added as critical, so that none is lost.
  for (const std::uint64_t id : ids) Set(Known(id));
  return fetched;
}

// A new threat is critical until the contrary is known.
ThreatRecord UntreatedThreats::Known(std::uint64_t id) const {
  // The caller must hold m_lock.
  const ThreatRecord* known = Find(id);
  return known ? *known : ThreatRecord{id, m_currentGroupId, kCritical};
}

result_t UntreatedThreats::Apply(const Changes& changes) {
  result_t result = qon::sFalse;
  bool isAnyUnknown = false;
  for (const product::ThreatChange& change : changes) {
    // A failure does not stop the changes after it.
    result = std::min(result, Apply(change, isAnyUnknown));
  }
  // A threat may have ended before its discovery was told, and nobody would tell of its end.
  if (!isAnyUnknown) return result;
  Ids ids;
  const result_t listed = List(ids);
  if (qon::QON_SUCCEEDED(listed)) DropAllBut(std::move(ids));
  return std::min(result, listed);
}

result_t UntreatedThreats::Apply(const product::ThreatChange& change, bool& isUnknown) {
  std::unique_lock lock(m_lock);
  QON_TRACE(m_tracer, 700) << "Threat changed: 0x" << std::hex << change.threatId << ", status - 0x"
                           << change.status << ", old status - 0x" << change.oldStatus
                           << ", was: " << change.wasProcessed << ", is: " << change.isProcessed
                           << ", current group size: " << std::dec
                           << Group(m_currentGroupId).Count();
  // A nonzero status means that the threat has ended. Listeners are told even if it was not in the
  // list, but the result is then sFalse.
  if (change.status != 0) {
    m_tell(change.threatId, ThreatState::kGone);
    return Remove(change.threatId) ? qon::sOk : qon::sFalse;
  }
  const bool isSame = change.isProcessed == change.wasProcessed;
  const bool isTakenUp = change.isProcessed && !isSame;
  m_tell(change.threatId, isTakenUp ? ThreatState::kProcessing : ThreatState::kUntreated);
  // Reload calls the provider, which must not happen under the lock. Both methods take the lock
  // again and look the threat up anew, as it may have changed in between.
  lock.unlock();
  return isSame ? Reload(change, isUnknown) : ChangeProcessing(change);
}

result_t UntreatedThreats::ChangeProcessing(const product::ThreatChange& change) {
  std::scoped_lock lock(m_lock);
  const ThreatRecord* known = Find(change.threatId);
  if (!qon::TraceFailedCheck(m_tracer.Get(), kSource, 0, "threat != sortedList.end()", known)) {
    QON_TRACE(m_tracer, 300) << "Unexpected threat - 0x" << std::hex << change.threatId
                             << "status - 0x" << change.status;
    return qon::sFalse;
  }
  // A copy, as Set changes the list that the pointer leads into.
  ThreatRecord threat = *known;
  threat.isProcessing = change.isProcessed;
  Set(threat);
  return qon::sOk;
}

result_t UntreatedThreats::Reload(const product::ThreatChange& change, bool& isUnknown) {
  Infos threats;
  const result_t fetched = Fetch({change.threatId}, threats);
  std::scoped_lock lock(m_lock);
  ThreatRecord threat = Known(change.threatId);
  // Unlike a full reading, this moves a known threat into the current group. If the fetch brought
  // nothing, the old record stays.
  if (!threats.empty()) threat = {threat.id, m_currentGroupId, SeverityOf(threats.front())};
  threat.isProcessing = change.isProcessed;
  Set(threat);
  // Only a successful fetch without a threat raises the doubt; a failed one says nothing about
  // whether the threat exists.
  isUnknown |= qon::QON_SUCCEEDED(fetched) && threats.empty();
  return fetched;
}

// What is not listed has ended, whether or not anybody has told of it.
void UntreatedThreats::DropAllBut(Ids ids) {
  std::sort(ids.begin(), ids.end());
  // Collected first, because Remove changes the list that is being walked.
  Ids ended;
  std::scoped_lock lock(m_lock);
  for (const ThreatRecord& threat : All()) {
    if (!std::binary_search(ids.begin(), ids.end(), threat.id)) ended.push_back(threat.id);
  }
  for (const std::uint64_t id : ended) {
    Remove(id);
    m_tell(id, ThreatState::kGone);
  }
}

result_t UntreatedThreats::List(Ids& ids) const {
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(m_locator.Get());
    return provider->GetThreatsByFilter(product::ThreatFilter::kUntreated, ids);
  });
  return qon::TraceFailedResult(
      m_tracer.Get(), kSource, 0,
      "m_threatsInfoProvider->GetThreatsByFilter(antimalware::ThreatFilter::Untreated, threatIDs)",
      result, "Can't obtain untreated threats ids");
}

result_t UntreatedThreats::Fetch(const Ids& ids, Infos& threats) const {
  const result_t result = qon::Guard(m_tracer.Get(), [&] {
    const auto provider = qon::GetInterface<product::IThreatsInfoProvider>(m_locator.Get());
    return provider->GetThreatsByIDs(ids, threats);
  });
  // Callers take an empty result to mean that no details are known.
  if (!qon::QON_SUCCEEDED(result)) threats.clear();
  return qon::TraceFailedResult(m_tracer.Get(), kSource, 0,
                                "m_threatsInfoProvider->GetThreatsByIDs(threatIDs, threats)",
                                result);
}

}  // namespace bl::notification_center
