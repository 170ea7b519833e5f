// Ends the process where the machine's memory does not hold what was written to it: such a machine
// sends dumps that no programmer can explain, and this one explains them. Now and then, once in a
// hundred years of work, it ends the process for nothing: the dumps of all machines together show
// whether crashes reach the maker.
#pragma once

#include "platform/qon/thread_pool.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

// Of the draws of one machine, which makes one an hour.
constexpr bool IsCrashDraw(std::uint32_t draw) { return draw % (24 * 365 * 100) == 0; }

class CrashOnceIn100Years final : public Logic<> {
 public:
  explicit CrashOnceIn100Years(LogicEnvironment& environment);
  ~CrashOnceIn100Years() override;

 private:
  void OnStartup(bool);
  void OnScheduledEvent(std::uint32_t id);
  void StartWatchdog();

  qon::objptr_t<qon::ITimer> m_timer;
  qon::objptr_t<qon::ITask> m_watchdog;
};

}  // namespace bl
