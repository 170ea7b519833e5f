// The module's own locator, through which the host and its other components reach what the module's
// components show.
#pragma once

#include <mutex>

#include "platform/qon/service_locator.h"
#include "platform/qon/tracer.h"
#include "qon/object.h"
#include "wud_platform/bl/thread_pool.h"

namespace bl {

class BlCore;

// The shutdown interface has the id and the shape of IStoppable.
class BlServiceLocator final : public qon::Object<qon::IServiceLocator, IStoppable> {
 public:
  // Also registers the module's service for user interfaces with the host; throws when the host
  // refuses it.
  BlServiceLocator(qon::IServiceLocator* root, BlCore* core);
  ~BlServiceLocator() override;

  qon::result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override;
  // Nothing is answered afterwards.
  qon::result_t Stop() override;

 private:
  qon::result_t RegisterGuiService();
  qon::result_t FindService(qon::InterfaceId id, qon::ClassId clsid, void** out);
  void TraceOutcome(qon::InterfaceId id, qon::ClassId clsid, qon::result_t result);

  const qon::objptr_t<qon::IServiceLocator> m_root;
  const qon::objptr_t<qon::ITracer> m_tracer;
  std::mutex m_lock;
  BlCore* m_core;
};

}  // namespace bl
