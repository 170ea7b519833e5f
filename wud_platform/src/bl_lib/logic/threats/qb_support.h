// Keeps the store of quarantined objects and backup copies in step with the product: with its list
// of threats after an installation, with its settings, and clean.
#pragma once

#include "platform/product/threats.h"
#include "platform/tessel/records/product_settings.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class QbSupport final : public Logic<> {
 public:
  explicit QbSupport(LogicEnvironment& environment);

 private:
  void OnStartupDone(bool isFirstStart);
  void OnPostInstall(PostInstallReason reason);
  void OnDelayedStartup();
  void OnScheduleFired(std::uint32_t id);
  void OnSettingsChanged(qon::RecordRef old, qon::RecordRef now);

  result_t CleanUpQuarantine();
  result_t SynchronizeThreatsWithQB();
  result_t UpdateStorageSettings();
  result_t GetThreatsOperations(std::uint32_t line,
                                qon::objptr_t<product::IThreatsOperations>& operations);
  result_t Checked(std::uint32_t line, const char* expression, result_t result) const;
};

}  // namespace bl
