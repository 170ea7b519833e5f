/*
 * Puts each item into the queue of its kind and sends the whole queue once it is long enough, on
 * the thread that added the last item. Flush sends what is left and Discard drops it. Each queue
 * has its own lock and the counters are atomic, so different kinds do not wait for each other.
 */
#include "ui_statistics_store.h"

#include "qon/sync.h"
#include "qon/trace.h"

namespace bl {

void UiStatisticsStore::AddPageNavigation(PageNavigationItem item) {
  // Counted before Add, which may send at once and trace the counters; the page must also be read
  // before the item is moved away.
  ++m_counters.inputPageViews;
  if (item.page.find("Product_Notification") != item.page.npos) {
    ++m_counters.inputPageViewsOfNotifications;
  }
  Add(m_pageNavigations, std::move(item));
}

void UiStatisticsStore::AddClick(ClickItem item) { Add(m_clicks, std::move(item)); }
void UiStatisticsStore::AddAlert(AlertItem item) { Add(m_alerts, std::move(item)); }
void UiStatisticsStore::AddSettingsChange(SettingsChangeItem item) {
  Add(m_settingsChanges, std::move(item));
}

void UiStatisticsStore::AddNotification(NotificationItem item) {
  ++m_counters.inputNotifications;
  Add(m_notifications, std::move(item));
}

// The queues are emptied one after another, not as one snapshot: an item added to a queue already
// passed waits for the next time.
void UiStatisticsStore::Flush() {
  Flush(m_pageNavigations);
  Flush(m_clicks);
  Flush(m_alerts);
  Flush(m_settingsChanges);
  Flush(m_notifications);
}

// The input counters are not lowered, so they go on counting items that were dropped here.
void UiStatisticsStore::Discard() {
  const auto clear = [](auto& queue) { qon::TakeUnder(queue.lock, queue.items); };
  clear(m_pageNavigations);
  clear(m_clicks);
  clear(m_alerts);
  clear(m_settingsChanges);
  clear(m_notifications);
}

// The batch leaves the queue before it is sent, so that nobody waits for the host.
template <class Batch>
void UiStatisticsStore::Add(Queue<Batch>& queue, typename Batch::Item item) {
  std::vector<typename Batch::Item> batch;
  {
    std::scoped_lock lock(queue.lock);
    queue.items.push_back(std::move(item));
    // With 100, the first 99 items return here and the next takes all 100 along. If the amount is
    // lowered to 10 while 50 wait, the next item sends 51.
    if (queue.items.size() < m_cacheAmount) return;
    // The swap hands this reserved room to the queue, which then need not grow from nothing for
    // the next batch.
    batch.reserve(queue.items.size());
    std::swap(batch, queue.items);
  }
  Send<Batch>(std::move(batch));
}

template <class Batch>
void UiStatisticsStore::Flush(Queue<Batch>& queue) {
  auto batch = qon::TakeUnder(queue.lock, queue.items);
  if (!batch.empty()) Send<Batch>(std::move(batch));
}

template <class Batch>
void UiStatisticsStore::Send(std::vector<typename Batch::Item> items) {
  // Taken before the items are moved away.
  const auto count = static_cast<std::uint32_t>(items.size());
  // Statistics that are not wanted count as not sent as well. The items are gone either way, and
  // only a success raises an output counter.
  const bool isSent = qon::QON_SUCCEEDED(m_sender->SendUiStatisticsBatch<Batch>(std::move(items)));
  if constexpr (std::is_same_v<Batch, PageNavigationBatch>) {
    if (isSent) m_counters.outputPageViews += count;
    TraceCounters();
  } else if constexpr (std::is_same_v<Batch, NotificationBatch>) {
    if (isSent) m_counters.outputNotifications += count;
    TraceCounters();
  }
}

// Each counter is loaded on its own, so one line may mix values of slightly different moments
// while other threads add.
void UiStatisticsStore::TraceCounters() const {
  QON_TRACE(m_tracer, 700) << "UIStatCounters\t"
                           << "InputNotificationEventCounter: "
                           << m_counters.inputNotifications.load()
                           << "\tOutputNotificationEventCounter: "
                           << m_counters.outputNotifications.load()
                           << "\tInputPageViewCounter: " << m_counters.inputPageViews.load()
                           << "\tOutputPageViewCounter: " << m_counters.outputPageViews.load()
                           << "\tInputPageViewProductNotificationCounter: "
                           << m_counters.inputPageViewsOfNotifications.load();
}

}  // namespace bl
