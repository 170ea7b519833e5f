// Keeps the settings of the host intrusion prevention in step with the maker's rules, which come
// with the databases in the file "hipsdb5.xml".
#pragma once

#include <optional>

#include "platform/tessel/records/hips_settings.h"
#include "wud_platform/bl/interfaces/hips_settings_customizer.h"
#include "wud_platform/bl/logic_base.h"

namespace bl {

class HipsSettingsCustomizer final : public Logic<IHipsSettingsCustomizer> {
 public:
  explicit HipsSettingsCustomizer(LogicEnvironment& environment);

  bool MergeSettingsWithDatabase(qon::RecordRef settings) override;

 private:
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t,
                           std::uint32_t);
  void CoordinateHipsSettings();

  std::optional<tessel::CHipsSettings> LoadUpdatedSettings() const;
  result_t Merge(tessel::CHipsSettings& settings, tessel::CHipsSettings& updated) const;
  void RemoveApplications() const;
  bool ShouldCoordinate() const;
  bool IsProcessMonitorStorageInitialized() const;
  void CoordinateWithProcessMonitor(tessel::CHipsSettings& settings) const;
};

}  // namespace bl
