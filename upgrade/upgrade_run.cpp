#include "upgrade/upgrade_run.h"

#include <set>

#include "qon/exception.h"
#include "upgrade/freg_context.h"
#include "upgrade/hips_repair.h"
#include "upgrade/migrations/old_settings.h"
#include "upgrade/migrations/parental_control.h"
#include "upgrade/migrations/web_toolbar.h"
#include "upgrade/old_settings_dump.h"
#include "upgrade/profiles/product_finishing.h"
#include "upgrade/profiles/user_defaults.h"
#include "upgrade/qon_settings_operations.h"
#include "upgrade/services/service_settings.h"
#include "upgrade/services/settings_export.h"
#include "upgrade/upgrade_exception.h"
#include "upgrade/version_chain.h"
#include "wud_platform/bl/interfaces/virtual_and_secured_keyboard.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

using tessel::cProfileTree;

constexpr const char* kSource = "upgrade\\core\\settings_upgrader_base";

void Require(std::uint32_t line, result_t result) {
  if (result < 0) throw UpgradeException(kSource, line, result);
}
// A failure of the newer framework, whose code nobody gets to see.
void RequireService(std::uint32_t line, const char* call, result_t result) {
  qon::RequireResult(ModuleTracer().Get(), kSource, line, call, result);
}

// Whoever prepares the file gets it back at the end, whatever the end is.
class Preparation {
 public:
  explicit Preparation(ISourceFilePreparer* preparer) : m_preparer(preparer) {}
  Preparation(const Preparation&) = delete;
  ~Preparation() {
    if (!m_isPrepared) return;
    try {
      m_preparer->Finish();
    } catch (...) {
    }
  }

  // As IsTesselSettingsFile.
  result_t Probe(const std::u16string& path) {
    const result_t result = IsTesselSettingsFile(path);
    if (result >= 0 || !m_preparer) return result;
    RequireService(97, "sourceFilePreparer->Prepare()", m_preparer->Prepare());
    m_isPrepared = true;
    return IsTesselSettingsFile(path);
  }

 private:
  ISourceFilePreparer* const m_preparer;
  bool m_isPrepared = false;
};

void AddServicesProfile(cProfileTree& product, std::u16string_view name) {
  cProfileTree& profile = product.children.emplace_back();
  profile.name = name;
  profile.m_cfg.m_settings = qon::anyptr_t(cQonSettingsHolder());
}

// What is particular to this product.
void FinishProductSettings(cProfileTree& product, tessel::ITaskManager& tasks, CopyMode mode) {
  ClearGroupProfileStates(product);
  product.m_cfg.enabled = 1;  // nothing would start any more, whatever the user switched on
  RefreshTaskSettingsVersions(product);
  HandOverProfiles(product, tasks);
  // This gives programs their present ids, too, but only where the running product offers it.
  CustomizeHipsSettings(product);
  CoordinateAppIdsWithProcmonForProfiles(product);
  const result_t result = FinishProductProfileSettings(product, tasks, mode);
  if (result < 0) throw UpgradeException("upgrade\\settings_upgrader", 41, result);
}

}  // namespace

void CreatedProfiles::Clone(const std::u16string& source,
                            const std::vector<std::u16string>& names) {
  for (const std::u16string& name : names) {
    cProfileTree profile;
    if (m_tasks.GetProfileInfo(name, profile, m_tasks.kWithoutSettings) >= 0) continue;
    profile.name = name;
    const result_t result = m_tasks.CloneProfile(source, profile);
    if (result < 0) {
      TraceFormatted(nullptr, 300, "UPGR\tCouldn't clone %S, error: %terr", name.c_str(), result);
    }
    Require(141, result);
    m_names.push_back(name);
  }
}

void CreatedProfiles::Delete() {
  for (const std::u16string& name : m_names) {
    const result_t result = m_tasks.DeleteProfile(name);
    if (result >= 0) continue;
    TraceFormatted(nullptr, 300, "UPGR\tCouldn't delete profile %S, error: %terr", name.c_str(),
                   result);
  }
  m_names.clear();
}

result_t UpgradeRun::Run(ISourceFilePreparer* preparer, const std::u16string& path) {
  m_dropPortalData = m_mode != CopyMode::kUpgrade || HasQpxCredentials();
  Load(preparer, path);
  PrepareProfiles();
  UpgradeProfiles();
  Export();
  StoreProfiles();
  return m_formerPrograms.result;
}

void UpgradeRun::Load(ISourceFilePreparer* preparer, const std::u16string& path) {
  Preparation preparation(preparer);
  const result_t isTesselFile = preparation.Probe(path);
  RequireService(104, "IsTesselSettingsFile(fileName)", isTesselFile);
  TempFile extracted(isTesselFile == 1 ? std::u16string() : OpenServices(path));
  const std::u16string& file = isTesselFile == 1 ? path : extracted.Path();
  std::shared_ptr<FregContext> settings;
  Require(131, LoadConfiguration(file, settings));
  m_settings = settings;
  // The settings are only written out when somebody wants to see them.
  QON_TRACE(ModuleTracer(), 800) << DumpOldSettings(file);
}

// Answers the name of a temporary file with the older framework's settings.
std::u16string UpgradeRun::OpenServices(const std::u16string& path) {
  TempFile extracted;
  RequireService(112, "ExtractTesselSettingsFile(fileName, tesselFileName)",
                 ExtractTesselSettingsFile(path, extracted.Path()));
  RequireService(117, "LoadQonSettings(fileName, qonSettings, persistentSettings)",
                 LoadQonSettings(path, m_services.Ref(), m_persistentStorage.Ref(),
                                 m_dropPortalData, m_servicesFile.Path()));
  return extracted.Release();
}

void UpgradeRun::PrepareProfiles() {
  std::vector<std::u16string> backups;
  Require(137, FindBackupProfiles(*m_settings, backups));
  m_created.Clone(tessel::profile::kBackup, backups);
  Require(146, m_tasks.GetProfileInfo(tessel::profile::kProduct, m_product));
  AddServicesProfile(m_product, kServicesProfile);
  AddServicesProfile(m_product, kPersistentDataProfile);
  for (const std::u16string_view profile : {u"WebToolBar", u"Anti_Spam", u"ParCtl"}) {
    Require(163, CreateDefaultUserSettingsFromContext(profile, *m_settings, m_product));
  }
  Require(166, CreateDefaultUserSettingsForAccounts(u"AdBlocker", m_product));
}

void UpgradeRun::UpgradeProfiles() {
  Require(170, m_settings->GetSettingsVersion(m_version));
  TraceFormatted(nullptr, 700, BL_TRACE_TAG "Src cfg version: %u", m_version);
  UrlCategoriesOfUsers selected;  // those that are new in version 15
  if (IsBefore15()) CollectParCtlUrlCategories(selected, m_product);

  std::shared_ptr<IUpgradeContext> target;
  Require(180, CreateProfileContext(target, m_product));
  RunVersionChain(m_settings, target);
  ReadProductServiceSettings(m_product, m_serviceSettings, m_persistentData, m_dropPortalData);
  m_externals.UpgradeExternalProfiles(m_product);
  if (HasOldUrlCategories(tessel::profile::kParentalControl)) {
    ApplyParCtlUrlCategories(m_product, selected);
    UpgradeParCtlUrlCategories(m_product);
  }
  if (HasOldUrlCategories(tessel::profile::kWebToolBar)) UpgradeWebToolBarUrlCategories(m_product);
  const auto programs = FindProfileSettings(m_product, tessel::profile::kHips);
  if (const auto* hips = programs.As<tessel::CHipsSettings>()) m_formerPrograms.settings = *hips;
  KeepProfiles();
  FinishProductSettings(m_product, m_tasks, m_mode);
}

void UpgradeRun::KeepProfiles() {
  for (const std::u16string& name : m_leaveOut) {
    cProfileTree* const profile = FindProfile(m_product, name);
    if (profile) Require(180, m_tasks.GetProfileInfo(name, profile->m_cfg = {}));
  }
}

// The settings in force have the present ones, and stay unless others were uploaded.
bool UpgradeRun::HasOldUrlCategories(const std::u16string& profile) const {
  return IsBefore15() && m_externals.HasUploadedSettings(profile);
}

void UpgradeRun::Export() {
  ExportSettings(*m_settings, m_services.Get(), m_persistentStorage.Get(), m_exportedNames, m_mode,
                 m_tasks, m_leaveOut, &m_storedServices, &m_formerPrograms);
  m_exportedNames.insert(m_exportedNames.end(), m_leaveOut.begin(), m_leaveOut.end());
}

// What the old settings said nothing of stays as the task manager has it.
void UpgradeRun::StoreProfiles() {
  std::set<std::u16string> names;
  Require(205, m_settings->CollectProfileNames(names));
  const result_t schedules = SetProfileSchedules(m_tasks, m_product);
  names.insert({u"AVService", u"ThreatsDisinfector", u"ProcMon", u"SW2U"});
  if (!IsBefore15()) names.insert({u"RDUpdater", u"Updater"});
  const bool areKeyboardsStored = m_version > 13 && m_storedServices.contains(kKeyboardService);
  if (!areKeyboardsStored && !m_leaveOut.contains(kKeyboardService)) {
    std::erase(m_exportedNames, kKeyboardService);
  }
  if (!m_services) {
    RequireService(223, "SetQonPersistentSettings(persistentSettings, exportedNames)",
                   SetQonPersistentSettings(m_persistentData, m_exportedNames));
  }
  const result_t configurations = SetProfileConfigs(m_tasks, m_product, names);
  const result_t services =
      SetQonServicesSettings(m_serviceSettings, m_exportedNames, &m_storedServices);
  KeepKeyboards();
  Require(225, configurations);
  Require(210, schedules);
  Require(226, services);
}

// The product gives them their first settings otherwise.
void UpgradeRun::KeepKeyboards() {
  if (!m_persistentValues || !m_storedServices.contains(kKeyboardService)) return;
  StoredValue<bool>(m_persistentValues, "", kAreKeyboardsSet).Set(true);
}

}  // namespace bl::upgrade
