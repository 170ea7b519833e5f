// What other components ask of, and tell to, the one that watches over protection.
#pragma once

#include <string>
#include <vector>

#include "qon/object.h"

namespace bl {

struct IInterceptorState : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBB1F040E;
  // 1 while the driver that intercepts the access to files is available, else 0.
  virtual qon::result_t IsInterceptorAvailable() { return qon::eNotImplemented; }
};

// Tasks that nobody needs to worry about when they do not run.
struct INotImportantTasks : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x56269E55;
  virtual bool IsNotImportantTask(const std::string& name) { return false; }
  virtual qon::result_t GetNotImportantTasks(std::vector<std::string>& names) {
    return qon::eNotImplemented;
  }
};
struct INotImportantTasksRegistrar : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6002A01C;
  virtual qon::result_t AddNotImportantTask(const std::string& name) {
    return qon::eNotImplemented;
  }
};

// A product may name the tasks whose troubles count. Other than 0 means that this one's do.
struct IProtectionTaskFilter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xA903B71A;
  virtual qon::result_t IsDisabledReported(const std::string& name) { return qon::sOk; }
  virtual qon::result_t IsNotRunningReported(const std::string& name) { return qon::sOk; }
};

}  // namespace bl
