#include "wud_platform/bl/logic_pipeline.h"

#include "platform/testing/host.h"
#include "qon/exception.h"

namespace bl {
namespace {

using testing::AllOf;
using testing::HasSubstr;

TEST(LogicPipelineThreads, RunsTasksInTheirOrder) {
  fake::Host host;
  std::vector<int> order;
  const auto pipeline = LogicPipeline::Create(host.Locator());
  for (int i = 0; i < 100; ++i) {
    const auto append = [&order, i] {
      order.push_back(i);
      if (i == 50) throw std::runtime_error("a task that fails");
    };
    EXPECT_EQ(pipeline->Enqueue(LogicPipelineTask::Create(append, u"").Get()), qon::sOk);
  }
  pipeline->Stop();
  EXPECT_EQ(order.size(), 100u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
  EXPECT_EQ(pipeline->GetPending(), 0);
  EXPECT_LT(pipeline->Enqueue(LogicPipelineTask::Create([] {}, u"late").Get()), 0);
  EXPECT_THAT(host.tracer->Text(),
              AllOf(HasSubstr("700 Pipeline received new task. Task name - [<empty>]."),
                    HasSubstr("Task name - [late].")));
}

TEST(LogicPipeline, RefusesWhatItCannotWorkWith) {
  fake::Host host;
  const auto pipeline = LogicPipeline::Create(host.Locator());
  EXPECT_EQ(pipeline->Enqueue(nullptr), qon::eInvalidArgument);
  EXPECT_THROW(pipeline->Enqueue(qon::MakeObject<qon::Object<ILogicPipelineTask>>().Get()),
               qon::CheckResultFailedException);
  host.Remove<qon::IThreadPoolFactory>();
  EXPECT_THROW(LogicPipeline::Create(host.Locator()), qon::CheckResultFailedException);
}

}  // namespace
}  // namespace bl
