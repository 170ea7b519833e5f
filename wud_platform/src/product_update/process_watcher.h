// Tells of the ends of programs. One thread waits for all of them, while there are any.
#pragma once

#include <atomic>
#include <functional>

#include "platform/windows/child_process.h"
#include "wud_platform/bl/logic_pipeline.h"

namespace bl::product_update {

class ProcessWatcher {
 public:
  using OnEnd = std::function<void(std::uint32_t processId)>;

  ProcessWatcher(qon::IServiceLocator* locator, OnEnd onEnd)
      : m_locator(locator), m_onEnd(std::move(onEnd)) {}
  // Waits for a call of the function.
  ~ProcessWatcher() { Stop(); }
  ProcessWatcher(const ProcessWatcher&) = delete;

  // Tells of each program once, however often it is given, and of one that has ended already at
  // once. To be called by one thread at a time.
  qon::result_t Watch(std::uint32_t processId);
  // For good.
  void Stop() { m_ends.Cancel(); }

 private:
  bool IsNeeded();
  void AwaitEnds();

  qon::IServiceLocator* const m_locator;
  const OnEnd m_onEnd;
  windows::ProcessEndQueue m_ends;
  std::atomic<bool> m_isWaiting{false};
  qon::objptr_t<ILogicPipeline> m_pipeline;  // made for the first program; ends first
};

}  // namespace bl::product_update
