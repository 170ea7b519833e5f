// Has the driver watch the access to files for as long as the product runs.
#pragma once

#include "platform/product/drivers.h"
#include "platform/product/process_monitor.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class VarnFileMonitorStarter final : public Logic<> {
 public:
  explicit VarnFileMonitorStarter(LogicEnvironment& environment);
  ~VarnFileMonitorStarter() override;

 private:
  void Start(bool);

  // What the monitor relies on is there as long as it runs.
  qon::objptr_t<product::IAntimalwareLogicHolder> m_logicHolder;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;
  qon::objptr_t<product::IFileMonitor> m_fileMonitor;
};

}  // namespace bl
