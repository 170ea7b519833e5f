// Lets the work that can wait begin: when the product has asked for it and the first stage of
// protection has started, whichever comes last.
#pragma once

#include <atomic>

#include "wud_platform/bl/interfaces/av_engine_startup.h"
#include "wud_platform/bl/interfaces/protection_stages.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class DelayedStart final : public Logic<IAvEngineStartupEvents, IProtectionStageEvents> {
 public:
  DelayedStart(LogicEnvironment& environment,
               const qon::objptr_t<IAvEngineStartupMonitor>& engineMonitor);
  result_t FinalConstruct() override;

  result_t OnAvEngineStarted() override;
  result_t OnStageComplete(std::uint32_t stage) override;

 private:
  void OnStartDelayedTasks();
  void TryStartDelayedTasks();

  const qon::objptr_t<IAvEngineStartupMonitor> m_engineMonitor;
  std::atomic<bool> m_isRequested{false};
  std::atomic<bool> m_isFirstStageComplete{false};
};

}  // namespace bl
