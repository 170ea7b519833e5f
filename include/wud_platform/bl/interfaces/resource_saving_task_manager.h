// Holds back tasks while the machine saves its resources.
#pragma once

#include <functional>
#include <string>

#include "qon/object.h"
#include "wud_platform/bl/signal.h"

namespace bl {

struct IResourceSavingTaskManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x90DC697D;
  virtual qon::result_t SetSuppressState(const std::string& taskType, std::uint32_t state) {
    return qon::eNotImplemented;
  }
  // A task for which a decider answers true is not held back.
  using ForceRun = std::function<bool(const std::string& taskType, const std::string& taskName)>;
  virtual Connection SubscribeForceRun(ForceRun decider) { return {}; }
  using Suppressed = std::function<void(const std::string& taskType, const std::string& taskName)>;
  virtual Connection SubscribeTaskSuppressed(Suppressed handler) { return {}; }
};

}  // namespace bl
