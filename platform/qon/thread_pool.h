// The host's thread pools, its timer and its environment variables.
#pragma once

#include <string>

#include "qon/object.h"

namespace qon {

struct ITask : IObject {
  static constexpr InterfaceId iid = 0xE8305A5D;
  virtual result_t Run() { return eNotImplemented; }
};

// A task as some callers of the timer know it.
struct ITimerCallback : ITask {
  using Base = ITask;
  static constexpr InterfaceId iid = 0xFF64AF8D;
};

// Services that are told to stop before they are released.
struct IStoppable : IObject {
  static constexpr InterfaceId iid = 0xFE614BF3;
  virtual result_t Stop() { return eNotImplemented; }
};

struct IFrameworkThreadPool : IObject {
  static constexpr InterfaceId iid = 0xE8305A5E;
  // Holds the task until it has run. Refused after Stop.
  virtual result_t Submit(ITask* task, std::uint32_t argument) { return eNotImplemented; }
  // Runs what is queued, waits for it and ends the workers. A task that stops its own pool is not
  // waited for.
  virtual result_t Stop() { return eNotImplemented; }
  // The number of tasks that wait or run.
  virtual result_t GetPending() { return eNotImplemented; }
};

struct ThreadPoolOptions {
  std::uint32_t minimum = 0;
  std::uint32_t workers = 1;
  std::uint32_t idleTime = 0xFFFFFFFF;
  std::uint32_t reserved[2] = {};
};

struct IThreadPoolFactory : IObject {
  static constexpr InterfaceId iid = 0xFE5341D4;
  virtual result_t Create(const ThreadPoolOptions& options, const char* name,
                          IFrameworkThreadPool** out) {
    return eNotImplemented;
  }
};

// Calls a task's Run when its time has come. A task may have one running time at once; starting it
// again replaces it.
struct ITimer : IObject {
  static constexpr InterfaceId iid = 0xCCD50778;
  virtual result_t RunOnce(ITask* task, std::uint32_t milliseconds) { return eNotImplemented; }
  virtual result_t Unused() { return eNotImplemented; }
  virtual result_t RunPeriodic(ITask* task, std::uint32_t milliseconds) { return eNotImplemented; }
  // Does not wait for a call that is running.
  virtual result_t Cancel(ITask* task) { return eNotImplemented; }
  // Waits for a running call, except from that call itself.
  virtual result_t Stop(ITask* task) { return eNotImplemented; }
};

// Expands "%ProductRoot%" and its like. Unknown names stay as written; names ignore case.
struct IEnvironment : IObject {
  static constexpr InterfaceId iid = 0x6DD4BCBB;
  virtual result_t Expand(const std::u16string& text, std::u16string& out) {
    return eNotImplemented;
  }
};

}  // namespace qon
