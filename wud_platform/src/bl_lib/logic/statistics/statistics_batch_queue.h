// Holds packets of statistics until there are enough to hand them over, or until they are flushed.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "platform/qon/service_locator.h"
#include "qon/variant.h"

namespace bl {

struct IStatisticsBatchHandler {
  virtual ~IStatisticsBatchHandler() = default;
  // When it throws, the packets stay in the queue for the next time.
  virtual void HandleBatch(std::vector<qon::Blob>& packets) = 0;
};

// For the time before the owner knows its settings.
struct DiscardingBatchHandler final : IStatisticsBatchHandler {
  void HandleBatch(std::vector<qon::Blob>& packets) override;
};

// Sends each packet as a record of its own.
class IpmStatisticsSender final : public IStatisticsBatchHandler {
 public:
  explicit IpmStatisticsSender(qon::IServiceLocator* locator) : m_locator(locator) {}
  void HandleBatch(std::vector<qon::Blob>& packets) override;

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
};

class StatisticsBatchQueue {
 public:
  void Push(qon::Blob packet);
  void Flush();
  // Forgets what waits, and what is being handled now does not come back.
  void Discard();
  void SetHandler(std::shared_ptr<IStatisticsBatchHandler> handler);
  // Every packet is handed over at once from now on, with those that wait.
  void SetImmediateDelivery();

 private:
  void Deliver(std::unique_lock<std::mutex> lock);

  std::mutex m_lock;  // guards the members below; never held while packets are handled
  std::vector<qon::Blob> m_pending;
  std::uint32_t m_discardCount = 0;
  std::size_t m_batchSize = 100;
  std::shared_ptr<IStatisticsBatchHandler> m_handler = std::make_shared<DiscardingBatchHandler>();
};

}  // namespace bl
