// Holds back tasks while the machine saves its resources. There are several reasons to save them:
// modes, each known by its name. A mode says which tasks it holds back, by type or by name, and
// counts while it is enabled. What a mode stopped or refused runs again once no mode objects.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"
#include "wud_platform/bl/signal.h"

namespace tessel {
struct cProfileBase;
}

namespace bl {

namespace resource_saving_mode {
inline constexpr const char* kPowerSaving = "ModeId_PowerSavingMode";
inline constexpr const char* kSystemBusy = "ModeId_SystemBusyMode";
inline constexpr const char* kHibernation = "ModeId_HibernationOrShortlyAfter";
inline constexpr const char* kConnectedStandby = "ConnectedStandby";
inline constexpr const char* kCostAwareNetworking = "CostAwareNetworking";
}  // namespace resource_saving_mode

enum class TaskLaunch : std::uint32_t { kScheduled = 0, kManual = 1, kBoth = 2 };

struct SuppressedTaskType {
  std::string taskType;
  TaskLaunch launch;
  friend bool operator==(const SuppressedTaskType&, const SuppressedTaskType&) = default;
};

struct IResourceSavingTaskManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x90DC697D;
  // With state 1, tasks of the type are paused, not stopped.
  virtual qon::result_t SetSuppressState(const std::string& taskType, std::uint32_t state) {
    return qon::eNotImplemented;
  }
  // A task for which a decider answers true is not held back.
  using ForceRun = std::function<bool(const std::string& taskType, const std::string& taskName)>;
  virtual Connection SubscribeForceRun(ForceRun decider) { return {}; }
  using Suppressed = std::function<void(const std::string& taskType, const std::string& taskName)>;
  virtual Connection SubscribeTaskSuppressed(Suppressed handler) { return {}; }

  virtual qon::result_t EnableMode(const std::string& mode) { return qon::eNotImplemented; }
  virtual qon::result_t DisableMode(const std::string& mode) { return qon::eNotImplemented; }

  // A cancel reason is what a refused start answers. Each operation that takes one sets it for the
  // whole mode; one that is not negative refuses nothing.
  //
  // Scheduled starts of one task.
  virtual qon::result_t Suppress(const std::string& mode, const std::string& taskName,
                                 qon::result_t cancelReason) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t Unsuppress(const std::string& mode, const std::string& taskName) {
    return qon::eNotImplemented;
  }
  // Replaces both lists below.
  virtual qon::result_t SetModeTaskTypes(const std::string& mode,
                                         const std::vector<SuppressedTaskType>& types,
                                         qon::result_t cancelReason) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetScheduledTaskTypes(const std::string& mode,
                                              const std::vector<std::string>& types,
                                              qon::result_t cancelReason) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetScheduledTaskTypes(const std::string& mode,
                                              std::vector<std::string>& types) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t SetManualTaskTypes(const std::string& mode,
                                           const std::vector<std::string>& types,
                                           qon::result_t cancelReason) {
    return qon::eNotImplemented;
  }
  virtual qon::result_t GetManualTaskTypes(const std::string& mode,
                                           std::vector<std::string>& types) {
    return qon::eNotImplemented;
  }
  // The enabled modes that would refuse such a start.
  virtual qon::result_t GetSuppressingModes(const std::string& taskType,
                                            const std::string& taskName, bool isManual,
                                            std::set<std::string>& modes) {
    return qon::eNotImplemented;
  }

  // A run whose time came before the product had started. If its schedule makes up for missed runs,
  // it begins when the start is over.
  virtual qon::result_t KeepEarlyRun(const tessel::cProfileBase& task, qon::RecordRef schedule) {
    return qon::eNotImplemented;
  }
  // For whoever has put off a scheduled run. Started in any other way it would count as the user's,
  // and few modes would hold it back.
  virtual qon::result_t StartScheduled(const std::string& taskName) { return qon::eNotImplemented; }
};

}  // namespace bl
