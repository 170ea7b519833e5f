#include "wud_platform/bl/logic_pipeline.h"

#include <latch>
#include <thread>

#include "platform/testing/clock.h"
#include "qon/exception.h"
#include "wud_platform/bl/host.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/logic_frequency_limiter.h"
#include "wud_platform/bl/pipelined_logic.h"
#include "wud_platform/src/bl_lib/testing/test_environment.h"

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

// Components that cannot be made anew would go without their tasks.
TEST(LogicPipeline, GetsItsThreadFromABusyHost) {
  struct Factory final : qon::Object<qon::IThreadPoolFactory> {
    qon::result_t Create(const qon::ThreadPoolOptions& options, const char* name,
                         qon::IFrameworkThreadPool** pool) override {
      return ++calls < 3 ? qon::eLocked : threads->Create(options, name, pool);
    }
    qon::objptr_t<qon::IThreadPoolFactory> threads;
    int calls = 0;
  };
  fake::Host host;
  const auto factory = qon::MakeObject<Factory>();
  factory->threads = qon::GetInterface<qon::IThreadPoolFactory>(host.Locator());
  host.Register<qon::IThreadPoolFactory>(factory);
  EXPECT_EQ(LogicPipeline::Create(MakePatientLocator(host.Locator()).Get())->GetPending(), 0);
}

class Worker final : public Logic<> {
 public:
  Worker(LogicEnvironment& environment, std::atomic<bool>& ended)
      : Logic(environment, "Worker"), pipeline(CreatePipeline()), m_ended(ended) {}
  ~Worker() override { m_ended = true; }
  using LogicBase::CreateLimiter;
  using LogicBase::GetTrackingPtr;
  using LogicBase::SubscribeEvents;
  const qon::objptr_t<ILogicPipeline> pipeline;

 private:
  std::atomic<bool>& m_ended;
};

TEST(LogicPipelineThreads, RunsWhatIsQueuedBeforeTheComponentEnds) {
  TestEnvironment host;
  std::atomic<bool> ended{false};
  std::atomic<int> runs{0};
  std::latch queued{1};
  auto worker = MakeLogic<Worker>(host.Environment(), ended);
  const auto pipeline = worker->pipeline;
  const auto enqueue = [&](std::function<void()> action) {
    pipeline->Enqueue(LogicPipelineTask::Create(std::move(action), u"").Get());
  };
  enqueue([&] {
    queued.wait();
    worker = nullptr;  // the last reference goes in a task of its own
    EXPECT_TRUE(ended);
  });
  for (int i = 0; i < 3; ++i) {
    enqueue([&] {
      EXPECT_FALSE(ended);
      ++runs;
    });
  }
  queued.count_down();
  host.WaitForTasks();
  EXPECT_EQ(runs, 3);
}

// A task may cause an event that its own component hears.
void ExpectNoEndUnderATask(
    const std::function<std::jthread(Worker& worker, std::function<void()> task)>& run) {
  TestEnvironment host;
  std::atomic<bool> ended{false};
  std::latch isHandling{1}, isLeaving{1};
  auto worker = MakeLogic<Worker>(host.Environment(), ended);
  const auto leave = [&] { return isLeaving.count_down(), qon::sOk; };
  worker->SubscribeEvents([] { return qon::sOk; }, leave, 0);
  const auto work = [&, tracked = worker->GetTrackingPtr()] {
    auto handler = tracked.lock();
    isHandling.count_down();
    isLeaving.wait();
    for (int i = 0; i < 1000; ++i) std::this_thread::yield();
    handler = nullptr;
    EXPECT_FALSE(ended);
  };
  std::jthread thread = run(*worker, work);
  isHandling.wait();
  worker = nullptr;
  thread = {};
  host.WaitForTasks();
  EXPECT_TRUE(ended);
}

TEST(LogicPipelineThreads, EndsNoComponentUnderATaskWhoseHandlerHoldsItLast) {
  ExpectNoEndUnderATask([](Worker& worker, std::function<void()> task) {
    worker.pipeline->Enqueue(LogicPipelineTask::Create(std::move(task), u"").Get());
    return std::jthread();
  });
  fake::StoppedClock clock;
  ExpectNoEndUnderATask([&clock](Worker& worker, std::function<void()> task) {
    const auto limiter = worker.CreateLimiter(
        [isFirst = true, task = std::move(task)]() mutable {
          // The first one comes at once, in this thread.
          if (!std::exchange(isFirst, false)) task();
        },
        1000, u"");
    limiter->Notify();
    limiter->Notify();
    return std::jthread([&clock] { clock.Advance(1000); });
  });
}

// As the product stops, the component that hears of the task may hold the one that tells it last.
TEST(LogicPipelineThreads, EndsNoComponentUnderATaskThatTellsItsLastHolder) {
  struct Teller final : PipelinedLogic<> {
    Teller(LogicEnvironment& environment, std::atomic<bool>& ended)
        : PipelinedLogic(environment, "Teller"), ended(ended) {}
    ~Teller() override { ended = true; }
    using PipelinedLogic::PostTask;
    std::atomic<bool>& ended;
  };
  TestEnvironment host;
  std::atomic<bool> ended{false};
  std::latch posted{1};
  auto holder = MakeLogic<Teller>(host.Environment(), ended);
  holder->PostTask([&] {
    posted.wait();
    holder = nullptr;
    EXPECT_FALSE(ended);
  });
  posted.count_down();
  host.WaitForTasks();
  EXPECT_TRUE(ended);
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
