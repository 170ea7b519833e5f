// What the user gave a custom scan to look at. The settings of a running scan say it, and the
// reports of an earlier one. What cannot be found out makes the list shorter or simpler.
#pragma once

#include <mutex>
#include <vector>

#include "platform/product/format_recognizer.h"
#include "platform/tessel/records/profile.h"
#include "platform/tessel/records/task_settings.h"
#include "wud_platform/bl/interfaces/reports_writer.h"
#include "wud_platform/bl/interfaces/scan_task_custom_objects.h"

namespace bl {

class CustomScanObjects {
 public:
  using Objects = std::vector<CustomScanObject>;

  // All must live as long.
  CustomScanObjects(qon::IServiceLocator* locator, qon::ITracer* tracer,
                    qon::objptr_t<reporting::IReportsWriter> reports)
      : m_locator(locator), m_tracer(tracer), m_reports(std::move(reports)) {}

  // Looks into files to tell archives from others.
  Objects GetCustomScanObjectsFromProfile(const tessel::cProfileBase& task);
  Objects GetCustomScanObjectsFromReports(const tessel::cProfileBase& task) const;

 private:
  std::optional<CustomScanObjectType> MapType(const tessel::cScanObject& object);
  qon::result_t IsPackedFile(const std::u16string& path, bool& isPacked);
  qon::objptr_t<product::IIoRecognizer> GetRecognizer();

  qon::IServiceLocator* const m_locator;
  qon::ITracer* const m_tracer;
  const qon::objptr_t<reporting::IReportsWriter> m_reports;
  std::mutex m_lock;  // guards the next
  qon::objptr_t<product::IIoRecognizer> m_recognizer;
};

}  // namespace bl
