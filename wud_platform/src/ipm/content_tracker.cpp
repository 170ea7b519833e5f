/*
 * Remembers the ids that each key showed last, and tells the key's subscribers when a new look
 * gives others. Subscribe takes the first snapshot, CheckForUpdates looks again key by key, and
 * Look turns the service's answer into ids. A snapshot is unknown, known to be empty, or a list of
 * ids; an unknown one differs from both others, so even the same ids then count as a change. The
 * service and the subscribers are called without m_lock, while m_checking keeps the checks of
 * different threads apart.
 */
#include "content_tracker.h"

#include <algorithm>

#include "content_head.h"
#include "qon/exception.h"
#include "qon/sync.h"
#include "qon/trace.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl::ipm {
namespace {

using qon::result_t;

constexpr const char* kSource = "content_updates_base";
constexpr const char* kTag = "ipm.content.tracker ";

}  // namespace

ContentTracker::~ContentTracker() {
  const auto left = m_subscribers.All();
  if (left.empty()) return;
  QON_TRACE(ModuleTracer(), 800) << kTag << "Subscribers array is not empty";
  for (const ContentSubscriber& subscriber : left) {
    QON_TRACE(ModuleTracer(), 800) << kTag << "Subscriber " << subscriber.Address();
  }
}

result_t ContentTracker::Subscribe(const ContentKey& key, IContentUpdatesSubscriber* subscriber,
                                   IContentService& source) {
  qon::Check(subscriber != nullptr, kSource, 96);
  const ContentSubscriber held(*subscriber);
  std::unique_lock lock(m_lock);
  // A known key is not looked up again: the new subscriber hears of changes against the snapshot
  // that is there.
  const bool isKnown = m_snapshots.contains(key);
  lock.unlock();
  Snapshot present = isKnown ? Snapshot() : Look(key, source).snapshot;
  // Kept as unknown, not as missing: should the content not come in the end, missing against
  // missing would be no change, and the subscriber would not hear of it.
  if (IsMissing(present) && !m_isComplete()) present.reset();
  lock.lock();
  // Done under the same m_lock as the snapshot's insertion, so that Store cannot find the key
  // without a subscriber in between and erase it.
  const result_t result = m_subscribers.Add(held, key);
  qon::CheckResult(result, kSource, 99);
  m_snapshots.try_emplace(key, present);
  lock.unlock();
  QON_TRACE(ModuleTracer(), 700) << kTag << "Subscribe serid " << qon::Hex(key.type) << ", locale "
                                 << key.locale.Text() << ", callback " << subscriber
                                 << ", err = " << qon::Hex(result);
  return result;
}

result_t ContentTracker::Unsubscribe(IContentUpdatesSubscriber* subscriber) {
  const result_t result = m_subscribers.Remove(subscriber);
  QON_TRACE(ModuleTracer(), 700) << kTag << "Unsubscribe callback " << subscriber
                                 << ", err = " << qon::Hex(result);
  return result;
}

// An empty list is an answer like any other.
bool ContentTracker::IsMissing(const Snapshot& snapshot) const {
  return m_kind == Kind::kSingle && snapshot && snapshot->empty();
}

void ContentTracker::CheckForUpdates(IContentService& source, bool isOther) {
  QON_TRACE(ModuleTracer(), 700) << kTag << "Check for updates ...";
  OutsideCallsInProgress calls;  // waited for when others may check again
  std::scoped_lock checking(m_checking);
  if (m_subscribers.IsEmpty()) {
    QON_TRACE(ModuleTracer(), 700) << kTag << "There are no subscribers";
  } else {
    // Goes through a copy, as m_lock must be free while the service is asked and while
    // subscribers, who may call back, are told.
    for (const auto& [key, snapshot] : qon::CopyUnder(m_lock, m_snapshots)) {
      CheckKey(key, snapshot, source, isOther, calls);
    }
  }
  QON_TRACE(ModuleTracer(), 700) << kTag << "Check for updates completed";
}

void ContentTracker::CheckKey(const ContentKey& key, const Snapshot& old, IContentService& source,
                              bool isOther, OutsideCallsInProgress& calls) {
  // Asked before and after the look: if the product goes in between, an empty answer is no
  // withdrawal.
  const bool wasThere = m_isThere();
  const Content content = Look(key, source);
  if (!wasThere || !m_isThere() || (IsMissing(content.snapshot) && !m_isComplete())) return;
  // Id "a" and then "b" is a change, and so is a list in another order. The same ids are told with
  // isOther only, and a single item that was missing and still is, not even then.
  if (content.snapshot == old && !(isOther && !IsMissing(old))) {
    QON_TRACE(ModuleTracer(), 700) << kTag << "Not changed serid " << qon::Hex(key.type) << " (id "
                                   << Text(old) << "; locale " << key.locale.Text() << ")";
    return;
  }
  QON_TRACE(ModuleTracer(), 700) << kTag << "Changed serid " << qon::Hex(key.type) << " (id "
                                 << Text(content.snapshot) << "; snapshot " << Text(old)
                                 << "; locale " << key.locale.Text() << ")";
  // Store comes first: a subscriber that starts a check from its callback then meets the new
  // snapshot, and is not told of the same change again.
  for (const ContentSubscriber& subscriber : Store(key, old, content.snapshot)) {
    QON_TRACE(ModuleTracer(), 700) << kTag << "Notify subscriber " << subscriber.Address();
    Notify(subscriber, content, calls);
  }
}

// Answers who has to be told. What nobody watches any more is forgotten.
std::vector<ContentSubscriber> ContentTracker::Store(const ContentKey& key, const Snapshot& old,
                                                     const Snapshot& present) {
  std::scoped_lock lock(m_lock);
  auto subscribers = m_subscribers.Of(key);
  const auto known = m_snapshots.find(key);
  if (known == m_snapshots.end()) return subscribers;
  if (subscribers.empty()) {
    m_snapshots.erase(known);
  } else if (known->second == old) {  // else it has become stale meanwhile, and stays so
    known->second = present;
  }
  return subscribers;
}

void ContentTracker::Notify(const ContentSubscriber& subscriber, const Content& content,
                            OutsideCallsInProgress& calls) const {
  if (m_kind == Kind::kArray) {
    subscriber.Tell(calls, &IContentUpdatesSubscriber::OnContentArrayUpdated, content.items);
  } else {
    // Withdrawn content is told as a null pointer.
    subscriber.Tell(calls, &IContentUpdatesSubscriber::OnContentUpdated,
                    content.items.empty() ? qon::anyptr_t() : content.items.front(),
                    content.isDefault);
  }
}

ContentTracker::Content ContentTracker::Look(const ContentKey& key, IContentService& source) const {
  Content content;
  // Any other answer, "False" among them, means that there is none. The fresh Content also drops
  // the item that Fetch has added for a single one.
  if (Fetch(key, source, content) != qon::sOk) return {.snapshot = std::vector<std::string>()};
  std::vector<std::string> ids(content.items.size());
  for (std::size_t i = 0; i < ids.size(); ++i) {
    const result_t result = GetContentId(content.items[i], ids[i]);
    if (qon::QON_SUCCEEDED(result)) continue;
    QON_TRACE(ModuleTracer(), 300)
        << kTag << "Can not get snapshot for serid " << qon::Hex(key.type) << " (locale "
        << key.locale.Text() << "), err = " << qon::Hex(result);
    // The items are kept without a snapshot: subscribers still get them if the old ids were known,
    // but unknown against unknown is no change.
    return content;
  }
  content.snapshot = std::move(ids);
  return content;
}

result_t ContentTracker::Fetch(const ContentKey& key, IContentService& source,
                               Content& content) const {
  if (m_kind == Kind::kArray) return source.GetContentArray(key.type, &key.locale, content.items);
  return source.GetContent(key.type, &key.locale, content.items.emplace_back(), &content.isDefault);
}

void ContentTracker::MarkStale(const std::string& contentId) {
  std::scoped_lock lock(m_lock);
  for (auto& [key, snapshot] : m_snapshots) {
    if (!snapshot || std::find(snapshot->begin(), snapshot->end(), contentId) == snapshot->end()) {
      continue;
    }
    snapshot.reset();
    // One id may stand in several lists, so a tracker of lists goes on after a hit.
    if (m_kind == Kind::kSingle) return;
  }
}

void ContentTracker::ClearSubscribers() {
  // The snapshots stay, and whoever subscribes to a known key later is measured against them.
  m_subscribers.Clear();
  QON_TRACE(ModuleTracer(), 700) << kTag << "Clear subscribers";
}

std::string ContentTracker::Text(const Snapshot& snapshot) const {
  std::string text;
  // Unknown gives an empty text for either kind, while an empty list gives "[]" and two ids give
  // "[a, b]".
  if (!snapshot) return text;
  for (const std::string& id : *snapshot) text += (text.empty() ? "" : ", ") + id;
  return m_kind == Kind::kArray ? '[' + text + ']' : text;
}

}  // namespace bl::ipm
