// The switches of the host for finding faults in the field.
#pragma once

#include <map>
#include <mutex>

#include "platform/qon/service_hooks.h"

namespace fake {

using qon::result_t;

class DiagnosticsSwitches final : public qon::Object<qon::IDiagnosticsSwitches> {
 public:
  DiagnosticsSwitches();
  ~DiagnosticsSwitches() override;

  result_t Report(std::uint32_t feature, std::uint32_t value) override;
  result_t Withdraw(std::uint32_t feature) override;
  result_t Query(std::uint32_t feature, std::uint32_t& value, bool& enabled) override;

 private:
  std::mutex m_lock;
  std::map<std::uint32_t, std::uint32_t> m_values;
};

}  // namespace fake
