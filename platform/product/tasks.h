// The product's tasks behind the newer framework: those of protection ("monitoring") and the
// others. The same profiles as in the older one's task manager.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "qon/object.h"
#include "qon/record.h"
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

struct RunStatistics {
  std::uint32_t value0 = 0;
  std::uint32_t value1 = 0;
  std::uint64_t duration = 0;  // in units of 100 nanoseconds
  std::uint64_t value16 = 0;
};
struct IOnDemandTask : qon::IObject {
  // What the task counts, into a record of the caller's type.
  virtual result_t GetStatistics(qon::RecordRef statistics) { return qon::eNotImplemented; }
  virtual result_t GetRunStatistics(RunStatistics& statistics) { return qon::eNotImplemented; }
};

// What is set of an on-demand task. Empty parts are none.
struct OnDemandTaskConfig {
  enum Options : std::uint32_t { kSettings = 1, kSchedule = 2, kAccount = 4 };

  qon::anyptr_t schedule;
  std::pair<std::u16string, std::u16string> account;  // the user and his password
  qon::anyptr_t settings;
  std::uint32_t options = 0;  // which parts are to be applied
};

struct IOnDemandTaskManager : qon::IObject {
  static constexpr qon::InterfaceId iid = 0x6E3B94EB;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Reserved4() { return qon::eNotImplemented; }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  virtual result_t Reserved6() { return qon::eNotImplemented; }
  virtual result_t GetTask(const std::u16string& name, IOnDemandTask** task) {
    return qon::eNotImplemented;
  }
  virtual result_t GetTaskConfig(const std::u16string& name, OnDemandTaskConfig& config) {
    return qon::eNotImplemented;
  }
  virtual result_t SetTaskConfig(const std::u16string& name, const OnDemandTaskConfig& config) {
    return qon::eNotImplemented;
  }
};

}  // namespace product
