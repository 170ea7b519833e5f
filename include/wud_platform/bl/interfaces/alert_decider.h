// Decides whether the user sees an alert.
#pragma once

#include <vector>

#include "qon/object.h"
#include "qon/record.h"

namespace tessel {
struct cProfileBase;
}

namespace bl {

struct SuppressedTaskType;  // resource_saving_task_manager.h

enum class AlertDecision : std::uint32_t { kHide = 0, kShow = 1, kUndecided = 2 };

// The one alert of a task that stays undecided when the user is not to be asked.
inline constexpr qon::SerialId kUndecidedTaskAlert = 0x2581BFC1;

struct IAlertDecider : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x1F7E2FFA;
  virtual qon::result_t DecideTaskAlert(AlertDecision& decision, const tessel::cProfileBase& task,
                                        const qon::anyptr_t& alert) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t DecideAlert(AlertDecision& decision, std::uint32_t actionId,
                                    qon::RecordRef alert) {
    return qon::eNotImplemented;
  }
};

struct IActiveDisinfectionAlertDecider : IAlertDecider {
  static constexpr qon::InterfaceId iid = 0x55A0FCCA;
  // What must not run during an active disinfection.
  virtual void SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {}
  virtual bool IsFullScanAfterADNeeded() { return false; }
};

// Asks its deciders in the order of their registration, until one decides.
struct IShouldShowAlert : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x8E942F03;
  virtual qon::result_t RegisterDecider(qon::objptr_t<IAlertDecider> decider) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
