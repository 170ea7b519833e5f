// Spares connections that the user pays for by what they carry.
#pragma once

#include <functional>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/interfaces/resource_saving_task_manager.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct ICostAwareNetworking : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xDDA4CFE9;
  virtual qon::result_t SetSuppressedTaskTypes(const std::vector<SuppressedTaskType>& types) {
    return qon::eNotImplemented;
  }
  virtual Connection SubscribePaidConnection(std::function<void(bool isPaid)> handler) {
    return {};
  }
};

}  // namespace bl
