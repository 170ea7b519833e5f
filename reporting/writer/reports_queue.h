// Decides which reports wait until they can be written, and which of them one transaction takes.
#pragma once

#include <deque>
#include <list>
#include <mutex>

#include "platform/qon/tracer.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {

class ReportsQueue {
 public:
  // What one transaction writes. A list for each event would take more memory, and more time.
  struct Batch {
    std::deque<DbOperation> jobs;
    std::vector<std::size_t> eventEnds;  // the number of jobs up to the end of each event
    std::size_t size = 0;                // of the rows, in bytes
  };

  explicit ReportsQueue(qon::ITracer* tracer) : m_tracer(tracer) {}

  // Any thread may add events until the queue is closed. While it is full, new ones are lost.
  // `jobs` is how many the event's transaction has by now.
  qon::result_t Add(std::vector<DbOperation> event, std::size_t& jobs);
  void Close();

  // For the writing thread. What it gets changes no more, and stays the first until it is dropped.
  const Batch* GetFirst();
  void DropFirst();
  std::size_t CountBatches();
  void Clear();

 private:
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::mutex m_lock;              // guards the members below
  std::list<Batch> m_batches{1};  // the last one takes new events
  bool m_isClosed = false;
};

}  // namespace bl::reporting
