// Restarts the service or the operating system when the product needs it.
#pragma once

#include <string>

#include "qon/object.h"

namespace bl {

struct IRebootManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x884ABD03;
  virtual qon::result_t SetServiceRestartTime(std::uint64_t time) { return qon::eNotImplemented; }
  virtual bool IsServiceRestartScheduled() { return false; }
  virtual qon::result_t SetOsRebootTime(std::uint64_t time) { return qon::eNotImplemented; }
  virtual qon::result_t RestartGui() { return qon::eNotImplemented; }
  // The value by which an installation asks for a restart.
  virtual qon::result_t SetRebootMarkName(const std::string& name) { return qon::eNotImplemented; }
  virtual bool IsOsRebootRequested() { return false; }
};

}  // namespace bl
