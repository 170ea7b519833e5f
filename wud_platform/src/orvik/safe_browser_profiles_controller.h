// Knows the profiles of the browsers that are used for protected browsing, and has the product's
// plug-ins installed into them.
#pragma once

#include <map>
#include <set>

#include "platform/product/safe_browsers.h"
#include "platform/product/secure_banking.h"
#include "wud_platform/bl/interfaces/persistent_storage.h"
#include "wud_platform/bl/logic_base.h"

namespace tessel {
struct cPluginActivatorSettings;
}

namespace bl {

class SafeBrowserProfilesController final
    : public Logic<product::ISafeBrowsersEvents, product::IUiHostEvents> {
 public:
  SafeBrowserProfilesController(LogicEnvironment& environment,
                                const qon::objptr_t<IPersistentStorage>& storage);

  result_t OnUiHostStarted(std::uint32_t processId) override;
  result_t OnSafeBrowserEvent(const product::SafeBrowserEvent& event, std::uint32_t processId,
                              bool flag) override;
  result_t Reserved4() override { return qon::sOk; }
  result_t Reserved5(const product::SafeBrowserEvent&, std::uint32_t, bool) override {
    return qon::sOk;
  }

 private:
  using Profiles = std::map<std::uint32_t, std::set<std::u16string>>;  // paths by browser type

  void OnDelayedStartup();
  result_t Start();
  void FindProfiles();
  void CustomizeSettings(const std::string& task, qon::RecordRef settings, std::uint32_t,
                         std::uint32_t direction, std::uint32_t*);

  void HandleStartedUiSessions();
  void RefreshAccountProfiles();
  void FindAccountProfiles(Profiles& profiles, std::uint32_t browserType,
                           const std::vector<std::u16string>& accounts) const;
  bool RegisterProfile(std::uint32_t browserType, const std::u16string& path);
  void EnsureUserFolder(std::uint32_t processId) const;
  void AdjustProfiles();

  void ApplyPluginsSettings();
  void UpdatePluginsSettings();
  bool AddProfiles(tessel::cPluginActivatorSettings& settings);

  const StoredValue<bool> m_areProfilesAdjusted;
  std::atomic<bool> m_isListening{false};
  // Held from the reading of the plug-ins' settings to their writing, which may start a browser.
  std::recursive_mutex m_settingsLock;
  Profiles m_profiles;  // guarded by the component's lock, which may be taken inside the other one
  qon::objptr_t<product::ISafeBrowserProfilesInfo> m_profilesInfo;  // there before any event
};

}  // namespace bl
