// Tells those who watch content when it has changed, that is, when the ids of its items have. It
// looks when it is asked to, and compares with what it saw before.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "content_subscribers.h"

namespace bl::ipm {

class ContentTracker {
 public:
  enum class Kind { kSingle, kArray };

  // While `isThere` says no, the content is gone for good with the product, and nobody is told that
  // it was withdrawn. Nor is he while `isComplete` says no, as it may still come: he hears of it
  // afterwards.
  explicit ContentTracker(Kind kind, std::function<bool()> isThere = &Yes,
                          std::function<bool()> isComplete = &Yes)
      : m_kind(kind), m_isThere(std::move(isThere)), m_isComplete(std::move(isComplete)) {}
  ~ContentTracker();

  // Throws "already done" for a subscriber that watches this content already.
  qon::result_t Subscribe(const ContentKey& key, IContentUpdatesSubscriber* subscriber,
                          IContentService& source);
  // From all that it watches. "Not found" for a stranger.
  qon::result_t Unsubscribe(IContentUpdatesSubscriber* subscriber);
  // With `isOther` everybody hears of the content that there is, though its ids are the same.
  void CheckForUpdates(IContentService& source, bool isOther = false);
  // The next check tells of the item, though its id stays the same.
  void MarkStale(const std::string& contentId);
  void ClearSubscribers();

 private:
  // The ids of the items; nothing when they are not known, or not any more.
  using Snapshot = std::optional<std::vector<std::string>>;
  struct Content {
    std::vector<qon::anyptr_t> items;
    bool isDefault = false;
    Snapshot snapshot;
  };

  static bool Yes() { return true; }
  bool IsMissing(const Snapshot& snapshot) const;
  Content Look(const ContentKey& key, IContentService& source) const;
  qon::result_t Fetch(const ContentKey& key, IContentService& source, Content& content) const;
  void CheckKey(const ContentKey& key, const Snapshot& old, IContentService& source, bool isOther,
                OutsideCallsInProgress& calls);
  std::vector<ContentSubscriber> Store(const ContentKey& key, const Snapshot& old,
                                       const Snapshot& present);
  void Notify(const ContentSubscriber& subscriber, const Content& content,
              OutsideCallsInProgress& calls) const;
  std::string Text(const Snapshot& snapshot) const;

  const Kind m_kind;
  const std::function<bool()> m_isThere;
  const std::function<bool()> m_isComplete;
  // Held while components are told, so that each hears of one change after another. They may call
  // back in their own thread.
  std::recursive_mutex m_checking;
  // Guards the snapshots. The subscribers' own lock may be taken under it.
  std::mutex m_lock;
  std::map<ContentKey, Snapshot> m_snapshots;
  ContentSubscribers m_subscribers;
};

}  // namespace bl::ipm
