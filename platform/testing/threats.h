// The anti-malware component. Its threats are those that a test reports:
//
//   auto& threats = host.Get<fake::Threats>();
//   threats.SetStatistics({.untreated = 1, .untreatedMalware = 1});
//   threats.Set({{.id = 7, .objectPath = u"C:\\virus.exe"}});
//   host.Get<fake::ThreatsEvents>().Fire(&product::IThreatsEvents::OnThreatsChanged, changes);
//
// What the module makes it do stands in the log; it changes no threat.
#pragma once

#include <atomic>
#include <map>
#include <mutex>

#include "platform/product/threats.h"
#include "platform/testing/call_log.h"
#include "platform/testing/event_source.h"

namespace fake {

using qon::result_t;

class Threats final : public qon::Object<product::IThreatStatistics, product::IThreatsInfoProvider,
                                         product::IThreatsManager, product::IThreatsOperations,
                                         product::IThreatsManagementSettings> {
 public:
  using Ids = std::vector<std::uint64_t>;

  explicit Threats(std::shared_ptr<CallLog> calls);
  ~Threats() override;

  // What it answers to all that concerns its statistics and its store, until it is sOk again.
  void Refuse(result_t result) { m_result = result; }

  void SetStatistics(const product::ThreatStatistics& statistics);
  void SetTaskStatistics(std::uint32_t taskId, const TaskStatistics& statistics);
  // All untreated threats; a description is made of each, unless a test gives another one.
  void Set(std::vector<product::ThreatInfo> threats);
  void Describe(product::ThreatDescription description);

  result_t GetInfo(std::uint32_t reserved, product::ThreatStatistics& statistics) override;

  result_t GetThreatsByFilter(product::ThreatFilter filter, Ids& ids) override;
  result_t GetThreatsByIDs(const Ids& ids, std::vector<product::ThreatInfo>& threats) override;
  result_t GetTaskThreatStatistics(std::uint32_t taskId, std::uint32_t reserved,
                                   TaskStatistics& statistics) override;
  result_t GetThreatDescription(std::uint64_t id, product::ThreatDescription& description) override;

  result_t CleanUpQuarantine() override { return Log("CleanUpQuarantine"); }
  result_t DiscardThreats(const Ids& ids) override { return Log("DiscardThreats", ids); }
  result_t ExcludeThreat(std::uint64_t id) override { return Log("ExcludeThreat", id); }
  result_t AddExclusionRule(const product::ExclusionRule& rule) override {
    return Log("AddExclusionRule", rule.objectMask, rule.threatMask, rule.tasks);
  }
  result_t SynchronizeThreatsWithQB() override { return Log("SynchronizeThreatsWithQB"); }
  // The log holds the values of the context behind the threats.
  result_t ProcessThreatsWithContextAsync(const Ids& ids, bl::IPropertyBag* context) override;

  result_t SetSettings(const product::ThreatStorageSettings& settings) override;
  result_t GetSettings(product::ThreatStorageSettings& settings) override;

 private:
  template <class... Arguments>
  result_t Log(const char* call, const Arguments&... arguments) {
    m_calls->Add(call, arguments...);
    return m_result;
  }

  const std::shared_ptr<CallLog> m_calls;
  std::atomic<result_t> m_result{qon::sOk};
  std::mutex m_lock;
  product::ThreatStatistics m_statistics;
  std::map<std::uint32_t, TaskStatistics> m_taskStatistics;
  std::vector<product::ThreatInfo> m_threats;
  std::map<std::uint64_t, product::ThreatDescription> m_descriptions;
  product::ThreatStorageSettings m_settings;
};

using ThreatsEvents = EventSource<product::IThreatsEventsSource, product::IThreatsEvents>;

}  // namespace fake
