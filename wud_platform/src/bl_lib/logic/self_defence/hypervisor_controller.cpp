/*
 * Switches the hypervisor's HVM mode on while the settings allow it and at least one safe browser
 * exists, and off otherwise. Start finds the driver and the provider of browsers and subscribes to
 * its events; from then until Stop, m_hypervisor is set. Changed settings and browser events don't
 * set the mode themselves but take the step m_update, which works the mode out afresh from the
 * current state, so a late or repeated step does no harm.
 */
#include "hypervisor_controller.h"

#include "platform/tessel/records/product_settings.h"
#include "qon/system.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {
constexpr const char* kSource = "logic\\hypervisor_controller";
}  // namespace

const LogicConstructor kConstructor = Constructs<HypervisorController>(0x7ED8479C);

HypervisorController::HypervisorController(LogicEnvironment& environment)
    : Logic(environment, "HypervisorController") {
  // Without it nothing is connected: the component never starts and IsHypervisorAllowed keeps
  // answering false.
  if (!IsVarnAvailable()) return;
  AddConnection(
      Signals().OnPostOsUpgrade.Connect(GetTrackingPtr(), [this] { m_isOsUpgraded = true; }));
  Connect(Signals().OnStartupDelayed, &HypervisorController::Start);
  Connect(Signals().OnStop, &HypervisorController::Stop);
  Connect(Signals().OnSettingsApplied, &HypervisorController::OnSettingsApplied);
  Connect(Signals().OnSettingsChanged, &HypervisorController::OnSettingsChanged);
}

result_t HypervisorController::IsHypervisorAllowed(bool& allowed) {
  allowed = m_isAllowed;
  return qon::sOk;
}

void HypervisorController::Start() { RetryUntilDone(&HypervisorController::TryToStart); }

void HypervisorController::TryToStart() {
  const auto hypervisor = FindHypervisor();
  // Returns normally, as a machine without support is no failure to retry.
  if (!IsSupported(*hypervisor)) return;
  const auto browsers = qon::GetInterface<product::ISafeBrowsersProvider>(GetServiceLocator());
  {
    std::scoped_lock lock(m_modeLock);
    // Repeated starts end here. The stop must be checked under the lock too: a Stop that ran
    // during the lookups above found no hypervisor to turn off, and nobody would turn off one
    // stored after it.
    if (m_hypervisor || IsStopping()) return;
    m_hypervisor = hypervisor;
    m_browsers = browsers;
    // Browsers that appeared before the subscription was in place sent no event here, so the
    // callback has the list read again.
    SubscribeEvents<product::ISafeBrowsersEventsSource>(this, &m_browsersEvents,
                                                        [this] { m_update.Take(); });
  }
  m_update.Take();
}

// After an upgrade of the system its driver is missing until the next restart.
qon::objptr_t<product::IHypervisor> HypervisorController::FindHypervisor() const {
  qon::objptr_t<product::IHypervisor> hypervisor;
  const result_t found = qon::GetInterface(GetServiceLocator(), hypervisor);
  // Keeps a driver that is missing after an upgrade apart from any other failed lookup, which the
  // next check reports with its own result. TryToStart uses the pointer untested, so neither
  // failure may return.
  qon::Check(qon::QON_SUCCEEDED(found) || !m_isOsUpgraded, kSource, 0);
  qon::CheckResult(found, kSource, 0);
  return hypervisor;
}

bool HypervisorController::IsSupported(product::IHypervisor& hypervisor) const {
  std::uint32_t state = 0;
  const result_t result = hypervisor.SupportState(state);
  QON_TRACE(Tracer(), 700) << "HV::SupportState, rc = " << qon::Hex(result)
                           << ", state = " << state;
  qon::CheckResult(result, kSource, 0);
  return state == product::IHypervisor::kSupported;
}

void HypervisorController::Stop() {
  {
    std::scoped_lock lock(m_modeLock);
    // Nothing was subscribed either, since m_hypervisor is set before SubscribeEvents is called.
    if (!m_hypervisor) return;
    QON_TRACE(Tracer(), 700) << "OnGoingToStop. Turn Hvm off";
    m_browsers = nullptr;
    // Cleared under the lock, so that an update still to come finds no hypervisor and can't turn
    // the mode on again.
    std::exchange(m_hypervisor, nullptr)->SetHvmMode(product::IHypervisor::kHvmOff);
  }
  // The source of the events may wait for one that is being told, which needs the lock.
  UnsubscribeEvents(m_browsersEvents);
}

void HypervisorController::OnSettingsApplied(qon::RecordRef settings) {
  const auto* now = settings.As<tessel::cBLBaseSettings>();
  if (now) SetHypervisorAllowed(now->HypervisorAllowed != 0);
}

void HypervisorController::OnSettingsChanged(qon::RecordRef old, qon::RecordRef now) {
  const auto* before = old.As<tessel::cBLBaseSettings>();
  const auto* after = now.As<tessel::cBLBaseSettings>();
  // The negations compare the settings as yes or no: 1 and 2 count as equal. Records of another
  // type are ignored.
  if (!before || !after || !before->HypervisorAllowed == !after->HypervisorAllowed) return;
  SetHypervisorAllowed(after->HypervisorAllowed != 0);
}

void HypervisorController::SetHypervisorAllowed(bool allowed) {
  QON_TRACE(Tracer(), 700) << "Set hypervisor allowed = " << allowed;
  // Before the start the update does nothing, but the value stays and the start's own update uses
  // it.
  if (m_isAllowed.exchange(allowed) != allowed) m_update.Take();
}

result_t HypervisorController::OnSafeBrowserEvent(const product::SafeBrowserEvent&, std::uint32_t,
                                                  bool flag) {
  // The event is just a prompt. What counts is the list that GetHvmMode asks for, so a flagged
  // event can also switch the mode off.
  return flag ? m_update.Take() : qon::sOk;
}

result_t HypervisorController::Reserved5(const product::SafeBrowserEvent& event,
                                         std::uint32_t processId, bool flag) {
  return OnSafeBrowserEvent(event, processId, flag);
}

void HypervisorController::Update() {
  std::scoped_lock lock(m_modeLock);
  if (!m_hypervisor) return;
  const std::uint32_t mode = GetHvmMode();
  QON_TRACE(Tracer(), 700) << "Set HVM mode to " << mode;
  // A failure leaves by exception, so that m_update tries again later.
  qon::CheckResult(m_hypervisor->SetHvmMode(mode), kSource, 0);
}

// Called with m_modeLock held and m_hypervisor set. m_browsers is set and cleared together with it
// and needs no check of its own.
std::uint32_t HypervisorController::GetHvmMode() const {
  if (!m_isAllowed) return product::IHypervisor::kHvmOff;
  std::vector<std::uint32_t> browsers;
  qon::CheckResult(m_browsers->GetSafeBrowsers(browsers, 0), kSource, 0);
  QON_TRACE(Tracer(), 700) << "There are " << browsers.size() << " safe browsers";
  return browsers.empty() ? product::IHypervisor::kHvmOff : product::IHypervisor::kHvmOn;
}

}  // namespace bl
