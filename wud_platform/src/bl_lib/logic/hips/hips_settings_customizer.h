// Keeps the settings of the host intrusion prevention in step with the maker's rules, which come
// with the databases in the file "hipsdb5.xml".
#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "platform/tessel/records/hips_settings.h"
#include "platform/tessel/task_manager.h"
#include "program_places.h"
#include "upgrade/hips_repair.h"
#include "wud_platform/bl/interfaces/hips_settings_customizer.h"
#include "wud_platform/bl/logic_base.h"
#include "wud_platform/bl/persistent_qon_struct.h"

namespace bl {

class HipsSettingsCustomizer final : public Logic<IHipsSettingsCustomizer> {
 public:
  HipsSettingsCustomizer(LogicEnvironment& environment,
                         const qon::objptr_t<IPersistentStorage>& storage);

  bool MergeSettingsWithDatabase(qon::RecordRef settings) override;

 private:
  void OnCustomizeDefaults(const std::string& profile, qon::RecordRef settings, std::uint32_t,
                           std::uint32_t);
  void OnCustomizeSettings(const std::string& profile, qon::RecordRef settings, std::uint32_t,
                           std::uint32_t direction, std::uint32_t*);
  void OnReportDbCreated();
  void OnUpdateFinished();

  // Steps for the settings in force.
  result_t CoordinateHipsSettings();
  result_t FollowNewAppIds();
  result_t MergeInForce();

  template <class Settings, class Change>
  result_t ChangeInForce(const tessel::ProfileName& profile, std::uint32_t line,
                         const Change& change) const;
  // In the settings, and in those of the parental control.
  void FollowAppIds(tessel::CHipsSettings& settings, upgrade::Forget forget);
  void NameProgramsInForce();
  void NameProgramsInForce(tessel::CHipsSettings& inForce);
  void NameLimitedPrograms(tessel::CHipsSettings& settings);
  upgrade::NamedPrograms GetLimitedPrograms();

  std::u16string GetDatabasePath() const;
  std::uint64_t GetDatabaseTime() const;
  std::optional<tessel::CHipsSettings> LoadUpdatedSettings() const;
  // With its rules as the default ones.
  std::optional<tessel::CHipsSettings> LoadDatabase() const;
  bool Merge(tessel::CHipsSettings& settings, tessel::CHipsSettings& updated,
             const hips::ProgramPlaces& formerPlaces = {}) const;
  bool TryNow(const std::function<void()>& merge);
  std::u16string GetPlacesPath() const;
  void StorePlaces(const hips::ProgramPlaces& places);
  void RemoveApplications() const;
  bool ShouldCoordinate() const;
  bool IsProcessMonitorStorageInitialized() const;

  const qon::objptr_t<IPersistentStorage> m_storage;
  // Whom the ids in the settings of the parental control mean, whatever becomes of the others.
  PersistentStruct<upgrade::NamedPrograms> m_limitedPrograms;
  // The time of the database that the settings in force hold; 0 once somebody has stored others.
  std::atomic<std::uint64_t> m_mergedDatabase{0};
};

}  // namespace bl
