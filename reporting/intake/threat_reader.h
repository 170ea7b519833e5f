// Reads what the anti-malware component tells of a threat. What cannot be read is traced and stays
// empty, unless a comment says otherwise.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/product/anti_malware.h"
#include "reporting/intake/report_road.h"
#include "reporting/model/records/antimalware.h"

namespace bl::reporting {

struct TerminatedProcess {
  std::optional<std::uint64_t> id;
  std::u16string imagePath;
};

class ThreatReader {
 public:
  ThreatReader(const ReportRoad& road, product::IThreatContext& context);

  // The task that has found the threat. Nothing, too, for what no task has found.
  std::optional<ReportTaskInfo> GetTaskInfo(bool isFoundNow = false) const;
  // Nothing, too, for a verdict that is not to be reported, unless `evenSilent`.
  std::optional<product::VerdictInfo> GetVerdict(bool evenSilent = false) const;

  // A property that has exactly this type.
  template <class T>
  std::optional<T> GetThreatProperty(std::uint32_t id) const;
  void GetVerdictRecordIds(DetectInfo& event) const;

  // The acting process. An optional one is known to the application control. Files that no process
  // uses have none, or 0.
  std::optional<std::uint64_t> GetProcessIdentity() const;
  std::uint64_t GetUniquePidOrPid() const;
  std::optional<TerminatedProcess> GetTerminatedProcessInfo() const;

  // The last one first.
  std::vector<product::ObjectInfo> CollectDetectedObjects() const;
  // The same as reports of the task's scanner have them; none for a task that is no scanner.
  std::vector<qon::anyptr_t> CollectScanObjectPayloads(const ReportTaskInfo& task) const;

 private:
  std::optional<std::uint64_t> GetUniquePid() const;
  std::uint64_t GetPid() const;

  const ReportRoad& m_road;
  product::IThreatContext& m_context;
  qon::objptr_t<IPropertyBag> m_properties;  // null when the threat has none
};

}  // namespace bl::reporting
