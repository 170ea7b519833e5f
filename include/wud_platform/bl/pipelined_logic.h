// A component that does its work in tasks, one after another, so that what it tells others reaches
// them in the order in which it came about.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "qon/utf.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_pipeline.h"

namespace bl {

template <class... Interfaces>
class PipelinedLogic : public Logic<Interfaces...> {
 protected:
  PipelinedLogic(LogicEnvironment& environment, const char* name)
      : Logic<Interfaces...>(environment, name),
        m_name(qon::FromUtf8(name)),
        m_pipeline(this->CreatePipeline()) {}

  // Does nothing while the product stops. The component outlives its tasks.
  template <class Action>
  result_t PostTask(const Action& action) {
    const auto product = this->GetStateProvider();
    if (product && product->IsStopping()) return qon::sOk;
    return TryThreeTimes([&] {
      // As the product stops, whoever hears of the task may hold the component last.
      this->AddRefInternal();
      const std::shared_ptr<logic_impl::LogicBase> alive(
          this, [](auto* component) { component->ReleaseInternal(); });
      const auto task = LogicPipelineTask::Create([action, alive] { action(); }, m_name);
      return m_pipeline->Enqueue(task.Get());
    });
  }

  const std::u16string m_name;

 private:
  const qon::objptr_t<ILogicPipeline> m_pipeline;
};

}  // namespace bl
