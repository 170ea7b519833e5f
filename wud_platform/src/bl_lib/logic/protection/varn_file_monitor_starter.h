// Has the driver watch the access to files for as long as the product runs. What could not be had
// at the product's start is asked for again when the guards run, and until it is there.
#pragma once

#include <mutex>

#include "platform/product/drivers.h"
#include "platform/product/process_monitor.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class VarnFileMonitorStarter final : public Logic<> {
 public:
  explicit VarnFileMonitorStarter(LogicEnvironment& environment);
  ~VarnFileMonitorStarter() override;

 private:
  void OnStartup(bool) { m_start.Take(); }
  void OnStartupDelayed() { m_start.Take(); }
  void Start();

  std::mutex m_startLock;  // guards the following, and is held during a start
  bool m_isRunning = false;
  // What the monitor relies on is there as long as it runs.
  qon::objptr_t<product::IAntimalwareLogicHolder> m_logicHolder;
  qon::objptr_t<product::IProcessMonitor> m_processMonitor;
  qon::objptr_t<product::IFileMonitor> m_fileMonitor;

  RetriedStep m_start = MakeRetriedStep([this] { return Start(), qon::sOk; });  // ends first
};

}  // namespace bl
