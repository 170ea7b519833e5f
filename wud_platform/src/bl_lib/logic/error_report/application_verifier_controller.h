// Decides at each start whether the system checks the product's memory on this machine. That is
// slow: the maker chooses a share of the machines and a time, and a fresh installation is left
// alone.
#pragma once

#include "wud_platform/bl/interfaces/reboot_counters.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

struct AppVerifierParams;

class ApplicationVerifierController final : public Logic<> {
 public:
  ApplicationVerifierController(LogicEnvironment& environment,
                                qon::objptr_t<IRebootCounters> rebootCounters);

 private:
  void UpdateApplicationVerifier(bool);
  bool IsWanted(const AppVerifierParams& params) const;
  // The same at every start.
  std::uint32_t GetMachineSpecificPercent() const;

  const qon::objptr_t<IRebootCounters> m_rebootCounters;
};

}  // namespace bl
