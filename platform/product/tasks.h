// The product's protection tasks ("monitoring") behind the newer framework. The same profiles as in
// the older one's task manager.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "qon/object.h"
#include "qon/variant.h"

namespace product {

using qon::result_t;

struct IMonitoringTask : qon::IObject {
  virtual result_t AllowStart() { return qon::eNotImplemented; }
  virtual result_t DenyStart() { return qon::eNotImplemented; }
  virtual result_t IsStartAllowed(bool& allowed) { return qon::eNotImplemented; }
  virtual result_t Start(std::uint32_t value) { return qon::eNotImplemented; }
  virtual result_t Stop(std::uint32_t value) { return qon::eNotImplemented; }
  virtual result_t GetSettings(qon::anyptr_t& settings) { return qon::eNotImplemented; }
  virtual result_t SetSettings(const qon::anyptr_t& settings, std::int32_t level = -1) {
    return qon::eNotImplemented;
  }
  virtual result_t GetDefaultSettings(qon::anyptr_t& settings) { return qon::eNotImplemented; }
};

struct IMonitoringTaskManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xF01499A6;
  virtual result_t GetTask(const std::u16string& name, IMonitoringTask** task) {
    return qon::eNotImplemented;
  }
  virtual result_t GetTaskNames(std::vector<std::u16string>& names) { return qon::eNotImplemented; }
};

}  // namespace product
