// Keeps the settings of the host intrusion prevention in step with the maker's rules, which come
// with the databases in the file "hipsdb5.xml".
#pragma once

#include <mutex>
#include <optional>

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/records/parental_control.h"
#include "program_places.h"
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
  void OnReportDbCreated();
  result_t CoordinateHipsSettings();

  std::optional<tessel::CHipsSettings> LoadUpdatedSettings() const;
  // With its rules as the default ones.
  std::optional<tessel::CHipsSettings> LoadDatabase() const;
  // Answers where the database has its programs, and nothing after a failure.
  std::optional<hips::ProgramPlaces> Merge(tessel::CHipsSettings& settings,
                                           tessel::CHipsSettings& updated);
  std::u16string GetPlacesPath() const;
  hips::ProgramPlaces AddPlaces(const hips::ProgramPlaces& places);
  result_t ReplacePlaces(const hips::ProgramPlaces& places);
  void RemoveApplications() const;
  bool ShouldCoordinate(tessel::CHipsSettings& settings) const;
  bool IsProcessMonitorStorageInitialized() const;
  std::optional<tessel::cParCtlSettings> CoordinateWithProcessMonitor(
      tessel::CHipsSettings& settings) const;
  void Store(const tessel::CHipsSettings& settings,
             const std::optional<tessel::cParCtlSettings>& parentalControl) const;

  std::mutex m_placesLock;  // guards their file
};

}  // namespace bl
