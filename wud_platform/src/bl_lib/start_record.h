// Decides which kind of start this is: the first since the installation, one after a restart of the
// machine, or an ordinary one.
#pragma once

#include <cstdint>

#include "platform/qon/tracer.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/logic_accessories.h"

namespace bl {

class StartRecord : private LogicAccessories {
 public:
  StartRecord(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);

  // Finds out, and counts a restart of the machine.
  void Begin(IRebootCounters& reboots, qon::ITracer* tracer);
  StartKind GetKind() const { return m_kind; }
  // The first start since the installation may be one, too.
  bool IsAfterReboot() const { return m_isAfterReboot; }

  // The machine was restarted, or the product installed, and no start has been complete since.
  bool IsFirst() const { return m_isFirst.Get(); }
  void SetComplete() { m_isFirst.Set(false); }

  // Somebody has set the clock.
  void OnClockSet();

 private:
  const StoredValue<std::uint64_t> m_time;
  const StoredValue<bool> m_isFirst;
  std::uint64_t m_tick = 0;
  StartKind m_kind = StartKind::kOrdinary;
  bool m_isAfterReboot = false;
};

}  // namespace bl
