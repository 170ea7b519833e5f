#include "hips_settings_customizer.h"

#include "common/system_owned.h"
#include "platform/product/application_control.h"
#include "platform/qon/storage.h"
#include "platform/tessel/legacy_bl_service.h"
#include "platform/tessel/records/parental_control.h"
#include "platform/tessel/structure.h"
#include "platform/tessel/task_manager.h"
#include "platform/windows/file.h"
#include "platform/windows/last_error.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "qon/utf.h"
#include "settings_merge.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/logic_constructor.h"
#include "wud_platform/bl/retried_step.h"
#include "wud_platform/src/bl_lib/settings_takeover.h"

namespace bl {
namespace {

using hips::ProgramPlaces;
using qon::QON_SUCCEEDED;
using tessel::CHipsSettings;

constexpr const char* kSource = "logic\\hips_settings_customizer";

}  // namespace

const LogicConstructor kConstructor =
    Constructs<HipsSettingsCustomizer, IPersistentStorage>(0x07E36C7B);

HipsSettingsCustomizer::HipsSettingsCustomizer(LogicEnvironment& environment,
                                               const qon::objptr_t<IPersistentStorage>& storage)
    : Logic(environment, "HipsSettingsCustomizer"),
      m_storage(storage),
      m_limitedPrograms(GetServiceLocator(), storage, "HipsSettingsCustomizer", "LimitedPrograms") {
  Connect(Signals().OnCustomizeSettings4, &HipsSettingsCustomizer::OnCustomizeDefaults);
  Connect(Signals().OnCustomizeSettings, &HipsSettingsCustomizer::OnCustomizeSettings);
  Connect(Signals().OnReportDbCreated, &HipsSettingsCustomizer::OnReportDbCreated);
  Connect(Signals().OnUpdateFinished, &HipsSettingsCustomizer::OnUpdateFinished);
}

// What the application control knows of programs goes in any case: it may rest on old rules. It
// goes first, so that all settings have the ids that are given from now on.
void HipsSettingsCustomizer::OnCustomizeDefaults(const std::string&, qon::RecordRef settings,
                                                 std::uint32_t, std::uint32_t) {
  auto* const hips = settings.As<CHipsSettings>();
  if (!hips) return;
  QON_TRACE(Tracer(), 700) << "MergeSettingsWithDatabase start";
  RemoveApplications();
  RetryUntilDone(&HipsSettingsCustomizer::FollowNewAppIds);
  TryNow([&] {
    qon::CheckResult(upgrade::TakeAppIdsFromProcmon(*hips), kSource, 0);
    auto updated = LoadUpdatedSettings();
    if (qon::TraceFailedCheck(Tracer(), kSource, 138, "updatedSettings", updated.has_value(),
                              " Can't load setting from xml")) {
      Merge(*hips, *updated);
    }
  });
}

// Settings of an older version, or of a file, that come into force. Of the programs that somebody
// may not use, only they may know the names: the parental control's settings have stayed.
bool HipsSettingsCustomizer::MergeSettingsWithDatabase(qon::RecordRef settings) {
  auto* const hips = settings.As<CHipsSettings>();
  if (!qon::TraceFailedCheck(Tracer(), kSource, 86, "hipsSettings", hips)) return false;
  Guard([&] {
    NameProgramsInForce();
    NameLimitedPrograms(*hips);
  });
  upgrade::RepairHipsSettings(*hips, {});
  RetryUntilDone(&HipsSettingsCustomizer::FollowNewAppIds);
  bool isMerged = false;
  const bool isTried = TryNow([&] {
    auto database = LoadDatabase();
    isMerged = database && Merge(*hips, *database);
  });
  // Where former databases had programs says nothing of these settings.
  if (!isTried) StorePlaces({});
  return isMerged;
}

// The caller can't wait. What he gets without the maker's rules may be in force soon.
bool HipsSettingsCustomizer::TryNow(const std::function<void()>& merge) {
  const bool isTried = qon::QON_SUCCEEDED(Guard(merge));
  if (!isTried) RetryLater(&HipsSettingsCustomizer::MergeInForce);
  return isTried;
}

// Others may store settings that they have read before the application control forgot its ids, or
// that don't know a program which somebody may not use.
void HipsSettingsCustomizer::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                                 std::uint32_t, std::uint32_t direction,
                                                 std::uint32_t*) {
  auto* const hips = settings.As<CHipsSettings>();
  if (direction != tessel::kSettingsStored || !hips) return;
  m_mergedDatabase = 0;
  if (!upgrade::HasAppIdsOfProcmon(*hips)) {
    upgrade::RepairHipsSettings(*hips, {}, upgrade::Forget::kNothing);
  }
  NameProgramsInForce();
}

void HipsSettingsCustomizer::OnReportDbCreated() {
  RetryUntilDone(&HipsSettingsCustomizer::CoordinateHipsSettings);
}

// Some machines run for months: what the maker locks is not to wait for the next start. But most
// updates bring no new rules, and the host is asked for the id of each program in them.
void HipsSettingsCustomizer::OnUpdateFinished() {
  const std::uint64_t merged = m_mergedDatabase;
  if (merged != 0 && merged == GetDatabaseTime()) return;
  RetryUntilDone(&HipsSettingsCustomizer::MergeInForce);
}

// A new reports database knows nothing of the programs that the settings speak of.
result_t HipsSettingsCustomizer::CoordinateHipsSettings() {
  const result_t result =
      ChangeInForce<CHipsSettings>(tessel::profile::kHips, 222, [this](CHipsSettings& settings) {
        if (!ShouldCoordinate()) return true;
        QON_TRACE(Tracer(), 700) << "Try to coordinate hips settings with process monitor";
        FollowAppIds(settings, upgrade::Forget::kIfIdsDiffer);
        return true;
      });
  if (QON_SUCCEEDED(result)) RetryUntilDone(&HipsSettingsCustomizer::MergeInForce);
  return result;
}

// The application control may have forgotten the former ones.
result_t HipsSettingsCustomizer::FollowNewAppIds() {
  return ChangeInForce<CHipsSettings>(tessel::profile::kHips, 222, [this](CHipsSettings& settings) {
    FollowAppIds(settings, upgrade::Forget::kNothing);
    return false;
  });
}

void HipsSettingsCustomizer::FollowAppIds(CHipsSettings& settings, upgrade::Forget forget) {
  NameProgramsInForce(settings);
  qon::CheckResult(upgrade::RepairHipsSettings(settings, {}, forget), kSource, 0);
  upgrade::NamedPrograms limited = GetLimitedPrograms();
  const result_t result = ChangeInForce<tessel::cParCtlSettings>(
      tessel::profile::kParentalControl, 209, [&](tessel::cParCtlSettings& parentalControl) {
        qon::CheckResult(upgrade::TakeAppIdsFromProcmon(limited, parentalControl), kSource, 209);
        return forget == upgrade::Forget::kIfIdsDiffer;
      });
  qon::CheckResult(result, kSource, 209);
  m_limitedPrograms.Set(limited);
}

void HipsSettingsCustomizer::NameProgramsInForce() {
  CHipsSettings inForce;
  if (QON_SUCCEEDED(Environment().GetTM().GetProfileInfo(tessel::profile::kHips, inForce))) {
    NameProgramsInForce(inForce);
  }
}

// Until an older version's settings are taken over, the parental control has its ids, which are
// other programs' in the settings in force.
void HipsSettingsCustomizer::NameProgramsInForce(CHipsSettings& inForce) {
  if (!IsInitMode() && !AreOldSettingsDue(m_storage)) NameLimitedPrograms(inForce);
}

void HipsSettingsCustomizer::NameLimitedPrograms(CHipsSettings& settings) {
  tessel::cParCtlSettings parentalControl;
  const result_t result =
      Environment().GetTM().GetProfileInfo(tessel::profile::kParentalControl, parentalControl);
  if (IsRefused(result)) qon::CheckResult(result, kSource, 209);
  const upgrade::NamedPrograms known = GetLimitedPrograms();
  m_limitedPrograms.Set(upgrade::NameLimitedPrograms(parentalControl, settings, known));
}

// A damaged text stands in nobody's way.
upgrade::NamedPrograms HipsSettingsCustomizer::GetLimitedPrograms() {
  upgrade::NamedPrograms known;
  TryThreeTimes([&] { return known = m_limitedPrograms.Get(), qon::sOk; });
  return known;
}

// By a former id a program would pass for another one, and be lost.
result_t HipsSettingsCustomizer::MergeInForce() {
  qon::CheckResult(FollowNewAppIds(), kSource, 0);
  const ProgramPlaces former = hips::LoadProgramPlaces(GetPlacesPath());
  ProgramPlaces places = former;
  const result_t result =
      ChangeInForce<CHipsSettings>(tessel::profile::kHips, 222, [&](CHipsSettings& settings) {
        const std::uint64_t time = GetDatabaseTime();
        auto database = LoadDatabase();
        if (!database) return false;
        const ProgramPlaces ofMaker = hips::GetProgramPlaces(*database);
        if (Merge(settings, *database, former)) {
          places = hips::NotePlaces(former, ofMaker, hips::GetProgramPlaces(settings));
          m_mergedDatabase = time;
        }
        return false;
      });
  if (QON_SUCCEEDED(result) && places != former) StorePlaces(places);
  return result;
}

// The change answers whether to store settings that are as before. Those that others have stored
// meanwhile are not overwritten: the change is made anew.
template <class Settings, class Change>
result_t HipsSettingsCustomizer::ChangeInForce(const tessel::ProfileName& profile,
                                               std::uint32_t line, const Change& change) const {
  tessel::ITaskManager& tasks = Environment().GetTM();
  Settings former, settings, present;
  for (Settings* copy : {&former, &settings}) {
    const result_t result = tasks.GetProfileInfo(profile, *copy);
    if (QON_SUCCEEDED(result)) continue;
    QON_TRACE(Tracer(), 500) << "Can't get profile info for '" << profile.Text()
                             << "': " << qon::Hex(result);
    return IsRefused(result) ? result : qon::sOk;
  }
  if (!change(settings) && tessel::IsEqual(settings, former)) return qon::sOk;
  const auto require = [&](result_t result) {
    qon::RequireResult(Tracer(), kSource, line, "ts_qon::TesselErrorToQonResult(err)", result);
  };
  require(tasks.GetProfileInfo(profile, present));
  if (!tessel::IsEqual(present, former)) return qon::eLocked;
  require(tasks.SetProfileInfo(profile, settings));
  NoteOwnChange(m_storage, qon::FromUtf8(profile.Text()), former, settings);
  return qon::sOk;
}

// With its own ids the database's programs would pass for others that the settings have.
std::optional<CHipsSettings> HipsSettingsCustomizer::LoadDatabase() const {
  QON_TRACE(Tracer(), 700) << "MergeSettingsWithDatabase start";
  qon::GetInterface<product::IApplicationManager>(GetServiceLocator());
  auto database = LoadUpdatedSettings();
  if (qon::TraceFailedCheck(Tracer(), kSource, 91, "updatedSettings", database.has_value(),
                            " Can't load setting from xml")) {
    database->defaultRules = database->rules;
  }
  return database;
}

bool HipsSettingsCustomizer::Merge(CHipsSettings& settings, CHipsSettings& updated,
                                   const ProgramPlaces& formerPlaces) const {
  const result_t result = hips::MergeSettings(Tracer(), settings, updated, formerPlaces);
  QON_TRACE(Tracer(), 600) << "MergeSettingsWithDatabase end with result:" << result;
  if (!QON_SUCCEEDED(result)) return false;
  settings = std::move(updated);
  return true;
}

// Without an answer of the host nobody knows what the user has moved.
std::u16string HipsSettingsCustomizer::GetPlacesPath() const {
  const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
  if (folder.empty()) qon::CheckResult(qon::eNotReady, kSource, 0);
  return qon::filesystem::Join(folder, u"hips_places.txt");
}

void HipsSettingsCustomizer::StorePlaces(const ProgramPlaces& places) {
  RetryUntilDone("places",
                 [this, places] { return hips::StoreProgramPlaces(GetPlacesPath(), places); });
}

std::u16string HipsSettingsCustomizer::GetDatabasePath() const {
  return qon::filesystem::Join(ExpandEnvironmentString(u"%Bases%"), u"hipsdb5.xml");
}

std::uint64_t HipsSettingsCustomizer::GetDatabaseTime() const {
  windows::FileData data;
  return windows::GetFileData(GetDatabasePath(), data) ? data.lastWriteTime : 0;
}

std::optional<CHipsSettings> HipsSettingsCustomizer::LoadUpdatedSettings() const {
  const std::u16string path = GetDatabasePath();
  // Where there are no databases, users may have added one.
  if (!QON_SUCCEEDED(RemoveForeign(path)) || qon::filesystem::CheckExists(path) != qon::sOk) {
    QON_TRACE(Tracer(), 300) << "LoadUpdatedSettings(), file '" << path << "' is not found.";
    return std::nullopt;
  }
  // A backup program may hold it for a moment. It stays open until it is read.
  windows::File held;
  if (!OpenSystemOwned(path, held)) {
    qon::CheckResult(qon::Win32ErrorToResult(windows::GetLastError()), kSource, 0);
  }
  qon::anyptr_t record;
  result_t result = Guard([&] {
    qon::objptr_t<qon::IStorage> file;
    const result_t opened = qon::GetInterface<qon::IXmlStorageFactory>(GetServiceLocator())
                                ->CreateXmlStorageFromFile(path, /*readOnly=*/true, file.Ref());
    if (!QON_SUCCEEDED(opened)) return opened;
    return qon::GetInterface<qon::IStorageSerializer>(GetServiceLocator())
        ->DeserializeAny(file.Get(), record);
  });
  held.Close();  // an update may replace it
  // Another document would pass for a database without rules, and take those in force away.
  if (auto* settings = record.As<CHipsSettings>()) {
    qon::CheckResult(upgrade::TakeAppIdsFromProcmon(*settings), kSource, 0);
    return std::move(*settings);
  }
  if (QON_SUCCEEDED(result)) result = qon::eInvalidType;
  QON_TRACE(Tracer(), 300) << "LoadUpdatedSettings(), CHipsSettings::deserialize() returns: "
                           << qon::Hex(result);
  return std::nullopt;
}

void HipsSettingsCustomizer::RemoveApplications() const {
  qon::objptr_t<product::IApplicationManager> manager;
  const result_t found = qon::TraceFailedResult(
      Tracer(), kSource, 160, "qon::GetInterface(GetServiceLocator(), appManager.Ref())",
      qon::GetInterface(GetServiceLocator(), manager));
  if (!QON_SUCCEEDED(found)) return;
  qon::TraceFailedResult(Tracer(), kSource, 161, "appManager->RemoveApplications()",
                         manager->RemoveApplications());
}

bool HipsSettingsCustomizer::ShouldCoordinate() const {
  qon::objptr_t<IReportDbState> reports;
  qon::CheckResult(qon::GetInterface(GetServiceLocator(), reports), kSource, 233);
  if (reports->IsDataCorrupted()) {
    QON_TRACE(Tracer(), 700)
        << "Report corruption was detected, we need to coordinate hips settings";
    return true;
  }
  if (GetEnvironmentNumber(u"CoordinateHipsSettingsWithProcessMonitor", 0) != 0) {
    QON_TRACE(Tracer(), 700) << "CoordinateHipsSettingsWithProcessMonitor flag is set, we need to "
                                "coordinate hips settings";
    return true;
  }
  if (IsProcessMonitorStorageInitialized()) return false;
  QON_TRACE(Tracer(), 600)
      << "ProcessMonitorStorage is not initialized. Should synchronize hips settings.";
  return true;
}

bool HipsSettingsCustomizer::IsProcessMonitorStorageInitialized() const {
  const auto storage = qon::TryGetInterface<product::IProcessMonitorStorage>(GetServiceLocator());
  const result_t result = storage ? storage->IsInitialized() : qon::eNotFound;
  QON_TRACE(Tracer(), 700) << "IsProcessMonitorStorageInitialized returned " << result;
  return result == qon::sOk;
}

}  // namespace bl
