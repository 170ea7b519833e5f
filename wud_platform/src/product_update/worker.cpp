#include "wud_platform/src/product_update/worker.h"

#include "qon/exception.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl::product_update {

Worker::Worker(qon::IServiceLocator* locator, const char* name) {
  const auto factory = qon::GetInterface<qon::IThreadPoolFactory>(locator);
  qon::CheckResult(factory->Create({}, name, m_thread.Ref()), "worker", 1);
}
Worker::~Worker() { Stop(); }

qon::result_t Worker::Submit(std::function<void()> job) const {
  return m_thread->Submit(MakeTask(std::move(job)).Get(), 0);
}
void Worker::Stop() const { m_thread->Stop(); }

}  // namespace bl::product_update
