#include "am_background_activities.h"

#include "platform/product/scan_engine.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {

const LogicConstructor kConstructor =
    Constructs<AMBackgroundActivities>(0xFEBA8C5F, Inside<IAMBackgroundActivitiesControl>());

AMBackgroundActivities::AMBackgroundActivities(LogicEnvironment& environment)
    : Logic(environment, "AMBackgroundActivities") {}

result_t AMBackgroundActivities::IsAllowed(bool& allowed) {
  allowed = m_suspendCount == 0;
  return qon::sOk;
}

result_t AMBackgroundActivities::Suspend() {
  return Guard([this] {
    {
      std::scoped_lock lock(Lock());
      if (++m_suspendCount == 1) m_changes.Add(Change::kSuspended);
    }
    m_changes.DeliverAll([this](Change change) { Notify(change); });
  });
}

result_t AMBackgroundActivities::Resume() {
  return Guard([this] {
    {
      std::scoped_lock lock(Lock());
      if (m_suspendCount == 0) return;
      if (--m_suspendCount == 0) m_changes.Add(Change::kResumed);
    }
    m_changes.DeliverAll([this](Change change) { Notify(change); });
  });
}

void AMBackgroundActivities::Notify(Change change) {
  qon::objptr_t<product::IBackgroundActivitiesEvents> events;
  const result_t found = qon::GetInterface(GetServiceLocator(), events);
  if (!qon::QON_SUCCEEDED(found)) {
    QON_TRACE(Tracer(), 300) << "Failed to get IBackgroundActivitiesEvents" << qon::Hex(found);
    return;
  }
  change == Change::kSuspended ? events->OnBackgroundActivitiesSuspended()
                               : events->OnBackgroundActivitiesResumed();
}

}  // namespace bl
