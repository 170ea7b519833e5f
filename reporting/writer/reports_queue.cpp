/*
 * Gathers the database jobs of events into batches, one for each transaction, between the threads
 * that publish and the one that writes. Add fills the last batch and appends another when that is
 * full. GetFirst makes sure that the first batch is not the last, so the writing thread can read
 * it without the lock until DropFirst; appending to a list doesn't move it.
 */
#include "reporting/writer/reports_queue.h"

#include "qon/trace.h"

namespace bl::reporting {

namespace {

constexpr std::size_t kMostBatches = 20;

bool IsFull(const ReportsQueue::Batch& batch) {
  constexpr std::size_t kMostEvents = 10'000;    // which take some 50 ms
  constexpr std::size_t kLargestSize = 8 << 20;  // anybody may make texts long
  return batch.eventEnds.size() >= kMostEvents || batch.size >= kLargestSize;
}

}  // namespace

qon::result_t ReportsQueue::Add(std::vector<DbOperation> event, std::size_t& jobs) {
  std::unique_lock lock(m_lock);
  if (m_isClosed) return qon::eCancelled;
  if (IsFull(m_batches.back())) {
    if (m_batches.size() >= kMostBatches) return qon::eInsufficientResources;
    m_batches.emplace_back();
  }
  Batch& batch = m_batches.back();
  for (const DbOperation& job : event) batch.size += job.Size();
  std::move(event.begin(), event.end(), std::back_inserter(batch.jobs));
  // Events of 2, 0 and 3 jobs give the ends 2, 2 and 5. The one without jobs counts too and keeps
  // GetFirst from calling the batch empty.
  batch.eventEnds.push_back(batch.jobs.size());
  jobs = batch.jobs.size();
  // True for the event that fills the last batch allowed. It is still taken, so the warning comes
  // once and not with each event refused afterwards.
  const bool isLast = IsFull(batch) && m_batches.size() >= kMostBatches;
  lock.unlock();
  if (isLast) QON_TRACE(m_tracer, 300) << "Too many reports are queued, new ones are lost";
  return qon::sOk;
}

void ReportsQueue::Close() {
  std::scoped_lock lock(m_lock);
  m_isClosed = true;
}

const ReportsQueue::Batch* ReportsQueue::GetFirst() {
  std::scoped_lock lock(m_lock);
  if (m_batches.front().eventEnds.empty()) return nullptr;
  if (m_batches.size() == 1) m_batches.emplace_back();
  return &m_batches.front();
}

void ReportsQueue::DropFirst() {
  std::list<Batch> done;  // publishers don't wait for its end
  std::scoped_lock lock(m_lock);
  done.splice(done.begin(), m_batches, m_batches.begin());
}

std::size_t ReportsQueue::CountBatches() {
  std::scoped_lock lock(m_lock);
  return m_batches.size();
}

void ReportsQueue::Clear() {
  // One empty batch, because Add and GetFirst rely on there being one. Declared before the lock,
  // it frees the old batches after the unlock.
  std::list<Batch> none(1);
  std::scoped_lock lock(m_lock);
  m_batches.swap(none);
}

}  // namespace bl::reporting
