// Keeps the interception of network traffic alive while the product runs.
#pragma once

#include "platform/product/drivers.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class TrafficInterception final : public Logic<> {
 public:
  explicit TrafficInterception(LogicEnvironment& environment);

 private:
  void OnStartupDelayed();
  void AcquireService();
  void ReleaseService();

  qon::objptr_t<product::ITrafficInterception> m_service;  // guarded by the component's lock
};

}  // namespace bl
