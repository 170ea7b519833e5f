// Keeps little of the product in physical memory: after the start, after scans and updates, and
// whenever it has grown, the process gives its pages back. Those of the helper program, which must
// answer at once, are fetched again.
#pragma once

#include <atomic>
#include <optional>

#include "platform/tessel/records/requests.h"
#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class MemoryManagementLogic final : public Logic<> {
 public:
  explicit MemoryManagementLogic(LogicEnvironment& environment);

 private:
  void OnStartupDelayed();
  void OnStop();
  void OnTaskStateChanged(const tessel::cProfileBase& profile);
  void OnPowerEvent(const tessel::cPowerEvent& event);
  void StartTimer(DelayedCall& timer, std::uint32_t milliseconds);

  void TrimCarefully();
  void TrimWhenGrown();
  void TrimUnlessAfterBoot();
  void TrimActivePages();
  void FlushAndSetLimit();

  bool IsShortlyAfterBoot() const;
  std::optional<std::uint64_t> GetWorkingSet() const;

  std::u16string GetHelperPath() const;
  void ReadHelper();
  void FetchHelper();

  std::atomic<std::uint64_t> m_workingSetLimit{0};  // bytes
  DelayedCall m_afterResume;
  DelayedCall m_afterStart;
  DelayedCall m_afterUpdate;
  DelayedCall m_growthCheck;
};

}  // namespace bl
