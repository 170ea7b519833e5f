// Asynchronous work on the one thread pool of the module, which the "ThreadPool" component owns.
#pragma once

#include <functional>

#include "platform/qon/thread_pool.h"
#include "qon/object.h"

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

// A task that its caller waits for. It keeps its result, and hands out what it made when asked.
struct IWaitableTask : qon::ITask {
  // 0 when the task has run. A task that could not make its event answers why.
  virtual qon::result_t Wait(std::uint32_t milliseconds) = 0;
  virtual qon::result_t GetResult() = 0;
  virtual void HandOverOutput() = 0;
};
// For callers of the older framework: answers with its codes. After a time-out the task may still
// run, so it must not lean on the caller's memory.
qon::result_t RunAndWait(IWaitableTask* task, BlCore* core, std::uint32_t milliseconds);

}  // namespace bl
