// Spares connections that the user pays for by what they carry.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

enum class TaskLaunch : std::uint32_t { kScheduled = 0, kManual = 1, kBoth = 2 };

struct SuppressedTaskType {
  std::string taskType;
  TaskLaunch launch;
  friend bool operator==(const SuppressedTaskType&, const SuppressedTaskType&) = default;
};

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
