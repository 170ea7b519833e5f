// A component that does its work in tasks, one after another, so that what it tells others reaches
// them in the order in which it came about.
#pragma once

#include <functional>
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
    return TryThreeTimes(
        [&] { return m_pipeline->Enqueue(LogicPipelineTask::Create(action, m_name).Get()); });
  }

  const std::u16string m_name;

 private:
  const qon::objptr_t<ILogicPipeline> m_pipeline;
};

}  // namespace bl
