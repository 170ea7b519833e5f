#include "statistics_batch_queue.h"

#include <iterator>

#include "common/statistics_sending.h"
#include "message_statistics_records.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl {

void DiscardingBatchHandler::HandleBatch(std::vector<qon::Blob>&) {
  TraceFormatted(nullptr, 350, BL_TRACE_TAG "Discard IPM statistics (default handler)");
}

void IpmStatisticsSender::HandleBatch(std::vector<qon::Blob>& packets) {
  const std::u16string name = GetStatisticsName(Statistics::serid);
  if (!IsStatisticsSendNeeded(m_locator.Get(), name)) {
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "Discard IPM statistics");
    return;
  }
  TraceFormatted(nullptr, 500, BL_TRACE_TAG "Sending IPM statistics (%d items) ...",
                 static_cast<std::uint32_t>(packets.size()));
  for (const qon::Blob& packet : packets) {
    if (SendStatistics(m_locator.Get(), Statistics{packet}, name)) continue;
    TraceFormatted(nullptr, 300, BL_TRACE_TAG "Failed to send IPM statistics");
  }
  TraceFormatted(nullptr, 500, BL_TRACE_TAG "IPM statistics has been sent");
}

void StatisticsBatchQueue::Push(qon::Blob packet) {
  std::unique_lock lock(m_lock);
  m_pending.push_back(std::move(packet));
  if (m_pending.size() >= m_batchSize) Deliver(std::move(lock));
}

void StatisticsBatchQueue::Flush() {
  std::unique_lock lock(m_lock);
  if (!m_pending.empty()) Deliver(std::move(lock));
}

void StatisticsBatchQueue::Discard() {
  std::scoped_lock lock(m_lock);
  m_pending.clear();
  ++m_discardCount;
}

void StatisticsBatchQueue::Deliver(std::unique_lock<std::mutex> lock) {
  std::vector<qon::Blob> packets = std::exchange(m_pending, {});
  const std::shared_ptr<IStatisticsBatchHandler> handler = m_handler;
  const std::uint32_t discardCount = m_discardCount;
  lock.unlock();
  try {
    handler->HandleBatch(packets);
  } catch (...) {
    lock.lock();
    if (discardCount == m_discardCount) {
      m_pending.insert(m_pending.begin(), std::make_move_iterator(packets.begin()),
                       std::make_move_iterator(packets.end()));
    }
    throw;
  }
}

void StatisticsBatchQueue::SetHandler(std::shared_ptr<IStatisticsBatchHandler> handler) {
  std::scoped_lock lock(m_lock);
  std::swap(m_handler, handler);
}

void StatisticsBatchQueue::SetImmediateDelivery() {
  std::scoped_lock lock(m_lock);
  m_batchSize = 0;
}

}  // namespace bl
