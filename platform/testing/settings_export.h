// The host's exporters of older settings. They make the configuration that a test sets, or an empty
// one:
//
//   auto& exporter = host.Get<fake::SettingsExporter>();
//   exporter.configuration->monitoringTasks[u"HipsTask"] = {.enabled = false};
#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/product/settings_export.h"
#include "platform/testing/call_log.h"

namespace fake {

using qon::result_t;

// Answers the product's questions from public maps that a test fills. No lock guards them, so they
// should be complete before other threads read.
struct ProductConfig final : qon::Object<product::IProductConfig> {
  using Names = std::vector<std::u16string>;

  std::map<std::u16string, qon::anyptr_t> services;
  std::map<std::u16string, product::OnDemandTaskConfig> onDemandTasks;
  std::map<std::u16string, product::MonitoringTaskConfig> monitoringTasks;
  // What this task or service, or a list ("services", "on demand", "monitoring"), fails with.
  std::map<std::u16string, result_t> failures;

  result_t GetServiceList(Names& names) override { return List(u"services", services, names); }
  result_t GetOnDemandTaskList(const std::u16string&, Names& names) override {
    return List(u"on demand", onDemandTasks, names);
  }
  result_t GetMonitoringTaskList(Names& names) override {
    return List(u"monitoring", monitoringTasks, names);
  }
  result_t GetServiceConfig(const std::u16string& name, qon::anyptr_t& settings) override {
    return Get(services, name, settings);
  }
  result_t GetOnDemandTaskConfig(const std::u16string& name,
                                 product::OnDemandTaskConfig& config) override {
    return Get(onDemandTasks, name, config);
  }
  result_t GetMonitoringTaskConfig(const std::u16string& name,
                                   product::MonitoringTaskConfig& config) override {
    return Get(monitoringTasks, name, config);
  }

 private:
  // A name without an entry succeeds. Tasks, services and the three list labels share this one map
  // of names.
  result_t Failure(const std::u16string& name) const {
    const auto found = failures.find(name);
    return found == failures.end() ? qon::sOk : found->second;
  }
  // The names come in the map's order, that is sorted, whatever the order of insertion. They are
  // filled in even when a failure is returned.
  template <class Map>
  result_t List(const std::u16string& list, const Map& entries, Names& names) const {
    names.clear();
    for (const auto& entry : entries) names.push_back(entry.first);
    return Failure(list);
  }
  template <class Map>
  result_t Get(const Map& entries, const std::u16string& name,
               typename Map::mapped_type& out) const {
    const auto found = entries.find(name);
    // Checked before failures: a failure set for a name that has no entry is not seen, and the
    // caller gets eNotFound.
    if (found == entries.end()) return qon::eNotFound;
    // Written before the failure is looked up, so a failing call still delivers the entry.
    out = found->second;
    return Failure(name);
  }
};

// Joins two interfaces whose Export methods differ only in their parameters; one result serves
// both.
class SettingsExporter final
    : public qon::Object<product::ITesselSettingsExporter, product::IPersistentDataExporter> {
 public:
  explicit SettingsExporter(std::shared_ptr<CallLog> calls);
  ~SettingsExporter() override;

  // The pointer is fixed, but the object behind it may change. Each successful export hands out
  // this same object, so a later change by the test is seen by whoever already holds it.
  const qon::objptr_t<ProductConfig> configuration = qon::MakeObject<ProductConfig>();
  result_t result = qon::sOk;  // of both exports

  result_t Export(tessel::TesselRegistry& settings, qon::IStorage* services,
                  product::IProductConfig** out) override;
  result_t Export(qon::IStorage* data) override;

 private:
  const std::shared_ptr<CallLog> m_calls;
};

}  // namespace fake
