// Who watches which content. A component hears of it until it is disconnected; any other subscriber
// is held until it unsubscribes.
#pragma once

#include <mutex>
#include <set>
#include <vector>

#include "wud_platform/bl/interfaces/content_service.h"
#include "wud_platform/bl/listener.h"

namespace bl::ipm {

struct ContentKey {
  qon::SerialId type = 0;
  ContentLocale locale;
  friend auto operator<=>(const ContentKey&, const ContentKey&) = default;
};

using ContentSubscriber = Listener<IContentUpdatesSubscriber>;

class ContentSubscribers {
 public:
  // "Already done" for content that it watches already.
  qon::result_t Add(const ContentSubscriber& subscriber, const ContentKey& key);
  // "Not found" for a stranger.
  qon::result_t Remove(const IContentUpdatesSubscriber* sink);
  void Clear();

  bool IsEmpty() const;
  std::vector<ContentSubscriber> All() const;
  // In the order of their first subscriptions.
  std::vector<ContentSubscriber> Of(const ContentKey& key) const;

 private:
  struct Entry {
    ContentSubscriber subscriber;
    std::set<ContentKey> keys;
  };

  std::vector<Entry>::iterator Find(const IContentUpdatesSubscriber* sink);

  mutable std::mutex m_lock;
  std::vector<Entry> m_entries;
};

}  // namespace bl::ipm
