/*
 * Answers the calls to the product's drivers without any driver. The file monitor, the hypervisor
 * and the certificates write the calls that order something into a shared log and answer with
 * values that a test can set or with success. Questions such as GetState leave no entry there. The
 * logic holder and the traffic interception are plain objects of their interfaces.
 */
#include "platform/testing/drivers.h"

#include "platform/testing/host_service.h"

namespace fake {
namespace {

using LogicHolder = qon::Object<product::IAntimalwareLogicHolder>;
using TrafficInterception = qon::Object<product::ITrafficInterception>;

const HostService<FileMonitor, product::IFileMonitor> kFileMonitor;
const HostService<Hypervisor, product::IHypervisor, product::ISafeBrowsersProvider> kHypervisor;
const HostService<Certificates, product::ICertificatesReinstaller> kCertificates;
const HostService<LogicHolder, product::IAntimalwareLogicHolder> kLogicHolder;
const HostService<TrafficInterception, product::ITrafficInterception> kTrafficInterception;

}  // namespace

FileMonitor::FileMonitor(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
FileMonitor::~FileMonitor() = default;

result_t FileMonitor::SetState(std::uint32_t state) {
  m_calls->Add("FileMonitor SetState", state);
  // The log has the call even if it is refused, but the state changes only on success: with
  // `result` set to an error, GetState goes on giving the former state.
  if (result == qon::sOk) m_state = state;
  return result;
}
result_t FileMonitor::GetState(std::uint32_t& state) { return state = m_state, qon::sOk; }

Hypervisor::Hypervisor(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
Hypervisor::~Hypervisor() = default;

result_t Hypervisor::SetHvmMode(std::uint32_t mode) {
  // The mode goes into the log and nowhere else, so SupportState answers the same afterwards.
  m_calls->Add("SetHvmMode", mode);
  return result;
}
result_t Hypervisor::SupportState(std::uint32_t& state) { return state = supportState, qon::sOk; }
result_t Hypervisor::GetSafeBrowsers(std::vector<std::uint32_t>& browsers, std::uint32_t) {
  // Replaces what the caller had in the list: a count of 3 gives three zeros.
  browsers.assign(browsersCount, 0);
  return qon::sOk;
}

Certificates::Certificates(std::shared_ptr<CallLog> calls) : m_calls(std::move(calls)) {}
Certificates::~Certificates() = default;

result_t Certificates::Reinstall() {
  m_calls->Add("ReinstallCertificates");
  return qon::sOk;
}

}  // namespace fake
