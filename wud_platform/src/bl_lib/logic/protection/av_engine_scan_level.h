// Has the anti-malware engine start with the light part of its databases, and use all of them once
// the product's start is done. An engine that is late or busy gets its level afterwards.
#pragma once

#include <mutex>

#include "platform/product/scan_engine.h"
#include "wud_platform/bl/interfaces/av_engine_startup.h"
#include "wud_platform/bl/interfaces/scan_level.h"
#include "wud_platform/bl/interfaces/update_history.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class AVEngineScanLevel final
    : public Logic<IAVEngineScanLevel, IAVEngineUpdateLevel, IAVEngineScanLevelControl,
                   product::IScanLevelEvents, IAvEngineStartupEvents> {
 public:
  AVEngineScanLevel(LogicEnvironment& environment, qon::objptr_t<IUpdateHistory> updateHistory);

  result_t SetScanLevel(std::uint32_t level, bool lock, bool wait) override;
  result_t GetScanLevel(std::uint32_t& level) override;
  result_t IsFullUpdateLevel(bool& full) override;
  result_t OnFullScanLevelActivated() override;
  result_t OnAvEngineStarted() override;

 private:
  void OnStartupDelayed();
  result_t SwitchLateEngine();
  result_t SwitchScanLevel(bool wait);
  result_t TellEngine(bool wait) const;

  const qon::objptr_t<IUpdateHistory> m_updateHistory;
  std::mutex m_switchLock;  // held during a switch, so that the engine has the level set last
  std::atomic<std::uint32_t> m_level{1};
  bool m_isLocked;  // guarded by the lock above
  RetriedStep m_lateSwitch = MakeRetriedStep([this] { return SwitchLateEngine(); });  // ends first
};

}  // namespace bl
