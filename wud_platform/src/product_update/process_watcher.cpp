#include "wud_platform/src/product_update/process_watcher.h"

#include "platform/windows/last_error.h"
#include "qon/exception.h"

namespace bl::product_update {

qon::result_t ProcessWatcher::Watch(std::uint32_t processId) {
  if (!m_ends.Add(processId)) {
    const std::uint32_t error = windows::GetLastError();
    if (error != windows::ERROR_INVALID_PARAMETER) return qon::Win32ErrorToResult(error);
    m_onEnd(processId);
    return qon::sOk;
  }
  if (m_isWaiting.exchange(true)) return qon::sOk;
  const qon::result_t begun = qon::Guard(nullptr, [this] {
    if (!m_pipeline) m_pipeline = LogicPipeline::Create(m_locator);
    const auto await = [this] { AwaitEnds(); };
    return m_pipeline->Enqueue(LogicPipelineTask::Create(await, u"setup watcher").Get());
  });
  if (!qon::QON_SUCCEEDED(begun)) m_isWaiting = false;
  return begun;
}

void ProcessWatcher::AwaitEnds() {
  while (IsNeeded()) {
    const auto processId = m_ends.Wait();
    if (!processId) return;
    m_onEnd(*processId);
  }
}

// A program that comes while the wait ends either keeps it up or begins the next one.
bool ProcessWatcher::IsNeeded() {
  m_isWaiting = false;
  return !m_ends.IsEmpty() && !m_isWaiting.exchange(true);
}

}  // namespace bl::product_update
