// What reports say of programs: their names and images, as other components of the product know
// them. Publishers ask concurrently.
#pragma once

#include <mutex>

#include "platform/product/application_info.h"
#include "platform/product/process_monitor.h"
#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "reporting/model/reports_db_model.h"

namespace bl::reporting {

class ApplicationFinder {
 public:
  ApplicationFinder(qon::IServiceLocator* locator, qon::ITracer* tracer)
      : m_locator(locator), m_tracer(tracer) {}

  // These throw for what nobody knows.
  ApplicationInfo OfProcess(std::uint64_t id);
  ApplicationInfo OfApplication(std::uint64_t id);
  // A path that belongs to no known program stands for itself.
  ApplicationInfo OfPath(const std::u16string& path);

 private:
  template <class I>
  qon::objptr_t<I> Get(qon::objptr_t<I>& kept);
  qon::objptr_t<product::IProcess> FindProcess(std::uint64_t id);
  std::u16string NameOf(product::IImage& image, const std::u16string& path) const;

  qon::IServiceLocator* const m_locator;
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::mutex m_lock;  // guards the members below
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;
  qon::objptr_t<product::IApplicationInfoProvider> m_applications;
};

}  // namespace bl::reporting
