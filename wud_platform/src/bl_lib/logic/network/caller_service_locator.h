// All services, as a program outside of the host gets them: those that act with the rights of
// whoever asks know which program it is.
#pragma once

#include "platform/qon/service_locator.h"

namespace bl {

class CallerServiceLocator final : public qon::Object<qon::IServiceLocator> {
 public:
  CallerServiceLocator(qon::IServiceLocator* locator, std::uint32_t processId)
      : m_locator(locator), m_processId(processId) {}

  qon::result_t GetService(qon::InterfaceId id, qon::ClassId clsid, void** out) override;
  // What else the host's locator can do, it does itself.
  qon::result_t QueryInterface(qon::InterfaceId id, void** out) override;

 private:
  const qon::objptr_t<qon::IServiceLocator> m_locator;
  const std::uint32_t m_processId;
};

}  // namespace bl
