// Keeps the user's choice whether the anti-malware engine scans safely, and tells it to the engine
// whenever that has loaded its databases. Where nobody has chosen, a few installations go without.
#pragma once

#include <atomic>

#include "platform/product/bases.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/safe_scan.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class SafeScanLogic final : public Logic<ISafeScanLogic, product::IBasesLoadEvents> {
 public:
  SafeScanLogic(LogicEnvironment& environment, const qon::objptr_t<IPersistentStorage>& storage);
  result_t FinalConstruct() override;

  result_t IsSafeScanEnabled() override;
  result_t SetSafeScanState(SafeScanState state) override;

  result_t OnBasesLoaded(const product::BasesInfo& info, std::uint32_t reason) override;
  result_t OnBasesRejected() override;

 private:
  result_t CatchUp();
  result_t ApplyKeptState();
  result_t ApplySafeScanMode(SafeScanState state);
  bool IsOn(SafeScanState state) const;
  bool IsEngineLoaded(std::uint32_t line) const;

  const StoredValue<std::uint32_t> m_state;
  std::atomic<bool> m_isOnByDefault{true};
  std::atomic<bool> m_isAvEngineLoaded{false};
};

}  // namespace bl
