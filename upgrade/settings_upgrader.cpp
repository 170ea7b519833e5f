#include "upgrade/settings_upgrader.h"

#include "qon/exception.h"
#include "upgrade/migrations/parental_control.h"
#include "upgrade/migrations/web_toolbar.h"
#include "upgrade/profiles/profile_tree.h"
#include "upgrade/upgrade_exception.h"
#include "upgrade/upgrade_run.h"
#include "wud_platform/bl/module_tracer.h"
#include "wud_platform/bl/trace_formatted.h"

namespace bl::upgrade {
namespace {

constexpr const char* kSource = "upgrade\\core\\settings_upgrader_base";
constexpr result_t eUpgradeFailed = qon::Code(0x80000060);

}  // namespace

ExternalUpgrades::ExternalUpgrades() {
  m_entries[tessel::profile::kParentalControl].handler = &UpgradeParCtlSettings;
  m_entries[tessel::profile::kWebToolBar].handler = &UpgradeWebToolBarSettings;
}

void ExternalUpgrades::SetUploadedSettings(const std::u16string& profile, qon::anyptr_t settings,
                                           std::uint32_t value) {
  Entry& entry = m_entries[profile];
  entry.uploaded = std::move(settings);
  entry.value = value;
}

bool ExternalUpgrades::HasUploadedSettings(const std::u16string& profile) const {
  const auto found = m_entries.find(profile);
  return found != m_entries.end() && found->second.uploaded;
}

void ExternalUpgrades::UpgradeExternalProfiles(tessel::cProfileTree& product) const {
  for (const auto& [name, entry] : m_entries) {
    if (!entry.handler) throw UpgradeException(kSource, 268, qon::eNotSupported);
    if (!entry.uploaded) {
      TraceFormatted(nullptr, 400, "UPGR\tExt upgr: %S settings not uploaded", name.c_str());
      continue;
    }
    tessel::cProfileTree* const profile = FindProfile(product, name);
    if (!profile) {
      TraceFormatted(nullptr, 400, "UPGR\tExt upgr: profile %S not found", name.c_str());
      continue;
    }
    qon::anyptr_t upgraded;
    entry.handler(entry.uploaded, upgraded, entry.value);
    if (!upgraded.As<tessel::cTaskSettings>()) {
      throw UpgradeException(kSource, 289, qon::eInvalidType);
    }
    profile->m_cfg.m_settings = std::move(upgraded);
  }
}

result_t SettingsUpgrader::Upgrade(ISourceFilePreparer* preparer, const std::u16string& path,
                                   std::uint32_t mode, const std::set<std::u16string>& leaveOut) {
  const bool isKnownMode =
      mode == std::uint32_t(CopyMode::kUpgrade) || mode == std::uint32_t(CopyMode::kAll);
  if (!isKnownMode || path.empty()) return qon::eInvalidArgument;
  CreatedProfiles created(m_tasks);
  try {
    const result_t result = UpgradeRun(m_tasks, m_externals, created, static_cast<CopyMode>(mode),
                                       m_persistentValues, leaveOut)
                                .Run(preparer, path);
    if (!qon::QON_SUCCEEDED(result)) return result;
    TraceFormatted(nullptr, 500, "UPGR\tUpgrade succeeded");
    return qon::sOk;
  } catch (const UpgradeException& failure) {
    created.Delete();
    TraceFormatted(nullptr, 300, "UPGR\tUpgrade failed. Description: %S, error: %terr",
                   failure.Message().c_str(), failure.Result());
    return failure.Result();
  } catch (...) {
    created.Delete();
    qon::ManageException(ModuleTracer().Get(), 300, "UPGR\tUpgrade failed: ");
    return eUpgradeFailed;
  }
}

std::shared_ptr<SettingsUpgrader> CreateSettingsUpgrader(
    tessel::ITaskManager* taskManager, qon::objptr_t<IPersistentStorage> persistentValues) {
  if (!taskManager) return nullptr;
  return std::make_shared<SettingsUpgrader>(*taskManager, std::move(persistentValues));
}

}  // namespace bl::upgrade
