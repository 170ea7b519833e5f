// Runs the tasks of one component one after another, in the order in which they came, on a thread
// of their own:
//
//   m_pipeline = CreatePipeline();
//   …
//   m_pipeline->Enqueue(LogicPipelineTask::Create([…] { … }, u"BasesState").Get());
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/qon/service_locator.h"
#include "platform/qon/thread_pool.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"

namespace bl {

struct ILogicPipelineTask : qon::ITask {
  using Base = qon::ITask;
  static constexpr qon::InterfaceId iid = 0x5BEA1F55;
  virtual qon::result_t GetName(std::u16string& name) { return qon::eNotImplemented; }
};

class LogicPipelineTask final : public qon::Object<ILogicPipelineTask> {
 public:
  static qon::objptr_t<ILogicPipelineTask> Create(std::function<void()> action,
                                                  const std::u16string& name);

  LogicPipelineTask(std::function<void()> action, const std::u16string& name);
  // What the action throws is traced with the name, and becomes the result.
  qon::result_t Run() override;
  qon::result_t GetName(std::u16string& name) override;

 private:
  const std::function<void()> m_action;
  const std::u16string m_name;
};

struct ILogicPipeline : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xC3C73133;
  virtual qon::result_t Enqueue(ILogicPipelineTask* task) { return qon::eNotImplemented; }
  // Runs what is queued and refuses what comes later. All tasks have ended when it returns, except
  // the one that calls it.
  virtual qon::result_t Stop() { return qon::eNotImplemented; }
  // The number of tasks that wait or run.
  virtual qon::result_t GetPending() { return qon::eNotImplemented; }
};

class LogicPipeline final : public qon::Object<ILogicPipeline> {
 public:
  static qon::objptr_t<ILogicPipeline> Create(qon::IServiceLocator* locator);

  explicit LogicPipeline(qon::IServiceLocator* locator);
  ~LogicPipeline() override;

  qon::result_t Enqueue(ILogicPipelineTask* task) override;
  qon::result_t Stop() override;
  qon::result_t GetPending() override;

 private:
  // Lives on in the pool's thread when a task ends the pipeline.
  struct Queue;

  const qon::objptr_t<qon::ITracer> m_tracer;
  const std::shared_ptr<Queue> m_queue;
  const qon::objptr_t<qon::ITask> m_runNext;
  qon::objptr_t<qon::IFrameworkThreadPool> m_pool;
};

}  // namespace bl
