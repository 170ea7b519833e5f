// What the scanners tell of single objects: at most one report each. Clean ones are counted, and
// have a report of their own only if the user wants to see what is not critical, too.
#pragma once

#include <atomic>

#include "platform/tessel/records/detections.h"
#include "reporting/intake/clean_objects.h"
#include "reporting/model/records/antimalware.h"

namespace bl::reporting {

// By the number that the scanners use.
ODSObjectTypeEnum ToOdsObjectType(std::uint32_t type);

class ScanObjectReports {
 public:
  ScanObjectReports(const ReportRoad& road, CleanObjects& cleanObjects)
      : m_road(road), m_cleanObjects(cleanObjects) {}

  void ReportNonCritical(bool on) { m_reportsNonCritical = on; }
  void OnOdsDetectObject(qon::RecordRef message);
  void OnOasDetectObject(qon::RecordRef message);

 private:
  const tessel::cDetectObjectInfo* TakeUp(qon::RecordRef message, std::u16string_view taskType,
                                          const char* scanner);
  // Whether the object's own report is left out.
  bool CountOkObject(const tessel::cDetectObjectInfo& object);
  void DispatchDetectObject(const tessel::cDetectObjectInfo& object, const qon::anyptr_t& scanned);
  void ReportClean(const tessel::cDetectObjectInfo& object, const qon::anyptr_t& scanned);
  void ReportSkipped(const tessel::cDetectObjectInfo& object, const qon::anyptr_t& scanned);
  void ReportScanFailed(const tessel::cDetectObjectInfo& object, const qon::anyptr_t& scanned);

  const ReportRoad& m_road;
  CleanObjects& m_cleanObjects;
  std::atomic<bool> m_reportsNonCritical{false};
};

}  // namespace bl::reporting
