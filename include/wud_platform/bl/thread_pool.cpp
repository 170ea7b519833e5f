#include "wud_platform/bl/thread_pool.h"

#include <new>

#include "qon/exception.h"
#include "qon/tessel_result.h"
#include "wud_platform/bl/bl_core.h"
#include "wud_platform/bl/module_tracer.h"

namespace bl {
namespace {

constexpr const char* kSource = "logic\\thread_pool";

class FunctionTask final : public qon::Object<qon::ITask> {
 public:
  explicit FunctionTask(std::function<void()> action) : m_action(std::move(action)) {}

  qon::result_t Run() override {
    try {
      m_action();
      return qon::sOk;
    } catch (...) {
      return qon::ManageException(ModuleTracer().Get(), "Asynchronous task failed: ");
    }
  }

 private:
  const std::function<void()> m_action;
};

// Submits the action as a task; running out of memory is a result here, not an exception.
template <class Submit>
qon::result_t SubmitAction(std::function<void()> action, Submit submit) {
  qon::objptr_t<qon::ITask> task;
  try {
    task = MakeTask(std::move(action));
  } catch (const std::bad_alloc&) {
    return qon::eOutOfMemory;
  }
  return submit(task.Get());
}

// As qon::Guard, with results of the older framework.
template <class Body>
qon::result_t GuardForTessel(Body body) {
  try {
    return body();
  } catch (...) {
    return ts_qon::QonResultToTesselError(
        qon::ManageException(ModuleTracer().Get(), "Asynchronous task failed: "));
  }
}

}  // namespace

qon::objptr_t<qon::ITask> MakeTask(std::function<void()> action) {
  return qon::MakeObject<FunctionTask>(std::move(action));
}

qon::result_t RunAsync(IThreadPool* pool, std::function<void()> action) {
  if (!qon::TraceFailedCheck(ModuleTracer().Get(), kSource, 81, "!!threadPool", pool)) {
    return qon::eInvalidArgument;
  }
  return SubmitAction(std::move(action),
                      [pool](qon::ITask* task) { return pool->RunAsync(task, 0); });
}

qon::result_t RunAsync(BlCore* core, std::function<void()> action) {
  return SubmitAction(std::move(action),
                      [core](qon::ITask* task) { return SubmitTask(core, task); });
}

qon::result_t SubmitTask(BlCore* core, qon::ITask* task) {
  if (!qon::TraceFailedCheck(ModuleTracer().Get(), kSource, 63, "!!bl", core)) {
    return qon::eInvalidArgument;
  }
  const auto pool = core->QueryService<IThreadPool>();
  return pool ? pool->RunAsync(task, 0) : qon::eInvalidState;
}

qon::result_t WaitableTask::Run() {
  if (!qon::QON_SUCCEEDED(m_created)) return m_created;
  m_result = GuardForTessel([this] { return Work(); });
  return m_done.Set();
}

qon::result_t WaitableTask::WaitForResult(std::uint32_t milliseconds) {
  if (!qon::QON_SUCCEEDED(m_created)) return m_created;
  const qon::result_t waited = qon::WaitForHandle(m_done, milliseconds);
  // "False" says that the time is over; callers would take it for a success.
  if (waited != qon::sOk) return waited == qon::sFalse ? qon::eTimeout : waited;
  return GuardForTessel([this] {
    if (qon::QON_SUCCEEDED(m_result)) HandOverOutput();
    return m_result;
  });
}

qon::result_t RunAndWait(WaitableTask* task, BlCore* core, std::uint32_t milliseconds) {
  const qon::result_t submitted = SubmitTask(core, task);
  return qon::QON_SUCCEEDED(submitted) ? task->WaitForResult(milliseconds)
                                       : ts_qon::QonResultToTesselError(submitted);
}

}  // namespace bl
