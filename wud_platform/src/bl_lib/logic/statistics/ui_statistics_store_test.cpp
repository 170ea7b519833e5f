/*
 * Checks a store that gathers user interface events and sends them in batches. One test pins the
 * counters traced when the transport refuses a batch, the other that threads adding and flushing
 * at the same time neither lose nor repeat an event. Each builds its own Store, whose core
 * supplies the fake transport that refuses or keeps what was sent.
 */
#include "ui_statistics_store.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/testing/drive_root.h"
#include "platform/testing/machine.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "wud_platform/src/bl_lib/testing/test_core.h"

namespace bl {
namespace {

using ::testing::EndsWith;

struct Store {
  // This body runs after all members are built, so consent comes after the store exists but before
  // a test adds its first event.
  Store() { core.Get<fake::StatisticsSendPolicy>().GiveConsent(); }

  fake::DriveRoot drives;
  fake::Machine machine;
  TestCore core;
  UiStatisticsStore store{
      std::make_shared<StatisticsSender>(std::make_shared<ProductInfoProvider>(core.Environment())),
      core.tracer.Get()};
};

TEST(UiStatisticsStore, CountsWhatCameAndWhatWasSent) {
  Store product;
  product.store.SetCacheAmount(2);
  product.store.AddPageNavigation({"Product_Notification/News", {}});
  product.store.AddPageNavigation({"Main", {}});
  // Both page views must have left by now, as two fill the cache, so only the notification meets
  // the refusal: pages show 2 in and 2 out, notifications 1 in and 0 out.
  product.core.Get<fake::StatisticsTransport>().result = qon::eNotReady;
  product.store.SetCacheAmount(0);
  product.store.AddNotification({{"News"}, {}});
  EXPECT_THAT(product.core.tracer->Text(),
              EndsWith("700 UIStatCounters\tInputNotificationEventCounter: 1\t"
                       "OutputNotificationEventCounter: 0\tInputPageViewCounter: 2\t"
                       "OutputPageViewCounter: 2\tInputPageViewProductNotificationCounter: 1\n"));
  // What could not be sent is gone.
  product.core.tracer->Clear();
  product.store.Flush();
  EXPECT_EQ(product.core.tracer->Text(), "");
}

TEST(UiStatisticsStoreThreads, SendEachEventOnce) {
  constexpr int kThreads = 4, kEvents = 300;
  Store product;
  // Neither 300 nor 1200 is a multiple of 7 (1200 = 171 * 7 + 3), so full batches alone cannot
  // account for all clicks.
  product.store.SetCacheAmount(7);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < kThreads; ++thread) {
    threads.emplace_back([&] {
      for (int i = 0; i < kEvents; ++i) product.store.AddClick({"Scan", {}});
      // Whichever thread flushes last does so after every thread has added its clicks, so nothing
      // should remain after the joins.
      product.store.Flush();
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::size_t sent = 0;
  // Items are added up, not records, because the way clicks fall into batches depends on how the
  // threads interleave.
  for (const auto& record : product.core.Get<fake::StatisticsTransport>().Take()) {
    sent += record.As<ClickBatch>().items.size();
  }
  EXPECT_EQ(sent, kThreads * kEvents);
}

}  // namespace
}  // namespace bl
