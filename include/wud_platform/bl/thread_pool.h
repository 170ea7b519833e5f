// Asynchronous work on the one thread pool of the module, which the "ThreadPool" component owns.
#pragma once

#include <functional>

#include "platform/qon/thread_pool.h"
#include "qon/object.h"
#include "qon/sync.h"

namespace bl {

class BlCore;

struct IThreadPool : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x95065A9D;
  virtual qon::result_t RunAsync(qon::ITask* task, std::uint32_t argument) {
    return qon::eNotImplemented;
  }
};

using qon::IStoppable;

// A function as a task of the framework. What it throws is traced and becomes its result.
qon::objptr_t<qon::ITask> MakeTask(std::function<void()> action);

// Refused with "invalid state" once the pool has stopped; the action is dropped then.
qon::result_t RunAsync(IThreadPool* pool, std::function<void()> action);
qon::result_t RunAsync(BlCore* core, std::function<void()> action);
qon::result_t SubmitTask(BlCore* core, qon::ITask* task);

// A task that a caller of the older framework may wait for, with results of that framework. The
// caller may give up, so the task keeps copies of what it needs and makes.
class WaitableTask : public qon::Object<qon::ITask> {
 public:
  WaitableTask() : m_created(m_done.Create(false)) {}
  qon::result_t Run() final;
  // The result of the work, or why there is none.
  qon::result_t WaitForResult(std::uint32_t milliseconds);

 protected:
  virtual qon::result_t Work() = 0;
  // Gives the caller what a successful work has made.
  virtual void HandOverOutput() {}

 private:
  qon::Event m_done;
  const qon::result_t m_created;
  qon::result_t m_result = qon::eUnexpected;  // read once m_done is set
};

qon::result_t RunAndWait(WaitableTask* task, BlCore* core, std::uint32_t milliseconds);

}  // namespace bl
