#include "statistics_batch_queue.h"

#include <gmock/gmock.h>

#include <functional>

#include "platform/testing/host.h"
#include "platform/testing/statistics_send_policy.h"
#include "platform/testing/statistics_transport.h"
#include "platform/testing/tessel.h"

namespace bl {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

struct Handler final : IStatisticsBatchHandler {
  std::vector<std::vector<qon::Blob>> batches;
  std::function<void()> onBatch = [] {};
  void HandleBatch(std::vector<qon::Blob>& packets) override {
    onBatch();
    batches.push_back(packets);
  }
};

class StatisticsBatchQueueTest : public ::testing::Test {
 protected:
  fake::Host host;
  fake::Tessel tessel{host.Locator()};
  StatisticsBatchQueue queue;
  const std::shared_ptr<Handler> handler = std::make_shared<Handler>();
};

TEST_F(StatisticsBatchQueueTest, DropsWhatComesBeforeTheSettingsAreKnown) {
  for (int i = 0; i < 99; ++i) queue.Push({1});
  EXPECT_THAT(host.tracer->Text(), IsEmpty());
  queue.Push({1});
  EXPECT_EQ(host.tracer->Text(), "350 bl\tDiscard IPM statistics (default handler)\n");

  queue.Push({2});
  queue.SetImmediateDelivery();
  queue.SetHandler(handler);
  queue.Push({3});
  queue.Flush();
  EXPECT_THAT(handler->batches, ElementsAre(ElementsAre(qon::Blob{2}, qon::Blob{3})));
}

TEST_F(StatisticsBatchQueueTest, KeepsPacketsThatCouldNotBeHandled) {
  queue.SetImmediateDelivery();
  queue.SetHandler(handler);
  handler->onBatch = [this, isFirst = true]() mutable {
    if (!std::exchange(isFirst, false)) return;
    queue.SetHandler(std::make_shared<DiscardingBatchHandler>());  // the old one is still at work
    queue.Push({2});
    queue.SetHandler(handler);
    throw std::bad_alloc();
  };
  EXPECT_THROW(queue.Push({1}), std::bad_alloc);
  queue.Flush();
  EXPECT_THAT(handler->batches, ElementsAre(ElementsAre(qon::Blob{1})));
}

TEST_F(StatisticsBatchQueueTest, ForgetsAlsoWhatIsBeingHandled) {
  queue.SetHandler(handler);
  queue.Push({1});
  handler->onBatch = [this] {
    queue.Push({2});
    queue.Discard();
    throw std::bad_alloc();
  };
  EXPECT_THROW(queue.Flush(), std::bad_alloc);
  queue.Flush();
  EXPECT_THAT(handler->batches, IsEmpty());
}

TEST_F(StatisticsBatchQueueTest, SendsEachPacketWhateverBecomesOfTheOthers) {
  auto& transport = host.Get<fake::StatisticsTransport>();
  IpmStatisticsSender sender(host.Locator());
  std::vector<qon::Blob> packets = {{1}, {2}};
  sender.HandleBatch(packets);
  EXPECT_EQ(host.tracer->Text(), "300 bl\tDiscard IPM statistics\n");

  host.Get<fake::StatisticsSendPolicy>().GiveConsent();
  sender.HandleBatch(packets);
  EXPECT_EQ(transport.Take().size(), 2u);
  EXPECT_THAT(host.tracer->Text(), Not(HasSubstr("Failed")));
  transport.result = qon::eNotReady;
  host.tracer->Clear();
  sender.HandleBatch(packets);
  EXPECT_EQ(host.tracer->Text(),
            "500 bl\tSending IPM statistics (2 items) ...\n"
            "300 bl\tFailed to send IPM statistics\n"
            "300 bl\tFailed to send IPM statistics\n"
            "500 bl\tIPM statistics has been sent\n");
}

}  // namespace
}  // namespace bl
