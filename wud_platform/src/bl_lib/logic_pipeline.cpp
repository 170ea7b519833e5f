#include "wud_platform/bl/logic_pipeline.h"

#include "qon/exception.h"
#include "qon/trace.h"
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
    : m_task(MakeTask(std::move(action))), m_name(name) {}

qon::result_t LogicPipelineTask::GetName(std::u16string& name) {
  name = m_name;
  return qon::sOk;
}

qon::objptr_t<ILogicPipeline> LogicPipeline::Create(qon::IServiceLocator* locator) {
  return qon::MakeObject<LogicPipeline>(locator);
}

LogicPipeline::LogicPipeline(qon::IServiceLocator* locator)
    : m_tracer(qon::GetInterface<qon::ITracer>(locator)) {
  qon::objptr_t<qon::IThreadPoolFactory> factory;
  qon::CheckResult(locator->GetService(qon::IThreadPoolFactory::iid, 0, factory.RefVoid()), kSource,
                   60);
  qon::CheckResult(factory->Create({.workers = 1}, nullptr, m_pool.Ref()), kSource, 61);
}

LogicPipeline::~LogicPipeline() { m_pool->Stop(); }

qon::result_t LogicPipeline::Enqueue(ILogicPipelineTask* task) {
  if (!task) return qon::eInvalidArgument;
  std::u16string name;
  qon::CheckResult(task->GetName(name), kSource, 80);
  if (name.empty()) name = u"<empty>";
  std::scoped_lock lock(m_lock);
  QON_TRACE(m_tracer, 700) << "Pipeline received new task. Task name - [" << name << "].";
  return m_pool->Submit(task, 0);
}

qon::result_t LogicPipeline::Stop() { return m_pool->Stop(); }
qon::result_t LogicPipeline::GetPending() { return m_pool->GetPending(); }

}  // namespace bl
