#include "hips_settings_customizer.h"

#include "platform/product/application_control.h"
#include "platform/qon/storage.h"
#include "platform/tessel/task_manager.h"
#include "qon/filesystem.h"
#include "qon/system.h"
#include "settings_merge.h"
#include "upgrade/hips_repair.h"
#include "upgrade/refusals.h"
#include "wud_platform/bl/interfaces/report_db.h"
#include "wud_platform/bl/logic_constructor.h"

namespace bl {
namespace {

using hips::ProgramPlaces;
using qon::QON_SUCCEEDED;
using tessel::CHipsSettings;

constexpr const char* kSource = "logic\\hips_settings_customizer";

}  // namespace

const LogicConstructor kConstructor = Constructs<HipsSettingsCustomizer>(0x07E36C7B);

HipsSettingsCustomizer::HipsSettingsCustomizer(LogicEnvironment& environment)
    : Logic(environment, "HipsSettingsCustomizer") {
  Connect(Signals().OnCustomizeSettings4, &HipsSettingsCustomizer::OnCustomizeSettings);
  Connect(Signals().OnReportDbCreated, &HipsSettingsCustomizer::OnReportDbCreated);
}

// What the application control knows of programs goes in any case: it may rest on old rules. It
// goes first, so that the settings have the ids that are given from now on.
void HipsSettingsCustomizer::OnCustomizeSettings(const std::string&, qon::RecordRef settings,
                                                 std::uint32_t, std::uint32_t) {
  auto* const hips = settings.As<CHipsSettings>();
  if (!hips) return;
  QON_TRACE(Tracer(), 700) << "MergeSettingsWithDatabase start";
  RemoveApplications();
  auto updated = LoadUpdatedSettings();
  if (qon::TraceFailedCheck(Tracer(), kSource, 138, "updatedSettings", updated.has_value(),
                            " Can't load setting from xml")) {
    Merge(*hips, *updated);
  }
}

bool HipsSettingsCustomizer::MergeSettingsWithDatabase(qon::RecordRef settings) {
  auto* const hips = settings.As<CHipsSettings>();
  if (!qon::TraceFailedCheck(Tracer(), kSource, 86, "hipsSettings", hips)) return false;
  const result_t result = Guard([&] {
    auto database = LoadDatabase();
    return database && Merge(*hips, *database) ? qon::sOk : qon::sFalse;
  });
  return result == qon::sOk;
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

std::optional<ProgramPlaces> HipsSettingsCustomizer::Merge(CHipsSettings& settings,
                                                           CHipsSettings& updated) {
  ProgramPlaces places = hips::GetProgramPlaces(updated);
  const ProgramPlaces formerPlaces = AddPlaces(places);
  hips::KeepPlacesOfOthers(formerPlaces, places);
  const result_t result = hips::MergeSettings(Tracer(), settings, updated, &formerPlaces);
  QON_TRACE(Tracer(), 600) << "MergeSettingsWithDatabase end with result:" << result;
  if (!QON_SUCCEEDED(result)) return std::nullopt;
  settings = std::move(updated);
  return places;
}

// Empty, which is no file, while nobody knows the folder.
std::u16string HipsSettingsCustomizer::GetPlacesPath() const {
  const std::u16string folder = ExpandEnvironmentString(u"%DataFolder%");
  return folder.empty() ? folder : qon::filesystem::Join(folder, u"hips_places.txt");
}

// Answers those that were known before. They stay until settings with the new ones are in force.
ProgramPlaces HipsSettingsCustomizer::AddPlaces(const ProgramPlaces& places) {
  std::scoped_lock lock(m_placesLock);
  const ProgramPlaces former = hips::LoadProgramPlaces(GetPlacesPath());
  ProgramPlaces all = former;
  all.insert(places.begin(), places.end());
  if (all != former) hips::StoreProgramPlaces(GetPlacesPath(), all);
  return former;
}

result_t HipsSettingsCustomizer::ReplacePlaces(const ProgramPlaces& places) {
  std::scoped_lock lock(m_placesLock);
  if (hips::LoadProgramPlaces(GetPlacesPath()) == places) return qon::sOk;
  return hips::StoreProgramPlaces(GetPlacesPath(), places);
}

std::optional<CHipsSettings> HipsSettingsCustomizer::LoadUpdatedSettings() const {
  const std::u16string path =
      qon::filesystem::Join(ExpandEnvironmentString(u"%Bases%"), u"hipsdb5.xml");
  if (qon::filesystem::CheckExists(path) != qon::sOk) {
    QON_TRACE(Tracer(), 300) << "LoadUpdatedSettings(), file '" << path << "' is not found.";
    return std::nullopt;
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

void HipsSettingsCustomizer::OnReportDbCreated() {
  RetryUntilDone(&HipsSettingsCustomizer::CoordinateHipsSettings);
}

// A new reports database knows nothing of the programs that the settings speak of.
result_t HipsSettingsCustomizer::CoordinateHipsSettings() {
  auto* const tasks = Environment().GetTM();
  if (!tasks) return qon::sOk;
  CHipsSettings settings;
  const result_t result = tasks->GetProfileInfo(tessel::profile::kHips, settings);
  if (!QON_SUCCEEDED(result)) {
    QON_TRACE(Tracer(), 500) << "Can't get profile info for 'Hips': " << qon::Hex(result);
    return upgrade::IsRefused(result) ? result : qon::sOk;
  }
  // Both sides have the same ids when they meet.
  std::optional<tessel::cParCtlSettings> parentalControl;
  if (ShouldCoordinate(settings)) parentalControl = CoordinateWithProcessMonitor(settings);
  auto database = LoadDatabase();
  const auto places = database ? Merge(settings, *database) : std::nullopt;
  Store(settings, parentalControl);
  if (places) RetryUntilDone("places", [this, places] { return ReplacePlaces(*places); });
  return qon::sOk;
}

// Answers the settings of the parental control with the same ids, if there are any.
std::optional<tessel::cParCtlSettings> HipsSettingsCustomizer::CoordinateWithProcessMonitor(
    CHipsSettings& settings) const {
  QON_TRACE(Tracer(), 700) << "Try to coordinate hips settings with process monitor";
  tessel::cParCtlSettings parentalControl;
  const result_t result =
      Environment().GetTM()->GetProfileInfo(tessel::profile::kParentalControl, parentalControl);
  if (upgrade::IsRefused(result)) qon::CheckResult(result, kSource, 209);
  if (!QON_SUCCEEDED(result)) {
    upgrade::RepairHipsSettings(settings, {});
    return std::nullopt;
  }
  upgrade::RepairHipsSettings(settings, parentalControl);
  return parentalControl;
}

// Either both settings are stored or none: their ids have to agree.
void HipsSettingsCustomizer::Store(
    const CHipsSettings& settings,
    const std::optional<tessel::cParCtlSettings>& parentalControl) const {
  auto* const tasks = Environment().GetTM();
  const auto require = [this](std::uint32_t line, result_t result) {
    qon::RequireResult(Tracer(), kSource, line, "ts_qon::TesselErrorToQonResult(err)", result);
  };
  tessel::cParCtlSettings former;
  if (parentalControl) {
    require(209, tasks->GetProfileInfo(tessel::profile::kParentalControl, former));
    require(209, tasks->SetProfileInfo(tessel::profile::kParentalControl, *parentalControl));
  }
  const result_t result = tasks->SetProfileInfo(tessel::profile::kHips, settings);
  if (parentalControl && !QON_SUCCEEDED(result)) {
    tasks->SetProfileInfo(tessel::profile::kParentalControl, former);
  }
  require(222, result);
}

bool HipsSettingsCustomizer::ShouldCoordinate(CHipsSettings& settings) const {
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
  // Others may have made the application control give new ids, or a former attempt has failed.
  if (IsProcessMonitorStorageInitialized()) return !upgrade::HasAppIdsOfProcmon(settings);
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
