// Collects what the user sees and does, and sends it in batches: when enough of a kind has come
// together, and when it is flushed. What cannot be sent then is dropped.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/qon/tracer.h"
#include "statistics_sender.h"

namespace bl {

class UiStatisticsStore {
 public:
  // The tracer is that of the store's owner.
  UiStatisticsStore(std::shared_ptr<const StatisticsSender> sender, qon::ITracer* tracer)
      : m_sender(std::move(sender)), m_tracer(tracer) {}

  void AddPageNavigation(PageNavigationItem item);
  void AddClick(ClickItem item);
  void AddAlert(AlertItem item);
  void AddSettingsChange(SettingsChangeItem item);
  void AddNotification(NotificationItem item);

  void Flush();
  // Forgets what is not sent yet.
  void Discard();
  // How many items make a batch; with 0 and 1 each is sent at once.
  void SetCacheAmount(std::uint32_t amount) { m_cacheAmount = amount; }

 private:
  template <class Batch>
  struct Queue {
    std::mutex lock;
    std::vector<typename Batch::Item> items;
  };
  struct Counters {
    std::atomic<std::uint32_t> inputNotifications{0}, outputNotifications{0};
    std::atomic<std::uint32_t> inputPageViews{0}, outputPageViews{0};
    std::atomic<std::uint32_t> inputPageViewsOfNotifications{0};
  };

  template <class Batch>
  void Add(Queue<Batch>& queue, typename Batch::Item item);
  template <class Batch>
  void Flush(Queue<Batch>& queue);
  template <class Batch>
  void Send(std::vector<typename Batch::Item> items);
  void TraceCounters() const;

  const std::shared_ptr<const StatisticsSender> m_sender;
  qon::ITracer* const m_tracer;
  std::atomic<std::uint32_t> m_cacheAmount{100};
  Counters m_counters;

  Queue<PageNavigationBatch> m_pageNavigations;
  Queue<ClickBatch> m_clicks;
  Queue<AlertBatch> m_alerts;
  Queue<SettingsChangeBatch> m_settingsChanges;
  Queue<NotificationBatch> m_notifications;
};

}  // namespace bl
