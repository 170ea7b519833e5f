#include "thread_pool_logic.h"

#include "qon/sync.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\thread_pool";

// Each of those who are called outside the process has one at most, and only while he is called.
constexpr std::uint32_t kOutsideWorkers = 4096, kIdleTime = 60'000;
constexpr std::chrono::seconds kLongestOutsideCallAtStop{5};
}  // namespace

const LogicConstructor kConstructor =
    Constructs<ThreadPool>(0x792B8838, Inside<IThreadPool, IStoppable>());

ThreadPool::ThreadPool(LogicEnvironment& environment) : Logic(environment, "ThreadPool") {
  qon::objptr_t<qon::IThreadPoolFactory> factory;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), factory), kSource, 19);
  qon::CheckResult(factory->Create({.workers = 32}, nullptr, m_pool.Ref()), kSource, 20);
  qon::objptr_t<qon::IFrameworkThreadPool> outside;
  qon::CheckResult(
      factory->Create({.workers = kOutsideWorkers, .idleTime = kIdleTime}, nullptr, outside.Ref()),
      kSource, 20);
  m_outsideWorkers.emplace(std::move(outside));
}

// The stop of the product may have ended early: no task may outlive the core.
ThreadPool::~ThreadPool() { Stop(); }

result_t ThreadPool::RunAsync(qon::ITask* task, std::uint32_t argument) {
  const auto pool = qon::CopyUnder(Lock(), m_pool);
  return pool ? pool->Submit(task, argument) : qon::eInvalidState;
}

result_t ThreadPool::Stop() {
  auto pool = qon::TakeUnder(Lock(), m_pool);
  // Outside the lock: the tasks that it waits for may submit others.
  if (!pool) return qon::sOk;
  pool->Stop();
  // Last: the module's own work may still have something to tell.
  m_outsideWorkers->Stop(kLongestOutsideCallAtStop);
  return qon::sOk;
}

}  // namespace bl
