/*
 * Keeps one entry for each subscriber, found by its address, with the set of keys it watches. The
 * public methods take m_lock themselves, and All and Of answer with copies, so that a caller can
 * tell subscribers without holding the lock. Those that are gone are swept out by Add, so the
 * copies may still contain some.
 */
#include "content_subscribers.h"

#include <algorithm>

namespace bl::ipm {

qon::result_t ContentSubscribers::Add(const ContentSubscriber& subscriber, const ContentKey& key) {
  std::scoped_lock lock(m_lock);
  // First, as a new subscriber may stand where one that is gone has stood.
  std::erase_if(m_entries, [](const Entry& entry) { return entry.subscriber.IsGone(); });
  const auto known = Find(subscriber.Address());
  if (known == m_entries.end()) {
    m_entries.push_back({subscriber, {key}});
    return qon::sOk;
  }
  // A further key joins the entry where it stands, which keeps the order of the first
  // subscriptions.
  return known->keys.insert(key).second ? qon::sOk : qon::eAlreadyDone;
}

qon::result_t ContentSubscribers::Remove(const IContentUpdatesSubscriber* sink) {
  std::vector<Entry> ended;  // let go outside the lock
  std::scoped_lock lock(m_lock);
  const auto found = Find(sink);
  if (found == m_entries.end()) return qon::eNotFound;
  ended.push_back(std::move(*found));
  ended.back().subscriber.Forget();
  m_entries.erase(found);
  return qon::sOk;
}

// Expects m_lock to be held; the answer is good only until the entries change.
std::vector<ContentSubscribers::Entry>::iterator ContentSubscribers::Find(
    const IContentUpdatesSubscriber* sink) {
  return std::find_if(m_entries.begin(), m_entries.end(),
                      [sink](const Entry& entry) { return entry.subscriber.Address() == sink; });
}

void ContentSubscribers::Clear() {
  // Outlives the lock, so a subscriber that calls back here while it is let go does not find
  // m_lock taken.
  std::vector<Entry> ended;
  std::scoped_lock lock(m_lock);
  ended.swap(m_entries);
}

bool ContentSubscribers::IsEmpty() const {
  std::scoped_lock lock(m_lock);
  return m_entries.empty();
}

std::vector<ContentSubscriber> ContentSubscribers::All() const {
  std::scoped_lock lock(m_lock);
  std::vector<ContentSubscriber> all;
  for (const Entry& entry : m_entries) all.push_back(entry.subscriber);
  return all;
}

std::vector<ContentSubscriber> ContentSubscribers::Of(const ContentKey& key) const {
  std::scoped_lock lock(m_lock);
  std::vector<ContentSubscriber> found;
  for (const Entry& entry : m_entries) {
    if (entry.keys.contains(key)) found.push_back(entry.subscriber);
  }
  return found;
}

}  // namespace bl::ipm
