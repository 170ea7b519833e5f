#include "wud_platform/bl/logic_pipeline.h"

#include <deque>
#include <mutex>

#include "qon/exception.h"
#include "qon/system.h"
#include "qon/trace.h"
#include "qon/utf.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic_pipeline";
}  // namespace

qon::objptr_t<ILogicPipelineTask> LogicPipelineTask::Create(std::function<void()> action,
                                                            const std::u16string& name) {
  return qon::MakeObject<LogicPipelineTask>(std::move(action), name);
}

LogicPipelineTask::LogicPipelineTask(std::function<void()> action, const std::u16string& name)
    : m_action(std::move(action)), m_name(name) {}

qon::result_t LogicPipelineTask::Run() {
  try {
    m_action();
    return qon::sOk;
  } catch (...) {
    const std::string failure = "bl\tPipeline task [" + qon::ToUtf8(m_name) + "] failed: ";
    return qon::ManageException(ModuleTracer().Get(), failure.c_str());
  }
}

qon::result_t LogicPipelineTask::GetName(std::u16string& name) {
  name = m_name;
  return qon::sOk;
}

qon::objptr_t<ILogicPipeline> LogicPipeline::Create(qon::IServiceLocator* locator) {
  return qon::MakeObject<LogicPipeline>(locator);
}

struct LogicPipeline::Queue {
  std::mutex lock;  // keeps the tasks in the order of their calls
  std::deque<qon::objptr_t<ILogicPipelineTask>> tasks;

  bool IsEmpty() {
    std::scoped_lock guard(lock);
    return tasks.empty();
  }
  void RunNext() {
    qon::objptr_t<ILogicPipelineTask> task;
    {
      std::scoped_lock guard(lock);
      if (tasks.empty()) return;
      task = std::move(tasks.front());
      tasks.pop_front();
    }
    task->Run();
  }
};

LogicPipeline::LogicPipeline(qon::IServiceLocator* locator)
    : m_tracer(qon::GetInterface<qon::ITracer>(locator)),
      m_queue(std::make_shared<Queue>()),
      m_runNext(MakeTask([queue = m_queue] { queue->RunNext(); })) {
  qon::objptr_t<qon::IThreadPoolFactory> factory;
  qon::CheckResult(qon::GetInterface(locator, factory), kSource, 60);
  qon::CheckResult(factory->Create({.workers = 1}, nullptr, m_pool.Ref()), kSource, 61);
}

LogicPipeline::~LogicPipeline() { Stop(); }

qon::result_t LogicPipeline::Enqueue(ILogicPipelineTask* task) {
  if (!task) return qon::eInvalidArgument;
  std::u16string name;
  qon::CheckResult(task->GetName(name), kSource, 80);
  if (name.empty()) name = u"<empty>";
  std::scoped_lock lock(m_queue->lock);
  QON_TRACE(m_tracer, 700) << "Pipeline received new task. Task name - [" << name << "].";
  m_queue->tasks.emplace_back(task);
  const qon::result_t result = m_pool->Submit(m_runNext.Get(), 0);
  if (!qon::QON_SUCCEEDED(result)) m_queue->tasks.pop_back();
  return result;
}

qon::result_t LogicPipeline::Stop() {
  const qon::result_t result = m_pool->Stop();
  // The pool does not wait for a task of its own that stops it. What is queued behind that task
  // comes now: its caller may be about to end the component that the tasks work on.
  while (!m_queue->IsEmpty()) m_runNext->Run();
  return result;
}
qon::result_t LogicPipeline::GetPending() { return m_pool->GetPending(); }

}  // namespace bl
