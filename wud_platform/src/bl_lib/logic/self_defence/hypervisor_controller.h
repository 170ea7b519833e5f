// Has browsers protected by the processor's virtualisation while the settings allow it and there is
// a protected browser. Without the driver, or where the processor can't do it, nothing happens.
#pragma once

#include <atomic>

#include "platform/product/drivers.h"
#include "platform/product/safe_browsers.h"
#include "wud_platform/bl/interfaces/hypervisor_controller.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class HypervisorController final
    : public Logic<IHypervisorController, product::ISafeBrowsersEvents> {
 public:
  explicit HypervisorController(LogicEnvironment& environment);

  result_t IsHypervisorAllowed(bool& allowed) override;

  result_t OnSafeBrowserEvent(const product::SafeBrowserEvent&, std::uint32_t, bool flag) override;
  result_t Reserved4() override { return qon::sOk; }
  result_t Reserved5(const product::SafeBrowserEvent&, std::uint32_t, bool flag) override;

 private:
  void Start();
  void TryToStart();
  void Stop();
  void OnSettingsApplied(qon::RecordRef settings);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);

  qon::objptr_t<product::IHypervisor> FindHypervisor() const;
  bool IsSupported(product::IHypervisor& hypervisor) const;
  void SetHypervisorAllowed(bool allowed);
  void Update();
  std::uint32_t GetHvmMode() const;

  std::atomic<bool> m_isOsUpgraded{false};
  std::atomic<bool> m_isAllowed{false};
  // Held while the mode is decided and set, so that the last decision holds. The other lock of the
  // component may be taken inside.
  std::recursive_mutex m_modeLock;
  qon::objptr_t<product::IHypervisor> m_hypervisor;  // from a successful start to the stop
  qon::objptr_t<product::ISafeBrowsersProvider> m_browsers;
  int m_browsersEvents = -1;
  RetriedStep m_update = MakeRetriedStep([this] { return Update(), qon::sOk; });  // ends first
};

}  // namespace bl
