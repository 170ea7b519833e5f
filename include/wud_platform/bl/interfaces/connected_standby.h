// Keeps the product quiet while the machine sleeps with its network connected.
#pragma once

#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"

namespace bl {

struct IConnectedStandby : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xB34B71FE;
  virtual qon::result_t SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {
    return qon::eNotImplemented;
  }
};

}  // namespace bl
