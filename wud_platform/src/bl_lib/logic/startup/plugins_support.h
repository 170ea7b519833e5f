// Installs the product's plug-ins for browsers when they are asked for, and remembers which ones
// are there.
#pragma once

#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/interfaces/plugins_support.h"
#include "wud_platform/bl/pipelined_logic.h"

namespace bl {

class PluginsSupportLogic final
    : public PipelinedLogic<IPluginsDeviceId, IPluginsSupport,
                            EventsSubscriptionImpl<IPluginsSupportEventsSubscription>> {
 public:
  PluginsSupportLogic(LogicEnvironment& environment,
                      const qon::objptr_t<IPersistentStorage>& storage);

  result_t GetDeviceId(std::u16string& id) override;
  result_t InstallPlugin(std::uint32_t browsers) override;
  result_t IsPluginMissing(std::uint32_t browsers) override;

 private:
  void OnPostInstall(PostInstallReason);
  bool IsUpgrade() const;
  void RunSetups(std::uint32_t browsers);
  bool StartSetupAndWait(std::uint32_t browsers) const;
  void SetPluginInstalled(std::uint32_t browsers, bool installed);

  const StoredValue<std::uint32_t> m_installed;  // a mask; changed under the component's lock
};

}  // namespace bl
