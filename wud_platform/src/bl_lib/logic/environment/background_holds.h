// Holds on background activities of others. Those count who holds them back, so each hold suspends
// and resumes its activity once, however often it is entered and left.
#pragma once

#include <mutex>

#include "platform/qon/service_locator.h"
#include "wud_platform/bl/interfaces/background_activities.h"
#include "wud_platform/bl/interfaces/nyq_info.h"

namespace bl {

// On what the anti-malware component does.
class ExecutionHold {
 public:
  explicit ExecutionHold(qon::objptr_t<IAMBackgroundActivitiesControl> control)
      : m_control(std::move(control)) {}

  void Enter();
  void Leave();

 private:
  const qon::objptr_t<IAMBackgroundActivitiesControl> m_control;
  std::mutex m_lock;  // held while the control is called: it must hear of both in their order
  bool m_isHeld = false;
};

// On the client of the cloud network, which is told when it may go on.
class NyqExecutionModeHolder {
 public:
  NyqExecutionModeHolder(qon::IServiceLocator* locator,
                         qon::objptr_t<INyqBackgroundActivityControl> control);

  void Enter();
  void Leave();

 private:
  void Notify() const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<INyqBackgroundActivityControl> m_control;
  std::mutex m_lock;  // held while the control is called, too
  bool m_isHeld = false;
};

}  // namespace bl
