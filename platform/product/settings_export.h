// Turns the older framework's settings into a configuration of the running product.
#pragma once

#include <string>
#include <vector>

#include "platform/product/tasks.h"
#include "platform/qon/storage.h"

namespace tessel {
class TesselRegistry;
}

namespace product {

struct MonitoringTaskConfig {
  bool enabled = true;
  qon::anyptr_t settings;
};

// What is to be set of each task and service.
struct IProductConfig : qon::IObject {
  virtual result_t GetServiceList(std::vector<std::u16string>& names) {
    return qon::eNotImplemented;
  }
  virtual result_t GetServiceConfig(const std::u16string& name, qon::anyptr_t& settings) {
    return qon::eNotImplemented;
  }
  virtual result_t Reserved5() { return qon::eNotImplemented; }
  // An empty type stands for all.
  virtual result_t GetOnDemandTaskList(const std::u16string& taskType,
                                       std::vector<std::u16string>& names) {
    return qon::eNotImplemented;
  }
  virtual result_t GetOnDemandTaskConfig(const std::u16string& name, OnDemandTaskConfig& config) {
    return qon::eNotImplemented;
  }
  virtual result_t Reserved8() { return qon::eNotImplemented; }
  virtual result_t GetMonitoringTaskList(std::vector<std::u16string>& names) {
    return qon::eNotImplemented;
  }
  // What the configuration doesn't say stays as the caller has set it.
  virtual result_t GetMonitoringTaskConfig(const std::u16string& name,
                                           MonitoringTaskConfig& config) {
    return qon::eNotImplemented;
  }
};

struct ITesselSettingsExporter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xAA86C9C6;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  // `services` are the settings that already are the newer framework's; there may be none.
  virtual result_t Export(tessel::TesselRegistry& settings, qon::IStorage* services,
                          IProductConfig** configuration) {
    return qon::eNotImplemented;
  }
};

// Stores what the services of an older version have remembered.
struct IPersistentDataExporter : qon::IObject {
  static constexpr qon::InterfaceId iid = 0xBA759D21;
  virtual result_t Reserved3() { return qon::eNotImplemented; }
  virtual result_t Export(qon::IStorage* data) { return qon::eNotImplemented; }
};

}  // namespace product
