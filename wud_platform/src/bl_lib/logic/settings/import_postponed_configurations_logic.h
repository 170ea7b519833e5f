// Installs the configurations that were put aside while the product was being installed. Each is a
// folder in "PostponedAddConfiguration", and goes when it is installed or refused for good; others
// are tried again at the product's next start. They act with the service's rights: one that a user
// may have made or changed is left alone. They belong on top of the settings of an older version,
// and wait for these.
#pragma once

#include <atomic>
#include <vector>

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/postponed_configurations_import.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class ImportPostponedConfigurationsLogic final
    : public PipelinedLogic<EventsSubscriptionImpl<IPostponedConfigurationsEventsSubscription>,
                            IPostponedConfigurationsImport> {
 public:
  ImportPostponedConfigurationsLogic(LogicEnvironment& environment,
                                     const qon::objptr_t<IPersistentStorage>& storage);

  result_t StartImport() override;

 private:
  void OnStartupDelayed();
  void Import();
  result_t ImportAll();
  result_t ImportOnce(const std::u16string& path);
  void TraceForeign(const std::u16string& path) const;
  std::vector<std::u16string> FindConfigurations(const std::u16string& folder) const;
  bool IsConfiguration(const std::u16string& path) const;
  // Whether the folder has served its purpose.
  bool ImportConfiguration(const std::u16string& path) const;
  result_t Remove(const std::u16string& path, const std::string& installed) const;

  const qon::objptr_t<IPersistentStorage> m_storage;
  std::atomic<bool> m_isStarted{false};
};

}  // namespace bl
