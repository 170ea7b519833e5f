/*
 * Keeps one value for each reported feature in a map, and one mutex guards it in all three calls,
 * so they may come from different threads. Report overwrites an earlier value. Query succeeds for
 * an unknown feature too: `enabled` tells it from one whose value is 0.
 */
#include "platform/testing/diagnostics_switches.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {
const HostService<DiagnosticsSwitches, qon::IDiagnosticsSwitches> kService;
}  // namespace

DiagnosticsSwitches::DiagnosticsSwitches() = default;
DiagnosticsSwitches::~DiagnosticsSwitches() = default;

result_t DiagnosticsSwitches::Report(std::uint32_t feature, std::uint32_t value) {
  std::scoped_lock lock(m_lock);
  m_values[feature] = value;
  return qon::sOk;
}

result_t DiagnosticsSwitches::Withdraw(std::uint32_t feature) {
  std::scoped_lock lock(m_lock);
  // A second Withdraw of the same feature finds nothing to erase and answers sFalse.
  return m_values.erase(feature) ? qon::sOk : qon::sFalse;
}

result_t DiagnosticsSwitches::Query(std::uint32_t feature, std::uint32_t& value, bool& enabled) {
  std::scoped_lock lock(m_lock);
  const auto found = m_values.find(feature);
  enabled = found != m_values.end();
  value = enabled ? found->second : 0;
  return qon::sOk;
}

}  // namespace fake
