// Restarts the product's service when the process has run out of addresses. Only one start in a
// thousand is watched: enough to learn of leaks in the field.
#pragma once

#include "wud_platform/bl/delayed_call.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class MemoryStatusWatchdog final : public Logic<> {
 public:
  explicit MemoryStatusWatchdog(LogicEnvironment& environment);

 private:
  bool IsStartWatched() const;
  void OnStartupDelayed();
  void OnStop();

  bool IsMemoryExhausted() const;
  void Check();
  void Confirm();
  void RestartService() const;

  DelayedCall m_check;
  DelayedCall m_confirmation;
};

}  // namespace bl
